import type { AirportCode } from '../../app/src/core/capabilities';
import { nearestPointOnPolyline, pointInPolygon } from '../../app/src/core/plan';
import { readAirfield } from '../lib/airport-map';
import { type CityRoad, readCityPaths, readCityRoads } from '../lib/city-map';
import { classifyRoad } from '../lib/road-classes';
import { arcsByNode, BY_CAR, ON_FOOT, reverseOf, STREET_KINDS, type StreetGraph, type StreetKind } from './graph';

// Service roads this close to an apron are left out. The map does not mark all of them as closed, and routes to a
// terminal would end on them, because they are the nearest to its centre.
const APRON_MARGIN_M = 10;
const AIRFIELD_RADIUS_M = 3000;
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
        Math.hypot(...point) < AIRFIELD_RADIUS_M &&
        aprons.some(
          (apron) =>
            pointInPolygon(apron.points, ...point) ||
            nearestPointOnPolyline(apron.points, point).distance < APRON_MARGIN_M,
        ),
    );
  const roads = readCityRoads(icao).filter((road) => classifyRoad(road) && !isAirside(road));
  const ways = [...roads, ...readCityPaths(icao)].filter(
    ({ restricted, points }) => !restricted && points.some(([x, z]) => Math.hypot(x, z) < reachM),
  );
  return connectWays(ways);
}

export function connectWays(ways: readonly CityRoad[]): StreetGraph {
  const nodeKeyOf = createNodeKeyFinder(ways);
  const nodes = new Map<string, number>();
  const [coordinates, startNodes, kinds, allowedModes]: number[][] = [[], [], [], []];
  for (const way of ways) {
    const kind = kindOf(way);
    const walkingFlag = FOR_CARS_ONLY.includes(kind) ? 0 : ON_FOOT;
    const drivingFlag = FOR_FEET_ONLY.includes(kind) ? 0 : BY_CAR;
    const line = way.points.map((point, index) => {
      const key = nodeKeyOf(way, index);
      if (!nodes.has(key)) nodes.set(key, coordinates.push(...point) / 2 - 1);
      return nodes.get(key) as number;
    });
    for (let index = 1; index < line.length; index++) {
      if (line[index - 1] === line[index]) continue;
      startNodes.push(line[index - 1], line[index]);
      kinds.push(STREET_KINDS.indexOf(kind));
      allowedModes.push(walkingFlag | drivingFlag, walkingFlag | (way.oneway ? 0 : drivingFlag));
    }
  }
  const graph = {
    coordinates: Float32Array.from(coordinates),
    startNodes: Uint32Array.from(startNodes),
    kinds: Uint8Array.from(kinds),
    allowedModes: Uint8Array.from(allowedModes),
  };
  for (const mode of [ON_FOOT, BY_CAR]) keepLargestPart(graph, mode);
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
 * Returns a function that returns the key of one point of a way. Ways are connected where their keys are equal.
 * Coordinates are rounded, so a point of a bridge can coincide with one of the road below. To keep these apart, the key
 * contains the position and a layer: bridges, tunnels and motorways each have their own, and all other ways share the
 * ground.
 */
function createNodeKeyFinder(ways: readonly CityRoad[]) {
  const GROUND = '';
  const layerOf = (way: CityRoad): string => way.level ?? (way.kind === 'motorway' ? 'motorway' : GROUND);
  const layersPassingThrough = new Map<string, string[]>(); // layers of the ways that continue through a position
  for (const way of ways.filter((other) => layerOf(other) !== GROUND)) {
    for (const point of way.points.slice(1, -1)) {
      layersPassingThrough.set(String(point), [...(layersPassingThrough.get(String(point)) ?? []), layerOf(way)]);
    }
  }
  /**
   * Returns the layer to which this end of a way connects. If another way in the same layer passes through the point,
   * this is the way's own layer. Otherwise ramps and footways connect to any other layer there, and all other ways to
   * the ground.
   */
  function findLayerAtEnd(way: CityRoad, position: string): string {
    const layersHere = layersPassingThrough.get(position) ?? [];
    if (layersHere.includes(layerOf(way))) return layerOf(way);
    const leadsToOtherLayers = way.ramp || FOR_FEET_ONLY.includes(kindOf(way));
    const otherLayer = leadsToOtherLayers ? layersHere[0] : undefined;
    return otherLayer ?? GROUND;
  }
  return (way: CityRoad, index: number): string => {
    const position = String(way.points[index]);
    const isEnd = index === 0 || index === way.points.length - 1;
    return position + (isEnd ? findLayerAtEnd(way, position) : layerOf(way));
  };
}

/**
 * Removes `mode` from all arcs outside the largest part of the network in which every node can be reached from every
 * other one.
 */
function keepLargestPart(graph: StreetGraph, mode: number): void {
  const { startNodes, allowedModes } = graph;
  const { arcOffsets, arcs } = arcsByNode(graph);
  const endNodeOf = (arc: number) => startNodes[reverseOf(arc)];
  const canTravel = (arc: number) => (allowedModes[arc] & mode) !== 0;
  /** Returns the node `seed` and all nodes that are connected with it by arcs for which `canPass` returns true. */
  function findConnectedNodes(seed: number, canPass: (arc: number) => boolean): Set<number> {
    const connected = new Set([seed]);
    for (const node of connected) {
      for (let index = arcOffsets[node]; index < arcOffsets[node + 1]; index++) {
        const arc = arcs[index];
        if (canPass(arc)) connected.add(endNodeOf(arc));
      }
    }
    return connected;
  }
  const unassigned = new Set(startNodes.filter((_, arc) => canTravel(arc)));
  let largest = new Set<number>();
  for (const seed of unassigned) {
    if (largest.size >= unassigned.size) break; // none of the remaining parts can be larger
    const reachableFromSeed = findConnectedNodes(seed, canTravel);
    const canReachSeed = findConnectedNodes(seed, (arc) => canTravel(reverseOf(arc)));
    const part = new Set([...reachableFromSeed].filter((node) => canReachSeed.has(node)));
    for (const node of part) unassigned.delete(node);
    if (part.size > largest.size) largest = part;
  }
  allowedModes.forEach((_, arc) => {
    if (!largest.has(startNodes[arc]) || !largest.has(endNodeOf(arc))) allowedModes[arc] &= ~mode;
  });
}
