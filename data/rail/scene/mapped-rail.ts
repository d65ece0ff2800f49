import type { AirportCode } from '../../../app/src/core/capabilities';
import type { PlanBounds, Polyline } from '../../../app/src/core/plan';
import { memoize } from '../../lib/once';
import { readRecord } from '../../lib/records';

/** One track of the map. Connected tracks have exactly the same end point. */
export type MappedTrack = {
  /** "THSR", "TRA", "APM" for Taoyuan's people mover, or a metro's system and line, such as "TRTC:BR". */
  line: string;
  name?: string;
  /** Only `tunnel` is reliable: most long viaducts are mapped as `surface`. */
  level: 'surface' | 'bridge' | 'tunnel';
  /** Kind of siding, such as "yard" or "crossover". Running tracks have none. */
  service?: string;
  points: Polyline;
};

/** A platform's outline, and the ids of the stations near it, the nearest first. */
export type MappedPlatform = { near: string[]; ring: Polyline };

/** Everything that the map holds of the railways around an airport. */
export type MappedRail = {
  tracks: MappedTrack[];
  platforms: MappedPlatform[];
  /** Underground stations and shopping malls. Mapped only in Taipei. */
  halls: { id: string; name: string; ring: Polyline }[];
};

/** Area of each airport's rail records, in scene metres. */
export const RAIL_BOUNDS: Record<AirportCode, PlanBounds> = {
  RCTP: [-16_000, 16_000, -16_000, 16_000],
  RCSS: [-14_000, 13_000, -12_000, 13_000],
  RCKH: [-12_000, 12_000, -26_000, 8_000],
  RCMQ: [-15_000, 19_000, -15_000, 15_000],
};

export const mappedRailRecord = (icao: AirportCode): string => `rail/tracks-${icao.toLowerCase()}.pack`;

export const mappedRailOf = memoize((icao: AirportCode) => readRecord<MappedRail>(mappedRailRecord(icao)).content);
