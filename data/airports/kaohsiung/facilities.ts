import type { FeaturePart, KaohsiungFeature } from '../../../app/src/airports/kaohsiung/scene-data';
import {
  centroid,
  distance,
  edgesOf,
  lerpPlanPoint,
  midpoint,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
  resample,
  signedArea,
} from '../../../app/src/core/plan';
import { once } from '../../lib/once';
import { roundPoint } from '../../lib/plan';
import { lotCorners } from '../../surroundings/obstacles';
import { isLandside, readAirportRoads } from './roads';

// Heights are in metres. A scale is the tower's width at a height, as a share of its width on the map.
const TOWER = {
  profile: 'source-anchored-faceted-tower',
  status: 'visual-estimate',
  base_top: 8,
  shaft_top: 44,
  shaft_bottom_scale: 0.62,
  shaft_top_scale: 0.5,
  strip_bottom: 10,
  strip_top: 42,
  service_scale: 0.72,
  cabin_bottom: 49,
  cabin_top: 55,
  cabin_bottom_scale: 0.72,
  cabin_top_scale: 0.86,
  roof_top: 57,
  roof_scale: 0.9,
};

const FOCUS = { minM: 150, perRadius: 7 };
const TOLL_GATE = { maxAreaM2: 150, roofBottomM: 4.2, roofThicknessM: 0.5, postSizeShare: 0.08 };

/** The parking garage. `deckM` is the height of a floor slab together with its parapet. */
const GARAGE = { id: 'PARKING-OSM-119613280', floors: 4, deckM: 1.2, columnM: 0.6, columnsEveryM: 11, fromLaneM: 4 };

/** Adds the details that the app needs to model a building beside the terminals. */
export function addFacilityDetails(building: KaohsiungFeature): KaohsiungFeature {
  const feature = { ...building, kind: building.kind === 'building' ? 'facility' : building.kind };
  const way = Number(/^FACILITY-(\d+)$/.exec(feature.id)?.[1]);
  return {
    ...feature,
    ...(way && { source: { type: 'OSM', way } }),
    ...(feature.kind === 'facility' && { focus_distance: focusDistanceFor(feature.points!) }),
    ...(feature.kind === 'tower' && { tower_detail: TOWER }),
    ...(feature.id === GARAGE.id && { type: 'multi-storey', parts: createGarageParts(feature) }),
    ...(feature.id === HANGAR.id && { points: HANGAR.points }),
    ...(isTollGate(feature) && { parts: createTollGateParts(feature.points!) }),
  };
}

/** Returns the camera distance at which the whole building fits on a phone in portrait mode. */
function focusDistanceFor(outline: Polyline): number {
  const middle = centroid(outline);
  const radius = Math.max(...outline.map((corner) => distance(corner, middle)));
  return Math.round(Math.max(FOCUS.minM, FOCUS.perRadius * radius));
}

/** Whether a feature is a toll gate of a car park. The map has these as buildings, although lanes run through them. */
const isTollGate = ({ points = [] }: KaohsiungFeature): boolean =>
  points.length > 2 &&
  Math.abs(signedArea(points)) < TOLL_GATE.maxAreaM2 &&
  landsideLanePoints().some((point) => pointInPolygon(points, ...point));

const landsideLanePoints = once(() =>
  readAirportRoads()
    .filter(isLandside)
    .flatMap(({ points }) => resample(points, 1)),
);

/**
 * Returns the parts of an open parking garage: decks on columns. There are no columns in the lanes that lead into it.
 */
function createGarageParts({ points: outline = [], height = 0 }: KaohsiungFeature): FeaturePart[] {
  const { floors, deckM, columnM, columnsEveryM, fromLaneM } = GARAGE;
  const decks = Array.from({ length: floors }, (_, i) => ({
    name: 'garage-deck',
    points: outline,
    base_height: ((i + 1) * height) / floors - deckM,
    height: deckM,
  }));
  const middle = centroid(outline);
  const columns = resample([...outline, outline[0]], columnsEveryM)
    .slice(1)
    .map((point) => lerpPlanPoint(point, middle, columnM / distance(point, middle)))
    .filter((point) => landsideLanePoints().every((lane) => distance(lane, point) > fromLaneM))
    .map((center) => ({
      name: 'garage-column',
      points: lotCorners({ center, along: [1, 0], width: columnM, depth: columnM }).map(roundPoint),
      height: height - deckM,
    }));
  return [{ name: 'garage-ground', points: outline, height: 0 }, ...decks, ...columns];
}

