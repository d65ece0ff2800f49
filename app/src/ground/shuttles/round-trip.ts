import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { changeSpeedTowards } from '../fleet/fleet-unit';
import { canDriveClearOfAircraft } from '../routing/way-through';
import { createGroundPose } from '../vehicles/motion';
import { type ApronShuttleRoute, sampleShuttleRoute } from './shuttle-routes';

export const SHUTTLE_PHASES = {
  boarding: '候機室接客模擬',
  outward: '前往遠端機位模擬',
  alighting: '遠端機位下客模擬',
  back: '返回候機室模擬',
  blocked: '接駁車等待通行（模擬）',
  withoutRoute: '接駁路徑待確認（模擬）',
} as const;

/** The state of a bus on its way from the lounge to the aircraft and back. In metres, m/s and seconds. */
export type RoundTrip = {
  /** Distance that the bus has driven on its route since it left the lounge. */
  distance: number;
  speed: number;
  /** Remaining time of the current stop. Not positive while the bus drives. */
  dwell: number;
  /** Whether the bus has already stopped at the aircraft on this round trip. */
  remoteStopped: boolean;
  phase: (typeof SHUTTLE_PHASES)[keyof typeof SHUTTLE_PHASES];
};

const STOP_S = { lounge: 12, aircraft: 16 };
const DRIVE = { speedMps: 5.5, accelerationMps2: 1.2, brakingMps2: 2.4, backwardsMps: 1.5 };
/**
 * Limits the speed in bends. The bend is the angle by which the bus turns over the next `overM` metres. Smaller angles
 * than `minRad` are treated as `minRad`.
 */
const BEND = { overM: 4, minRad: 0.05, maxSidewaysMps2: 1.2 };
/**
 * A bus looks ahead for obstacles over twice its braking distance plus `spareM`, but never over less than `minM`. It
 * tests a pose every `everyM` metres.
 */
const LOOK = { minM: 5, spareM: 4, everyM: 2.5 };
/** Average speed of a bus that crosses the path of an aircraft. */
const CROSSES_MPS = 4;
/** A bus that is this close to the end of its route has reached the lounge. */
const AT_LOUNGE_M = 0.02;
/** Distance between the poses of the path on which a bus leaves after its flight is gone. */
const POSE_EVERY_M = 0.5;

/** Returns the state at the start of a round trip: the bus stands at the lounge. */
export const newRoundTrip = (): RoundTrip => ({
  distance: 0,
  speed: 0,
  dwell: STOP_S.lounge,
  remoteStopped: false,
  phase: SHUTTLE_PHASES.boarding,
});

const pose = createGroundPose();

/** Length of the route ahead that must be free at this speed. A bus can stop within half of it. */
function neededFreeRouteM(speedMps: number): number {
  const brakingDistanceM = speedMps ** 2 / (2 * DRIVE.brakingMps2);
  return Math.max(LOOK.minM, 2 * brakingDistanceM + LOOK.spareM);
}

/**
 * Moves a bus by one frame on its round trip, or lets it wait at a stop. The bus brakes in front of obstacles. With the
 * command 'stop', it also brakes if the route is free.
 */
export function advanceRoundTrip(
  trip: RoundTrip,
  route: ApronShuttleRoute,
  dt: number,
  isClear: (pose: GroundPose) => boolean,
  command: 'drive' | 'stop' = 'drive',
): void {
  const hasStoppedAtAircraft = trip.remoteStopped;
  const isAtStop = trip.dwell > 0;
  if (isAtStop) {
    trip.dwell -= dt;
    trip.speed = 0;
    trip.phase = hasStoppedAtAircraft ? SHUTTLE_PHASES.alighting : SHUTTLE_PHASES.boarding;
    return;
  }
  const obstacleM = metresToObstacle(trip, route, isClear);
  const mustStop = command === 'stop' || obstacleM < Infinity;
  const isObstacleRightAhead = obstacleM <= LOOK.everyM;
  if (isObstacleRightAhead) trip.speed = 0;
  else trip.speed = changeSpeedTowards(mustStop ? 0 : speedLimitOf(trip, route), trip.speed, dt, DRIVE);
  trip.distance = Math.min(route.length, trip.distance + trip.speed * dt);

  const hasReachedAircraft = !hasStoppedAtAircraft && trip.distance >= route.remoteDistance;
  const hasReachedLounge = trip.distance >= route.length - AT_LOUNGE_M;
  if (hasReachedAircraft) stopAtAircraft(trip, route);
  else if (hasReachedLounge) Object.assign(trip, newRoundTrip());
  else if (mustStop) trip.phase = SHUTTLE_PHASES.blocked;
  else trip.phase = hasStoppedAtAircraft ? SHUTTLE_PHASES.back : SHUTTLE_PHASES.outward;
}

