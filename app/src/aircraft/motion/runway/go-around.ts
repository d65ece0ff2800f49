import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { wrapAngle } from '../motion-units';
import type { ObservationSample, ObservedAircraft } from '../track/observed-aircraft';
import { areContinuous } from '../track/reports';
import {
  isDescent,
  MIN_CLIMB_MPS,
  measuredVerticalMps,
  type RunwayEvidence,
  runwayCandidates,
  runwayEvidence,
  sampleYaw,
  verticalMpsOf,
} from './evidence';

/** A climb within this time after a descent towards a runway is a go-around. Older reports are ignored. */
const ARMED_S = 180;
const MIN_CLIMB_M = 20;
const ALIGNED = { maxCrossM: 150, maxTurn: (12 * Math.PI) / 180, minAlong: -5000, maxAlong: 1500 };

export type GoAroundState = {
  phase: 'idle' | 'pending' | 'climbing';
  /** Time and source of the newest report that was evaluated. */
  stamp: number;
  source?: string | null;
  /** Time of the last descent towards a runway. A climb after it is a go-around. */
  armedAt: number;
  /** How many reports in a row showed a climb, a descent, or the aircraft on the ground. */
  climbs: number;
  descents: number;
  grounds: number;
  /** Name of the runway to which the aircraft descended. */
  runway?: string;
  /** Height at which the present climb began. */
  climbStart?: number;
};

/** Returns the state before the first report, and after a gap in the reports. */
const createState = (): GoAroundState => ({
  phase: 'idle',
  stamp: -Infinity, // no report was evaluated
  armedAt: -Infinity, // no descent was seen
  climbs: 0,
  descents: 0,
  grounds: 0,
});

type GoAroundAircraft = Pick<
  ObservedAircraft,
  | 'history'
  | 'goAround'
  | 'matchedService'
  | 'board_match'
  | 'arrivalPlan'
  | 'arrivalRetry'
  | 'groundContinuation'
  | 'runwayLifecycle'
  | 'landingSimulation'
  | 'motionJoin'
>;

/** Updates the go-around state with the reports since the last call. */
export function updateGoAround(
  aircraft: GoAroundAircraft,
  data: AirportSceneData,
  time: number,
  evidence: RunwayEvidence = runwayEvidence(aircraft, data, time),
): GoAroundState {
  const state = (aircraft.goAround ??= createState());
  if (aircraft.matchedService?.kind === 'departure' || aircraft.board_match?.direction === 'departure') {
    state.phase = 'idle';
    state.armedAt = -Infinity;
    state.climbs = 0;
    return state;
  }

  const { fixes: reports, entries } = evidence;
  for (let index = 0; index < reports.length; index += 1) {
    const report = reports[index];
    if (report.observed_at <= state.stamp || time - report.observed_at > ARMED_S) continue;
    const previous = reports[index - 1] as ObservationSample | undefined;
    const connected =
      previous !== undefined &&
      areContinuous(previous, report) &&
      state.source === report.source &&
      !entries[index].reacquired;
    if (!connected) Object.assign(state, createState(), { climbStart: undefined });
    state.stamp = report.observed_at;
    state.source = report.source;
    updateGoAroundFromReport(aircraft, state, data, report, connected ? previous : undefined);
  }
  return state;
}

/**
 * Updates the go-around state with one report. `previous` is the report before it, or undefined if there was a long gap
 * between them.
 */
function updateGoAroundFromReport(
  aircraft: GoAroundAircraft,
  state: GoAroundState,
  data: AirportSceneData,
  report: ObservationSample,
  previous: ObservationSample | undefined,
): void {
  const runway = previous && isDescent(previous, report) ? alignedRunway(data, report) : undefined;
  if (runway) {
    state.descents += 1;
    state.climbs = 0;
    state.grounds = 0;
    if (state.descents >= 2) state.phase = 'idle';
    if (state.phase === 'idle') {
      state.armedAt = report.observed_at;
      state.runway = runway.name;
    }
    return;
  }
  state.descents = 0;

  if (report.on_ground) {
    state.grounds = previous?.on_ground ? state.grounds + 1 : 1;
    state.climbs = 0;
    if (state.grounds >= 2) state.phase = 'idle';
    return;
  }
  state.grounds = 0;

  if (!previous) return;
  const sinceArmed = report.observed_at - state.armedAt;
  if (isClimb(previous, report) && (sinceArmed < ARMED_S || state.phase !== 'idle')) {
    if (state.climbs === 0) state.climbStart = previous.position[1];
    state.climbs += 1;
    const gained = report.position[1] - (state.climbStart ?? report.position[1]);
    state.phase = state.climbs >= 2 && gained >= MIN_CLIMB_M ? 'climbing' : 'pending';
    clearArrivalPlan(aircraft);
    return;
  }
  state.climbs = 0;
  if (state.phase === 'pending' && sinceArmed > ARMED_S) state.phase = 'idle';
}

function isClimb(previous: ObservationSample, report: ObservationSample): boolean {
  const measuredMps = measuredVerticalMps(previous, report);
  const reportedMps = verticalMpsOf(report);
  return measuredMps > MIN_CLIMB_MPS && (reportedMps === undefined || reportedMps > 0);
}

function alignedRunway(data: AirportSceneData, report: ObservationSample) {
  const yaw = sampleYaw(report, data.meta.bearing);
  if (yaw === null) return undefined;
  return runwayCandidates(data, { position: report.position, yaw }).find(
    (candidate) =>
      Math.abs(candidate.cross) < ALIGNED.maxCrossM &&
      Math.abs(wrapAngle(candidate.yaw - yaw)) < ALIGNED.maxTurn &&
      candidate.along > ALIGNED.minAlong &&
      candidate.along < ALIGNED.maxAlong,
  )?.runway;
}

export const isGoAroundActive = ({ goAround }: Pick<ObservedAircraft, 'goAround'>): boolean =>
  goAround?.phase === 'pending' || goAround?.phase === 'climbing';

const LABELS = { idle: '', pending: '進場轉爬升待確認', climbing: '疑似復飛' } satisfies Record<
  GoAroundState['phase'],
  string
>;

export const goAroundLabel = ({ goAround }: Pick<ObservedAircraft, 'goAround'>): string =>
  LABELS[goAround?.phase ?? 'idle'];

/** Ends the simulated taxiing to a stand, and removes the plans for it, because the aircraft climbs again. */
export function clearArrivalPlan(aircraft: GoAroundAircraft): void {
  const isRunwaySimulationRunning = aircraft.runwayLifecycle !== undefined;
  const wasTaxiingSimulated = Boolean(aircraft.arrivalPlan || aircraft.groundContinuation);
  aircraft.arrivalPlan = undefined;
  aircraft.arrivalRetry = 0; // it may plan again at once after the next landing
  aircraft.groundContinuation = undefined;
  if (isRunwaySimulationRunning) return; // it shows the go-around

  aircraft.landingSimulation = undefined;
  // Without simulated taxiing, the aircraft is still on its way to its reported track. It keeps `motionJoin`, the
  // gradual transition to that track, or it would jump.
  if (wasTaxiingSimulated) aircraft.motionJoin = undefined;
}
