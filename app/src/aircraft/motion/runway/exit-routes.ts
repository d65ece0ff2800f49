/*
 * Works out how a landing aircraft gets from its present pose to the touchdown, along the runway,
 * off at a turn-off and onward over the taxiways, as a list of stations with speed limits. The
 * landing is predicted first. Turn-offs with enough braking distance are then tried in order of
 * preference, and the first one whose route can be built and passes the caller's `accept` wins.
 * Positions on the runway count from the threshold, but station distances count from the aircraft,
 * so the two must not be mixed. No state is kept here between calls.
 */
import { distance, distancesAlong, type PlanPoint, type Polyline } from '../../../core/plan';
import { aircraftProfileFor } from '../../types/profiles';
import { type AircraftPose, POSE_GROUND_Y } from '../aircraft-pose';
import { filletPolyline, taxiTurnRadius } from '../ground/path-fillets';
import type { ExitRoute, RouteStation } from '../ground/planner';
import {
  curvatureAt,
  directionAt,
  limitSpeedsForBraking,
  maxBendSpeed,
  yawOfDirection,
} from '../ground/route-stations';
import type { TaxiEdge, TaxiNode, TaxiSegment } from '../ground/taxi-graph';
import type { TaxiGround } from '../ground/taxi-ground';
import { KMH_PER_MPS } from '../motion-units';
import type { RunwayApproachMatch } from './approach-alignment';
import { distanceAlongRunway, GLIDE_SLOPE, offsetFromCentreLine } from './runways';
import { findTurnOffs, type TurnOff } from './turn-offs';

const ON_GROUND_M = 0.01;
const MIN_RUNWAY_AFTER_TOUCHDOWN_M = 300;
export const MIN_LANDING_MPS = 20;
const EXIT = {
  maxFromEdgeM: 12,
  minAlignment: -0.65,
  minM: 80,
  exitMps: 8,
  brakeMps2: 1.25,
  beforeEndM: 30,
  tried: 8,
};
/** How a landed aircraft beside the centre line returns to it. */
const REJOIN = {
  minOffsetM: 0.1, // a smaller offset remains
  minLengthM: 150,
  lengthPerOffset: 12, // metres along the runway for each metre of offset
  minBeforeExitM: 60, // an aircraft that cannot reach the centre line this far before its exit rolls straight there
};
/**
 * The walk along the taxiways stops once it has `enoughM` and is discarded below `minM`.
 * `sharpest` is compared with the dot product of two edge directions, so for unit vectors it
 * permits bends of up to about 104°.
 */
const ALONG_TAXIWAYS = { enoughM: 220, minM: 35, sharpest: -0.25 };
const BEFORE_EXIT_M = 30;
const MIN_BEND_M = 0.01;
/**
 * At the exit speed of 8 m/s, this rate corresponds to a curve of 40 m radius; tighter bends need
 * a lower speed.
 */
const MAX_YAW_RATE = 0.2; // rad/s
const BEYOND_WINGS_M = 2;

type ExitRouteOptions = { accept?(route: ExitRoute): boolean };

/**
 * Speed is in m/s and height in metres above `POSE_GROUND_Y`. For an aircraft already on the
 * ground, `touchdown` is `point` itself and `airLength` is 0, which later code uses as the sign
 * that there is no flight left.
 */
type Landing = {
  point: PlanPoint;
  speed: number;
  height: number;
  along: number;
  touchdown: PlanPoint;
  airLength: number;
};