/**
 * Returns the distance to the next pose that is not free, or Infinity if the needed length of the route is free. Only
 * poses ahead are tested, so that a bus that already touches something can still drive away.
 */
function metresToObstacle(trip: RoundTrip, route: ApronShuttleRoute, isClear: (pose: GroundPose) => boolean): number {
  const neededM = neededFreeRouteM(trip.speed);
  for (let aheadM = LOOK.everyM; aheadM <= neededM; aheadM += LOOK.everyM) {
    if (!isClear(sampleShuttleRoute(route, trip.distance + aheadM, pose))) return aheadM;
  }
  return Infinity;
}

/** Maximum speed with which a bus can drive around the next bend, and brake in time for the next stop. */
function speedLimitOf(trip: RoundTrip, route: ApronShuttleRoute): number {
  const { distance, remoteStopped: hasStoppedAtAircraft } = trip;
  const { yaw } = sampleShuttleRoute(route, distance, pose);
  const yawAfterBend = sampleShuttleRoute(route, distance + BEND.overM, pose).yaw;
  const bendRad = Math.max(BEND.minRad, Math.abs(wrapAngle(yawAfterBend - yaw)));
  // The sideways acceleration is v² / radius, and the radius of the bend is overM / bendRad.
  const maxInBendMps = Math.sqrt((BEND.maxSidewaysMps2 * BEND.overM) / bendRad);

  const nextStopAtM = hasStoppedAtAircraft ? route.length : route.remoteDistance;
  const metresToStop = Math.max(0, nextStopAtM - distance);
  const maxBeforeStopMps = Math.sqrt(2 * DRIVE.accelerationMps2 * metresToStop);
  return Math.min(DRIVE.speedMps, maxInBendMps, maxBeforeStopMps);
}

function stopAtAircraft(trip: RoundTrip, route: ApronShuttleRoute): void {
  trip.distance = route.remoteDistance;
  trip.speed = 0;
  trip.dwell = STOP_S.aircraft;
  trip.remoteStopped = true;
  trip.phase = SHUTTLE_PHASES.alighting;
}

/** Whether a bus can cross the paths of aircraft ahead of it. It must have left each path before the aircraft comes. */
export const canCrossAircraftPaths = (
  { distance }: RoundTrip,
  route: ApronShuttleRoute,
  isClear: (pose: GroundPose) => boolean,
  isInAircraftPath: (pose: GroundPose, withinS?: number) => boolean,
): boolean =>
  canDriveClearOfAircraft((metres) => sampleShuttleRoute(route, distance + metres, pose), {
    isInPath: isInAircraftPath,
    isClear,
    speedMps: CROSSES_MPS,
  });

/**
 * Returns the path that a bus still drives after its flight is gone. A bus on its way back drives on to the lounge. All
 * others only brake to a standstill.
 */
export function exitPathOfBus(trip: RoundTrip, route: ApronShuttleRoute): GroundPose[] {
  const isOnWayBack = trip.remoteStopped;
  const roomToBrakeEndsAtM = trip.distance + neededFreeRouteM(trip.speed);
  const endM = isOnWayBack ? route.length : roomToBrakeEndsAtM;
  const path: GroundPose[] = [];
  for (let metres = trip.distance; metres < endM; metres += POSE_EVERY_M) path.push(sampleShuttleRoute(route, metres));
  return path;
}

/**
 * Moves a blocked bus back by one frame on its route, if the place behind it is free. Its speed counts as 0, so that it
 * later starts again from a standstill.
 */
export function reverseOnRoute(
  trip: RoundTrip,
  route: ApronShuttleRoute,
  dt: number,
  isClear: (pose: GroundPose) => boolean,
): void {
  const newDistance = Math.max(0, trip.distance - DRIVE.backwardsMps * dt);
  trip.speed = 0;
  trip.phase = SHUTTLE_PHASES.blocked;
  if (isClear(sampleShuttleRoute(route, newDistance, pose))) trip.distance = newDistance;
}
