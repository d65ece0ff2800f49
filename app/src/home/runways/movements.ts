import { isNumber } from '../../aircraft/motion/motion-units';
import { classifyRunwayActivity } from '../../aircraft/motion/runway/activity';
import { runwayEndInUse } from '../../aircraft/motion/runway/end';
import type { AirportCode } from '../../core/capabilities';
import { isRecord, listOf, recordOf, text } from '../../core/readers';
import { readScheduleRow } from '../../flights/schedule-reader';
import { pageClock } from '../../runtime/requests/page-clock';
import { type RunwayAircraftModel, resolveRunwayAircraftModel } from './aircraft-model';
import { isAirportWithRunways, type RunwayGeometry, runwayGeometry } from './geometry';

type RawRecord = Record<string, unknown>;

/** Phases of a take-off or landing. Of several aircraft on one runway, the one with the lowest rank is shown. */
const PHASE_RANKS = { 落地滑跑: 0, 起飛滑跑: 0, 跑道位置觀測: 0, 接地區觀測: 1, 離地爬升: 2, 進場降落: 3 };
/**
 * Up to this rank, an aircraft is on the runway or just above it. A landing and a take-off cannot both be there, so
 * such reports contradict each other.
 */
const MAX_CONFLICT_RANK = 1;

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
  /** Sort key, ascending: metres from the aircraft to the end of the runway where its landing or take-off begins. */
  order: number;
  /** The scheduled flight, if only one matches. */
  service?: RawRecord;
  /** The position report merged with `service`. Where both have a field, the report's value is used. */
  airline: RawRecord;
};

export type RunwayMovementState = {
  runway: RunwayGeometry;
  /** Whether the positions are recent and from this airport. */
  fresh: boolean;
  /** Whether the movements of two aircraft contradict each other, so that none is shown. */
  ambiguous: boolean;
  movement?: RunwayMovement;
  // One more member for each kind: a list that contains `movement` if it is of that kind, and is empty otherwise.
} & Record<RunwayMovementKind, RunwayMovement[]>;

const MAX_AGE_S = { report: 45, sample: 120 };
const MAX_CLOCK_ERROR_S = 15; // reports may seem to come from the future by this much
const MIN_COSINE_TO_RUNWAY = Math.cos((12 * Math.PI) / 180); // tracks may differ from the runway by 12°
const MIN_DISTANCE_DIFFERENCE_M = 40;
const EDGE_MARGIN_M = 8;
const ROLL_KMH = { min: 45, minTakeOff: 100 };
const MIN_VERTICAL_RATE_FPM = 100;
const TOUCHDOWN = { minKmh: 100, maxHeightM: 15, maxDescentAgeS: 75 };
const FLYING = { minKmh: 120, maxAltitudeM: 1300, maxFromCentreLineM: 100 };
const MIN_ALTITUDE_M = -100; // lower reports are not plausible
const MAX_APPROACH_M = 15_000;
const DEPARTURE_PATH_M = { fromStart: 300, beyondEnd: 2500 };
/** Aircraft touch down within this share of the runway. */
const TOUCHDOWN_ZONE_SHARE = 0.4;

// ── Reading the snapshot ──

type Position = { x: number; z: number; y?: number };
type Sample = { at: number; position?: Position; onGround: unknown; verticalRate?: number; track?: number };
/** A report of an aircraft with a known position, track and speed. */
type Report = Sample & {
  raw: RawRecord;
  position: Position;
  track: number;
  speedKmh: number;
  altitude?: number;
  recent: Sample[];
  scheduledFlights: RawRecord[];
};

const optionalNumber = (value: unknown): number | undefined => (isNumber(value) ? value : undefined);
const isRecent = (age: number, maxAge: number) => age >= -MAX_CLOCK_ERROR_S && age < maxAge;
const isSimulated = ({ simulated, mode }: RawRecord) => Boolean(simulated) || mode === 'simulation';

function toPosition(x: unknown, z: unknown, height?: unknown): Position | undefined {
  return isNumber(x) && isNumber(z) ? { x, z, y: optionalNumber(height) } : undefined;
}

/** Reads the position of a report. In Taichung it may be unconfirmed, or lack a height. */
function readPosition({ position, candidate_position, horizontal_position }: RawRecord): Position | undefined {
  const coordinates = position ?? candidate_position;
  if (Array.isArray(coordinates)) {
    const [x, height, z] = coordinates;
    return toPosition(x, z, height);
  }
  if (!Array.isArray(horizontal_position)) return undefined;
  const [x, z] = horizontal_position;
  return toPosition(x, z);
}

