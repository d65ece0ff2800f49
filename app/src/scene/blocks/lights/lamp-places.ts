import type { Object3D } from 'three';
import {
  boundsOf,
  distance,
  type PlanBounds,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
  shareAtNearestPoint,
} from '../../../core/plan';
import type { GroundHeight } from '../../contracts/scene-model';
import type { SlicedBuild } from '../geometry/sliced-build';
import type { DrivingSurface, RoadProfile, RoadSegment } from '../roads/surfaces';
import { ARM_LENGTH_M } from './road-lamp-parts';

/** A lamp for which a free position is to be found. */
export type LampToPlace = {
  /** Possible positions, the best one first. */
  candidates: readonly PlanPoint[];
  /** The point on the centre line of the road that the lamp lights. The lamp stands at the road's height there. */
  roadCenter?: PlanPoint;
  roadId?: RoadSegment['id'];
  /** Approximate height of the ground or the road. */
  y: number;
  /** Height of the lamp above its foot. */
  height: number;
  /** Whether the first of the possible positions is on a median, from where the lamp lights both carriageways. */
  onMedian?: boolean;
};
/** The position found for a lamp, and the slope of its road, metres per metre. */
export type PlacedLamp = { foot: PlanPoint; y: number; slope: number };

export type LampSurroundings = {
  /** The group in which `registerDrivingSurface` has recorded the roads. */
  roads: Object3D;
  houses?: readonly Polyline[];
  /**
   * If given, a lamp must stand on level ground or on a bridge, or be fixed to the side of a bridge. Positions in the
   * air or within a slope are rejected.
   */
  groundAt?: GroundHeight;
};

const LANE_INSET_M = 0.5; // from the edge of a road to its first lane
const MAX_CENTER_OFFSET_M = 0.5; // tolerance between the mapped centre line and the drawn one
const MEDIAN_HALF_WIDTH_M = 1; // a lamp at most this far from the middle of a road stands on its median
const DECK_THICKNESS_M = 0.8; // from the surface of a bridge to its underside
const MAX_BRACKET_M = 1.2;
const MAX_FOOTING_GAP_M = 0.5; // a lamp's foot may be this far above or below the ground or bridge on which it stands
const MIN_LEVEL_GAP_M = 1; // a road with a smaller height difference is on the lamp's level
const CELL_M = 32;
const CELL_KEY_FACTOR = 2 ** 20; // more than the number of cells in a row of any map
const LAMPS_PER_STEP = 1000;
const ROADS_PER_STEP = 500;
const HOUSES_PER_STEP = 2000;

/** A road that passes close to a spot, which is a place where a lamp may stand. */
type NearbyRoad = {
  y: number;
  slope: number;
  /** How far the spot lies inside the road's edge, metres. Negative if it lies beside the road. */
  spotInsideEdgeM: number;
  /** From the spot to the nearest point of the road's centre line, metres. */
  toCenterX: number;
  toCenterZ: number;
  /** Whether the road has the lamp's `roadId`. */
  isRoadOfLamp: boolean;
  isOneWay: boolean;
};
type Spot = { at: PlanPoint; isInHouse: boolean };
/**
 * The road segments that pass each grid cell with a spot, by cell key. The lists are flat and hold two numbers for each
 * segment: the road's index, and the index of the segment's end point.
 */
type SegmentsByCell = ReadonlyMap<number, number[]>;

/** Returns a position beside a road, and its mirror image on the other side of the given point of the centre line. */
export const bothKerbs = (foot: PlanPoint, [x, z]: PlanPoint): PlanPoint[] => [
  foot,
  [2 * x - foot[0], 2 * z - foot[1]],
];

/**
 * Finds a position for each lamp: the first of its candidates that is free, or undefined if none is. A free position
 * lies in no lane and in no house, and the lamp would not touch or pierce a bridge above it. Each lamp stands at the
 * height at which its road is drawn.
 */
