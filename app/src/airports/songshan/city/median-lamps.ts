import type { Object3D } from 'three';
import { groupBy } from '../../../core/group-by';
import {
  distance,
  lerpPlanPoint,
  midpoint,
  offsetPoint,
  type PlanPoint,
  type PointOnLine,
  type Polyline,
  pointsAlongPolyline,
  rangeInclusive,
  segmentsOf,
  shareAtNearestPoint,
} from '../../../core/plan';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { type LampToPlace, placeLampsInSlices } from '../../../scene/blocks/lights/lamp-places';
import { buildRoadLampSteps, type RoadLampNetwork, type RoadLampSite } from '../../../scene/blocks/lights/road-lamps';
import { isInTunnel } from '../../../scene/blocks/roads/surface-sampler';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { RoadLightingTrack } from '../scene-data';
import { stitchRoadNetwork } from './road-network';
import { createProximity, createSpatialIndex } from './spatial-index';

export type MedianLampSite = {
  x: number;
  y: number;
  z: number;
  dx: number;
  dz: number;
  /** Identifies the median, if the road has several. */
  medianRow?: string;
  /** Where the lamp stands if there is no room for it at its first position. */
  alternativePoint?: PlanPoint;
};

const ARTERIAL = { minWidthM: 12, named: /路|大道/, fast: /高速|快速|國道|匝道/ };
/** This road is mapped as three parallel carriageways. Between each and the next lies a median. */
const DUNHUA = {
  name: '敦化北路',
  medianCount: 2,
  lampsZ: rangeInclusive(850, 2390, 70),
  sameCarriagewayM: 8,
  carriagewayGapM: { min: 18, max: 42 },
};
const SPACING_M = { first: 32, every: 80, min: 60 };
const TWIN = { cellM: 80, reachM: 42, parallelCos: 0.94, minWidths: 0.7 };
// a road mapped as a single carriageway has a median only if it is at least this wide
const MIN_SINGLE_ROAD_WIDTH_M = 20;
const CLEAR_M = { bridgeEnd: 105, junction: 18, viaduct: 6 };
const LIT_CITY = { center: [0, 260], radiusM: 6000, highestGroundM: 2 } as const;
const RAISED_TRACK_M = 3;
const LAMP_FOOT_LIFT_M = 0.12;
const ARM_TO_ROAD_M = 8;
const HEIGHT_M = 9;

type Segment = { name: string; from: PlanPoint; to: PlanPoint; length: number };

const listSegments = ({ points, name = '' }: RoadSegment): Segment[] =>
  segmentsOf(points).map(([from, to]) => ({ name, from, to, length: distance(from, to) }));
const endsOf = ({ points }: RoadSegment) => [points[0], points.at(-1)!];
const junctionKey = ([x, z]: PlanPoint) => Math.round(x * 10) * 2 ** 20 + Math.round(z * 10);

/**
 * Plans the double-armed lamps on the medians of arterial roads. Dunhua North Road is planned first, and the lamps of
 * other roads keep a distance from its lamps.
 */
