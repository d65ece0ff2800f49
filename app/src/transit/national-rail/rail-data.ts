import type { PlanPoint, Polyline } from '../../core/plan';
export type RailSystem = 'TRA' | 'THSR';
export type TrackLevel = 'surface' | 'bridge' | 'tunnel';

export type NationalTrack = {
  system: RailSystem;
  level: TrackLevel;
  points: Polyline;
  /** Distances along a bridge at which its piers stand, in metres. They avoid the roads below. */
  piers?: readonly number[];
  /**
   * An alternative line with the same ends, through the platform tracks of an underground station. Trains run on it
   * instead of `points`.
   */
  boardingPoints?: Polyline;
};
type MappedPlatform = { source?: number; ref?: string; ring: Polyline };
export type NationalRailStation = {
  id: string;
  system: RailSystem;
  /** The name without 站 ("station") at its end. */
  name: string;
  point: PlanPoint;
  latitude: number;
  longitude: number;
  /** Index of the station's track in `tracks`. */
  track: number;
  distance: number;
  platforms?: MappedPlatform[];
};

/** The content of /static/data/national-rail-ICAO.json. */
export type NationalRailData = {
  airport: string;
  tracks: NationalTrack[];
  /** Sidings, on which trains only wait. They are drawn, and no platform may overlap them. */
  station_tracks?: NationalTrack[];
  stations: NationalRailStation[];
};

/**
 * `cruiseMps` is the speed near a station, `maxMps` the maximum for a train that catches up with its timetable.
 * `northDirection` is the `direction` of northbound trains in the departure boards.
 */
// biome-ignore format: a table
export const RAIL_SYSTEMS = {
  TRA: { name: '臺鐵', colour: 0x5587a4, gaugeM: 1.067, platformM: 160, cruiseMps: 26, maxMps: 45, northDirection: 0 },
  THSR: { name: '高鐵', colour: 0xd88747, gaugeM: 1.435, platformM: 300, cruiseMps: 43, maxMps: 95, northDirection: 1 },
} as const satisfies Record<RailSystem, object>;

/** Unifies the spellings 臺 and 台, because the two railways write 台北 and 臺北. */
export const plainStationName = (name: string): string => name.replaceAll('臺', '台');
