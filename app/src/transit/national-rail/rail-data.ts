import type { PlanPoint, Polyline } from '../../core/plan';
export type RailSystem = 'TRA' | 'THSR';
export type TrackLevel = 'surface' | 'bridge' | 'tunnel';

export type NationalTrack = {
  system: RailSystem;
  level: TrackLevel;
  points: Polyline;
  /** Metres along a bridge at which its piers stand, clear of the roads below. */
  piers?: readonly number[];
  /** With the same ends, through the platform tracks of an underground station: trains follow these instead. */
  boardingPoints?: Polyline;
};
type MappedPlatform = { source?: number; ref?: string; ring: Polyline };
export type NationalRailStation = {
  id: string;
  system: RailSystem;
  /** Without "站". */
  name: string;
  point: PlanPoint;
  latitude: number;
  longitude: number;
  /** The station's place in `tracks`, and the metres along that track. */
  track: number;
  distance: number;
  platforms?: MappedPlatform[];
};

/** A file /static/data/national-rail-ICAO.json. */
export type NationalRailData = {
  airport: string;
  tracks: NationalTrack[];
  /** Drawn and kept clear of platforms, never run on. */
  station_tracks?: NationalTrack[];
  stations: NationalRailStation[];
};

/** `cruiseMps` is the speed near a station, `maxMps` that of a train which catches up with its timetable. */
// biome-ignore format: a table
export const RAIL_SYSTEMS = {
  TRA: { name: '臺鐵', colour: 0x5587a4, gaugeM: 1.067, platformM: 160, cruiseMps: 26, maxMps: 45, northDirection: 0 },
  THSR: { name: '高鐵', colour: 0xd88747, gaugeM: 1.435, platformM: 300, cruiseMps: 43, maxMps: 95, northDirection: 1 },
} as const satisfies Record<RailSystem, object>;

/** The high-speed railway writes 台北, the other 臺北. */
export const plainStationName = (name: string): string => name.replaceAll('臺', '台');
