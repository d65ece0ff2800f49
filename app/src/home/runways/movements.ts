import { isNumber } from '../../aircraft/motion/motion-units';
import { classifyRunwayActivity } from '../../aircraft/motion/runway/activity';
import { runwayEndInUse } from '../../aircraft/motion/runway/end';
import { isRecord, listOf, recordOf, text } from '../../core/readers';
import { readScheduleRow } from '../../flights/schedule-reader';
import { pageClock } from '../../runtime/requests/page-clock';
import { type RunwayAircraftModel, resolveRunwayAircraftModel } from './aircraft-model';
import { type RunwayGeometry, runwayGeometry } from './geometry';

type Raw = Record<string, unknown>;

/** What an aircraft does, and how sure it is that it uses the runway: the lowest rank is shown. */
const PHASE_RANKS = { 落地滑跑: 0, 起飛滑跑: 0, 跑道位置觀測: 0, 接地區觀測: 1, 離地爬升: 2, 進場降落: 3 };
const CLOSE_RANK = 1; // up to here two aircraft of different kinds contradict each other

export type RunwayMovementKind = 'departure' | 'arrival' | 'unknown';

export type RunwayMovement = RunwayAircraftModel & {
  kind: RunwayMovementKind;
  id: string;
  code: string;
  phase: keyof typeof PHASE_RANKS;
  /** Designator of the end in use. */
  runway: string;
  /** Unix seconds. */
  observed_at: number;
  /** Metres behind the runway's start, in the direction of travel; on an approach the metres still to go. */
  order: number;
  /** The flight of the schedule, when the aircraft can be only one. */
  service?: Raw;
  /** Whatever names the airline and the route. */
  airline: Raw;
};

export type RunwayMovementState = {
  runway: RunwayGeometry;
  /** The positions are recent and of this airport. */
  fresh: boolean;
  /** Two aircraft contradict each other, so none is named. */
  ambiguous: boolean;
  movement?: RunwayMovement;
} & Record<RunwayMovementKind, RunwayMovement[]>;

const AGE_S = { from: -15, until: 45, sampleUntil: 120 };
const ALIGNED = Math.cos((12 * Math.PI) / 180);
const CLEARLY_NEARER_M = 40;
const BESIDE_EDGE_M = 8;
const ROLL_KMH = { min: 45, takeOff: 100 };
const STEEP_FPM = 100;
const TOUCHDOWN = { minKmh: 100, heightM: 15, withinS: 75 };
const FLYING = { minKmh: 120, altitudeM: 1300, crossM: 100 };
const APPROACH_M = 15_000;

// ── Reading the snapshot ──

type Spot = { x: number; z: number; y?: number };
type Sample = { at: number; spot?: Spot; onGround: unknown; verticalRate?: number; track?: number };
/** An aircraft whose place and course are known. */
type Report = Sample & {
  raw: Raw;
  spot: Spot;
  track: number;
  speedKmh: number;
  altitude?: number;
  recent: Sample[];
  services: Raw[];
};

const number = (value: unknown): number | undefined => (isNumber(value) ? value : undefined);
const isWithin = (age: number, until: number) => age >= AGE_S.from && age < until;
const isSimulated = ({ simulated, mode }: Raw) => Boolean(simulated) || mode === 'simulation';

function spotOf(x: unknown, z: unknown, y?: unknown): Spot | undefined {
  return isNumber(x) && isNumber(z) ? { x, z, y: number(y) } : undefined;
}

/** Taichung's reports have a place that is not confirmed, or one without a height. */
function findSpot({ position, candidate_position, horizontal_position }: Raw): Spot | undefined {
  const place = position ?? candidate_position;
  if (Array.isArray(place)) return spotOf(place[0], place[2], place[1]);
  return Array.isArray(horizontal_position) ? spotOf(horizontal_position[0], horizontal_position[1]) : undefined;
}

const readSample = (raw: Raw, at: number): Sample => ({
  at,
  spot: findSpot(raw),
  onGround: raw['on_ground'],
  verticalRate: number(raw['vertical_rate']),
  track: number(raw['track']),
});

const aircraftTexts = recordOf({
  callsign: text,
  flight_code: text,
  candidate_code: text,
  operator_icao: text,
  model_source: text,
});
const readServices = listOf(readScheduleRow);

/** An aircraft names its airline, type and route in the fields of a schedule's row. */
function readAircraft(given: unknown): Raw | undefined {
  const row = readScheduleRow(aircraftTexts(given));
  return row && { ...row, schedule_candidates: readServices((row as Raw)['schedule_candidates']) ?? [] };
}