function createTollGateParts(outline: Polyline): FeaturePart[] {
  const { roofBottomM, roofThicknessM, postSizeShare } = TOLL_GATE;
  // Each post is a small copy of the roof's outline in one of its corners.
  const posts = outline.map((postCorner) => ({
    name: 'toll-gate-post',
    points: outline.map((corner) => roundPoint(lerpPlanPoint(postCorner, corner, postSizeShare))),
    height: roofBottomM,
  }));
  return [{ name: 'toll-gate-roof', points: [...outline], base_height: roofBottomM, height: roofThicknessM }, ...posts];
}

/**
 * The maintenance hangar. Its doors are on the first edge, and the arch of its roof runs parallel to the edge between
 * the fifth and the sixth corner. The app's model refers to the first six edges by index, and expects 16 corners.
 */
const HANGAR = {
  id: 'FACILITY-350949403',
  points: splitLongestEdges(
    [
      [-1450.12, 429.41],
      [-1337.57, 433.86],
      [-1342.61, 436.65],
      [-1346.41, 505],
      // Not on the map: this point divides the straight southern wall, so that the fifth and the sixth corner both lie
      // on it. The arch of the roof is parallel to the line between them.
      [-1386.65, 504.44],
      [-1426.89, 503.88],
      [-1445.7, 481.29],
      [-1445.7, 432.75],
    ],
    6,
    16,
  ),
};

/**
 * Adds points in the middle of the longest edges, until the ring has `cornerCount` points. The first `fixedEdgeCount`
 * edges stay whole.
 */
function splitLongestEdges(ring: Polyline, fixedEdgeCount: number, cornerCount: number): Polyline {
  const points = [...ring];
  while (points.length < cornerCount) {
    const lengths = edgesOf(points).map(([from, to]) => distance(from, to));
    const longest = lengths.indexOf(Math.max(...lengths.slice(fixedEdgeCount)), fixedEdgeCount);
    points.splice(longest + 1, 0, roundPoint(midpoint(...edgesOf(points)[longest])));
  }
  return points;
}

// Outline of the National Airborne Service Corps' building. Its first edge faces the apron. The map has five of the
// corners. The third one was added by eye: it makes the side at the apron five metres longer, so that there is a wall
// behind the windows of the duty block.
// biome-ignore format: one outline
const AIR_SERVICE_CORPS: PlanPoint[] = [
  [-1590.12, 202.32], [-1515.19, 290.48], [-1511.76, 294.52], [-1544.9, 312.52], [-1562.06, 311.97], [-1625.48, 229.81],
];

// The parking garage under construction east of the domestic terminal, which is on no map yet.
// biome-ignore format: one outline
const WORKSITE: PlanPoint[] = [[-346, 740], [-279, 742], [-280, 790], [-347, 788]];

/** Facilities that belong to the airport, but are outside its grounds on the map, or missing from it. */
export const furtherFacilities: readonly KaohsiungFeature[] = [
  {
    id: 'FACILITY-1004866372',
    kind: 'facility',
    name: '內政部空中勤務總隊',
    center: roundPoint(centroid(AIR_SERVICE_CORPS)),
    points: AIR_SERVICE_CORPS,
    height: 12,
    focus_distance: focusDistanceFor(AIR_SERVICE_CORPS),
    source: { type: 'OSM', way: 1004866372 },
    accuracy: '外形依開放地圖輪廓，東南角目測補繪；高度為估計',
  },
  {
    id: 'WORKS-119613298',
    kind: 'construction',
    name: '東側立體停車場工程',
    center: [-313, 765],
    points: WORKSITE,
    height: 0,
    architecture: '工地輪廓為目測繪製，開放地圖尚未收錄。',
    accuracy: '位置、尺寸與高度為估計',
  },
];
