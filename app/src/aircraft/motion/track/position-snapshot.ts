import { text as anyText, isRecord, listOf, flag as readFlag, number as readNumber } from '../../../core/readers';
import { safeLink } from '../../../core/text';
import type { ObservedIdentity } from '../../../flights/flight-identity';
import type { ScheduleRow } from '../../../flights/schedule-payload';
import { readOfficialDisplayRow, readScheduleRow } from '../../../flights/schedule-reader';
import type { ScenePoint } from '../aircraft-pose';
import { isNumber } from '../motion-units';
import type { ObservationSample, PositionReport } from './observed-aircraft';

/** One report of the position feed, in scene metres, Unix seconds and degrees from true north. */
export type AircraftObservation = PositionReport &
  Pick<
    ObservedIdentity,
    'callsign' | 'flight_code' | 'candidate_code' | 'airline' | 'operator_iata' | 'board_match'
  > & {
    /** Describes the kind of altitude. Without it, the altitude is barometric, above mean sea level. */
    altitude_reference?: string;
    registration?: string;
    /** Four digits. */
    squawk?: string;
    /** The type designator as received. `model_source` tells where the resolved one in `model` comes from. */
    source_model?: string;
    model_source?: string;
    schedule_candidates?: ScheduleRow[];
  };

type PositionSource = { source?: string; status?: string; collection_mode?: string };
export type PositionFeedStatus = 'live' | 'delayed' | 'empty' | 'unavailable';

/** A response of /api/flights. */
export type TrafficSnapshot = {
  /** Unix seconds of the server's clock. */
  serverTime: number;
  aircraft: AircraftObservation[];
  /** Aircraft that are no longer reported, with their last positions. */
  last_seen: AircraftObservation[];
  /** When the positions were collected, Unix seconds. */
  snapshot_at?: number;
  status?: PositionFeedStatus;
  /** Whether the backup source is in use. */
  fallback_active?: boolean;
  /** Web page of the position source. */
  source_url?: string;
  sources?: PositionSource[];
  source?: string;
  sample_kind?: string;
  mode?: string;
};

type Raw = Record<string, unknown>;
const readText = (value: unknown): string | undefined => anyText(value) || undefined;
/**
 * Largest accepted measure, in metres, km/h or degrees. With a larger one, loops over the cells of the map's grid would
 * practically never end.
 */
const MAX_MEASURE = 1_000_000;
const LATEST_S = 32_503_680_000; // the year 3000: after a report from the far future, all true ones would count as old
const isMeasure = (value: unknown): value is number => isNumber(value) && Math.abs(value) <= MAX_MEASURE;
const readMeasure = (value: unknown): number | undefined => (isMeasure(value) ? value : undefined);
const readPosition = (value: unknown): ScenePoint | undefined =>
  Array.isArray(value) && value.length === 3 && value.every(isMeasure) ? (value as ScenePoint) : undefined;

const FEED_STATES: readonly unknown[] = ['live', 'delayed', 'empty', 'unavailable'] satisfies PositionFeedStatus[];

/** Reads a response of the position feed. Throws if it is malformed or for another airport. Skips unusable reports. */
export function parseTrafficSnapshot(body: unknown, icao: string): TrafficSnapshot {
  const snapshot = isRecord(body) ? body : {};
  const { aircraft, last_seen: lastSeen, airport, status, sources } = snapshot;
  const serverTime = typeof snapshot['server_time'] === 'string' ? Date.parse(snapshot['server_time']) / 1000 : NaN;
  const isForThisAirport = airport == null || airport === icao;
  const isWellFormed =
    Number.isFinite(serverTime) && Array.isArray(aircraft) && (lastSeen == null || Array.isArray(lastSeen));
  if (!isForThisAirport || !isWellFormed) {
    throw new Error('invalid traffic scope');
  }
  return {
    serverTime,
    aircraft: readObservations(aircraft),
    last_seen: readObservations(lastSeen ?? []),
    snapshot_at: readNumber(snapshot['snapshot_at']),
    status: FEED_STATES.includes(status) ? (status as PositionFeedStatus) : undefined,
    fallback_active: readFlag(snapshot['fallback_active']),
    source_url: safeLink(snapshot['source_url']) || undefined,
    sources: Array.isArray(sources) ? sources.filter(isRecord).map(readSource) : undefined,
    source: readText(snapshot['source']),
    sample_kind: readText(snapshot['sample_kind']),
    mode: readText(snapshot['mode']),
  };
}

const readSource = ({ source, status, collection_mode }: Raw): PositionSource => ({
  source: readText(source),
  status: readText(status),
  collection_mode: readText(collection_mode),
});

const readObservations = (reports: readonly unknown[]): AircraftObservation[] =>
  reports.map(readObservation).filter((report) => report !== null);

/** Fields that identify an aircraft. If a report lacks one of them, the earlier value remains. */
const IDENTITY_FIELDS = [
  'callsign',
  'registration',
  'squawk',
  'model',
  'source_model',
  'model_source',
  'flight_code',
  'candidate_code',
  'airline',
  'operator_iata',
] as const satisfies readonly (keyof AircraftObservation)[];

/**
 * Reads a report. Returns null without an id or a position. All fields about movement are present, with undefined for
 * missing values, so that a report copied onto an earlier one replaces all of them.
 */
function readObservation(raw: unknown): AircraftObservation | null {
  if (!isRecord(raw)) return null;
  const id = readText(raw['id']);
  const newestSample = readSample(raw);
  if (!id || !newestSample) return null;
  const { samples, schedule_candidates: candidates, board_match: match } = raw;
  const report: AircraftObservation = {
    ...newestSample,
    id,
    samples: Array.isArray(samples) ? samples.map(readSample).filter((sample) => sample !== null) : undefined,
    speed_reference: readText(raw['speed_reference']),
    altitude_m: readMeasure(raw['altitude_m']),
    altitude_reference: readText(raw['altitude_reference']),
    position_kind: readText(raw['position_kind']),
    predicted: readFlag(raw['predicted']),
    schedule_candidates: listOf(readScheduleRow)(candidates),
    board_match: readOfficialDisplayRow(match),
  };
  for (const field of IDENTITY_FIELDS) {
    const value = readText(raw[field]);
    if (value) report[field] = value;
  }
  return report;
}

function readSample(raw: unknown): ObservationSample | null {
  if (!isRecord(raw)) return null;
  const position = readPosition(raw['position']);
  const observedAt = readNumber(raw['observed_at']);
  if (!position || observedAt === undefined || observedAt > LATEST_S) return null;
  return {
    position,
    observed_at: observedAt,
    on_ground: readFlag(raw['on_ground']),
    heading: readMeasure(raw['heading']),
    track: readMeasure(raw['track']),
    speed_kmh: readMeasure(raw['speed_kmh']),
    vertical_rate: readMeasure(raw['vertical_rate']),
    roll: readMeasure(raw['roll']),
    source: readText(raw['source']),
  };
}