function readReport(given: unknown, now: number): Report | null {
  const raw = readAircraft(given);
  if (!raw || isSimulated(raw)) return null;
  const { observed_at: at, renderState } = raw;
  if (!isNumber(at) || !isWithin(now - at, AGE_S.until)) return null;
  if (isRecord(renderState) && renderState['inferredArrival']) return null;

  const { spot, track, ...fix } = readSample(raw, at);
  const speedKmh = number(raw['speed_kmh']);
  const altitude = number(raw['altitude_m']) ?? number(raw['reported_altitude_m']);
  if (!spot || track === undefined || speedKmh === undefined) return null;
  if (fix.onGround !== true && altitude === undefined) return null;

  const samples = raw['samples'] ?? raw['history'];
  const recent = (Array.isArray(samples) ? samples : []).filter(isRecord).flatMap((sample) => {
    const time = sample['observed_at'];
    return isNumber(time) && isWithin(now - time, AGE_S.sampleUntil) ? [readSample(sample, time)] : [];
  });
  return {
    ...fix,
    raw,
    spot,
    track,
    speedKmh,
    altitude,
    recent,
    services: raw['schedule_candidates'] as Raw[],
  };
}

/** The aircraft of a snapshot; none at all when it is old, simulated or another airport's. */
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
    isWithin(now - at, AGE_S.until);
  if (!isUsable || !Array.isArray(aircraft) || (status === 'empty' && aircraft.length)) return null;
  return aircraft.map((raw) => readReport(raw, now)).filter((report) => report !== null);
}

// ── One aircraft on one runway ──

/** Measures places along a runway, in the frame of the airport's scene. */
function measureRunway({ points: [first, second], width }: RunwayGeometry, bearing: number) {
  const axis = [first[0] - second[0], first[1] - second[1]];
  const length = Math.hypot(axis[0], axis[1]);

  /** 1 for a course straight at the first end, -1 for one straight at the second. */
  function alignment(track: number): number {
    const turn = ((bearing - track) * Math.PI) / 180;
    return (Math.cos(turn) * axis[0] - Math.sin(turn) * axis[1]) / length;
  }

  /** `along` counts from the end where a movement towards the first (1) or second (-1) end begins. */
  function locate({ x, z }: Spot, direction: number): { along: number; cross: number } {
    const [dx, dz] = [x - second[0], z - second[1]];
    const fromSecond = (dx * axis[0] + dz * axis[1]) / length;
    return {
      along: direction > 0 ? fromSecond : length - fromSecond,
      cross: Math.abs(dx * axis[1] - dz * axis[0]) / length,
    };
  }
  return { length, halfWidth: width / 2 + BESIDE_EDGE_M, alignment, locate };
}
type Measured = ReturnType<typeof measureRunway>;

type Finding = Pick<RunwayMovement, 'kind' | 'phase' | 'order'>;
type Candidate = Finding & { runway: RunwayGeometry; cross: number };

function classify(report: Report, runway: RunwayGeometry, bearing: number, now: number): Candidate | null {
  const strip = measureRunway(runway, bearing);
  const alignment = strip.alignment(report.track);
  if (Math.abs(alignment) < ALIGNED) return null;
  const direction = Math.sign(alignment);
  const { along, cross } = strip.locate(report.spot, direction);
  const isOverRunway = cross < strip.halfWidth && along >= 0 && along <= strip.length;

  let found: Finding | null = null;
  if (report.onGround === true) found = isOverRunway ? rollOf(report, along) : null;
  else if (report.onGround === false)
    found =
      isOverRunway && isTouchingDown(report, strip, direction, along)
        ? { kind: 'arrival', phase: '跑道位置觀測', order: along }
        : (flightOf(report, strip.length, along, cross) ?? fastOver(report, runway, bearing, along, now));
  return found && { ...found, runway, cross };
}

function rollOf({ speedKmh, recent, services }: Report, order: number): Finding | null {
  const wasAirborne = recent.some(({ onGround }) => onGround === false);
  const wasOnGround = recent.some(({ onGround }) => onGround === true);
  if (speedKmh < ROLL_KMH.min) return null;
  if (wasAirborne) return { kind: 'arrival', phase: '落地滑跑', order };
  const arrives = services.some(({ kind }) => kind === 'arrival');
  if (wasOnGround && speedKmh >= ROLL_KMH.takeOff && !arrives) return { kind: 'departure', phase: '起飛滑跑', order };
  return { kind: 'unknown', phase: '跑道位置觀測', order };
}

