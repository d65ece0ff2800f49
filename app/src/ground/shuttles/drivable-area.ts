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
  projectOntoSegment,
  segmentsOf,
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

/** Returns the footprint of a vehicle at a pose. Allocates nothing: each call overwrites the last result. */
export type PlaceFootprint = (point: PlanPoint, yaw: number) => Footprint;
/** A segment of a service road. `radius` is half the road's width. */
type RoadPiece = { a: PlanPoint; b: PlanPoint; radius: number };

/** Size of a bus in the planning of routes. The real bus is longer. */
const BUS = { halfLength: 4.6, halfWidth: 1.4, minY: 0.2, maxY: 3.7 };
const CIRCLE_CORNERS = 12;
/**
 * Buses may use the service roads within `fromApronM` of an apron. `usualM` is the width of roads whose width is not
 * known. A route that runs beside a road, at most `attractsWithinM` away from it, is moved onto the road.
 */
const ROAD = { usualM: 6, minRadiusM: 2.5, fromApronM: 80, attractsWithinM: 8 };
const OUTLINE_STEP_M = 3;
const CELL_M = 32;
const NO_FOOTPRINTS: readonly Footprint[] = [];

/** The drivable area of an airport, and the steps that build it. `area` is null until the last step. */
type AreaBuild = { area: ShuttleDrivableArea | null; steps: SlicedBuild<ShuttleDrivableArea> };

/** One build for each airport. All callers share it. */
const builds = new WeakMap<ShuttleGround, AreaBuild>();

function startBuild(data: ShuttleGround): AreaBuild {
  const build = { area: null, steps: mapArea(data) };
  builds.set(data, build);
  return build;
}

/** Builds the area of an airport by one step, and returns it when it is complete. */
function advanceBuild(data: ShuttleGround): ShuttleDrivableArea | null {
  const build = builds.get(data) ?? startBuild(data);
  if (build.area) return build.area;
  const step = build.steps.next();
  if (step.done) build.area = step.value;
  return build.area;
}

/** Returns the area in which buses may drive: the aprons, and the service roads near them. */
function shuttleDrivableArea(data: ShuttleGround): ShuttleDrivableArea {
  for (;;) {
    const area = advanceBuild(data);
    if (area) return area;
  }
}

/** Like `shuttleDrivableArea`, but in time slices. */
export function* createShuttleDrivableAreaInSlices(data: ShuttleGround): SlicedBuild<ShuttleDrivableArea> {
  for (;;) {
    const area = advanceBuild(data);
    if (area) return area;
    yield;
  }
}

const isOpenServiceRoad = ({
  highway,
  service,
  earthwork,
  tunnel,
  bridge,
}: NonNullable<ShuttleGround['roads']>[number]): boolean =>
  highway === 'service' && service !== 'parking_aisle' && !earthwork && !bridge && (!tunnel || tunnel === 'no');

function* mapArea({ aprons, roads = [], surfaceLayout }: ShuttleGround): SlicedBuild<ShuttleDrivableArea> {
  const paving = yield* createPavementMapInSlices({
    aprons: surfaceLayout?.aprons.map(([points, ...holes]) => ({ points, holes })) ?? aprons,
  });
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

  const cells = createPlanCells(CELL_M, (): RoadPiece[] => []);
  for (const road of roads) {
    if (!isOpenServiceRoad(road)) continue;
    const { points, width = ROAD.usualM } = road;
    const radius = Math.max(ROAD.minRadiusM, width / 2);
    for (const [a, b] of segmentsOf(points)) {
      if (!isNearApron(midpoint(a, b))) continue;
      const reachedCells = cells.overlapping(boundsOf([a, b], radius + ROAD.attractsWithinM));
      for (const cell of reachedCells) cell.push({ a, b, radius });
    }
    yield;
  }

  function contains(point: PlanPoint): boolean {
    if (isOnApron(point)) return true;
    const roadsInCell = cells.at(point[0], point[1]);
    if (!roadsInCell) return false;
    for (const { a, b, radius } of roadsInCell) if (distanceToSegment(a, b, point[0], point[1]) <= radius) return true;
    return false;
  }

  return {
    contains,
    roadPoint(point) {
      let nearest = point;
      let nearestM = Infinity;
      for (const { a, b, radius } of cells.at(...point) ?? []) {
        const pointOnRoad = lerpPlanPoint(a, b, projectOntoSegment(a, b, ...point));
        const distanceM = distance(pointOnRoad, point);
        if (distanceM > radius + ROAD.attractsWithinM || distanceM >= nearestM) continue;
        nearest = pointOnRoad;
        nearestM = distanceM;
      }
      return nearest;
    },
  };
}