/** Finds routes by which aircraft leave their runway after a landing. */
export function createExitRoutes(ground: TaxiGround) {
  return function landingExitRoute(
    pose: AircraftPose,
    match: RunwayApproachMatch,
    model: string,
    { accept = () => true }: ExitRouteOptions = {},
  ): ExitRoute | null {
    const landing = predictLanding(pose, match);
    if (!landing) return null;
    // The cut comes after sorting, so the turn-offs dropped are the least preferred ones.
    const turnOffs = findTurnOffsAhead(landing, match).slice(0, EXIT.tried);
    for (const turnOff of turnOffs) {
      const route = buildExitRoute(turnOff, landing, match, model);
      if (route && accept(route)) return route;
    }
    return null;
  };

  /** Returns the turn-offs that the aircraft can take: the nearest first, but those for the other direction last. */
  function findTurnOffsAhead(landing: Landing, match: RunwayApproachMatch): TurnOff[] {
    const touchdownAlong = distanceAlong(match, landing.touchdown);
    // Braking distance from v² = 2as: at 70 m/s it is (4900 − 64) / 2.5, about 1934 m, before the
    // speed is down to `exitMps`.
    const brakingM = Math.max(EXIT.minM, (landing.speed ** 2 - EXIT.exitMps ** 2) / (2 * EXIT.brakeMps2));
    const reachable = findTurnOffs(ground, match.runway, match.u, EXIT).filter(({ exit }) => {
      const along = distanceAlong(match, exit);
      return along - touchdownAlong >= brakingM && along <= match.length - EXIT.beforeEndM;
    });
    reachable.sort((left, right) => distanceAlong(match, left.exit) - distanceAlong(match, right.exit));
    // Both filters keep the order by distance, so a turn-off made for the opposite landing
    // direction is tried only after those that are not, even if it is nearer.
    return [
      ...reachable.filter(({ isForOppositeLanding }) => !isForOppositeLanding),
      ...reachable.filter(({ isForOppositeLanding }) => isForOppositeLanding),
    ];
  }

  function buildExitRoute(
    { node, edge, exit }: TurnOff,
    landing: Landing,
    match: RunwayApproachMatch,
    model: string,
  ): ExitRoute | null {
    const { threshold, u, runway } = match;
    const { point, speed, height, along, touchdown, airLength } = landing;
    const line = [point];
    if (airLength) line.push(touchdown);
    const offset = Math.abs(offsetFromCentreLine({ start: threshold, u }, ...point));
    // An offset of 20 m gives 240 m of runway to return to the centre line; up to 12.5 m, the
    // minimum of 150 m applies.
    const rejoinAlong = along + Math.max(REJOIN.minLengthM, REJOIN.lengthPerOffset * offset);
    const canRejoin = rejoinAlong < distanceAlong(match, exit) - REJOIN.minBeforeExitM;
    // Only an aircraft on the ground needs this point, because a predicted touchdown already lies
    // on the centre line.
    if (!airLength && offset > REJOIN.minOffsetM && canRejoin) {
      line.push([threshold[0] + u[0] * rejoinAlong, threshold[1] + u[1] * rejoinAlong]);
    }
    const onward = followTaxiways(edge);
    if (!onward) return null;
    const profile = aircraftProfileFor(model);
    // The corners are rounded before the stations are built, so that paving, clearance and bend
    // speeds are tested on the curve that is really taxied.
    const points = filletPolyline([...line, exit, node.point, ...onward], { radius: taxiTurnRadius(profile.length) });
    if (!points || points.length < 3) return null;

    const exitDistance = distance(point, exit);
    const stations = buildStations(points, { speed, airLength, exitDistance, model });
    // The braking pass may have lowered the first limit. If it is below the present speed, the
    // aircraft cannot slow down in time for this route, and the next turn-off is tried. The 0.01
    // absorbs rounding.
    if (!stations || stations[0].limit + 0.01 < speed) return null;
    const last = stations[stations.length - 1];
    // `clearanceRadius` is half the diagonal of the aircraft's outline, widened by 2 m on each
    // side: a length of 40 m and a span of 36 m give hypot(22, 20), about 29.7 m.
    return {
      stations,
      length: last.distance,
      airLength,
      height,
      initialSpeed: speed,
      exitDistance,
      clearanceRadius: Math.hypot(profile.length / 2 + BEYOND_WINGS_M, profile.span / 2 + BEYOND_WINGS_M),
      runway: runway.name ?? '',
      model,
      layout: { center: last.point, yaw: last.yaw },
      positionKind: 'model_estimated',
      gate: null,
    };
  }

  /** Continues from a turn-off, always along the taxiway that bends least. */
  function followTaxiways(first: TaxiEdge): PlanPoint[] | null {
    const points = [first.to.point];
    // Segments are remembered rather than nodes, so the walk cannot turn back on the one it came
    // by or circle for ever.
    const visited = new Set<TaxiSegment>([first.segment]);
    let node: TaxiNode = first.to;
    let [ux, uz] = [first.ux, first.uz];
    // The first edge does not count towards the length. Whole segments are added, so the result
    // may exceed `enoughM`.
    let length = 0;
    while (length < ALONG_TAXIWAYS.enoughM) {
      let next: TaxiEdge | null = null;
      let bestAlignment = ALONG_TAXIWAYS.sharpest;
      for (const edge of node.edges) {
        const alignment = edge.ux * ux + edge.uz * uz;
        // The strict comparison keeps the earlier edge if two are equally aligned. Edges that lead
        // to a runway node are left out, so the route does not enter a runway again.
        if (visited.has(edge.segment) || edge.to.runway || alignment <= bestAlignment) continue;
        next = edge;
        bestAlignment = alignment;
      }
      if (!next) break;
      visited.add(next.segment);
      length += next.segment.length;
      points.push(next.to.point);
      // Takes over the direction of the chosen edge, so that the next bend is measured against it
      // and not against the turn-off.
      ({ to: node, ux, uz } = next);
    }
    return length < ALONG_TAXIWAYS.minM ? null : points;
  }

  function buildStations(
    points: Polyline,
    {
      speed,
      airLength,
      exitDistance,
      model,
    }: Record<'speed' | 'airLength' | 'exitDistance', number> & { model: string },
  ): RouteStation[] | null {
    // The part in the air and the roll along the runway are not tested for paving or clearance;
    // testing begins 30 m before the exit at the earliest.
    const testedFrom = Math.max(airLength, exitDistance - BEFORE_EXIT_M);
    const stations: RouteStation[] = [];
    const distances = distancesAlong(points);
    for (let index = 0; index < points.length; index++) {
      const point = points[index];
      const distance = distances[index];
      const direction = directionAt(points, index);
      const [x, z] = point;
      if (distance >= testedFrom) {
        if (!ground.isPaved(x, z) || !ground.isClear(model, x, z, direction[0], direction[1])) return null;
      }
      let limit = distance < exitDistance - BEFORE_EXIT_M ? speed : EXIT.exitMps;
      // Curvature needs a neighbour on both sides, so the first and last points keep their basic
      // limit.
      if (index && index < points.length - 1) {
        const curvature = curvatureAt(points, index, MIN_BEND_M);
        limit = Math.min(limit, maxBendSpeed(curvature, MAX_YAW_RATE));
      }
      stations.push({ point, distance, yaw: yawOfDirection(direction), limit });
    }
    // Must follow the loop, because it adjusts the finished list in place, and a limit further on
    // affects the stations before it.
    limitSpeedsForBraking(stations, EXIT.brakeMps2);
    return stations;
  }
}