/** Low over the runway after a descent along it: the wheels are about to touch, or the report of it is late. */
function isTouchingDown(report: Report, strip: Measured, direction: number, along: number): boolean {
  const { raw, spot, speedKmh, at, recent } = report;
  const isLow = spot.y !== undefined && spot.y >= 0 && spot.y <= TOUCHDOWN.heightM;
  if (!isLow || raw['height_illustration'] === true || speedKmh < TOUCHDOWN.minKmh) return false;
  return recent.some((sample) => {
    const before = at - sample.at;
    if (sample.onGround !== false || !(before > 0 && before <= TOUCHDOWN.withinS)) return false;
    if (!((sample.verticalRate ?? 0) < -STEEP_FPM) || sample.track === undefined || !sample.spot) return false;
    const place = strip.locate(sample.spot, direction);
    return (
      strip.alignment(sample.track) * direction >= ALIGNED &&
      place.cross < FLYING.crossM &&
      place.along >= -APPROACH_M &&
      place.along < along
    );
  });
}

function flightOf(report: Report, length: number, along: number, cross: number): Finding | null {
  const { verticalRate = 0, speedKmh, altitude = Number.NaN, recent } = report;
  if (!(speedKmh > FLYING.minKmh && altitude < FLYING.altitudeM && cross < FLYING.crossM)) return null;
  const wasOnGround = recent.some(({ onGround }) => onGround === true);
  if (wasOnGround && verticalRate > STEEP_FPM && along > 300 && along < length + 2500)
    return { kind: 'departure', phase: '離地爬升', order: along };
  if (verticalRate < -STEEP_FPM && altitude > -100 && along > -APPROACH_M && along < 0.4 * length)
    return { kind: 'arrival', phase: along < 0 ? '進場降落' : '接地區觀測', order: Math.abs(along) };
  return null;
}

/** Level, low and fast over the runway: the scene's own test says whether it counts, not what it is. */
function fastOver(report: Report, runway: RunwayGeometry, bearing: number, order: number, now: number): Finding | null {
  const { raw, spot, verticalRate, altitude, track, speedKmh, at, recent } = report;
  const isLevel = verticalRate !== undefined && Math.abs(verticalRate) <= STEEP_FPM;
  if (!isLevel || raw['height_illustration'] === true || spot.y === undefined || spot.y < 0) return null;
  const [first, second] = runway.points;
  const center: [number, number] = [(first[0] + second[0]) / 2, (first[1] + second[1]) / 2];
  const activity = classifyRunwayActivity(
    { meta: { bearing }, features: [{ ...runway, kind: 'runway', center }] },
    {
      id: String(raw['id'] ?? ''),
      position: [spot.x, spot.y, spot.z],
      observed_at: at,
      on_ground: false,
      altitude_m: altitude,
      speed_kmh: speedKmh,
      vertical_rate: verticalRate,
      track,
      history: recent.flatMap((sample) =>
        sample.spot
          ? [
              {
                position: [sample.spot.x, sample.spot.y ?? 0, sample.spot.z],
                observed_at: sample.at,
                on_ground: sample.onGround === true,
              },
            ]
          : [],
      ),
    },
    now,
  );
  return activity?.state === '跑道高速航機（起降待確認）' ? { kind: 'unknown', phase: '跑道位置觀測', order } : null;
}

// ── All of them ──

function describe(report: Report, { runway, cross: _, ...found }: Candidate, icao: string, now: number) {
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

/** What moves on each runway of an airport, judged by one answer of the position feed. `now` in Unix seconds. */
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
      .map((runway) => classify(report, runway, bearing, now))
      .filter((candidate) => candidate !== null)
      .sort((a, b) => a.cross - b.cross);
    if (!nearest || (next && next.cross - nearest.cross < CLEARLY_NEARER_M)) continue;
    movements.get(nearest.runway)!.push(describe(report, nearest, icao, now));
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
      PHASE_RANKS[first.phase] <= CLOSE_RANK;
    const movement = ambiguous ? undefined : first;
    const only = (kind: RunwayMovementKind) => (movement?.kind === kind ? [movement] : []);
    return {
      runway,
      fresh: reports !== null,
      ambiguous,
      movement,
      departure: only('departure'),
      arrival: only('arrival'),
      unknown: only('unknown'),
    };
  });
}