export function* placeLampsInSlices(
  lamps: readonly LampToPlace[],
  { roads, houses = [], groundAt }: LampSurroundings,
): SlicedBuild<(PlacedLamp | undefined)[]> {
  const spotsByCell = new Map<number, Spot[]>();
  const addSpot = (at: PlanPoint): Spot => {
    const spot = { at, isInHouse: false };
    const key = getCellKey(at);
    const cell = spotsByCell.get(key);
    if (cell) cell.push(spot);
    else spotsByCell.set(key, [spot]);
    return spot;
  };
  const candidateSpots: Spot[][] = [];
  for (const { candidates, roadCenter } of lamps) {
    if (candidateSpots.length % LAMPS_PER_STEP === 0) yield;
    candidateSpots.push(candidates.map(addSpot));
    if (roadCenter) addSpot(roadCenter);
  }
  yield;
  const segmentsByCell = new Map<number, number[]>();
  for (const key of spotsByCell.keys()) segmentsByCell.set(key, []);
  const surfaces: readonly DrivingSurface[] = roads.userData['drivingSurfaces'] ?? [];
  for (const [i, { profile }] of surfaces.entries()) {
    if (i % ROADS_PER_STEP === 0) yield;
    if (profile) indexSegments(profile, i, segmentsByCell);
  }
  for (const [i, ring] of houses.entries()) {
    if (i % HOUSES_PER_STEP === 0) yield;
    visitSpots(spotsByCell, boundsOf(ring), (spot) => {
      spot.isInHouse ||= pointInPolygon(ring, ...spot.at);
    });
  }
  const positions: (PlacedLamp | undefined)[] = [];
  for (const [i, lamp] of lamps.entries()) {
    if (i % LAMPS_PER_STEP === 0) yield;
    const { roadCenter, roadId } = lamp;
    const litRoad =
      roadCenter && chooseRoadLitByLamp(findNearbyRoads(roadCenter, segmentsByCell, surfaces, roadId), lamp.y);
    const y = litRoad?.y ?? lamp.y;
    const freeIndex = candidateSpots[i].findIndex(({ at, isInHouse }, candidateIndex) => {
      if (isInHouse) return false;
      const nearbyRoads = findNearbyRoads(at, segmentsByCell, surfaces);
      if (isBelowLowBridge(nearbyRoads, y, lamp.height)) return false;
      const isMedianLamp = candidateIndex === 0 && (lamp.onMedian ?? false);
      if (isLampFootInLane(nearbyRoads, y, isMedianLamp)) return false;
      return !groundAt || Math.abs(y - groundAt(...at)) < MAX_FOOTING_GAP_M || canStandOnOrBesideRoad(nearbyRoads, y);
    });
    positions.push(freeIndex < 0 ? undefined : { foot: lamp.candidates[freeIndex], y, slope: litRoad?.slope ?? 0 });
  }
  return positions;
}

/** Whether a lamp can be fixed to a road at the height of its foot: on the road, or by a bracket at the road's side. */
function canStandOnOrBesideRoad(nearbyRoads: readonly NearbyRoad[], footY: number): boolean {
  return nearbyRoads.some(({ y: roadY, spotInsideEdgeM }) => {
    const isAtFootHeight = Math.abs(roadY - footY) < MAX_FOOTING_GAP_M;
    const isOnRoad = spotInsideEdgeM >= 0;
    const distanceBesideRoad = -spotInsideEdgeM;
    return isAtFootHeight && (isOnRoad || distanceBesideRoad < MAX_BRACKET_M);
  });
}

/** Whether a bridge above the lamp is so low that the lamp would touch it. */
function isBelowLowBridge(nearbyRoads: readonly NearbyRoad[], footY: number, lampHeight: number): boolean {
  const minBridgeY = footY + MIN_LEVEL_GAP_M;
  const maxBridgeY = footY + lampHeight + DECK_THICKNESS_M;
  return nearbyRoads.some(({ y: roadY }) => roadY >= minBridgeY && roadY <= maxBridgeY);
}

/**
 * Whether the foot of a lamp lies in a lane. Roads are drawn so wide that they cover the medians. A lamp that is meant
 * for a median may therefore stand on a road, but only in its middle or between two carriageways.
 */
function isLampFootInLane(nearbyRoads: readonly NearbyRoad[], footY: number, isMedianLamp: boolean): boolean {
  const roadsAtFoot = nearbyRoads.filter(
    ({ y: roadY, spotInsideEdgeM }) => Math.abs(roadY - footY) < MIN_LEVEL_GAP_M && spotInsideEdgeM > LANE_INSET_M,
  );
  if (!isMedianLamp) return roadsAtFoot.length > 0;
  const isOnMedianOf = (road: NearbyRoad) =>
    isSpotOnCenterLine(road) || roadsAtFoot.some((other) => isSpotBetweenCarriageways(road, other));
  return !roadsAtFoot.every(isOnMedianOf);
}

function isSpotOnCenterLine({ toCenterX, toCenterZ, isOneWay }: NearbyRoad): boolean {
  const distanceToCenterLine = Math.hypot(toCenterX, toCenterZ);
  return !isOneWay && distanceToCenterLine < MEDIAN_HALF_WIDTH_M;
}

/**
 * Whether a spot lies on the median between two carriageways. Both are drawn so wide that they overlap there, so the
 * spot is about equally far inside the edges of both.
 */
function isSpotBetweenCarriageways(roadA: NearbyRoad, roadB: NearbyRoad): boolean {
  const areOnOppositeSides = roadA.toCenterX * roadB.toCenterX + roadA.toCenterZ * roadB.toCenterZ < 0;
  const isMidway = Math.abs(roadA.spotInsideEdgeM - roadB.spotInsideEdgeM) <= MEDIAN_HALF_WIDTH_M;
  return areOnOppositeSides && isMidway;
}

/**
 * Returns the road that a lamp lights, from the roads that pass its `roadCenter`: the one with the lamp's `roadId`, or
 * else the one whose height is nearest to `lampY`.
 */
