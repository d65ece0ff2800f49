import type { BufferGeometry, Group } from 'three';
import {
  distance,
  distanceToSegment,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  stepsOf,
} from '../../../core/plan';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { mix } from '../sheets';
import type { PlacedTerminalStudy } from '../terminals/terminal-pair';

export const STREET_NAME = '中航路一段';

/** The surfaces of the street before the terminals, in scene metres. Every ring repeats its first point. */
export type FrontageGeometry = {
  source_sha256: string;
  status: string;
  max_centerline_deviation_m: number;
  /** Smoothed middle lines, in the place of those of the roads with the same ids. */
  render_roads: { id: string; points: Polyline }[];
  pavement: PolygonSet;
  /** The outline of all pavement together. */
  pavement_union: PolygonSet;
  sidewalks: PolygonSet;
  median: PolygonSet;
  forecourt_paving: PolygonSet;
  parking: PolygonSet;
};

/** The frontage under construction. */
export type Street = {
  root: Group;
  geometry: FrontageGeometry;
  terminals: PlacedTerminalStudy;
  heightAt: GroundHeight;
  isUnderDeck(point: PlanPoint): boolean;
  /** White lines, which end as one mesh. */
  paint: BufferGeometry[];
};
/** A piece of the main road with its smoothed line. */
export type Carriageway = { points: Polyline; width: number; isOneWay: boolean };

/** Metres above the terrain. */
export const STREET_Y = {
  pavement: 0.012,
  stallPaint: 0.018,
  lanePaint: 0.039,
  sidewalk: 0.16,
  median: 0.2,
  kerb: 0.21,
};

export const polylineLength = (line: Polyline): number =>
  stepsOf(line).reduce((sum, step) => sum + distance(...step), 0);

/** The place so far along a line, and the line's unit direction there; beyond its ends, the end. */
export function pointAlongPolyline(line: Polyline, along: number): { p: PlanPoint; dx: number; dz: number } {
  const found = { p: line[0], dx: 1, dz: 0 };
  for (let i = 1; i < line.length; i++) {
    const [from, to] = [line[i - 1], line[i]];
    const length = distance(from, to);
    if (length < 0.001) continue;
    found.dx = (to[0] - from[0]) / length;
    found.dz = (to[1] - from[1]) / length;
    if (along <= length + 1e-7) return { ...found, p: mix(from, to, Math.max(0, along) / length) };
    found.p = to;
    along -= length;
  }
  return found;
}

/** So many metres to the right of a place on a line. */
export const beside = ({ p, dx, dz }: ReturnType<typeof pointAlongPolyline>, right: number): PlanPoint => [
  p[0] - dz * right,
  p[1] + dx * right,
];

export function distanceToPolygonSetEdges(polygons: PolygonSet, [x, z]: PlanPoint): number {
  let nearest = Infinity;
  for (const rings of polygons) {
    for (const ring of rings) {
      for (let i = 0, j = ring.length - 1; i < ring.length; j = i++) {
        nearest = Math.min(nearest, distanceToSegment(ring[j], ring[i], x, z));
      }
    }
  }
  return nearest;
}