export function* planMedianLampSitesInSlices(
  roads: readonly RoadSegment[],
  heightAt: GroundHeight,
  tracks: readonly RoadLightingTrack[] = [],
): SlicedBuild<MedianLampSite[]> {
  const openRoads = roads
    .filter((road) => !isInTunnel(road) && road.points.length > 1)
    // Houses or a viaduct can make a carriageway narrower, but they don't move its median. So its usual width is used.
    .map((road) => (road.oneway && road.usualWidth ? { ...road, width: road.usualWidth } : road));
  const streets = openRoads.filter(({ bridge }) => !bridge);
  const arterials = streets.filter(
    ({ width = 0, name = '' }) => width >= ARTERIAL.minWidthM && ARTERIAL.named.test(name) && !ARTERIAL.fast.test(name),
  );
  const byName = groupBy(arterials, ({ name }) => name);
  const sites = planDunhuaMedianLamps((byName.get(DUNHUA.name) ?? []).flatMap(listSegments), heightAt);

  const isJunction = createJunctionTest(streets);
  const bridgeEnds = createProximity(CLEAR_M.bridgeEnd, openRoads.filter(({ bridge }) => bridge).flatMap(endsOf));
  const raisedTracks = tracks.flatMap(({ points }) => points).filter(([, y]) => y > RAISED_TRACK_M);
  const viaducts = createProximity(
    CLEAR_M.viaduct,
    raisedTracks.map(([x, , z]): PlanPoint => [x, z]),
  );
  const occupied = createProximity(
    SPACING_M.min,
    sites.map(({ x, z }): PlanPoint => [x, z]),
  );
  yield;
  const segments = createSpatialIndex<Segment>(TWIN.cellM, TWIN.reachM);
  for (const segment of arterials.flatMap(listSegments)) {
    segments.add({ item: segment, from: segment.from, to: segment.to });
  }
  const isInLitCity = (x: number, z: number) =>
    distance(LIT_CITY.center, [x, z]) <= LIT_CITY.radiusM && heightAt(x, z) <= LIT_CITY.highestGroundM;

  /** Returns the middle of the median beside a point of a road, or undefined if the road has no median there. */
  function findMedian(roadPosition: PointOnLine, streetName: string, roadWidth: number): PlanPoint | undefined {
    const { point: roadPoint } = roadPosition;
    const sameStreet = segments.at(...roadPoint).filter(({ name }) => name === streetName);
    const oppositePoint = findOppositeCarriageway(sameStreet, roadPosition, roadWidth);
    if (oppositePoint) return midpoint(roadPoint, oppositePoint);
    return roadWidth >= MIN_SINGLE_ROAD_WIDTH_M ? roadPoint : undefined;
  }

  /**
   * Adds a lamp on the median beside a point of a road, or at the kerb if a viaduct covers the median. Adds none if the
   * road has no median there, or if the lamp would not stand clear.
   */
  function addLamp(roadPosition: PointOnLine, streetName: string, roadWidth: number): void {
    const medianPoint = findMedian(roadPosition, streetName, roadWidth);
    if (!medianPoint) return;
    const { point: roadPoint, direction, from, to } = roadPosition;
    const isNearJunction = [from, to].some((end) => isJunction(end) && distance(end, roadPoint) < CLEAR_M.junction);
    if (isNearJunction || bridgeEnds.isNear(...medianPoint) || !isInLitCity(...medianPoint)) return;

    const medianToKerb = distance(medianPoint, roadPoint) + roadWidth / 2 + 1;
    const kerbPoint = offsetPoint(medianPoint, direction, 0, medianToKerb);
    const hasViaductAbove = viaducts.isNear(...medianPoint);
    const lampPoint = hasViaductAbove ? kerbPoint : medianPoint;
    if (!isInLitCity(...lampPoint) || occupied.isNear(...lampPoint)) return;
    occupied.add(lampPoint);
    const [x, z] = lampPoint;
    const y = heightAt(x, z) + LAMP_FOOT_LIFT_M;
    sites.push({ x, y, z, dx: direction[0], dz: direction[1], alternativePoint: kerbPoint });
  }

  for (const [name, pieces] of byName) {
    yield;
    for (const { points, width } of stitchRoadNetwork(pieces).paths) {
      for (const roadPosition of pointsAlongPolyline(points, SPACING_M.first, SPACING_M.every))
        addLamp(roadPosition, name, width);
    }
  }
  return sites;
}

/** A junction is a point where more than two roads end. */
function createJunctionTest(streets: readonly RoadSegment[]): (point: PlanPoint) => boolean {
  const roadEndCounts = new Map<number, number>();
  for (const key of streets.flatMap(endsOf).map(junctionKey)) roadEndCounts.set(key, (roadEndCounts.get(key) ?? 0) + 1);
  return (point) => (roadEndCounts.get(junctionKey(point)) ?? 0) > 2;
}

/** Returns the nearest point of the opposite carriageway, which has the same name and runs parallel. */
function findOppositeCarriageway(
  sameStreet: readonly Segment[],
  { point: roadPoint, direction: [dx, dz] }: PointOnLine,
  width: number,
): PlanPoint | undefined {
  let oppositePoint: PlanPoint | undefined;
  let shortestDistance: number = TWIN.reachM;
  for (const { from, to, length } of sameStreet) {
    const lengthAlongRoad = Math.abs((to[0] - from[0]) * dx + (to[1] - from[1]) * dz);
    const isParallel = length >= 1 && lengthAlongRoad >= TWIN.parallelCos * length;
    if (!isParallel) continue;
    const point = lerpPlanPoint(from, to, shareAtNearestPoint(from, to, ...roadPoint));
    const distanceAcross = Math.abs((point[1] - roadPoint[1]) * dx - (point[0] - roadPoint[0]) * dz);
    const distanceM = distance(point, roadPoint);
    const isSameCarriageway = distanceAcross < TWIN.minWidths * width;
    if (isSameCarriageway || distanceM > shortestDistance) continue;
    oppositePoint = point;
    shortestDistance = distanceM;
  }
  return oppositePoint;
}

