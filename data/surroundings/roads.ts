import type { AirportCode } from '../../app/src/core/capabilities';
import { type PlanBounds, type PlanPoint, type Polyline, polylineLength } from '../../app/src/core/plan';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { readNearRoads } from '../lib/airport-map';
import { type CityRoad, readCityRoads } from '../lib/city-map';
import { splitLineAtBounds } from '../lib/core-bounds';
import { simplifyLine } from '../lib/plan';
import { classifyRoad } from '../lib/road-classes';

const TOLERANCE_M = 0.4;
const MIN_LENGTH_M = 2;

export type MappedRoadLine = {
  road: Omit<CityRoad, 'points'>;
  kind: string;
  width: number;
  wayNumber: number;
  points: Polyline;
};

/** Returns the roads of an airport's own map, neither cut nor simplified. They have no OpenStreetMap numbers. */
export function readRoadLines(icao: AirportCode): MappedRoadLine[] {
  return readNearRoads(icao).map((road) => toMappedLine(road, 0));
}

/** Returns the roads of the whole city, with their way numbers in OpenStreetMap. */
export function readCityRoadLines(icao: AirportCode): MappedRoadLine[] {
  return readCityRoads(icao).map((road) => toMappedLine(road, Number(road.id!.slice(1))));
}

function toMappedLine({ points, ...road }: CityRoad, wayNumber: number): MappedRoadLine {
  const { kind, width } = classifyRoad(road)!;
  return { road, kind, width, wayNumber, points };
}

/** Returns the roads between the airport's core area and the edge of the map. Tunnels are left out. */
export function clipRoads(lines: readonly MappedRoadLine[], core: PlanBounds, bounds: PlanBounds): RoadSegment[] {
  const visible = lines.filter(({ road }) => road.level !== 'tunnel');
  const isJunction = createJunctionTest(visible);
  return visible.flatMap(({ road, kind, width, wayNumber, points }) => {
    const pieces = splitLineAtBounds(points, bounds)
      .inside.flatMap((piece) => splitLineAtBounds(piece, core).outside)
      .map((piece) => simplifyBetween(piece, isJunction))
      .filter((piece) => polylineLength(piece) > MIN_LENGTH_M);
    return pieces.map((piece, index) => ({
      id: `${wayNumber}:${index}`,
      source_way: wayNumber,
      points: piece,
      width,
      kind,
      name: road.name ?? '',
      bridge: road.level === 'bridge',
      layer: road.level === 'bridge' ? '1' : '0',
      tunnel: false,
      ...(road.oneway && { oneway: 'yes' }),
    }));
  });
}

/**
 * Returns a function that tells whether several lines share a point. Such points must not be simplified away, because
 * the scene follows them from road to road to find the bridge to which a ramp leads.
 */
export function createJunctionTest(lines: readonly { points: Polyline }[]): (point: PlanPoint) => boolean {
  const useCounts = new Map<string, number>();
  for (const { points } of lines) {
    for (const point of points) useCounts.set(String(point), (useCounts.get(String(point)) ?? 0) + 1);
  }
  return (point) => (useCounts.get(String(point)) ?? 0) > 1;
}

export function simplifyBetween(
  line: Polyline,
  isKept: (point: PlanPoint) => boolean,
  toleranceM = TOLERANCE_M,
): Polyline {
  const simplified: PlanPoint[] = [line[0]];
  let start = 0;
  for (let index = 1; index < line.length; index++) {
    if (index < line.length - 1 && !isKept(line[index])) continue;
    simplified.push(...simplifyLine(line.slice(start, index + 1), toleranceM).slice(1));
    start = index;
  }
  return simplified;
}
