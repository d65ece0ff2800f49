import { isNumber } from '../../aircraft/motion/motion-units';
import { classifyRunwayActivity } from '../../aircraft/motion/runway/activity';
import { runwayEndInUse } from '../../aircraft/motion/runway/end';
import { isRecord, listOf, recordOf, text } from '../../core/readers';
import { readScheduleRow } from '../../flights/schedule-reader';
import { pageClock } from '../../runtime/requests/page-clock';
import { type RunwayAircraftModel, resolveRunwayAircraftModel } from './aircraft-model';
import { type RunwayGeometry, runwayGeometry } from './geometry';

type Raw = Record<string, unknown>;

/** Phases of a movement. If there are several aircraft, the one with the lowest rank is shown. */
const PHASE_RANKS = { 落地滑跑: 0, 起飛滑跑: 0, 跑道位置觀測: 0, 接地區觀測: 1, 離地爬升: 2, 進場降落: 3 };
const MAX_CONFLICT_RANK = 1; // up to this rank, an arrival and a departure on one runway contradict each other

export type RunwayMovementKind = 'departure' | 'arrival' | 'unknown';

export type RunwayMovement = RunwayAircraftModel & {
  kind: RunwayMovementKind;
  id: string;
  code: string;
  phase: keyof typeof PHASE_RANKS;
  /** Name of the runway in the direction of the movement, such as "05L". */
  runway: string;
  /** Unix seconds. */
  observed_at: number;
  /** Metres between the aircraft and the start of the runway in its direction. The nearest aircraft is listed first. */
  order: number;
  /** The scheduled flight, if only one matches. */
  service?: Raw;
  /** Fields that identify the airline and the route. */
  airline: Raw;
};

export type RunwayMovementState = {
  runway: RunwayGeometry;
  /** Whether the positions are recent and from this airport. */
  fresh: boolean;
  /** Whether the movements of two aircraft contradict each other, so that none is shown. */
  ambiguous: boolean;
  movement?: RunwayMovement;
} & Record<RunwayMovementKind, RunwayMovement[]>;

const AGE_S = { min: -15, maxReport: 45, maxSample: 120 };
const MIN_ALIGNMENT = Math.cos((12 * Math.PI) / 180);
const MIN_DISTANCE_DIFFERENCE_M = 40;
const EDGE_MARGIN_M = 8;
const ROLL_KMH = { min: 45, minTakeOff: 100 };
const MIN_VERTICAL_RATE_FPM = 100;
const TOUCHDOWN = { minKmh: 100, maxHeightM: 15, maxDescentAgeS: 75 };
const FLYING = { minKmh: 120, maxAltitudeM: 1300, maxFromCentreLineM: 100 };
const MAX_APPROACH_M = 15_000;
const DEPARTURE_PATH_M = { fromStart: 300, beyondEnd: 2500 };
/** Aircraft touch down within this share of the runway. */
const TOUCHDOWN_ZONE_SHARE = 0.4;

// ── Reading the snapshot ──

type Position = { x: number; z: number; y?: number };
type Sample = { at: number; position?: Position; onGround: unknown; verticalRate?: number; track?: number };
/** A report of an aircraft with a known position, track and speed. */
type Report = Sample & {
  raw: Raw;
  position: Position;
  track: number;
  speedKmh: number;
  altitude?: number;
  recent: Sample[];
  services: Raw[];
};

const optionalNumber = (value: unknown): number | undefined => (isNumber(value) ? value : undefined);
const isRecent = (age: number, maxAge: number) => age >= AGE_S.min && age < maxAge;
const isSimulated = ({ simulated, mode }: Raw) => Boolean(simulated) || mode === 'simulation';

function toPosition(x: unknown, z: unknown, y?: unknown): Position | undefined {
  return isNumber(x) && isNumber(z) ? { x, z, y: optionalNumber(y) } : undefined;
}

/** Reads the position of a report. In Taichung it may be unconfirmed, or lack a height. */
function readPosition({ position, candidate_position, horizontal_position }: Raw): Position | undefined {
  const coordinates = position ?? candidate_position;
  if (Array.isArray(coordinates)) return toPosition(coordinates[0], coordinates[2], coordinates[1]);
  return Array.isArray(horizontal_position) ? toPosition(horizontal_position[0], horizontal_position[1]) : undefined;
}

