import { createMovingFootprint, type Footprint } from '../../aircraft/placement/footprints';
import { footprintsOverlap } from '../../aircraft/placement/ground-obstacles';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import {
  boundsOf,
  distance,
  distanceToSegment,
  edgesOf,
  lerpPlanPoint,
  midpoint,
  type PlanPoint,
  type Polyline,
  segmentsOf,
  shareAtNearestPoint,
} from '../../core/plan';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { boxCorners, serviceFootprint } from '../routing/boxes';
import { createPavementMapInSlices } from '../routing/pavement-map';
import { boundsOverlapBox, createPlanCells } from '../routing/plan-cells';

export type ShuttleGround = Pick<AirportSceneData, 'aprons' | 'roads' | 'surfaceLayout'>;

type ShuttleDrivableArea = {
  contains(point: PlanPoint): boolean;
  /** Returns the nearest point on a service road. Returns the point itself if no road is near. */
  roadPoint(point: PlanPoint): PlanPoint;
};

/** Returns the footprint of something at a pose. Allocates nothing: each call overwrites the last result. */
export type FootprintFunction = (point: PlanPoint, yaw: number) => Footprint;
/** A segment of a service road. */
type RoadPiece = { a: PlanPoint; b: PlanPoint; halfWidthM: number };

/** Value of `model` in the footprints of ground vehicles. Those of aircraft have the aircraft type there. */
const GROUND_VEHICLE = 'SERVICE';
/** Size of a bus in the planning of routes. The real bus is longer. */
const PLANNED_BUS = { halfLength: 4.6, halfWidth: 1.4, minY: 0.2, maxY: 3.7 };
const CIRCLE_CORNERS = 12;
/**
 * Buses may use the service roads within `fromApronM` of an apron. Roads of unknown width are `usualM` wide, and none
 * counts as narrower than twice `minHalfWidthM`. A route that runs at most `snapsWithinM` beside a road is moved onto
 * it.
 */
const ROAD = { usualM: 6, minHalfWidthM: 2.5, fromApronM: 80, snapsWithinM: 8 };
/** Distance between the tested points on the outline of a footprint. */
const OUTLINE_STEP_M = 3;
/** Size of the grid cells that list the roads near a point. */
const CELL_M = 32;
const NO_FOOTPRINTS: readonly Footprint[] = [];
const NO_ROADS: readonly RoadPiece[] = [];

/** The build of an airport's drivable area. `area` is null until the last step is done. */
type AreaBuild = { area: ShuttleDrivableArea | null; steps: SlicedBuild<ShuttleDrivableArea> };

/** One build for each airport. All callers share it, so each of them continues it where the last one has stopped. */
const builds = new WeakMap<ShuttleGround, AreaBuild>();

function findOrStartBuild(data: ShuttleGround): AreaBuild {
  const existingBuild = builds.get(data);
  if (existingBuild) return existingBuild;
  const build = { area: null, steps: mapArea(data) };
  builds.set(data, build);
  return build;
}

/** Continues the build by one step. Returns the area if it is complete, otherwise null. */
function advanceAreaBuild(data: ShuttleGround): ShuttleDrivableArea | null {
  const build = findOrStartBuild(data);
  if (build.area) return build.area;
  const step = build.steps.next();
  if (step.done) build.area = step.value;
  return build.area;
}

/** Returns the area in which buses may drive: the aprons, and the service roads near them. */
function shuttleDrivableArea(data: ShuttleGround): ShuttleDrivableArea {
  let area = advanceAreaBuild(data);
  while (!area) area = advanceAreaBuild(data);
  return area;
}

/** Like `shuttleDrivableArea`, but in time slices. */
export function* createShuttleDrivableAreaInSlices(data: ShuttleGround): SlicedBuild<ShuttleDrivableArea> {
  let area = advanceAreaBuild(data);
  while (!area) {
    yield;
    area = advanceAreaBuild(data);
  }
  return area;
}

type Road = NonNullable<ShuttleGround['roads']>[number];

