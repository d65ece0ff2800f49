import type { AirportCode } from '../../app/src/core/capabilities';
import { airfieldOf } from './movement/airfield';
import { transponderOf } from './movement/reports';
import { placeOnRunway } from './movement/taxi-network';
import { createPose, poseAt } from './movement/track';
import { flightsAround } from './world';

export type Stretch = 'final' | 'runway' | 'taxi';
/** Scene metres, and the stretch at the airport in question. */
type TruePlace = { x: number; z: number; stretch?: Stretch };

const FINAL_S = 90;
const CLIMB_OUT_S = 15; // still over the runway
const RUNWAY_ASIDE_M = 35;
const pose = createPose();

/** Where an aircraft really is on its flight; nothing at other times, nor before it is heard, when a page can't know. */
export function truePlaceOf(icao: AirportCode, address: string, seconds: number): TruePlace | undefined {
  for (const flight of flightsAround(seconds)) {
    if (flight.cancelled || flight.aircraft.address !== address) continue;
    const { arrival, departure, start, end, takeOff, landing } = flight;
    if (!(seconds > start && seconds < end) || seconds < transponderOf(flight).from) continue;
    const { east, north } = poseAt(flight.track(), seconds - start, pose);
    const [x, z] = airfieldOf(icao).toScene([east, north]);
    const arrives = arrival?.airport === icao && seconds > landing - FINAL_S;
    const leaves = departure?.airport === icao && seconds < takeOff + CLIMB_OUT_S;
    if (!arrives && !leaves) return { x, z };
    if (arrives && seconds < landing) return { x, z, stretch: 'final' };
    const { aside } = placeOnRunway((arrives ? arrival : departure!).end, [east, north]);
    return { x, z, stretch: aside < RUNWAY_ASIDE_M ? 'runway' : 'taxi' };
  }
  return undefined;
}

/** Where the nose wheels of parked aircraft stand, in scene metres. */
export function standPlacesOf(icao: AirportCode): (readonly number[])[] {
  const { stands, toScene } = airfieldOf(icao);
  return stands.map(({ axis }) => toScene(axis[0]));
}