const readSample = (raw: Raw, at: number): Sample => ({
  at,
  position: readPosition(raw),
  onGround: raw['on_ground'],
  verticalRate: optionalNumber(raw['vertical_rate']),
  track: optionalNumber(raw['track']),
});

const aircraftTexts = recordOf({
  callsign: text,
  flight_code: text,
  candidate_code: text,
  operator_icao: text,
  model_source: text,
});
const readServices = listOf(readScheduleRow);

/** Reads an aircraft like a row of the schedule, because both have the same fields for airline, type and route. */
function readAircraft(given: unknown): Raw | undefined {
  const row = readScheduleRow(aircraftTexts(given));
  return row && { ...row, schedule_candidates: readServices((row as Raw)['schedule_candidates']) ?? [] };
}

function readReport(given: unknown, now: number): Report | null {
  const raw = readAircraft(given);
  if (!raw || isSimulated(raw)) return null;
  const { observed_at: at, renderState } = raw;
  if (!isNumber(at) || !isRecent(now - at, AGE_S.maxReport)) return null;
  if (isRecord(renderState) && renderState['inferredArrival']) return null;

  const { position, track, ...fix } = readSample(raw, at);
  const speedKmh = optionalNumber(raw['speed_kmh']);
  const altitude = optionalNumber(raw['altitude_m']) ?? optionalNumber(raw['reported_altitude_m']);
  if (!position || track === undefined || speedKmh === undefined) return null;
  if (fix.onGround !== true && altitude === undefined) return null;

  const samples = raw['samples'] ?? raw['history'];
  const recent = (Array.isArray(samples) ? samples : []).filter(isRecord).flatMap((sample) => {
    const time = sample['observed_at'];
    return isNumber(time) && isRecent(now - time, AGE_S.maxSample) ? [readSample(sample, time)] : [];
  });
  return {
    ...fix,
    raw,
    position,
    track,
    speedKmh,
    altitude,
    recent,
    services: raw['schedule_candidates'] as Raw[],
  };
}

/** Reads the aircraft of a snapshot. Returns null if the snapshot is old, simulated or from another airport. */
function readSnapshot(snapshot: unknown, icao: string, now: number): Report[] | null {
  if (!isRecord(snapshot)) return null;
  const { airport, status, sample_kind: sampleKind, mode, snapshot_at: at } = snapshot;
  const aircraft = snapshot['aircraft'] ?? snapshot['rows'];
  const isUsable =
    airport === icao &&
    (status === 'live' || status === 'delayed' || status === 'empty') &&
    sampleKind !== 'synthetic-fixture' &&
    mode !== 'simulation' &&
    isNumber(at) &&
    isRecent(now - at, AGE_S.maxReport);
  if (!isUsable || !Array.isArray(aircraft) || (status === 'empty' && aircraft.length)) return null;
  return aircraft.map((raw) => readReport(raw, now)).filter((report) => report !== null);
}

// ── One aircraft on one runway ──

/** Returns functions that measure positions and tracks relative to a runway. */
function createRunwayAxis({ points: [first, second], width }: RunwayGeometry, bearing: number) {
  const axis = [first[0] - second[0], first[1] - second[1]];
  const length = Math.hypot(axis[0], axis[1]);

  /** Returns 1 for a track parallel to the runway towards its first end, and -1 towards its second end. */
  function alignment(track: number): number {
    const turn = ((bearing - track) * Math.PI) / 180;
    return (Math.cos(turn) * axis[0] - Math.sin(turn) * axis[1]) / length;
  }

  /**
   * `fromStartM` is the distance from the end where the movement starts. `direction` is 1 towards the runway's first
   * end, -1 towards its second.
   */
  function locate({ x, z }: Position, direction: number): { fromStartM: number; fromCentreLineM: number } {
    const [dx, dz] = [x - second[0], z - second[1]];
    const fromSecond = (dx * axis[0] + dz * axis[1]) / length;
    return {
      fromStartM: direction > 0 ? fromSecond : length - fromSecond,
      fromCentreLineM: Math.abs(dx * axis[1] - dz * axis[0]) / length,
    };
  }
  return { length, halfWidth: width / 2 + EDGE_MARGIN_M, alignment, locate };
}
type RunwayAxis = ReturnType<typeof createRunwayAxis>;

type Classification = Pick<RunwayMovement, 'kind' | 'phase' | 'order'>;
type Candidate = Classification & { runway: RunwayGeometry; fromCentreLineM: number };

