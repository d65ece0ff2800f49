import { once } from '../lib/once';
import { readRecord } from '../lib/records';

/** Airport MRT, Taipei, Kaohsiung, its light rail, Taichung, the Circular line, High Speed Rail, Taiwan Railway. */
export const RAIL_SYSTEMS = ['TYMC', 'TRTC', 'KRTC', 'KLRT', 'TMRT', 'NTMC', 'THSR', 'TRA'] as const;
export type RailSystem = (typeof RAIL_SYSTEMS)[number];

export type LonLat = [longitude: number, latitude: number];

/** Where a time comes from: the operator, the operator's figure for the other direction, or a rule of ours. */
export type TimeBasis = 'published' | 'reversed' | 'estimated';

export type RailStation = {
  /** System and code, "TYMC:A14a". Taiwan Railway has no codes here: "TRA:高雄". */
  id: string;
  system: RailSystem;
  code: string;
  name: string;
  nameEn?: string;
  position: LonLat;
  lines: string[];
  /** Taiwan Railway's west-coast lines only: grows from 基隆 towards 枋寮. */
  southing?: number;
};

export type RailLine = { system: RailSystem; line: string; name: string; color?: string; pieces: LonLat[][] };

export type RailService = 'metro' | 'commuter' | 'express' | 'light rail';

/** The stations at which a kind of metro train calls, in its running order. */
export type RailPattern = {
  /** The operator's own: "TYMC:A-2:0:SP2". */
  id: string;
  system: RailSystem;
  line: string;
  direction: 0 | 1;
  service: RailService;
  stations: string[];
  /** From each station to the next. Their sum is no journey time: take that from the trips. */
  hops: { runS: number; stopS: number; basis: TimeBasis }[];
  /** The track from the first station to the last, and how far along it each station lies. */
  shape: LonLat[];
  metres: number[];
};

/** `minutes` is the operator's figure; between operators there is only the straight distance. */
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

/** For ids that come from the records or the code; ids from outside go through `findStation`. */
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

/** "A14a" of "TYMC:A14a". */
export const codeOf = (stationId: string): string => stationId.slice(stationId.indexOf(':') + 1);

/** The name as signs and boards give it, without "站" unless that belongs to it (台北車站). */
export const shortNameOf = (stationId: string): string => stationOf(stationId).name.replace(/(?<!車)站$/, '');
