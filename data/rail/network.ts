import { once } from '../lib/once';
import { readRecord } from '../lib/records';

/**
 * The operators: Airport MRT, Taipei Metro, Kaohsiung Metro and its light rail, Taichung Metro, the Circular line, High
 * Speed Rail and Taiwan Railway.
 */
export const RAIL_SYSTEMS = ['TYMC', 'TRTC', 'KRTC', 'KLRT', 'TMRT', 'NTMC', 'THSR', 'TRA'] as const;
export type RailSystem = (typeof RAIL_SYSTEMS)[number];

export type LonLat = [longitude: number, latitude: number];

/** Origin of a running time: published by the operator, published only for the opposite direction, or our estimate. */
export type TimeBasis = 'published' | 'reversed' | 'estimated';

export type RailStation = {
  /** System and station code, such as "TYMC:A14a". Taiwan Railway's stations have their names instead: "TRA:高雄". */
  id: string;
  system: RailSystem;
  code: string;
  name: string;
  nameEn?: string;
  position: LonLat;
  lines: string[];
  /** Position along Taiwan Railway's west-coast lines, increasing from 基隆 to 枋寮. Other stations have none. */
  southing?: number;
};

export type RailLine = { system: RailSystem; line: string; name: string; color?: string; pieces: LonLat[][] };

export type RailService = 'metro' | 'commuter' | 'express' | 'light rail';

/** A stopping pattern: the stations at which one kind of metro train calls, in running order. */
export type RailPattern = {
  /** The operator's id, such as "TYMC:A-2:0:SP2". */
  id: string;
  system: RailSystem;
  line: string;
  direction: 0 | 1;
  service: RailService;
  stations: string[];
  /**
   * One entry for each station but the last. `runS` is the running time to the next station, and `stopS` the stopping
   * time at this station, or 0 if unknown. If `basis` is "reversed", the times are those of the opposite direction, and
   * `stopS` is the stopping time at the next station. The sum of all times can be shorter than the journey, so take
   * journey times from the trips.
   */
  hops: { runS: number; stopS: number; basis: TimeBasis }[];
  /** The track from the first station to the last. */
  shape: LonLat[];
  /** For each station, its distance from the start of `shape`, in metres. */
  metres: number[];
};

/**
 * A change between two stations. `minutes` is the operator's walking time, null between operators. `metres` is the
 * straight distance.
 */
export type RailTransfer = { from: string; to: string; minutes: number | null; metres: number };

export type RailExit = { station: string; ref: string; accessible: boolean; position: LonLat };

export type RailNetwork = {
  stations: RailStation[];
  lines: RailLine[];
  patterns: RailPattern[];
  transfers: RailTransfer[];
  exits: RailExit[];
};

export const NETWORK_RECORD = 'rail/network.pack';

export const railNetwork = once(() => readRecord<RailNetwork>(NETWORK_RECORD).content);

const stations = once(() => new Map(railNetwork().stations.map((station) => [station.id, station])));
const patterns = once(() => new Map(railNetwork().patterns.map((pattern) => [pattern.id, pattern])));

const findStation = (id: string): RailStation | undefined => stations().get(id);
const findPattern = (id: string): RailPattern | undefined => patterns().get(id);

/** Throws if the station does not exist. Only for ids from the records or the code. */
export function stationOf(id: string): RailStation {
  const station = findStation(id);
  if (!station) throw new Error(`data/records/${NETWORK_RECORD} lacks the station ${id}`);
  return station;
}

export function patternOf(id: string): RailPattern {
  const pattern = findPattern(id);
  if (!pattern) throw new Error(`data/records/${NETWORK_RECORD} lacks the pattern ${id}`);
  return pattern;
}

/** The station's code without its system: "A14a" for "TYMC:A14a". */
export const codeOf = (stationId: string): string => stationId.slice(stationId.indexOf(':') + 1);

/** The name as on signs and boards: without a final "站", except in 台北車站. */
export const shortNameOf = (stationId: string): string => stationOf(stationId).name.replace(/(?<!車)站$/, '');
