import {
  distance,
  distancesAlong,
  distanceToSegment,
  type PlanPoint,
  type Polyline,
  polylineLength,
} from '../../../core/plan';
import type { Runway } from '../runway/runways';
import { buildDepartureSegments } from './departure-segments';
import type { DepartureRoute, RouteStation, StandPose } from './planner';
import { type NetworkLink, searchPushbackRoutes, searchRoute } from './route-search';
import {
  curvatureAt,
  directionAt,
  hasGentleBends,
  limitSpeedsForBraking,
  maxBendSpeed,
  roundCorners,
  yawOfDirection,
} from './route-stations';
import type { TaxiNode } from './taxi-graph';
import type { ClearanceTest, SearchPause, TaxiGround } from './taxi-ground';

const PUSHED_STRAIGHT_M = 12;
const PUSH_ENDS = { reachM: 260, max: 12 };
/** Where aircraft hold before their take-off: beside a runway, near one of its ends. */
const HOLDING_POINT = {
  minFromRunwayEdgeM: 35,
  maxFromRunwayM: 220,
  minFromTakeOffStartM: -40,
  maxFromTakeOffStartM: 350,
};
const NOSE_ALIGNMENT = 0.8;
const TURN_BACK_COSINE = -0.95;
const PUSH_WEIGHT = 4;
const LIMIT_MPS = { pushback: 1.8, taxi: 7 };
const BRAKE_MPS2 = 0.8;
const MIN_BEND_M = 1;

const PAUSE = {
  beforePushbackLinks: { phase: 'shared-start-links' },
  beforeHoldingPoints: { phase: 'shared-holds' },
  beforeNode: { phase: 'shared-hold-node' },
  beforeRoute: { phase: 'shared-candidate' },
  beforeRoutePoint: { phase: 'shared-route-clearance' },
} satisfies Record<string, SearchPause>;

type DepartureSearch = {
  layout: StandPose;
  model: string;
  /** The yaw of current take-offs. Without it, either end of a runway will do. */
  takeOffYaw?: number | null;
  /** Designator of the preferred runway. If no route leads there, another runway is used. */
  takeOffRunway?: string | undefined;
  /** Returns the test with which a search skips taxiways that are not clear. Called before each search. */
  getClearanceTest(): ClearanceTest;
};

