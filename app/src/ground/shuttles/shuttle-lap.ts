import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { wrapAngle } from '../../aircraft/motion/motion-units';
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

/** The state of a bus on its round trip. In metres, m/s and seconds. */
export type ShuttleLap = {
  distance: number;
  speed: number;
  /** Remaining time of the current stop. */
  dwell: number;
  /** Whether the bus has already stopped at the aircraft on this round trip. */
  remoteStopped: boolean;
  phase: (typeof SHUTTLE_PHASES)[keyof typeof SHUTTLE_PHASES];
};

const DWELL_S = { lounge: 12, aircraft: 16 };
const DRIVE = { speedMps: 5.5, accelerationMps2: 1.2, brakingMps2: 2.4, backwardsMps: 1.5 };
/**
 * Limits the speed in bends. A bend is measured by how far the bus turns over the next `overM` metres, which counts as
 * at least `minRad`.
 */
const BEND = { overM: 4, minRad: 0.05, maxSidewaysMps2: 1.2 };
/** How far a bus looks ahead for obstacles: at least `minM`, and `spareM` more than its braking distance. */
const LOOK = { minM: 5, spareM: 4, everyM: 2.5 };
/** Average speed of a bus that crosses the path of an aircraft. */
const CROSSES_MPS = 4;
const AT_END_M = 0.02;
const POSE_EVERY_M = 0.5;

export const newLap = (): ShuttleLap => ({
  distance: 0,
  speed: 0,
  dwell: DWELL_S.lounge,
  remoteStopped: false,
  phase: SHUTTLE_PHASES.boarding,
});

const pose = createGroundPose();

/** Length of the route ahead that must be free at this speed. */
const neededFreeRouteM = (speed: number): number => Math.max(LOOK.minM, speed ** 2 / DRIVE.brakingMps2 + LOOK.spareM);

/**
 * Moves a bus by one frame on its round trip from the lounge to the aircraft and back. The bus stops in front of
 * obstacles, and always with the command 'stop'.
 */
export function advanceLap(
  lap: ShuttleLap,
  route: ApronShuttleRoute,
  dt: number,
  isClear: (pose: GroundPose) => boolean,
  command: 'drive' | 'stop' = 'drive',
): void {
  if (lap.dwell > 0) {
    lap.dwell -= dt;
    lap.speed = 0;
    lap.phase = lap.remoteStopped ? SHUTTLE_PHASES.alighting : SHUTTLE_PHASES.boarding;
    return;
  }
  const obstacleM = metresToObstacle(lap, route, isClear);
  const isBlocked = command === 'stop' || obstacleM < Infinity;
  const slowestMps = lap.speed - DRIVE.brakingMps2 * dt;
  const fastestMps = lap.speed + DRIVE.accelerationMps2 * dt;
  const wantedMps = isBlocked ? 0 : speedLimitOf(lap, route);
  const isRightInFront = obstacleM === LOOK.everyM;
  lap.speed = isRightInFront ? 0 : Math.max(slowestMps, Math.min(fastestMps, wantedMps));
  lap.distance = Math.min(route.length, lap.distance + lap.speed * dt);

  const hasReachedAircraft = !lap.remoteStopped && lap.distance >= route.remoteDistance;
  const hasReachedLounge = lap.distance >= route.length - AT_END_M;
  if (hasReachedAircraft) stopAtAircraft(lap, route);
  else if (hasReachedLounge) Object.assign(lap, newLap());
  else if (isBlocked) lap.phase = SHUTTLE_PHASES.blocked;
  else lap.phase = lap.remoteStopped ? SHUTTLE_PHASES.back : SHUTTLE_PHASES.outward;
}

/**
 * Returns the distance to the next pose that is not free, or Infinity if the needed length of the route is free. Only
 * poses ahead are tested, so that a bus that already touches something can still drive away.
 */
function metresToObstacle(lap: ShuttleLap, route: ApronShuttleRoute, isClear: (pose: GroundPose) => boolean): number {
  const neededM = neededFreeRouteM(lap.speed);
  for (let aheadM = LOOK.everyM; aheadM <= neededM; aheadM += LOOK.everyM) {
    if (!isClear(sampleShuttleRoute(route, lap.distance + aheadM, pose))) return aheadM;
  }
  return Infinity;
}

/** Maximum speed with which a bus can drive around the next bend, and brake in time for the next stop. */
function speedLimitOf(lap: ShuttleLap, route: ApronShuttleRoute): number {
  const { distance, remoteStopped: hasStoppedAtAircraft } = lap;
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

function stopAtAircraft(lap: ShuttleLap, route: ApronShuttleRoute): void {
  lap.distance = route.remoteDistance;
  lap.speed = 0;
  lap.dwell = DWELL_S.aircraft;
  lap.remoteStopped = true;
  lap.phase = SHUTTLE_PHASES.alighting;
}

/** Whether a bus can cross the paths of aircraft ahead of it. It must have left each path before the aircraft comes. */
export const canCrossPaths = (
  { distance }: ShuttleLap,
  route: ApronShuttleRoute,
  isClear: (pose: GroundPose) => boolean,
  isInPath: (pose: GroundPose, inS?: number) => boolean,
): boolean =>
  canDriveClearOfAircraft((metres) => sampleShuttleRoute(route, distance + metres, pose), {
    isInPath,
    isClear,
    speedMps: CROSSES_MPS,
  });

/**
 * Returns the path on which a bus leaves when it is no longer needed. A bus that was on its way back drives on to the
 * lounge. All others only brake to a standstill.
 */
export function routeForLeaving(lap: ShuttleLap, route: ApronShuttleRoute): GroundPose[] {
  const { distance, speed, remoteStopped: isOnWayBackToLounge } = lap;
  const end = isOnWayBackToLounge ? route.length : distance + neededFreeRouteM(speed);
  const poses: GroundPose[] = [];
  for (let metres = distance; metres < end; metres += POSE_EVERY_M) poses.push(sampleShuttleRoute(route, metres));
  return poses;
}

/** Moves a bus back by one frame on its route, if the place behind it is free. */
export function backUpOnRoute(
  lap: ShuttleLap,
  route: ApronShuttleRoute,
  dt: number,
  isClear: (pose: GroundPose) => boolean,
): void {
  const distanceAfterBackingUp = Math.max(0, lap.distance - DRIVE.backwardsMps * dt);
  lap.speed = 0;
  lap.phase = SHUTTLE_PHASES.blocked;
  if (isClear(sampleShuttleRoute(route, distanceAfterBackingUp, pose))) lap.distance = distanceAfterBackingUp;
}