function classifyOnRunway(report: Report, runway: RunwayGeometry, bearing: number, now: number): Candidate | null {
  const runwayAxis = createRunwayAxis(runway, bearing);
  const alignment = runwayAxis.alignment(report.track);
  if (Math.abs(alignment) < MIN_ALIGNMENT) return null;
  const direction = Math.sign(alignment);
  const { fromStartM, fromCentreLineM } = runwayAxis.locate(report.position, direction);
  const isOverRunway = fromCentreLineM < runwayAxis.halfWidth && fromStartM >= 0 && fromStartM <= runwayAxis.length;

  let classification: Classification | null = null;
  if (report.onGround === true) classification = isOverRunway ? classifyRoll(report, fromStartM) : null;
  else if (report.onGround === false) {
    if (isOverRunway && isTouchingDown(report, runwayAxis, direction, fromStartM))
      classification = { kind: 'arrival', phase: '跑道位置觀測', order: fromStartM };
    else
      classification =
        classifyFlight(report, runwayAxis.length, fromStartM, fromCentreLineM) ??
        classifyLowPass(report, runway, bearing, fromStartM, now);
  }
  return classification && { ...classification, runway, fromCentreLineM };
}

function classifyRoll({ speedKmh, recent, services }: Report, fromStartM: number): Classification | null {
  const wasAirborne = recent.some(({ onGround }) => onGround === false);
  const wasOnGround = recent.some(({ onGround }) => onGround === true);
  if (speedKmh < ROLL_KMH.min) return null;
  const distanceRank = fromStartM;
  if (wasAirborne) return { kind: 'arrival', phase: '落地滑跑', order: distanceRank };
  const arrives = services.some(({ kind }) => kind === 'arrival');
  if (wasOnGround && speedKmh >= ROLL_KMH.minTakeOff && !arrives)
    return { kind: 'departure', phase: '起飛滑跑', order: distanceRank };
  return { kind: 'unknown', phase: '跑道位置觀測', order: distanceRank };
}

/**
 * Whether the aircraft is low over the runway after a descent along it, so that it is about to touch down or already
 * has.
 */
function isTouchingDown(report: Report, runwayAxis: RunwayAxis, direction: number, fromStartM: number): boolean {
  const { raw, position, speedKmh, at, recent } = report;
  const isLow = position.y !== undefined && position.y >= 0 && position.y <= TOUCHDOWN.maxHeightM;
  if (!isLow || raw['height_illustration'] === true || speedKmh < TOUCHDOWN.minKmh) return false;
  return recent.some((sample) => {
    const ageS = at - sample.at;
    if (sample.onGround !== false || !(ageS > 0 && ageS <= TOUCHDOWN.maxDescentAgeS)) return false;
    if (!((sample.verticalRate ?? 0) < -MIN_VERTICAL_RATE_FPM) || sample.track === undefined || !sample.position)
      return false;
    const earlierLocation = runwayAxis.locate(sample.position, direction);
    return (
      runwayAxis.alignment(sample.track) * direction >= MIN_ALIGNMENT &&
      earlierLocation.fromCentreLineM < FLYING.maxFromCentreLineM &&
      earlierLocation.fromStartM >= -MAX_APPROACH_M &&
      earlierLocation.fromStartM < fromStartM
    );
  });
}

function classifyFlight(
  report: Report,
  length: number,
  fromStartM: number,
  fromCentreLineM: number,
): Classification | null {
  const { verticalRate = 0, speedKmh, altitude = Number.NaN, recent } = report;
  if (!(speedKmh > FLYING.minKmh && altitude < FLYING.maxAltitudeM && fromCentreLineM < FLYING.maxFromCentreLineM))
    return null;
  const wasOnGround = recent.some(({ onGround }) => onGround === true);
  const isClimbing = verticalRate > MIN_VERTICAL_RATE_FPM;
  const isOnDeparturePath = fromStartM > DEPARTURE_PATH_M.fromStart && fromStartM < length + DEPARTURE_PATH_M.beyondEnd;
  if (wasOnGround && isClimbing && isOnDeparturePath)
    return { kind: 'departure', phase: '離地爬升', order: fromStartM };
  const isDescending = verticalRate < -MIN_VERTICAL_RATE_FPM && altitude > -100;
  const isOnApproach = fromStartM > -MAX_APPROACH_M && fromStartM < TOUCHDOWN_ZONE_SHARE * length;
  if (isDescending && isOnApproach)
    return { kind: 'arrival', phase: fromStartM < 0 ? '進場降落' : '接地區觀測', order: Math.abs(fromStartM) };
  return null;
}