export function createDepartureRoutes(ground: TaxiGround, isLegacyMap: boolean) {
  const allowsTurningBack = isLegacyMap;

  return function* planDepartureInSlices(search: DepartureSearch): Generator<SearchPause, DepartureRoute | null> {
    const route = yield* findShortestRoute(search);
    if (route || !search.takeOffRunway) return route;
    const searchToAnyRunway = { ...search, takeOffRunway: undefined };
    return yield* findShortestRoute(searchToAnyRunway);
  };

  /**
   * Finds the shortest route from a stand to a holding point: a pushback, and then taxiing. Each metre of pushback
   * counts as several metres, so that pushbacks stay short.
   */
  function* findShortestRoute({
    layout,
    model,
    takeOffYaw = null,
    takeOffRunway,
    getClearanceTest,
  }: DepartureSearch): Generator<SearchPause, DepartureRoute | null> {
    const starts = yield* findPushbackLinks(layout, model);
    const holds = starts.length ? yield* findHoldingPoints(takeOffYaw, takeOffRunway) : [];
    if (!holds.length) return null;

    const pushbacks = yield* searchPushbackRoutes({ graph: ground, starts, isClear: getClearanceTest() });
    const distanceFromStand = ({ end }: { end: TaxiNode }) => distance(end.point, [...layout.center]);
    const nearest = pushbacks
      .filter((pushback) => distanceFromStand(pushback) <= PUSH_ENDS.reachM)
      .sort((left, right) => distanceFromStand(left) - distanceFromStand(right))
      .slice(0, PUSH_ENDS.max);
    let best: DepartureRoute | null = null;
    for (const pushback of nearest) {
      yield PAUSE.beforeRoute;
      const pushPath = roundCorners([...pushback.start.path, ...pushback.points], { keepRepeats: isLegacyMap });
      const pushLength = polylineLength(pushPath);
      // Skips pushbacks that are so long that the whole route could not be better than the best one found before.
      if (pushPath.length < 3 || (best && pushLength * (1 + PUSH_WEIGHT) >= best.score)) continue;
      if (!(yield* checkDrivable(pushPath, model, { reverse: true }))) continue;

      const taxiRoute = yield* searchRoute({
        graph: ground,
        starts: findTaxiStarts(pushback.end, pushPath),
        targets: holds,
        isClear: getClearanceTest(),
      });
      if (!taxiRoute) continue;
      const taxiPath = roundCorners([...taxiRoute.start.path, ...taxiRoute.points], { keepRepeats: isLegacyMap });
      if (taxiPath.length < 2) continue;
      const score = pushLength + polylineLength(taxiPath) + PUSH_WEIGHT * pushLength;
      const isBest = !best || score < best.score;
      if (!isBest) continue;
      yield PAUSE.beforeRoute;
      const stations = buildStations(pushPath, taxiPath, layout);
      const length = stations[stations.length - 1].distance;
      const runway = taxiRoute.target.runway ?? '';
      const route: DepartureRoute = { score, stations, length, pushLength, runway, distance: 0, speed: 0 };
      yield PAUSE.beforeRoute;
      // Skips routes with a bend that is too sharp to drive, however short they are.
      if (!buildDepartureSegments(route).segments) continue;
      if (yield* checkDrivable(taxiPath, model, { reverse: false })) best = route;
    }
    return best;
  }

  function* findPushbackLinks({ center, u: heading }: StandPose, model: string): Generator<SearchPause, NetworkLink[]> {
    yield PAUSE.beforePushbackLinks;
    const stand: PlanPoint = [...center];
    const pushedBack: PlanPoint = [
      stand[0] - heading[0] * PUSHED_STRAIGHT_M,
      stand[1] - heading[1] * PUSHED_STRAIGHT_M,
    ];
    if (!(yield* ground.checkLineClear(model, stand, pushedBack, { reverse: true }))) return [];
    const nearbySegments = yield* ground.findReachableSegments(model, pushedBack, { reverse: true });
    const cheapestLinks = new Map<TaxiNode, NetworkLink>();
    for (const { segment, point: nearestPoint, distance: distanceToLine } of nearbySegments) {
      for (const node of [segment.a, segment.b]) {
        const cost = distanceToLine + distance(nearestPoint, node.point);
        const path = [stand, pushedBack, nearestPoint];
        const isCheapest = cost < (cheapestLinks.get(node)?.cost ?? Infinity);
        if (isCheapest && hasGentleBends([...path, node.point])) cheapestLinks.set(node, { node, cost, path });
      }
    }
    return [...cheapestLinks.values()];
  }

  function* findHoldingPoints(takeOffYaw: number | null, takeOffRunway = ''): Generator<SearchPause, NetworkLink[]> {
    yield PAUSE.beforeHoldingPoints;
    const holdingPoints: NetworkLink[] = [];
    for (const node of ground.nodes) {
      yield PAUSE.beforeNode;
      if (!node.onTaxiway || node.runway) continue;
      for (const runway of ground.runways) {
        const { name = '' } = runway;
        if (!name.includes(takeOffRunway) || !isHoldingPoint(node.point, runway, takeOffYaw)) continue;
        holdingPoints.push({ node, cost: 0, path: [], runway: name });
      }
    }
    return holdingPoints;
  }

  /** Where taxiing can begin after the pushback: on the taxiways that lie ahead of the nose. */
  function findTaxiStarts(end: TaxiNode, pushPath: Polyline): NetworkLink[] {
    const [previousPoint, lastPoint] = pushPath.slice(-2);
    const length = distance(lastPoint, previousPoint);
    const [noseX, noseZ] = [(previousPoint[0] - lastPoint[0]) / length, (previousPoint[1] - lastPoint[1]) / length];
    return end.edges
      .filter(({ to, segment, ux, uz }) => {
        return to.onTaxiway && !segment.crossesRunway && ux * noseX + uz * noseZ > NOSE_ALIGNMENT;
      })
      .map((edge) => ({ node: edge.to, cost: edge.segment.length, path: [end.point] }));
  }

  function* checkDrivable(
    points: Polyline,
    model: string,
    { reverse }: { reverse: boolean },
  ): Generator<SearchPause, boolean> {
    const facing = reverse ? -1 : 1;
    for (let index = 0; index < points.length; index++) {
      yield PAUSE.beforeRoutePoint;
      if (!allowsTurningBack && isTurningBack(points, index)) return false;
      const [x, z] = points[index];
      const [ux, uz] = directionAt(points, index);
      if (!ground.isPaved(x, z) || ground.runwayAt(x, z)) return false;
      if (!ground.isClear(model, x, z, ux * facing, uz * facing)) return false;
    }
    return true;
  }
}