function isServiceRoadOnGround({ highway, service, earthwork, tunnel, bridge }: Road): boolean {
  const isServiceRoad = highway === 'service' && service !== 'parking_aisle';
  const isInTunnel = Boolean(tunnel) && tunnel !== 'no';
  return isServiceRoad && !earthwork && !bridge && !isInTunnel;
}

function* mapArea({ aprons, roads = [], surfaceLayout }: ShuttleGround): SlicedBuild<ShuttleDrivableArea> {
  const apronsWithHoles = surfaceLayout?.aprons.map(([points, ...holes]) => ({ points, holes }));
  const paving = yield* createPavementMapInSlices({ aprons: apronsWithHoles ?? aprons });
  const isOnApron = (point: PlanPoint) => paving.available && paving.point(point);
  const apronOutlines = aprons.map(({ points }) => ({ edges: edgesOf(points), bounds: boundsOf(points) }));
  function isNearApron(point: PlanPoint): boolean {
    if (isOnApron(point)) return true;
    const [x, z] = point;
    return apronOutlines.some(({ edges, bounds }) => {
      if (!boundsOverlapBox(bounds, x, z, ROAD.fromApronM)) return false;
      return edges.some(([a, b]) => distanceToSegment(a, b, x, z) <= ROAD.fromApronM);
    });
  }

  const roadCells = createPlanCells(CELL_M, (): RoadPiece[] => []);
  const roadsNear = (point: PlanPoint) => roadCells.at(point[0], point[1]) ?? NO_ROADS;
  for (const road of roads) {
    if (!isServiceRoadOnGround(road)) continue;
    const { points, width = ROAD.usualM } = road;
    const halfWidthM = Math.max(ROAD.minHalfWidthM, width / 2);
    for (const [a, b] of segmentsOf(points)) {
      if (!isNearApron(midpoint(a, b))) continue;
      const reachedCells = roadCells.overlapping(boundsOf([a, b], halfWidthM + ROAD.snapsWithinM));
      for (const cell of reachedCells) cell.push({ a, b, halfWidthM });
    }
    yield;
  }
  return {
    contains: (point) => isOnApron(point) || isOnRoad(point, roadsNear(point)),
    roadPoint: (point) => nearestPointOnRoad(point, roadsNear(point)) ?? point,
  };
}

function isOnRoad(point: PlanPoint, roads: readonly RoadPiece[]): boolean {
  for (const { a, b, halfWidthM } of roads) if (distanceToSegment(a, b, point[0], point[1]) <= halfWidthM) return true;
  return false;
}

/** Returns the nearest point on the centrelines of roads, or undefined if no road is near enough. */
function nearestPointOnRoad(point: PlanPoint, roads: readonly RoadPiece[]): PlanPoint | undefined {
  let nearestPoint: PlanPoint | undefined;
  let nearestM = Infinity;
  for (const { a, b, halfWidthM } of roads) {
    const pointOnRoad = lerpPlanPoint(a, b, shareAtNearestPoint(a, b, ...point));
    const distanceM = distance(pointOnRoad, point);
    const isNearEnough = distanceM <= halfWidthM + ROAD.snapsWithinM;
    if (!isNearEnough || distanceM >= nearestM) continue;
    nearestPoint = pointOnRoad;
    nearestM = distanceM;
  }
  return nearestPoint;
}

/** Returns a function that gives the footprint of a circle around any point. */
export function createCircleFootprintFunction(radius: number): FootprintFunction {
  const circleAt = createFootprintFunction(circleCorners(radius));
  return (point) => circleAt(point, 0);
}

function circleCorners(radius: number): PlanPoint[] {
  return Array.from({ length: CIRCLE_CORNERS }, (_, corner) => {
    const angle = (corner * 2 * Math.PI) / CIRCLE_CORNERS;
    return [radius * Math.cos(angle), radius * Math.sin(angle)];
  });
}

/**
 * Returns a function that gives the footprint of a bus at any pose, enlarged by `margin` on each side. By default,
 * `margin` is the distance that ground vehicles keep from each other.
 */
