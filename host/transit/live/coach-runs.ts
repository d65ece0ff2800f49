import type { AirportCode } from '../../../app/src/core/capabilities';
import { distancesAlong, pointAlongPolyline } from '../../../app/src/core/plan';
import { airportTimesOf } from '../../../data/bus/headways';
import { type BusLine, type BusLineStop, linesServingAirport } from '../../../data/bus/lines';
import { type BusShape, shapesFile } from '../../../data/bus/shapes';
import { readGeneratedFile } from '../../../data/lib/made-files';
import { memoize } from '../../../data/lib/once';
import { HOST_FILES } from '../../../data/lib/steps';
import { DAY, dateAt, midnightOf } from '../../world/taipei';

// The host simulates buses of all kinds. They are called coaches here, as in the app.

const CRUISE_MPS = 30 / 3.6;
const ACCELERATION_MPS2 = 0.8;
const DWELL_S = { airport: 45, street: 15 };

/**
 * A stop on the way, or one of the two ends of the path. `distanceM` is its distance from the start of the path. Times
 * are in seconds after a coach arrives at the airport, so they are negative before that.
 */
export type Waypoint = {
  distanceM: number;
  arrivalOffsetS: number;
  departureOffsetS: number;
  stop?: BusLineStop | undefined;
};

/** A bus line, with the path and the stops that all its coaches have in the airport's scene. */
export type CoachLine = { busLine: BusLine; shape: BusShape; distances: number[]; waypoints: Waypoint[] };

/**
 * One coach on its way through the scene. `airportArrival` is the time at which it reaches its first stop at the
 * airport, Unix seconds.
 */
export type CoachRun = { id: string; coachLine: CoachLine; airportArrival: number };

export const coachLinesOf = memoize((icao: AirportCode): CoachLine[] => {
  const shapes = JSON.parse(readGeneratedFile(`${HOST_FILES}/${shapesFile(icao)}`).toString()) as BusShape[];
  return linesServingAirport(icao).map((busLine, index) => createCoachLine(busLine, shapes[index]));
});

function createCoachLine(busLine: BusLine, shape: BusShape): CoachLine {
  const distances = distancesAlong(shape.points);
  const waypoints = createWaypoints(busLine, shape, distances[distances.length - 1]);
  const airportArrivalS = waypoints.find(({ stop }) => stop?.atAirport)?.arrivalOffsetS ?? 0;
  // from here on, all times are relative to the arrival at the airport
  for (const waypoint of waypoints) {
    waypoint.arrivalOffsetS -= airportArrivalS;
    waypoint.departureOffsetS -= airportArrivalS;
  }
  return { busLine, shape, distances, waypoints };
}

function dwellSecondsAt(stop: BusLineStop | undefined): number {
  if (!stop) return 0; // the end of the path
  return stop.atAirport ? DWELL_S.airport : DWELL_S.street;
}

/** Returns the waypoints of a path. Their times are in seconds after the coach begins to drive along it. */
function createWaypoints(busLine: BusLine, shape: BusShape, pathLengthM: number): Waypoint[] {
  const waypoints: Waypoint[] = [{ distanceM: 0, arrivalOffsetS: 0, departureOffsetS: 0 }];
  function addWaypoint(distanceM: number, stop?: BusLineStop): void {
    const previous = waypoints[waypoints.length - 1];
    const arrivalOffsetS = previous.departureOffsetS + planDrive(distanceM - previous.distanceM).durationS;
    waypoints.push({ distanceM, arrivalOffsetS, departureOffsetS: arrivalOffsetS + dwellSecondsAt(stop), stop });
  }
  for (const { along, sequence } of shape.halts) {
    const stop = busLine.stops.find((candidate) => candidate.sequence === sequence);
    addWaypoint(along, stop);
  }
  addWaypoint(pathLengthM);
  return waypoints;
}

/**
 * Returns the maximum speed and the duration of a drive between two stops. The coach accelerates, drives at a steady
 * speed if the distance is long enough, and brakes.
 */
function planDrive(lengthM: number): { topMps: number; durationS: number } {
  // the coach reaches this speed if it accelerates on one half of the way and brakes on the other
  const speedAtHalfwayMps = Math.sqrt(Math.max(lengthM, 0) * ACCELERATION_MPS2);
  const topMps = Math.min(CRUISE_MPS, speedAtHalfwayMps);
  if (topMps === 0) return { topMps, durationS: 0 };
  const atTopSpeedS = lengthM / topMps;
  const lostByAcceleratingS = topMps / ACCELERATION_MPS2; // one half while accelerating, the other while braking
  return { topMps, durationS: atTopSpeedS + lostByAcceleratingS };
}