/** Returns how many metres along the runway a point lies, from the threshold. */
const distanceAlong = ({ threshold, u }: RunwayApproachMatch, point: PlanPoint): number =>
  distanceAlongRunway({ start: threshold, u }, ...point);

/** Returns where the aircraft touches down, or null if it cannot land from this pose. */
function predictLanding(pose: AircraftPose, match: RunwayApproachMatch): Landing | null {
  const { threshold, u: runwayDirection, length: runwayLength, touchdownDistance } = match;
  const [x, y, z] = pose.position;
  const point: PlanPoint = [x, z];
  const height = Math.max(0, y - POSE_GROUND_Y);
  const speed = pose.speed / KMH_PER_MPS;
  const along = distanceAlong(match, point);
  const isFlying = !pose.ground && height >= ON_GROUND_M;
  // Touches down at the usual distance, or further on if the aircraft is too high to descend to it
  // along the glide slope.
  const touchdownAlong = isFlying ? Math.max(touchdownDistance, along + height / GLIDE_SLOPE) : along;
  // On a runway of 3000 m, the touchdown may lie at most 2700 m from the threshold. The negated
  // comparison also rejects a speed that is NaN.
  if (touchdownAlong > runwayLength - MIN_RUNWAY_AFTER_TOUCHDOWN_M || !(speed >= MIN_LANDING_MPS)) return null;
  if (!isFlying) return { point, speed, height, along, touchdown: point, airLength: 0 };

  const touchdown: PlanPoint = [
    threshold[0] + runwayDirection[0] * touchdownAlong,
    threshold[1] + runwayDirection[1] * touchdownAlong,
  ];
  return { point, speed, height, along, touchdown, airLength: distance(point, touchdown) };
}