export const createBusFootprintFunction = (margin?: number): FootprintFunction =>
  createFootprintFunction(boxCorners(serviceFootprint([0, 0], 0, 'bus', margin)));

const busFootprintAt = createBusFootprintFunction(0);

/** Whether a bus at this pose touches none of the footprints. Allocates nothing. */
export function isBusClear(point: PlanPoint, yaw: number, others: readonly Footprint[]): boolean {
  const bus = busFootprintAt(point, yaw);
  for (const other of others) if (footprintsOverlap(bus, other)) return false;
  return true;
}

/** Whether a bus at this pose touches a footprint. Allocates nothing. */
export const busTouches = (point: PlanPoint, yaw: number, other: Footprint): boolean =>
  footprintsOverlap(busFootprintAt(point, yaw), other);

/** Returns a function that gives a footprint at any pose. The footprint has this outline and the height of a bus. */
function createFootprintFunction(outline: Polyline): FootprintFunction {
  const { minY, maxY } = PLANNED_BUS;
  const body = { polygon: outline, minY, maxY };
  const wheelArea = outline;
  const footprintFacing = createMovingFootprint(GROUND_VEHICLE, { parts: [body], wheels: wheelArea });
  return ([x, z], yaw) => {
    const directionX = Math.cos(yaw);
    const directionZ = -Math.sin(yaw);
    return footprintFacing(x, z, directionX, directionZ);
  };
}

/**
 * Returns a function that gives the footprint of a bus at any pose, in the size with which bus routes are planned
 * (`PLANNED_BUS`). It is enlarged by `margin` on each side.
 */
export function createPlannedBusFootprintFunction(margin = 0): FootprintFunction {
  const halfLength = PLANNED_BUS.halfLength + margin;
  const halfWidth = PLANNED_BUS.halfWidth + margin;
  return createFootprintFunction([
    [-halfLength, -halfWidth],
    [halfLength, -halfWidth],
    [halfLength, halfWidth],
    [-halfLength, halfWidth],
  ]);
}

/** Returns the footprint with which bus routes are planned, as a new record. With `radius`, it is a circle. */
export function shuttleEnvelope(point: PlanPoint, yaw = 0, radius?: number): Footprint {
  const footprintAt =
    radius === undefined ? createPlannedBusFootprintFunction() : createCircleFootprintFunction(radius);
  return footprintAt(point, yaw);
}

const plannedBusFootprintAt = createPlannedBusFootprintFunction();

/**
 * Whether a bus can be at a pose. It must be on the drivable area, and clear of buildings and of `occupied`. Tests the
 * footprint that `footprintAt` returns: by default, the one with which routes are planned. Allocates nothing.
 */
export function isShuttlePoseClear(
  data: ShuttleGround,
  standLayout: Pick<StandPlacer, 'clear'>,
  point: PlanPoint,
  yaw: number,
  occupied = NO_FOOTPRINTS,
  footprintAt = plannedBusFootprintAt,
): boolean {
  const footprint = footprintAt(point, yaw);
  const isDrivable = isOutlineInside(shuttleDrivableArea(data), footprint.parts[0].polygon);
  return isDrivable && standLayout.clear(footprint, occupied);
}

const sample: [number, number] = [0, 0];

/** Whether a polygon lies inside the drivable area. Tests points every few metres along its edges. */
function isOutlineInside(area: ShuttleDrivableArea, polygon: Polyline): boolean {
  let from = polygon[polygon.length - 1];
  for (let corner = 0; corner < polygon.length; corner++) {
    const to = polygon[corner];
    const dx = to[0] - from[0];
    const dz = to[1] - from[1];
    const steps = Math.max(1, Math.ceil(Math.sqrt(dx * dx + dz * dz) / OUTLINE_STEP_M));
    for (let step = 0; step < steps; step++) {
      sample[0] = from[0] + (dx * step) / steps;
      sample[1] = from[1] + (dz * step) / steps;
      if (!area.contains(sample)) return false;
    }
    from = to;
  }
  return true;
}