function chooseRoadLitByLamp(nearbyRoads: readonly NearbyRoad[], lampY: number): NearbyRoad | undefined {
  const roadsThroughCenter = nearbyRoads.filter(
    ({ toCenterX, toCenterZ }) => Math.hypot(toCenterX, toCenterZ) < MAX_CENTER_OFFSET_M,
  );
  const roadsOfLamp = roadsThroughCenter.filter(({ isRoadOfLamp }) => isRoadOfLamp);
  const candidates = roadsOfLamp.length > 0 ? roadsOfLamp : roadsThroughCenter;
  let litRoad: NearbyRoad | undefined;
  for (const road of candidates) {
    if (!litRoad || Math.abs(road.y - lampY) < Math.abs(litRoad.y - lampY)) litRoad = road;
  }
  return litRoad;
}

/** Returns how far from a road's centre line a spot can be and still count as near the road. */
const getSearchDistance = ({ width }: RoadProfile): number => width / 2 + ARM_LENGTH_M;

/**
 * Adds a road's segments to the cells that they pass. `segmentsByCell` has only the cells near lamps, so all others are
 * skipped.
 */
function indexSegments(road: RoadProfile, roadIndex: number, segmentsByCell: SegmentsByCell): void {
  const { points } = road;
  const searchDistance = getSearchDistance(road);
  for (let segmentEnd = 1; segmentEnd < points.length; segmentEnd++) {
    const segmentBounds = boundsOf([points[segmentEnd - 1], points[segmentEnd]], searchDistance);
    visitCells(segmentBounds, (cellKey) => {
      const roadAndSegmentPairs = segmentsByCell.get(cellKey);
      roadAndSegmentPairs?.push(roadIndex, segmentEnd);
    });
  }
}

/**
 * Returns the roads near a spot. They are computed for one spot at a time, because those of all spots would fill the
 * memory.
 */
function findNearbyRoads(
  at: PlanPoint,
  segmentsByCell: SegmentsByCell,
  surfaces: readonly DrivingSurface[],
  roadIdOfLamp?: RoadSegment['id'],
): NearbyRoad[] {
  const [x, z] = at;
  const nearbyRoads: NearbyRoad[] = [];
  const roadAndSegmentPairs = segmentsByCell.get(getCellKey(at))!;
  for (let pair = 0; pair < roadAndSegmentPairs.length; pair += 2) {
    const profile = surfaces[roadAndSegmentPairs[pair]].profile!;
    const segmentEnd = roadAndSegmentPairs[pair + 1];
    const { points, elevations, width, id, oneway } = profile;
    const a = points[segmentEnd - 1];
    const b = points[segmentEnd];
    const searchDistance = getSearchDistance(profile);
    if (Math.abs(2 * x - a[0] - b[0]) > Math.abs(a[0] - b[0]) + 2 * searchDistance) continue; // rejects most segments
    if (Math.abs(2 * z - a[1] - b[1]) > Math.abs(a[1] - b[1]) + 2 * searchDistance) continue;
    const t = shareAtNearestPoint(a, b, x, z);
    const toCenterX = a[0] + (b[0] - a[0]) * t - x;
    const toCenterZ = a[1] + (b[1] - a[1]) * t - z;
    const squaredDistance = toCenterX * toCenterX + toCenterZ * toCenterZ;
    if (squaredDistance > searchDistance * searchDistance) continue;
    const rise = elevations[segmentEnd] - elevations[segmentEnd - 1];
    nearbyRoads.push({
      y: elevations[segmentEnd - 1] + rise * t,
      slope: rise / (distance(a, b) || 1),
      spotInsideEdgeM: width / 2 - Math.sqrt(squaredDistance),
      toCenterX,
      toCenterZ,
      isRoadOfLamp: id !== undefined && id === roadIdOfLamp,
      isOneWay: oneway === 'yes' || oneway === true || oneway === '-1',
    });
  }
  return nearbyRoads;
}

function visitSpots(spotsByCell: ReadonlyMap<number, Spot[]>, bounds: PlanBounds, visit: (spot: Spot) => void): void {
  const [minX, maxX, minZ, maxZ] = bounds;
  visitCells(bounds, (key) => {
    for (const spot of spotsByCell.get(key) ?? NONE) {
      const [x, z] = spot.at;
      if (x >= minX && x <= maxX && z >= minZ && z <= maxZ) visit(spot);
    }
  });
}

function visitCells([minX, maxX, minZ, maxZ]: PlanBounds, visit: (key: number) => void): void {
  for (let column = Math.floor(minX / CELL_M); column <= Math.floor(maxX / CELL_M); column++)
    for (let row = Math.floor(minZ / CELL_M); row <= Math.floor(maxZ / CELL_M); row++) visit(cellKey(column, row));
}

const NONE: readonly Spot[] = [];
const cellKey = (column: number, row: number): number => column * CELL_KEY_FACTOR + row;
const getCellKey = ([x, z]: PlanPoint): number => cellKey(Math.floor(x / CELL_M), Math.floor(z / CELL_M));
