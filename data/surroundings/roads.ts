import type { AirportCode } from '../../app/src/core/capabilities';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import type { PlanPoint } from '../../app/src/scene/contracts/scene-data';
import { projectorOf } from '../frames';
import { type PlanRectangle, splitLine } from '../lib/core-bounds';
import { lineLength, roundPoint, simplifyLine } from '../lib/plan';
import { classifyRoad, type MappedRoad } from '../lib/road-classes';
import { readMap } from '../lib/sources';
import { linesOf } from './map-shapes';

const EXACT_M = 0.4;
const SHORTEST_M = 2;

export type MappedLine = { road: MappedRoad; kind: string; width: number; number: number; points: PlanPoint[] };

/** Every road round an airport, whole and exact, in its scene. */
export function readRoadLines(icao: AirportCode): MappedLine[] {
  const project = projectorOf(icao);
  return readMap<MappedRoad>(`osm/${icao.toLowerCase()}-roads.geojson.gz`).flatMap(({ properties, geometry }) => {
    const known = classifyRoad(properties);
    if (!known) return [];
    return linesOf(geometry).map((line) => ({
      road: properties,
      kind: known.kind,
      width: known.width,
      number: wayNumber(line),
      points: line.map((position) => roundPoint(project(position))),
    }));
  });
}

/** The roads between the airport's own ground and the edge of the map; tunnels stay unseen. */
export function cutRoads(lines: readonly MappedLine[], core: PlanRectangle, bounds: PlanRectangle): RoadSegment[] {
  const visible = lines.filter(({ road }) => road.brunnel !== 'tunnel');
  const isJunction = createJunctionTest(visible);
  return visible.flatMap(({ road, kind, width, number, points }) => {
    const pieces = splitLine(points, bounds)
      .inside.flatMap((piece) => splitLine(piece, core).outside)
      .map((piece) => thinBetween(piece, isJunction))
      .filter((piece) => lineLength(piece) > SHORTEST_M);
    return pieces.map((piece, index) => ({
      id: `${number}:${index}`,
      source_way: number,
      points: piece,
      width,
      kind,
      name: road.name ?? '',
      bridge: road.brunnel === 'bridge',
      layer: road.brunnel === 'bridge' ? '1' : '0',
      tunnel: false,
      ...(Number(road.oneway) && { oneway: Number(road.oneway) === -1 ? '-1' : 'yes' }),
    }));
  });
}

/**
 * The extracts carry no way numbers, but bridges are looked up by one: the middle of the line in hundred-thousandths
 * of a degree, counted from 120° E and 21° N.
 */
export function wayNumber(line: readonly (readonly number[])[]): number {
  const middle = (axis: number) => {
    const values = line.map((position) => position[axis]);
    return (Math.min(...values) + Math.max(...values)) / 2;
  };
  return Math.round((middle(0) - 120) * 1e5) * 1e6 + Math.round((middle(1) - 21) * 1e5);
}

/** Ramps find their bridges through the points that roads share, so those must survive the thinning. */
export function createJunctionTest(lines: readonly { points: PlanPoint[] }[]): (point: PlanPoint) => boolean {
  const seen = new Map<string, number>();
  for (const { points } of lines) {
    for (const point of points) seen.set(String(point), (seen.get(String(point)) ?? 0) + 1);
  }
  return (point) => (seen.get(String(point)) ?? 0) > 1;
}

export function thinBetween(line: readonly PlanPoint[], isKept: (point: PlanPoint) => boolean): PlanPoint[] {
  const thinned: PlanPoint[] = [line[0]];
  let start = 0;
  for (let index = 1; index < line.length; index++) {
    if (index < line.length - 1 && !isKept(line[index])) continue;
    thinned.push(...simplifyLine(line.slice(start, index + 1), EXACT_M).slice(1));
    start = index;
  }
  return thinned;
}