function planDunhuaMedianLamps(segments: readonly Segment[], heightAt: GroundHeight): MedianLampSite[] {
  const { min, max } = DUNHUA.carriagewayGapM;
  return DUNHUA.lampsZ.flatMap((z) => {
    const neighbouringCarriageways = segmentsOf(findCarriagewaysAt(z, segments));
    const haveUsualGaps = neighbouringCarriageways.every(([west, east]) => {
      const gap = east.x - west.x;
      return gap >= min && gap <= max;
    });
    if (neighbouringCarriageways.length !== DUNHUA.medianCount || !haveUsualGaps) return [];
    return neighbouringCarriageways.flatMap(([west, east], medianIndex) => {
      const [x, dx, dz] = [(west.x + east.x) / 2, (west.dx + east.dx) / 2, (west.dz + east.dz) / 2];
      const ground = heightAt(x, z);
      if (ground > LIT_CITY.highestGroundM) return [];
      return [{ x, y: ground + LAMP_FOOT_LIFT_M, z, dx, dz, medianRow: `dunhua-${medianIndex}` }];
    });
  });
}

/**
 * Returns the carriageways that cross the line of this `z`, from west to east: the x of each crossing, and the
 * carriageway's direction as a unit vector that points south.
 */
function findCarriagewaysAt(z: number, segments: readonly Segment[]): { x: number; dx: number; dz: number }[] {
  const carriageways: { x: number; dx: number; dz: number }[] = [];
  for (const { from, to, length } of segments) {
    const [north, south] = from[1] < to[1] ? [from, to] : [to, from];
    const [dx, dz] = [(south[0] - north[0]) / length, (south[1] - north[1]) / length];
    const runsNorthSouth = dz >= Math.abs(dx);
    const crossesLine = north[1] <= z && z < south[1];
    if (!runsNorthSouth || !crossesLine) continue;
    const x = north[0] + ((z - north[1]) * dx) / dz;
    const isKnown = carriageways.some((known) => Math.abs(known.x - x) < DUNHUA.sameCarriagewayM);
    if (!isKnown) carriageways.push({ x, dx, dz });
  }
  return carriageways.sort((one, other) => one.x - other.x);
}

/** `group` must contain the city's roads already: lamps are placed clear of them. */
export function* buildMedianLampsInSlices(
  group: Object3D,
  roads: readonly RoadSegment[],
  heightAt: GroundHeight,
  tracks: readonly RoadLightingTrack[] = [],
  houses: readonly Polyline[] = [],
): SlicedBuild<RoadLampNetwork> {
  const sites = yield* planMedianLampSitesInSlices(roads, heightAt, tracks);
  const lampsToPlace = sites.map(
    ({ x, y, z, alternativePoint }): LampToPlace => ({
      candidates: alternativePoint ? [[x, z], alternativePoint] : [[x, z]],
      y,
      height: HEIGHT_M,
      onMedian: true,
    }),
  );
  const placements = yield* placeLampsInSlices(lampsToPlace, { roads: group, houses });
  const lamps = sites.flatMap((site, i) => {
    const placement = placements[i];
    if (!placement) return [];
    const [x, z] = placement.foot;
    return createLampSite({ ...site, x, y: heightAt(x, z) + LAMP_FOOT_LIFT_M, z });
  });
  const network = yield* buildRoadLampSteps(group, lamps);
  network.root.name = 'City arterial median curved LED lamps';
  return network;
}

function createLampSite({ x, y, z, dx, dz, medianRow }: MedianLampSite): RoadLampSite {
  const length = Math.hypot(dx, dz);
  const [ux, uz] = [dx / length, dz / length];
  const [roadX, roadZ] = offsetPoint([x, z], [ux, uz], 0, ARM_TO_ROAD_M);
  return {
    position: [x, y, z],
    center: [roadX, y, roadZ],
    direction: [ux, uz],
    width: 2 * ARM_TO_ROAD_M,
    height: HEIGHT_M,
    slope: 0,
    doubleArm: true,
    sourceRoad: medianRow ?? 'reviewed-city-median',
  };
}
