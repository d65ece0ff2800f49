import type { BufferGeometry, Group } from 'three';
import {
  distancesAlong,
  distanceToSegment,
  offsetPoint,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  planLine,
  pointAlongPolyline,
} from '../../../core/plan';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { PlacedTerminalStudy } from '../terminals/terminal-pair';

export const STREET_NAME = '中航路一段';

/** The surfaces of the street in front of the terminals, in scene metres. Every ring repeats its first point. */
export type FrontageGeometry = {
  source_sha256: string;
  status: string;
  max_centerline_deviation_m: number;
  /** Smoothed centre lines, which replace those of the roads with the same ids. */
  render_roads: { id: string; points: Polyline }[];
  pavement: PolygonSet;
  /** The same area as `pavement`, but not cut along the edges of the terrain's cells. */
  pavement_union: PolygonSet;
  sidewalks: PolygonSet;
  median: PolygonSet;
  forecourt_paving: PolygonSet;
  parking: PolygonSet;
};

/** The street while it is being built, with the data and tools that its builders share. */
export type Street = {
  root: Group;
  geometry: FrontageGeometry;
  terminals: PlacedTerminalStudy;
  heightAt: GroundHeight;
  isUnderDeck(point: PlanPoint): boolean;
  /** White lines, which are merged into one mesh at the end. */
  paint: BufferGeometry[];
};
/** A part of the main road with its smoothed centre line. */
export type Carriageway = { points: Polyline; width: number; isOneWay: boolean };

/** Heights above the terrain, metres. */
export const STREET_Y = {
  pavement: 0.012,
  stallPaint: 0.018,
  lanePaint: 0.039,
  sidewalk: 0.16,
  median: 0.2,
  kerb: 0.21,
};

/**
 * Returns the length of a line and a function for positions along it: `metres` from its start, but not beyond its end,
 * and `right` metres to the right.
 */
export function createStreetLine(line: Polyline) {
  const distances = distancesAlong(line);
  const length = distances[distances.length - 1];
  function pointAt(metres: number, right = 0) {
    const { point, segment } = pointAlongPolyline(line, Math.min(metres, length), distances);
    const { ux, uz } = planLine(line[segment], line[segment + 1]);
    return { position: offsetPoint(point, [ux, uz], 0, right), direction: [ux, uz] as PlanPoint };
  }
  return { length, pointAt };
}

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
