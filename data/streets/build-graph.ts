import type { AirportCode } from '../../app/src/core/capabilities';
import { nearestPointOnPolyline, pointInPolygon } from '../../app/src/core/plan';
import { readAirfield } from '../lib/airport-map';
import { type CityRoad, readCityPaths, readCityRoads } from '../lib/city-map';
import { classifyRoad } from '../lib/road-classes';
import { arcsByNode, BY_CAR, ON_FOOT, STREET_KINDS, type StreetGraph, type StreetKind } from './graph';

// Service roads this close to an apron are left out. The map does not mark all of them as closed, and routes to a
// terminal would end on them, because they are the nearest to its centre.
const BY_THE_APRON_M = 10;
const AIRFIELD_M = 3000;
const MAIN_ROADS = ['motorway', 'trunk', 'primary', 'secondary', 'tertiary'];
const NARROW_SERVICES = ['alley', 'driveway', 'parking_aisle'];
const FOR_CARS_ONLY: StreetKind[] = ['motorway', 'trunk', 'ramp'];
const FOR_FEET_ONLY: StreetKind[] = ['path', 'steps'];

/** Builds the network of public streets and paths that come within `reachM` of an airport. */
export function buildStreetGraph(icao: AirportCode, reachM: number): StreetGraph {
  const aprons = readAirfield(icao).areas.filter(({ kind }) => kind === 'apron');
  const isAirside = ({ kind, points }: CityRoad) =>
    kind === 'service' &&
    points.some(
      (point) =>
        Math.hypot(...point) < AIRFIELD_M &&
        aprons.some(
          (apron) =>
            pointInPolygon(apron.points, ...point) ||
            nearestPointOnPolyline(apron.points, point).distance < BY_THE_APRON_M,
        ),
    );
  const roads = readCityRoads(icao).filter((road) => classifyRoad(road) && !isAirside(road));
  const ways = [...roads, ...readCityPaths(icao)].filter(
    ({ restricted, points }) => !restricted && points.some(([x, z]) => Math.hypot(x, z) < reachM),
  );
  return joinWays(ways);
}

export function joinWays(ways: readonly CityRoad[]): StreetGraph {
  const keyOf = createNodeKeys(ways);
  const nodes = new Map<string, number>();
  const [places, starts, kinds, uses]: number[][] = [[], [], [], []];
  for (const way of ways) {
    const kind = kindOf(way);
    const walked = FOR_CARS_ONLY.includes(kind) ? 0 : ON_FOOT;
    const driven = FOR_FEET_ONLY.includes(kind) ? 0 : BY_CAR;
    const line = way.points.map((point, index) => {
      const key = keyOf(way, index);
      if (!nodes.has(key)) nodes.set(key, places.push(...point) / 2 - 1);
      return nodes.get(key) as number;
    });
    for (let index = 1; index < line.length; index++) {
      if (line[index - 1] === line[index]) continue;
      starts.push(line[index - 1], line[index]);
      kinds.push(STREET_KINDS.indexOf(kind));
      uses.push(walked | driven, walked | (way.oneway ? 0 : driven));
    }
  }
  const graph = {
    places: Float32Array.from(places),
    starts: Uint32Array.from(starts),
    kinds: Uint8Array.from(kinds),
    uses: Uint8Array.from(uses),
  };
  for (const use of [ON_FOOT, BY_CAR]) keepLargestPiece(graph, use);
  return graph;
}

function kindOf({ kind, ramp, service = '' }: CityRoad): StreetKind {
  if (ramp && (kind === 'motorway' || kind === 'trunk')) return 'ramp';
  if (MAIN_ROADS.includes(kind) || kind === 'steps') return kind as StreetKind;
  if (kind === 'service') return NARROW_SERVICES.includes(service) ? 'lane' : 'service';
  if (kind === 'living_street') return 'lane';
  return kind === 'residential' || kind === 'unclassified' ? 'street' : 'path';
}

/**
 * Returns a function for the key of a way's point. Ways are connected where their keys are equal. The map's grid can
 * put a point of a bridge exactly on the road below it, so the inner points of bridges, tunnels and motorways get keys
 * of their own. Other ways connect to them only with their ends, and only if they are ramps or footpaths.
 */
function createNodeKeys(ways: readonly CityRoad[]) {
  const layerOf = (way: CityRoad): string => way.level ?? (way.kind === 'motorway' ? 'motorway' : '');
  const isEnd = (way: CityRoad, index: number) => !index || index === way.points.length - 1;
  const layersAt = new Map<string, string[]>();
  for (const way of ways.filter(layerOf)) {
    for (const point of way.points.slice(1, -1)) {
      layersAt.set(String(point), [...(layersAt.get(String(point)) ?? []), layerOf(way)]);
    }
  }
  return (way: CityRoad, index: number): string => {
    const place = String(way.points[index]);
    if (!isEnd(way, index)) return place + layerOf(way);
    const layers = layersAt.get(place) ?? [];
    if (layers.includes(layerOf(way))) return place + layerOf(way);
    const canClimb = way.ramp || FOR_FEET_ONLY.includes(kindOf(way));
    return place + ((canClimb && layers[0]) || '');
  };
}

/**
 * Removes `use` from all arcs outside the largest part of the network in which every node can be reached from every
 * other one.
 */
function keepLargestPiece(graph: StreetGraph, use: number): void {
  const { starts, uses } = graph;
  const { first, arcs } = arcsByNode(graph);
  function reachedFrom(seed: number, backwards: 0 | 1): Set<number> {
    const reached = new Set([seed]);
    for (const node of reached) {
      for (let at = first[node]; at < first[node + 1]; at++) {
        if (uses[arcs[at] ^ backwards] & use) reached.add(starts[arcs[at] ^ 1]);
      }
    }
    return reached;
  }
  const used = new Set(starts.filter((_, arc) => uses[arc] & use));
  let largest = new Set<number>();
  for (const seed of used) {
    if (largest.size >= used.size) break; // none of the remaining parts can be larger
    const [onwards, back] = [reachedFrom(seed, 0), reachedFrom(seed, 1)];
    const piece = new Set([...onwards].filter((node) => back.has(node)));
    for (const node of piece) used.delete(node);
    if (piece.size > largest.size) largest = piece;
  }
  uses.forEach((_, arc) => {
    if (!largest.has(starts[arc]) || !largest.has(starts[arc ^ 1])) uses[arc] &= ~use;
  });
}