const readSample = (raw: RawRecord, at: number): Sample => ({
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
function readAircraft(given: unknown): RawRecord | undefined {
  const row = readScheduleRow(aircraftTexts(given));
  return row && { ...row, schedule_candidates: readServices((row as RawRecord)['schedule_candidates']) ?? [] };
}

function readReport(given: unknown, now: number): Report | null {
  const raw = readAircraft(given);
  if (!raw || isSimulated(raw)) return null;
  const { observed_at: at, renderState } = raw;
  if (!isNumber(at) || !isRecent(now - at, MAX_AGE_S.report)) return null;
  if (isRecord(renderState) && renderState['inferredArrival']) return null;

  const { position, track, ...sample } = readSample(raw, at);
  const speedKmh = optionalNumber(raw['speed_kmh']);
  const altitude = optionalNumber(raw['altitude_m']) ?? optionalNumber(raw['reported_altitude_m']);
  if (!position || track === undefined || speedKmh === undefined) return null;
  if (sample.onGround !== true && altitude === undefined) return null;

  const samples = raw['samples'] ?? raw['history'];
  const recent = (Array.isArray(samples) ? samples : []).filter(isRecord).flatMap((earlier) => {
    const time = earlier['observed_at'];
    return isNumber(time) && isRecent(now - time, MAX_AGE_S.sample) ? [readSample(earlier, time)] : [];
  });
  return {
    ...sample,
    raw,
    position,
    track,
    speedKmh,
    altitude,
    recent,
    scheduledFlights: raw['schedule_candidates'] as RawRecord[],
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
    isRecent(now - at, MAX_AGE_S.report);
  if (!isUsable || !Array.isArray(aircraft) || (status === 'empty' && aircraft.length)) return null;
  return aircraft.map((raw) => readReport(raw, now)).filter((report) => report !== null);
}

// ── One aircraft on one runway ──

type Direction = 'towards first end' | 'towards second end';

/** Position of an aircraft relative to a runway. The runway starts at the end from which the aircraft comes. */
type Location = { direction: Direction; fromStartM: number; fromCentreLineM: number; isOverRunway: boolean };

/** Returns functions that locate aircraft relative to a runway. `sceneBearing` is the heading of the scene's x axis. */
function createRunwayAxis({ points: [firstEnd, secondEnd], width }: RunwayGeometry, sceneBearing: number) {
  // The axis points from the second end to the first.
  const axisX = firstEnd[0] - secondEnd[0];
  const axisZ = firstEnd[1] - secondEnd[1];
  const lengthM = Math.hypot(axisX, axisZ);

  /** Returns null if the track is not parallel to the runway. */
  function directionOf(track: number): Direction | null {
    const angleFromSceneX = ((track - sceneBearing) * Math.PI) / 180; // clockwise, which is towards the z axis
    const trackX = Math.cos(angleFromSceneX);
    const trackZ = Math.sin(angleFromSceneX);
    const cosineToAxis = (trackX * axisX + trackZ * axisZ) / lengthM;
    if (Math.abs(cosineToAxis) < MIN_COSINE_TO_RUNWAY) return null;
    return cosineToAxis > 0 ? 'towards first end' : 'towards second end';
  }

  function locate({ x, z }: Position, direction: Direction): Location {
    const dx = x - secondEnd[0];
    const dz = z - secondEnd[1];
    const fromSecondEndM = (dx * axisX + dz * axisZ) / lengthM;
    const fromStartM = direction === 'towards first end' ? fromSecondEndM : lengthM - fromSecondEndM;
    const fromCentreLineM = Math.abs(dx * axisZ - dz * axisX) / lengthM;
    const isOverRunway = fromCentreLineM < width / 2 + EDGE_MARGIN_M && fromStartM >= 0 && fromStartM <= lengthM;
    return { direction, fromStartM, fromCentreLineM, isOverRunway };
  }
  return { lengthM, directionOf, locate };
}
type RunwayAxis = ReturnType<typeof createRunwayAxis>;

type Classification = Pick<RunwayMovement, 'kind' | 'phase'>;
/** A runway on which an aircraft may be moving. */
type Candidate = Classification & { runway: RunwayGeometry; location: Location };

function classifyRelativeToRunway(
  report: Report,
  runway: RunwayGeometry,
  sceneBearing: number,
  now: number,
): Candidate | null {
  const runwayAxis = createRunwayAxis(runway, sceneBearing);
  const direction = runwayAxis.directionOf(report.track);
  if (!direction) return null;
  const location = runwayAxis.locate(report.position, direction);
  const classification =
    classifyMovement(report, runwayAxis, location) ?? classifyLowPass(report, runway, sceneBearing, now);
  return classification && { ...classification, runway, location };
}

function classifyMovement(report: Report, runwayAxis: RunwayAxis, location: Location): Classification | null {
  if (report.onGround === true) return location.isOverRunway ? classifyRoll(report) : null;
  if (report.onGround !== false) return null; // not known
  if (isTouchingDown(report, runwayAxis, location)) return { kind: 'arrival', phase: '跑道位置觀測' };
  return classifyFlight(report, runwayAxis.lengthM, location);
}

const wasOnGround = ({ recent }: Report): boolean => recent.some(({ onGround }) => onGround === true);
const wasAirborne = ({ recent }: Report): boolean => recent.some(({ onGround }) => onGround === false);

function classifyRoll(report: Report): Classification | null {
  const { speedKmh, scheduledFlights } = report;
  if (speedKmh < ROLL_KMH.min) return null;
  if (wasAirborne(report)) return { kind: 'arrival', phase: '落地滑跑' };
  const isExpectedToArrive = scheduledFlights.some(({ kind }) => kind === 'arrival');
  if (wasOnGround(report) && speedKmh >= ROLL_KMH.minTakeOff && !isExpectedToArrive)
    return { kind: 'departure', phase: '起飛滑跑' };
  return { kind: 'unknown', phase: '跑道位置觀測' };
}

/**
 * Whether the aircraft is touching down or about to: it is low over the runway, and was on the final approach shortly
 * before.
 */
function isTouchingDown(report: Report, runwayAxis: RunwayAxis, location: Location): boolean {
  const { raw, position, speedKmh, recent } = report;
  const isHeightKnown = position.y !== undefined && raw['height_illustration'] !== true;
  const isLow = isHeightKnown && position.y! >= 0 && position.y! <= TOUCHDOWN.maxHeightM;
  if (!location.isOverRunway || !isLow || speedKmh < TOUCHDOWN.minKmh) return false;
  return recent.some((sample) => wasOnFinalApproach(sample, report.at - sample.at, location, runwayAxis));
}

/** Whether a sample shows the aircraft in a descent to the runway, shortly before it was at `currentLocation`. */
function wasOnFinalApproach(
  sample: Sample,
  sampleAgeS: number,
  currentLocation: Location,
  runwayAxis: RunwayAxis,
): boolean {
  const isRecentSample = sampleAgeS > 0 && sampleAgeS <= TOUCHDOWN.maxDescentAgeS;
  const isDescending = sample.onGround === false && (sample.verticalRate ?? 0) < -MIN_VERTICAL_RATE_FPM;
  if (!isRecentSample || !isDescending || sample.track === undefined || !sample.position) return false;
  if (runwayAxis.directionOf(sample.track) !== currentLocation.direction) return false;
  const earlier = runwayAxis.locate(sample.position, currentLocation.direction);
  const isOnApproachPath = earlier.fromCentreLineM < FLYING.maxFromCentreLineM && earlier.fromStartM >= -MAX_APPROACH_M;
  return isOnApproachPath && earlier.fromStartM < currentLocation.fromStartM;
}

function classifyFlight(
  report: Report,
  runwayLengthM: number,
  { fromStartM, fromCentreLineM }: Location,
): Classification | null {
  const { verticalRate = 0, speedKmh, altitude = Number.NaN } = report;
  const isNearRunwayPath = altitude < FLYING.maxAltitudeM && fromCentreLineM < FLYING.maxFromCentreLineM;
  if (speedKmh <= FLYING.minKmh || !isNearRunwayPath) return null;

  const isClimbing = verticalRate > MIN_VERTICAL_RATE_FPM;
  const isOnDeparturePath =
    fromStartM > DEPARTURE_PATH_M.fromStart && fromStartM < runwayLengthM + DEPARTURE_PATH_M.beyondEnd;
  if (wasOnGround(report) && isClimbing && isOnDeparturePath) return { kind: 'departure', phase: '離地爬升' };

  const isDescending = verticalRate < -MIN_VERTICAL_RATE_FPM && altitude > MIN_ALTITUDE_M;
  const isOnApproach = fromStartM > -MAX_APPROACH_M && fromStartM < TOUCHDOWN_ZONE_SHARE * runwayLengthM;
  if (!isDescending || !isOnApproach) return null;
  return { kind: 'arrival', phase: fromStartM < 0 ? '進場降落' : '接地區觀測' };
}

/**
 * Returns a movement of unknown kind for an aircraft that is fast and low over the runway but neither climbs nor
 * descends. The 3D pages use the same rule, classifyRunwayActivity().
 */
function classifyLowPass(
  report: Report,
  runway: RunwayGeometry,
  sceneBearing: number,
  now: number,
): Classification | null {
  const { raw, position, verticalRate, altitude, track, speedKmh, at, recent, onGround } = report;
  const { x, y: heightM, z } = position;
  const isLevel = verticalRate !== undefined && Math.abs(verticalRate) <= MIN_VERTICAL_RATE_FPM;
  const isHeightKnown = heightM !== undefined && heightM >= 0 && raw['height_illustration'] !== true;
  if (onGround !== false || !isLevel || !isHeightKnown) return null;
  const [first, second] = runway.points;
  const center: [number, number] = [(first[0] + second[0]) / 2, (first[1] + second[1]) / 2];
  const activity = classifyRunwayActivity(
    { meta: { bearing: sceneBearing }, features: [{ ...runway, kind: 'runway', center }] },
    {
      id: String(raw['id'] ?? ''),
      position: [x, heightM, z],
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
  return isFastOnRunway ? { kind: 'unknown', phase: '跑道位置觀測' } : null;
}

// ── All runways ──

function describeMovement(
  report: Report,
  { kind, phase, runway, location }: Candidate,
  icao: string,
  now: number,
): RunwayMovement {
  const { raw, scheduledFlights, track, at } = report;
  const service = scheduledFlights.length === 1 ? scheduledFlights[0] : undefined;
  const code = raw['flight_code'] || raw['operating_code'] || raw['callsign'];
  const distanceFromStartM = Math.abs(location.fromStartM);
  const flightRecord = { ...service, ...raw };
  return {
    kind,
    phase,
    order: distanceFromStartM,
    ...resolveRunwayAircraftModel(raw, icao, kind, now),
    id: String(raw['id'] ?? ''),
    code: code ? String(code) : '航班未辨識',
    runway: runwayEndInUse(runway.name, track),
    observed_at: at,
    service,
    airline: flightRecord,
  };
}

/** Returns the movement on the nearest runway, or undefined if there is none or if two runways are equally near. */
function findMovement(report: Report, icao: AirportCode, now: number): Candidate | undefined {
  const { bearing: sceneBearing, runways } = runwayGeometry[icao];
  const [nearest, next] = runways
    .map((runway) => classifyRelativeToRunway(report, runway, sceneBearing, now))
    .filter((candidate) => candidate !== null)
    .sort((a, b) => a.location.fromCentreLineM - b.location.fromCentreLineM);
  if (!nearest || !next) return nearest;
  const differenceM = next.location.fromCentreLineM - nearest.location.fromCentreLineM;
  return differenceM < MIN_DISTANCE_DIFFERENCE_M ? undefined : nearest;
}

const compareMovements = (a: RunwayMovement, b: RunwayMovement): number =>
  PHASE_RANKS[a.phase] - PHASE_RANKS[b.phase] || b.observed_at - a.observed_at || a.order - b.order;

/** Whether two movements on one runway exclude each other, so that neither is certain. */
const contradictEachOther = (one: RunwayMovement, other: RunwayMovement): boolean =>
  one.kind !== other.kind &&
  PHASE_RANKS[one.phase] === PHASE_RANKS[other.phase] &&
  PHASE_RANKS[one.phase] <= MAX_CONFLICT_RANK;

/** Returns the movement to show on each runway, from a response of /api/flights. `now` is in Unix seconds. */
export function classifyRunwayMovements(
  icao: string,
  snapshot: unknown,
  now = pageClock.nowS(),
): RunwayMovementState[] {
  if (!isAirportWithRunways(icao)) return [];
  const { runways } = runwayGeometry[icao];
  const reports = readSnapshot(snapshot, icao, now);
  const movements = new Map<RunwayGeometry, RunwayMovement[]>(runways.map((runway) => [runway, []]));
  for (const report of reports ?? []) {
    const found = findMovement(report, icao, now);
    if (found) movements.get(found.runway)!.push(describeMovement(report, found, icao, now));
  }

  return runways.map((runway) => {
    const [first, second] = movements.get(runway)!.sort(compareMovements);
    const isContradictory = first !== undefined && second !== undefined && contradictEachOther(first, second);
    const movement = isContradictory ? undefined : first;
    const state: RunwayMovementState = {
      runway,
      fresh: reports !== null,
      ambiguous: isContradictory,
      movement,
      departure: [],
      arrival: [],
      unknown: [],
    };
    if (movement) state[movement.kind].push(movement);
    return state;
  });
}
