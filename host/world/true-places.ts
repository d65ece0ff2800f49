import type { AirportCode } from '../../app/src/core/capabilities';
import type { Flight } from './flight';
import { airfieldOf, type RunwayEnd } from './movement/airfield';
import { noseWheelMarkOf } from './movement/ground-moves';
import { transponderOf } from './movement/reports';
import { runwayPositionOf } from './movement/taxi-network';
import { poseAt } from './movement/track';
import type { RegionPoint } from './region';
import { flightsOfDaysAround } from './world';

export type MovementPhase = 'final' | 'runway' | 'taxi';
/**
 * An aircraft's position in the coordinates of the 3D scene, metres, and the current phase of its arrival or departure.
 */
type TruePosition = { x: number; z: number; phase?: MovementPhase };

const FINAL_S = 90; // the final approach begins this long before the landing
const CLIMB_OUT_S = 15; // after lift-off, an aircraft is still over the runway for this long, and counts as on it
const BESIDE_RUNWAY_M = 35; // an aircraft that is farther than this from the runway's centre line has left it

/**
 * Returns where an aircraft really is, to check what a page shows. Returns undefined if it has no flight at that time,
 * or does not transmit yet: a page cannot know its position then.
 */
export function truePositionOf(
  airport: AirportCode,
  aircraftAddress: string,
  seconds: number,
): TruePosition | undefined {
  const flight = findActiveFlight(aircraftAddress, seconds);
  if (!flight) return undefined;
  const { east, north } = poseAt(flight.track(), seconds - flight.start);
  const [x, z] = airfieldOf(airport).toScene([east, north]);
  const phase = findPhase(flight, airport, [east, north], seconds);
  return phase ? { x, z, phase } : { x, z };
}

/**
 * Returns the flight that an aircraft is making at a time. Returns undefined if it is not moving, or if its transponder
 * is still off.
 */
const findActiveFlight = (aircraftAddress: string, seconds: number): Flight | undefined =>
  flightsOfDaysAround(seconds).find((flight) => {
    if (flight.cancelled || flight.aircraft.address !== aircraftAddress) return false;
    return seconds > flight.start && seconds < flight.end && seconds >= transponderOf(flight).transmitsFrom;
  });

/** Returns the phase of a flight's arrival or departure at an airport. Returns undefined if it is elsewhere. */
function findPhase(
  { arrival, departure, takeOff, landing }: Flight,
  airport: AirportCode,
  point: RegionPoint,
  seconds: number,
): MovementPhase | undefined {
  const isArriving = arrival?.airport === airport && seconds > landing - FINAL_S;
  const isDeparting = departure?.airport === airport && seconds < takeOff + CLIMB_OUT_S;
  if (isArriving && seconds < landing) return 'final';
  if (isArriving) return phaseNearRunway(arrival.runwayEnd, point);
  if (isDeparting) return phaseNearRunway(departure.runwayEnd, point);
  return undefined;
}

const phaseNearRunway = (runwayEnd: RunwayEnd, point: RegionPoint): MovementPhase =>
  runwayPositionOf(runwayEnd, point).fromCentreLineM < BESIDE_RUNWAY_M ? 'runway' : 'taxi';

/** Returns where the nose wheel of a parked aircraft stands, for each stand: [x, z] in the 3D scene, metres. */
export function parkingPositionsOf(airport: AirportCode): (readonly number[])[] {
  const { stands, toScene } = airfieldOf(airport);
  return stands.map((stand) => toScene(noseWheelMarkOf(stand)));
}
