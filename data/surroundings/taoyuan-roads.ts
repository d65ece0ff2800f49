import { facts } from '../../app/src/airports/taoyuan/facts';
import { between, distance } from '../../app/src/core/plan';
import { measureFromBridges, rampLength } from '../../app/src/scene/blocks/roads/ramps';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { isOnCoreBorder, outsideCore, TAOYUAN_CORE } from '../lib/core-bounds';
import { roundPoint } from '../lib/plan';
import { readFarRoads } from './far-roads';
import { cutRoads, type MappedLine, readCityRoadLines } from './roads';
import { bendStreets } from './street-courses';
import { buildCity, TAOYUAN_BOUNDS } from './taoyuan-city';
import { taoyuanMetroRows } from './taoyuan-metro';

const APART_M = 1; // from the points that a road has already

/** Viaducts that the map takes for ordinary roads; the scene's patch makes them bridges. The last two are newer than the map. */
export const PROMOTED_BRIDGES = [291356413, 304360905, 700888092, 1165572963, 1165572966];
const RAMP_M = rampLength(facts.roads);
const STREETS_WITHIN_M = 7500; // further out the haze hides all but the main roads, and each tile of them is a draw
const YARD_ROADS = new Set(['driveway', 'parking_aisle', 'drive-through']);

/** The roads round Taoyuan's own ground, with the points that their ramps need. */
export function taoyuanSurroundingRoads(): RoadSegment[] {
  const mapped = readCityRoadLines('RCTP').filter(isSeenFromAfar);
  const roads = cutRoads([...mapped, ...readFarRoads(mapped, TAOYUAN_BOUNDS)], TAOYUAN_CORE, TAOYUAN_BOUNDS);
  const bent = bendStreets(levelBorderBridges(roads), buildCity().buildings, taoyuanMetroRows(), isOnCoreBorder);
  return addRampFeet(bent);
}

function isSeenFromAfar({ road, kind, points }: MappedLine): boolean {
  if (YARD_ROADS.has(road.service ?? '')) return false;
  return /^(motorway|trunk|primary)/.test(kind) || points.some((point) => Math.hypot(...point) < STREETS_WITHIN_M);
}

/**
 * The scene lifts every bridge, the airport's own data only those that lead over roads. A brook's bridge whose ramp
 * would end in the air at the airport's border lies level with the ground, as its neighbours beyond the border do.
 */
function levelBorderBridges(roads: readonly RoadSegment[]): RoadSegment[] {
  const ground = roads.filter(({ bridge }) => !bridge);
  const atBorder = ground.flatMap(({ points }) => [points[0], points[points.length - 1]]).filter(isOnCoreBorder);
  return roads.map((road) => {
    if (!road.bridge || !road.points.some((point) => outsideCore(point) < RAMP_M)) return road;
    const distanceAt = measureFromBridges([...ground, road]);
    return atBorder.some((point) => distanceAt(point) < RAMP_M) ? { ...road, bridge: false, layer: '0' } : road;
  });
}

/**
 * The scene knows the height of a road at its points and draws it straight between them. Straight roads have few, so
 * each gets a point at the foot of its ramp, and one where two ramps meet; else it would hang in the air for hundreds
 * of metres.
 */
function addRampFeet(roads: readonly RoadSegment[]): RoadSegment[] {
  const isBridge = (road: RoadSegment) => road.bridge || PROMOTED_BRIDGES.includes(road.source_way!);
  const distanceAt = measureFromBridges(roads.map((road) => ({ ...road, bridge: isBridge(road) })));
  return roads.map((road) => {
    if (isBridge(road)) return road;
    const points = road.points.flatMap((to, index) => {
      if (index === 0) return [to];
      const from = road.points[index - 1];
      const length = distance(from, to);
      const feet = feetBetween(distanceAt(from), distanceAt(to), length);
      const added = feet.map((along) => roundPoint(between(from, to, along / length)));
      return [...added, to];
    });
    return { ...road, points };
  });
}

/** Metres from the start of a stretch at which its slope changes. `start` and `end` are how far the next bridges are. */
function feetBetween(start: number, end: number, length: number): number[] {
  const fromStart = RAMP_M - start;
  const fromEnd = length - (RAMP_M - end);
  const feet = fromStart > fromEnd ? [(length + end - start) / 2] : [fromStart, fromEnd];
  return feet.filter((along) => along > APART_M && along < length - APART_M);
}