/**
 * Returns a movement of unknown kind for an aircraft that is fast and low over the runway but neither climbs nor
 * descends, by the same rule as the airport scenes.
 */
function classifyLowPass(
  report: Report,
  runway: RunwayGeometry,
  bearing: number,
  fromStartM: number,
  now: number,
): Classification | null {
  const { raw, position, verticalRate, altitude, track, speedKmh, at, recent } = report;
  const isLevel = verticalRate !== undefined && Math.abs(verticalRate) <= MIN_VERTICAL_RATE_FPM;
  if (!isLevel || raw['height_illustration'] === true || position.y === undefined || position.y < 0) return null;
  const [first, second] = runway.points;
  const center: [number, number] = [(first[0] + second[0]) / 2, (first[1] + second[1]) / 2];
  const activity = classifyRunwayActivity(
    { meta: { bearing }, features: [{ ...runway, kind: 'runway', center }] },
    {
      id: String(raw['id'] ?? ''),
      position: [position.x, position.y, position.z],
      observed_at: at,
      on_ground: false,
      altitude_m: altitude,
      speed_kmh: speedKmh,
      vertical_rate: verticalRate,
      track,
      history: recent.flatMap((sample) =>
        sample.position
          ? [
              {
                position: [sample.position.x, sample.position.y ?? 0, sample.position.z],
                observed_at: sample.at,
                on_ground: sample.onGround === true,
              },
            ]
          : [],
      ),
    },
    now,
  );
  const isFastOnRunway = activity?.state === '跑道高速航機（起降待確認）';
  return isFastOnRunway ? { kind: 'unknown', phase: '跑道位置觀測', order: fromStartM } : null;
}

// ── All runways ──

function describeMovement(
  report: Report,
  { runway, fromCentreLineM: _, ...found }: Candidate,
  icao: string,
  now: number,
) {
  const { raw, services, track, at } = report;
  const service = services.length === 1 ? services[0] : undefined;
  const code = raw['flight_code'] || raw['operating_code'] || raw['callsign'];
  return {
    ...found,
    ...resolveRunwayAircraftModel(raw, icao, found.kind, now),
    id: String(raw['id'] ?? ''),
    code: code ? String(code) : '航班未辨識',
    runway: runwayEndInUse(runway.name, track),
    observed_at: at,
    service,
    airline: { ...service, ...raw },
  };
}

/** Returns the movements on each runway of an airport, from a response of /api/flights. `now` is in Unix seconds. */
export function classifyRunwayMovements(
  icao: string,
  snapshot: unknown,
  now = pageClock.nowS(),
): RunwayMovementState[] {
  if (!Object.hasOwn(runwayGeometry, icao)) return [];
  const { bearing, runways } = runwayGeometry[icao as keyof typeof runwayGeometry];
  const reports = readSnapshot(snapshot, icao, now);
  const movements = new Map<RunwayGeometry, RunwayMovement[]>(runways.map((runway) => [runway, []]));

  for (const report of reports ?? []) {
    const [nearest, next] = runways
      .map((runway) => classifyOnRunway(report, runway, bearing, now))
      .filter((candidate) => candidate !== null)
      .sort((a, b) => a.fromCentreLineM - b.fromCentreLineM);
    if (!nearest || (next && next.fromCentreLineM - nearest.fromCentreLineM < MIN_DISTANCE_DIFFERENCE_M)) continue;
    movements.get(nearest.runway)!.push(describeMovement(report, nearest, icao, now));
  }

  return runways.map((runway) => {
    const [first, second] = movements
      .get(runway)!
      .sort(
        (a, b) => PHASE_RANKS[a.phase] - PHASE_RANKS[b.phase] || b.observed_at - a.observed_at || a.order - b.order,
      );
    const ambiguous =
      second !== undefined &&
      first.kind !== second.kind &&
      PHASE_RANKS[first.phase] === PHASE_RANKS[second.phase] &&
      PHASE_RANKS[first.phase] <= MAX_CONFLICT_RANK;
    const movement = ambiguous ? undefined : first;
    const ofKind = (kind: RunwayMovementKind) => (movement?.kind === kind ? [movement] : []);
    return {
      runway,
      fresh: reports !== null,
      ambiguous,
      movement,
      departure: ofKind('departure'),
      arrival: ofKind('arrival'),
      unknown: ofKind('unknown'),
    };
  });
}
