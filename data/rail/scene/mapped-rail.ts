import type { AirportCode } from '../../../app/src/core/capabilities';
import type { PlanBounds, Polyline } from '../../../app/src/core/plan';
import { memoize } from '../../lib/once';
import { readRecord } from '../../lib/records';

/** One track as it is mapped. Pieces that meet share their end points exactly. */
export type MappedTrack = {
  /** "THSR", "TRA", "APM" (Taoyuan's people mover), or system and line of a metro: "TRTC:BR". */
  line: string;
  name?: string;
  /** Only `tunnel` can be trusted: most long viaducts are mapped as `surface`. */
  level: 'surface' | 'bridge' | 'tunnel';
  /** Absent on running tracks. */
  service?: string;
  points: Polyline;
};

/** `near`: ids of the stations round the platform, the nearest first. */
export type MappedPlatform = { near: string[]; ring: Polyline };

/** `halls`: stations and malls under the ground; only Taipei's are mapped. */
export type MappedRail = {
  tracks: MappedTrack[];
  platforms: MappedPlatform[];
  halls: { id: string; name: string; ring: Polyline }[];
};

/** How far the records reach in each airport's frame. */
export const RAIL_BOUNDS: Record<AirportCode, PlanBounds> = {
  RCTP: [-16_000, 16_000, -16_000, 16_000],
  RCSS: [-14_000, 13_000, -12_000, 13_000],
  RCKH: [-12_000, 12_000, -26_000, 8_000],
  RCMQ: [-15_000, 19_000, -15_000, 15_000],
};

export const mappedRailRecord = (icao: AirportCode): string => `rail/tracks-${icao.toLowerCase()}.pack`;

export const mappedRailOf = memoize((icao: AirportCode) => readRecord<MappedRail>(mappedRailRecord(icao)).content);
