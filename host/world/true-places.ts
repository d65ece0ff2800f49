import type { AirportCode } from '../../app/src/core/capabilities';
import { airfieldOf } from './movement/airfield';
import { transponderOf } from './movement/reports';
import { runwayPositionOf } from './movement/taxi-network';
import { createPose, poseAt } from './movement/track';
import { flightsAround } from './world';

export type MovementPhase = 'final' | 'runway' | 'taxi';
/**
 * An aircraft's position in the coordinates of the 3D scene, metres, and the current phase of its arrival or departure.
 */
type TruePosition = { x: number; z: number; phase?: MovementPhase };

const FINAL_S = 90;
const CLIMB_OUT_S = 15; // after lift-off, an aircraft is still over the runway for this long
const RUNWAY_ASIDE_M = 35;
const pose = createPose();

/**
 * Returns where an aircraft really is, to check what a page shows. Returns undefined if it has no flight at that time,
 * or does not transmit yet: a page cannot know its position then.
 */
export function truePositionOf(icao: AirportCode, address: string, seconds: number): TruePosition | undefined {
  for (const flight of flightsAround(seconds)) {
    if (flight.cancelled || flight.aircraft.address !== address) continue;
    const { arrival, departure, start, end, takeOff, landing } = flight;
    if (!(seconds > start && seconds < end) || seconds < transponderOf(flight).transmitsFrom) continue;
    const { east, north } = poseAt(flight.track(), seconds - start, pose);
    const [x, z] = airfieldOf(icao).toScene([east, north]);
    const arrives = arrival?.airport === icao && seconds > landing - FINAL_S;
    const leaves = departure?.airport === icao && seconds < takeOff + CLIMB_OUT_S;
    if (!arrives && !leaves) return { x, z };
    if (arrives && seconds < landing) return { x, z, phase: 'final' };
    const { across } = runwayPositionOf((arrives ? arrival : departure!).runwayEnd, [east, north]);
    return { x, z, phase: across < RUNWAY_ASIDE_M ? 'runway' : 'taxi' };
  }
  return undefined;
}

/** Returns the marks on which aircraft park with their nose wheels, in the coordinates of the 3D scene, metres. */
export function standMarksOf(icao: AirportCode): (readonly number[])[] {
  const { stands, toScene } = airfieldOf(icao);
  return stands.map(({ leadInLine }) => toScene(leadInLine[0]));
}
