import { facts } from '../../app/src/airports/taoyuan/facts';
import { measureFromBridges, rampLength } from '../../app/src/scene/blocks/roads/ramps';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { distanceOutsideCore, isOnCoreBorder, TAOYUAN_CORE } from '../lib/core-bounds';
import { readFarRoads } from './far-roads';
import { addPointsAtRampEnds } from './ramp-ends';
import { clipRoads, type MappedRoadLine, readCityRoadLines } from './roads';
import { bendStreetsAroundObstacles } from './street-courses';
import { buildCity, TAOYUAN_BOUNDS } from './taoyuan-city';
import { taoyuanMetroStrips } from './taoyuan-metro';

/**
 * OpenStreetMap ids of viaducts that the scene draws as bridges. In our copy of the map, the first three are ordinary
 * roads. The last two are newer than the copy.
 */
export const VIADUCTS_MAPPED_AS_ROADS = [291356413, 304360905, 700888092, 1165572963, 1165572966];
const { roads: rampRule } = facts;
const RAMP_M = rampLength(rampRule);
// farther away, haze hides all but the main roads, while every tile with streets costs a draw call
const STREETS_WITHIN_M = 7500;
const YARD_ROADS = new Set(['driveway', 'parking_aisle', 'drive-through']);

/**
 * Returns the roads around Taoyuan's core area. Those with a ramp have additional points, so that their height can
 * change along it.
 */
export function taoyuanSurroundingRoads(): RoadSegment[] {
  const cityRoads = readCityRoadLines('RCTP').filter(isVisibleFromAirport);
  const farRoads = readFarRoads(cityRoads, TAOYUAN_BOUNDS);
  const roadsAroundCore = clipRoads([...cityRoads, ...farRoads], TAOYUAN_CORE, TAOYUAN_BOUNDS);
  const levelledRoads = flattenBridgesWithRampAtBorder(roadsAroundCore);
  const bentRoads = bendStreetsAroundObstacles(
    levelledRoads,
    buildCity().buildings,
    taoyuanMetroStrips(),
    isOnCoreBorder,
  );
  return addPointsAtRampEnds(bentRoads, { promote: VIADUCTS_MAPPED_AS_ROADS, add: [] }, rampRule);
}

function isVisibleFromAirport({ road, kind, points }: MappedRoadLine): boolean {
  if (YARD_ROADS.has(road.service ?? '')) return false;
  return /^(motorway|trunk|primary)/.test(kind) || points.some((point) => Math.hypot(...point) < STREETS_WITHIN_M);
}

/**
 * Turns some bridges near the border of the core area into level roads. The scene raises all bridges of the
 * surroundings, but the airport's own data raises only those above other roads. So a ramp that reaches the border, for
 * example that of a bridge over a brook, would end there in mid-air.
 */
function flattenBridgesWithRampAtBorder(roads: readonly RoadSegment[]): RoadSegment[] {
  const ground = roads.filter(({ bridge }) => !bridge);
  const groundRoadEndsAtBorder = ground
    .flatMap(({ points }) => [points[0], points[points.length - 1]])
    .filter(isOnCoreBorder);
  return roads.map((road) => {
    if (!road.bridge || !road.points.some((point) => distanceOutsideCore(point) < RAMP_M)) return road;
    const metresToBridge = measureFromBridges([...ground, road]);
    return groundRoadEndsAtBorder.some((point) => metresToBridge(point) < RAMP_M)
      ? { ...road, bridge: false, layer: '0' }
      : road;
  });
}