/** Returns how far a coach has driven from one stop towards the next, and its speed. */
function progressAfter(elapsedS: number, lengthM: number): { metres: number; speedMps: number } {
  const { topMps, durationS } = planDrive(lengthM);
  const acceleratingS = topMps / ACCELERATION_MPS2; // braking takes as long
  const remainingS = durationS - elapsedS;
  const isAccelerating = elapsedS < acceleratingS;
  const isBraking = remainingS < acceleratingS;
  if (isAccelerating) {
    const speedMps = ACCELERATION_MPS2 * elapsedS;
    return { metres: (speedMps / 2) * elapsedS, speedMps };
  }
  if (isBraking) {
    const speedMps = ACCELERATION_MPS2 * remainingS;
    return { metres: lengthM - (speedMps / 2) * remainingS, speedMps };
  }
  const acceleratingM = (topMps / 2) * acceleratingS;
  return { metres: acceleratingM + topMps * (elapsedS - acceleratingS), speedMps: topMps };
}

const createRunId = ({ busLine }: CoachLine, airportArrival: number): string =>
  `${busLine.id}-${busLine.direction}-${airportArrival}`;

/** Returns the coaches of a line that reach the airport between the times `from` and `to`. */
export function coachRunsAtAirportBetween(coachLine: CoachLine, from: number, to: number): CoachRun[] {
  const runs: CoachRun[] = [];
  for (let midnight = midnightOf(dateAt(from)); midnight <= to; midnight += DAY) {
    for (const sinceMidnightS of airportTimesOf(coachLine.busLine)) {
      const airportArrival = midnight + sinceMidnightS;
      if (airportArrival < from || airportArrival > to) continue;
      runs.push({ id: createRunId(coachLine, airportArrival), coachLine, airportArrival });
    }
  }
  return runs;
}

/** Returns the coaches of a line that reach one of its waypoints between the times `from` and `to`. */
export function coachRunsReaching(coachLine: CoachLine, waypoint: Waypoint, from: number, to: number): CoachRun[] {
  const sinceAirportS = waypoint.arrivalOffsetS;
  return coachRunsAtAirportBetween(coachLine, from - sinceAirportS, to - sinceAirportS);
}

/**
 * Returns the coaches of a line that are in the scene at a time. They reach the airport after the coach that is just
 * leaving the scene, and before the one that is just entering it.
 */
export function coachRunsInScene(coachLine: CoachLine, time: number): CoachRun[] {
  const { waypoints } = coachLine;
  const lastWaypoint = waypoints[waypoints.length - 1];
  const arrivalOfLeavingCoach = time - lastWaypoint.arrivalOffsetS;
  const arrivalOfEnteringCoach = time - waypoints[0].arrivalOffsetS;
  return coachRunsAtAirportBetween(coachLine, arrivalOfLeavingCoach, arrivalOfEnteringCoach);
}

/**
 * Returns the position of a coach on its path, and the points of the path before and after it. Returns null before the
 * coach enters the scene and after it has left it.
 */
export function coachPositionAt({ coachLine, airportArrival }: CoachRun, time: number) {
  const { shape, distances, waypoints } = coachLine;
  const sinceAirportS = time - airportArrival; // the times of the waypoints are also relative to this arrival
  const reachedIndex = waypoints.findLastIndex(({ arrivalOffsetS }) => arrivalOffsetS <= sinceAirportS);
  const reached = waypoints[reachedIndex];
  const next = waypoints[reachedIndex + 1];
  if (!reached || !next) return null;
  const drivingS = Math.max(sinceAirportS - reached.departureOffsetS, 0); // 0 while the coach stands at a stop
  const { metres, speedMps } = progressAfter(drivingS, next.distanceM - reached.distanceM);
  const distanceM = reached.distanceM + metres;
  const { point, segment } = pointAlongPolyline(shape.points, distanceM, distances);
  return { distanceM, point, behind: shape.points[segment], ahead: shape.points[segment + 1], speedMps };
}

function findCoachRun(icao: AirportCode, id: string): CoachRun | undefined {
  const airportArrival = Number(id.slice(id.lastIndexOf('-') + 1)); // the last part of the id
  const coachLine = coachLinesOf(icao).find((candidate) => createRunId(candidate, airportArrival) === id);
  return coachLine && { id, coachLine, airportArrival };
}

/**
 * Returns the exact position of a simulated coach, in scene metres, and its distance to the nearest stop at the
 * airport. The API only reports where the coach was some seconds ago. Undefined before the coach enters the scene and
 * after it has left it.
 */
export function simulatedCoachPosition(icao: AirportCode, id: string, time: number) {
  const coachRun = findCoachRun(icao, id);
  const coach = coachRun && coachPositionAt(coachRun, time);
  if (!coach) return undefined;
  const airportStops = coachRun.coachLine.waypoints.filter(({ stop }) => stop?.atAirport);
  const distancesToStops = airportStops.map(({ distanceM }) => Math.abs(distanceM - coach.distanceM));
  return { point: coach.point, toAirportStopM: Math.min(...distancesToStops) };
}