/** Creates a function that returns a circular footprint around a point. */
export function createCircleFootprint(radius: number): PlaceFootprint {
  const footprintAt = createFootprint(circleCorners(radius));
  return (point) => footprintAt(point, 0);
}

function circleCorners(radius: number): PlanPoint[] {
  return Array.from({ length: CIRCLE_CORNERS }, (_, corner) => {
    const angle = (corner * 2 * Math.PI) / CIRCLE_CORNERS;
    return [radius * Math.cos(angle), radius * Math.sin(angle)];
  });
}

/**
 * Creates a function that returns the footprint of a bus in its real length, enlarged by `margin` on each side. By
 * default, `margin` is the distance that ground vehicles keep from each other. Routes are planned with a shorter
 * footprint (`createShortBusFootprint`).
 */
export const createBusFootprint = (margin?: number): PlaceFootprint =>
  createFootprint(boxCorners(serviceFootprint([0, 0], 0, 'bus', margin)));

const busFootprint = createBusFootprint(0);

/** Whether a bus at this pose touches none of the footprints. Allocates nothing. */
export function isBusClear(point: PlanPoint, yaw: number, others: readonly Footprint[]): boolean {
  const footprint = busFootprint(point, yaw);
  for (const other of others) if (footprintsOverlap(footprint, other)) return false;
  return true;
}

/** Whether a bus at this pose touches a footprint. Allocates nothing. */
export const busTouches = (point: PlanPoint, yaw: number, other: Footprint): boolean =>
  footprintsOverlap(busFootprint(point, yaw), other);

/** Creates a function that moves a polygon to a pose, and returns it as a footprint with the height of a bus. */
function createFootprint(polygon: Polyline): PlaceFootprint {
  const { minY, maxY } = BUS;
  const placeFootprint = createMovingFootprint('SERVICE', { parts: [{ polygon, minY, maxY }], wheels: polygon });
  return ([x, z], yaw) => placeFootprint(x, z, Math.cos(yaw), -Math.sin(yaw));
}

/**
 * Creates a function that returns the footprint with which bus routes are planned, enlarged by `margin` on each side. It
 * is shorter than the real bus.
 */
export function createShortBusFootprint(margin = 0): PlaceFootprint {
  const halfLength = BUS.halfLength + margin;
  const halfWidth = BUS.halfWidth + margin;
  return createFootprint([
    [-halfLength, -halfWidth],
    [halfLength, -halfWidth],
    [halfLength, halfWidth],
    [-halfLength, halfWidth],
  ]);
}

/** Returns the footprint with which bus routes are planned, as a new record. With `radius`, it is a circle. */
export function shuttleEnvelope(point: PlanPoint, yaw = 0, radius?: number): Footprint {
  const footprintAt = radius === undefined ? createShortBusFootprint() : createCircleFootprint(radius);
  return footprintAt(point, yaw);
}

const shortBusFootprint = createShortBusFootprint();

/**
 * Whether a bus can be at a pose. It must be on the drivable area, and clear of buildings and of `occupied`. With
 * `footprintAt`, another footprint is tested instead of that of a bus. Allocates nothing.
 */
export function isShuttlePoseClear(
  data: ShuttleGround,
  standLayout: Pick<StandPlacer, 'clear'>,
  point: PlanPoint,
  yaw: number,
  occupied = NO_FOOTPRINTS,
  footprintAt = shortBusFootprint,
): boolean {
  const footprint = footprintAt(point, yaw);
  const isDrivable = isOutlineInside(shuttleDrivableArea(data), footprint.parts[0].polygon);
  return isDrivable && standLayout.clear(footprint, occupied);
}

const sample: [number, number] = [0, 0];

/** Tests points every few metres along the edges of a polygon. */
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
