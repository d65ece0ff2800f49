import type { ScenePoint } from '../../aircraft/motion/aircraft-pose';
import { isNumber } from '../../aircraft/motion/motion-units';
import type { PositionFeedStatus } from '../../aircraft/motion/track/position-snapshot';
import { isRecord } from '../../core/shape';
import { POSITION_SOURCES } from '../../core/sources';
import type { ObservedIdentity } from '../../flights/flight-identity';
import type { PlanPoint } from '../../scene/contracts/scene-data';

/** One received aircraft near Taichung, whose height in the scene is an illustration. */
export type ObservationRow = Pick<
  ObservedIdentity,
  'callsign' | 'flight_code' | 'operator_iata' | 'identity_status' | 'board_match'
> & {
  /** Six lower-case hexadecimal digits. */
  id: string;
  /** Unix seconds. */
  observed_at: number;
  latitude: number;
  longitude: number;
  horizontal_position?: PlanPoint;
  /** Used where `horizontal_position` is absent. */
  candidate_position?: ScenePoint;
  on_ground?: boolean;
  heading?: number | null;
  track?: number | null;
  speed_kmh?: number | null;
  vertical_rate?: number | null;
  height_illustration: true;
  height_verified: false;
  reported_altitude_reference?: '氣壓高度 AMSL' | '幾何高度 AMSL';
  reported_altitude_m?: number | null;
  nominal_origin_m?: number;
  /** Null when the aircraft may be drawn. */
  unplaced_reason?: string | null;
  model?: string;
  registration?: string;
  source?: string;
};

/** Taichung's variant of /api/flights; unlike the others, its `server_time` is a number of Unix seconds. */
export type TaichungObservations = {
  airport: 'RCMQ';
  observed_only: true;
  height_illustration: true;
  server_time: number;
  rows: ObservationRow[];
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
const STATES: readonly unknown[] = ['live', 'delayed', 'empty', 'unavailable'] satisfies PositionFeedStatus[];
const SAMPLE_KINDS: readonly unknown[] = ['shared-observation', 'synthetic-fixture'];

/** Refuses anything but an answer that says of itself that its heights are illustrations. */
export function acceptTaichungObservations(body: unknown): TaichungObservations {
  const answer = isRecord(body) ? body : {};
  const { airport, observed_only, height_illustration, server_time, rows, status, source, sample_kind } = answer;
  const accepted =
    airport === 'RCMQ' &&
    observed_only === true &&
    height_illustration === true &&
    isNumber(server_time) &&
    Array.isArray(rows) &&
    rows.length <= MAX_ROWS &&
    STATES.includes(status) &&
    (status !== 'unavailable' || rows.length === 0) &&
    isRecord(source) &&
    SOURCE_NAMES.includes(source['name']) &&
    SAMPLE_KINDS.includes(sample_kind);
  if (!accepted) throw new Error('觀測資料不符');
  return answer as TaichungObservations;
}
