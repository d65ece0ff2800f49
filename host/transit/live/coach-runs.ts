import type { AirportCode } from '../../../app/src/core/capabilities';
import { distancesAlong, pointAlongPolyline } from '../../../app/src/core/plan';
import { airportTimesOf } from '../../../data/bus/headways';
import { type BusLine, type BusLineStop, callingLinesOf } from '../../../data/bus/lines';
import { type SceneShape, shapesFile } from '../../../data/bus/shapes';
import { readGeneratedFile } from '../../../data/lib/made-files';
import { memoize } from '../../../data/lib/once';
import { HOST_FILES } from '../../../data/lib/steps';
import { DAY, dateAt, midnightOf } from '../../world/taipei';

const CRUISE_MPS = 30 / 3.6;
const ACCELERATION_MPS2 = 0.8;
const DWELL_S = { airport: 45, street: 15 };

/** A stop on the way, or one of the two ends of the path. Times are in seconds after the bus arrives at the airport. */
type Halt = { along: number; arrival: number; departure: number; stop?: BusLineStop };

/** A bus line, with the path and the stops that all its buses have in the airport's scene. */
export type CoachService = { line: BusLine; shape: SceneShape; distances: number[]; halts: Halt[] };

/**
 * One bus on its way through the scene. `airportTime` is the time at which it reaches its first stop at the airport,
 * Unix seconds.
 */
export type CoachRun = { id: string; service: CoachService; airportTime: number };

export const coachServicesOf = memoize((icao: AirportCode): CoachService[] => {
  const shapes = JSON.parse(readGeneratedFile(`${HOST_FILES}/${shapesFile(icao)}`).toString()) as SceneShape[];
  return callingLinesOf(icao).map((line, index) => planService(line, shapes[index]));
});

function planService(line: BusLine, shape: SceneShape): CoachService {
  const distances = distancesAlong(shape.points);
  const places = [
    { along: 0 },
    ...shape.halts.map(({ along, sequence }) => ({
      along,
      stop: line.stops.find((stop) => stop.sequence === sequence),
    })),
    { along: distances[distances.length - 1] },
  ];
  const halts: Halt[] = [];
  for (const place of places as Pick<Halt, 'along' | 'stop'>[]) {
    const before = halts.at(-1);
    const arrival = before ? before.departure + driveBetweenStops(place.along - before.along).seconds : 0;
    const dwellS = place.stop ? DWELL_S[place.stop.atAirport ? 'airport' : 'street'] : 0;
    halts.push({ ...place, arrival, departure: arrival + dwellS });
  }
  const airportArrival = halts.find(({ stop }) => stop?.atAirport)?.arrival ?? 0;
  return {
    line,
    shape,
    distances,
    halts: halts.map((halt) => ({
      ...halt,
      arrival: halt.arrival - airportArrival,
      departure: halt.departure - airportArrival,
    })),
  };
}

/**
 * Returns the maximum speed and the duration of a drive between two stops. The bus accelerates, drives at a steady
 * speed if the distance is long enough, and brakes.
 */
function driveBetweenStops(metres: number): { topMps: number; seconds: number } {
  const topMps = Math.min(CRUISE_MPS, Math.sqrt(Math.max(metres, 0) * ACCELERATION_MPS2));
  return { topMps, seconds: topMps && metres / topMps + topMps / ACCELERATION_MPS2 };
}

const runId = ({ line }: CoachService, atAirport: number): string => `${line.id}-${line.direction}-${atAirport}`;

/** Returns the buses of a line that reach the airport between the times `from` and `to`. */
export function coachRunsBetween(service: CoachService, from: number, to: number): CoachRun[] {
  const runs: CoachRun[] = [];
  for (let midnight = midnightOf(dateAt(from)); midnight <= to; midnight += DAY) {
    for (const seconds of airportTimesOf(service.line)) {
      const airportTime = midnight + seconds;
      if (airportTime < from || airportTime > to) continue;
      runs.push({ id: runId(service, airportTime), service, airportTime });
    }
  }
  return runs;
}

/** Returns the position of a bus on its path. Returns null before the bus enters the scene and after it has left it. */
export function coachPositionAt({ service: { shape, distances, halts }, airportTime }: CoachRun, seconds: number) {
  const elapsed = seconds - airportTime; // like the times of the halts, relative to the arrival at the airport
  const haltIndex = halts.findLastIndex(({ arrival }) => arrival <= elapsed);
  const [halt, next] = [halts[haltIndex], halts[haltIndex + 1]];
  if (!halt || !next) return null;
  const { topMps } = driveBetweenStops(next.along - halt.along);
  const [drivingS, remainingS] = [Math.max(elapsed - halt.departure, 0), next.arrival - elapsed];
  const brakingMps = remainingS * ACCELERATION_MPS2;
  const speedMps = Math.min(topMps, drivingS * ACCELERATION_MPS2, brakingMps);
  const isBraking = speedMps === brakingMps;
  // the distance in which the bus accelerates from 0 to this speed, or brakes from it to 0
  const speedChangeM = speedMps ** 2 / (2 * ACCELERATION_MPS2);
  const along = isBraking ? next.along - speedChangeM : halt.along + speedMps * drivingS - speedChangeM;
  const { point, segment } = pointAlongPolyline(shape.points, along, distances);
  return { along, point, ahead: shape.points[segment + 1], behind: shape.points[segment], speedMps };
}

/**
 * Returns the exact position of a simulated bus, in scene metres, and its distance to the nearest stop at the airport.
 * The API only reports where the bus was some seconds ago. Undefined before the bus enters the scene and after it has
 * left it.
 */
export function simulatedCoachPosition(icao: AirportCode, id: string, seconds: number) {
  const airportTime = Number(id.slice(id.lastIndexOf('-') + 1));
  const service = coachServicesOf(icao).find((known) => runId(known, airportTime) === id);
  const coach = service && coachPositionAt({ id, service, airportTime }, seconds);
  if (!coach) return undefined;
  const airportStops = service.halts.filter(({ stop }) => stop?.atAirport);
  const distancesToStops = airportStops.map(({ along }) => Math.abs(along - coach.along));
  return { point: coach.point, toStopM: Math.min(...distancesToStops) };
}