/** Whether a point lies beside a runway, near the end from which aircraft take off. */
function isHoldingPoint(point: PlanPoint, runway: Runway, takeOffYaw: number | null): boolean {
  if (!isBesideRunway(point, runway)) return false;
  const alongRunwayM = distanceFromTakeOffStart(point, runway, takeOffYaw);
  return alongRunwayM >= HOLDING_POINT.minFromTakeOffStartM && alongRunwayM <= HOLDING_POINT.maxFromTakeOffStartM;
}

function isBesideRunway([x, z]: PlanPoint, { points: [from, to], width = 0 }: Runway): boolean {
  const distanceM = distanceToSegment(from, to, x, z);
  return distanceM >= width / 2 + HOLDING_POINT.minFromRunwayEdgeM && distanceM <= HOLDING_POINT.maxFromRunwayM;
}

/**
 * Returns how far along a runway a point lies from the end where take-offs begin. If their direction is unknown, the
 * end nearer to the point is assumed.
 */
function distanceFromTakeOffStart(
  [x, z]: PlanPoint,
  { points: [from, to] }: Runway,
  takeOffYaw: number | null,
): number {
  const length = distance(from, to);
  const fromFirstEndM = ((x - from[0]) * (to[0] - from[0]) + (z - from[1]) * (to[1] - from[1])) / length;
  const fromLastEndM = length - fromFirstEndM;
  if (takeOffYaw === null) return Math.min(fromFirstEndM, fromLastEndM);
  const beginsAtFirstEnd = (to[0] - from[0]) * Math.cos(takeOffYaw) - (to[1] - from[1]) * Math.sin(takeOffYaw) > 0;
  return beginsAtFirstEnd ? fromFirstEndM : fromLastEndM;
}

function isTurningBack(points: Polyline, index: number): boolean {
  if (!index || index === points.length - 1) return false;
  const [before, point, after] = [points[index - 1], points[index], points[index + 1]];
  const [ux, uz, vx, vz] = [point[0] - before[0], point[1] - before[1], after[0] - point[0], after[1] - point[1]];
  return ux * vx + uz * vz < TURN_BACK_COSINE * Math.hypot(ux, uz) * Math.hypot(vx, vz);
}

function buildStations(pushPath: Polyline, taxiPath: Polyline, { yaw }: StandPose): RouteStation[] {
  const points = [...pushPath, ...taxiPath.slice(1)];
  const stations: RouteStation[] = [];
  const distances = distancesAlong(points);
  for (let index = 0; index < points.length; index++) {
    const reverse = index < pushPath.length;
    // At the end of the pushback, the aircraft points along the last pushed section. It has not begun to turn towards
    // the taxi route.
    const [dx, dz] = reverse ? directionAt(pushPath, index) : directionAt(points, index);
    const isInner = !reverse && index < points.length - 1;
    const limit = isInner ? maxBendSpeed(curvatureAt(points, index, MIN_BEND_M)) : Infinity;
    stations.push({
      point: points[index],
      distance: distances[index],
      yaw: reverse ? yawOfDirection([-dx, -dz]) : yawOfDirection([dx, dz]),
      limit: Math.min(limit, reverse ? LIMIT_MPS.pushback : LIMIT_MPS.taxi),
      reverse,
    });
  }
  stations[0].yaw = yaw;
  limitSpeedsForBraking(stations, BRAKE_MPS2);
  return stations;
}
