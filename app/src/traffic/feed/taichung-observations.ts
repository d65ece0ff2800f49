import type { ScenePoint } from '../../aircraft/motion/aircraft-pose';
import { isNumber } from '../../aircraft/motion/motion-units';
import type { ObservationSample } from '../../aircraft/motion/track/observed-aircraft';
import type { PositionFeedStatus } from '../../aircraft/motion/track/position-snapshot';
import type { PlanPoint } from '../../core/plan';
import { flag, isRecord, listOf, number, type Reader, recordOf, text } from '../../core/readers';
import { POSITION_SOURCES } from '../../core/sources';
import type { ObservedIdentity } from '../../flights/flight-identity';
import { readOfficialDisplayRow } from '../../flights/schedule-reader';

/** An aircraft whose signal was received near Taichung. The height at which it is drawn is made up. */
export type ObservationRow = Pick<
  ObservedIdentity,
  'callsign' | 'flight_code' | 'operator_iata' | 'identity_status' | 'board_match'
> & {
  /** Transponder address of the aircraft: six lower-case hexadecimal digits. */
  id: string;
  /** Unix seconds. */
  observed_at: number;
  latitude: number;
  longitude: number;
  horizontal_position?: PlanPoint;
  /** Position that the server has estimated. Used where `horizontal_position` is absent. */
  candidate_position?: ScenePoint;
  on_ground?: boolean;
  heading?: number;
  track?: number;
  speed_kmh?: number;
  /** ft/min */
  vertical_rate?: number;
  /** Earlier positions. Their heights are made up, like that of the present position. */
  samples?: ObservationSample[];
  height_illustration?: boolean;
  height_verified?: boolean;
  reported_altitude_reference?: string;
  reported_altitude_m?: number;
  nominal_origin_m?: number;
  /** Why the aircraft cannot be drawn, or null if it can. */
  unplaced_reason?: string | null;
  model?: string;
  model_source?: string;
  registration?: string;
  operator_icao?: string;
  operator_status?: string;
  source?: string;
};

/**
 * Response of /api/flights for Taichung. Its `server_time` is a number of Unix seconds, unlike that of other airports.
 */
export type TaichungObservations = {
  airport: 'RCMQ';
  observed_only: true;
  height_illustration: true;
  server_time: number;
  /** Unchecked. `readObservationRow` reads each row. */
  rows: unknown[];
  status: PositionFeedStatus;
  source: { name: string; url?: string };
  /** "synthetic-fixture" marks test data. */
  sample_kind: 'shared-observation' | 'synthetic-fixture';
};

const MAX_ROWS = 64;
const RECEIVER = 'OpenSky';
const SOURCE_NAMES: readonly unknown[] = [
  RECEIVER,
  POSITION_SOURCES.aggregator.name,
  `${RECEIVER} + ${POSITION_SOURCES.aggregator.name}`,
];
const FEED_STATUSES: readonly unknown[] = ['live', 'delayed', 'empty', 'unavailable'] satisfies PositionFeedStatus[];
const SAMPLE_KINDS: readonly unknown[] = ['shared-observation', 'synthetic-fixture'];

/** Returns the response if it is valid and says that its heights are made up. Otherwise throws. */
export function acceptObservationPayload(body: unknown): TaichungObservations {
  const payload = isRecord(body) ? body : {};
  const { airport, observed_only, height_illustration, server_time, rows, status, source, sample_kind } = payload;
  const isValid =
    airport === 'RCMQ' &&
    observed_only === true &&
    height_illustration === true &&
    isNumber(server_time) &&
    Array.isArray(rows) &&
    rows.length <= MAX_ROWS &&
    FEED_STATUSES.includes(status) &&
    (status !== 'unavailable' || rows.length === 0) &&
    isRecord(source) &&
    SOURCE_NAMES.includes(source['name']) &&
    SAMPLE_KINDS.includes(sample_kind);
  if (!isValid) throw new Error('觀測資料不符');
  return payload as TaichungObservations;
}

const pointOf =
  <Point>(size: number): Reader<Point> =>
  (value) =>
    Array.isArray(value) && value.length === size && value.every(isNumber) ? (value as Point) : undefined;

const MOTION = {
  observed_at: number,
  on_ground: flag,
  heading: number,
  track: number,
  speed_kmh: number,
  vertical_rate: number,
  source: text,
};
const readSample = recordOf<ObservationSample>({ ...MOTION, position: pointOf<ScenePoint>(3), roll: number });

/**
 * Reads the fields of a row. Whether it has a valid id, time and position is checked later, by the layer that draws it.
 */
export const readObservationRow = recordOf<ObservationRow>({
  ...MOTION,
  id: text,
  latitude: number,
  longitude: number,
  horizontal_position: pointOf<PlanPoint>(2),
  candidate_position: pointOf<ScenePoint>(3),
  samples: listOf((value) => {
    const sample = readSample(value);
    return sample?.position && sample.observed_at ? sample : undefined;
  }),
  height_illustration: flag,
  height_verified: flag,
  reported_altitude_reference: text,
  reported_altitude_m: number,
  nominal_origin_m: number,
  unplaced_reason: (value) => (value === null ? null : text(value)),
  model: text,
  model_source: text,
  registration: text,
  callsign: text,
  flight_code: text,
  operator_iata: text,
  operator_icao: text,
  operator_status: text,
  identity_status: text,
  board_match: readOfficialDisplayRow,
});
