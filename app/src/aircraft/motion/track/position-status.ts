import { POSITION_SOURCES } from '../../../core/sources';
import type { AircraftPose } from '../aircraft-pose';
import { isNumber } from '../motion-units';
import { simulationPhaseText } from '../phase-text';
import type { ObservedAircraft } from './observed-aircraft';

/** Whether a drawn position was observed, predicted or simulated. */
export type PositionStatus = {
  kind: 'last' | 'prediction' | 'observed' | 'model' | 'waiting';
  /** What the aircraft does, for labels and lists. */
  phase: string;
  /** Short text for badges: whether the position was observed, predicted or simulated. */
  tag: string;
  simulation: boolean;
};

type PositionStatusOptions = {
  /** Whether only the last known position is shown. */
  lost?: boolean;
  /** Seconds since the last report. */
  age?: number;
  /** Whether the aircraft's movement is simulated, not observed. */
  model?: boolean;
  /** The notice that the aircraft goes around. Undefined if it does not. */
  goAround?: string;
  /** Whether to show the notice that the aircraft is reported on the ground again. */
  recovered?: boolean;
  observedPhase?: string;
};

type StatusAircraft = Partial<
  Pick<ObservedAircraft, 'position_kind' | 'predicted' | 'on_ground' | 'speed_kmh' | 'vertical_rate'>
> & { renderState?: Partial<AircraftPose> };

const LAST = '最後位置 · 非即時';
const PREDICTED_PREFIX = '位置推估 · ';
const PREDICTED_TAG = '位置推估 · 非新觀測';
const OBSERVED_TAG = '即時位置觀測';
const WAITING = '等待新觀測';

const MOVING_KMH = 4;
const CLIMB_FPM = 250;

/** Returns the status. The first rule that matches applies, and a last known position precedes all else. */
export function positionStatusOf(aircraft: StatusAircraft = {}, options: PositionStatusOptions = {}): PositionStatus {
  const pose = aircraft.renderState ?? {};
  const isPredicted = Boolean(pose.predicted || aircraft.predicted);
  const isLastKnown = options.lost || pose.lastObserved || aircraft.position_kind === 'last_observed';
  if (isLastKnown) return lastKnownStatus(options.age);
  if (options.goAround) return goAroundStatus(options.goAround, isPredicted);
  const { model: isSimulatedByCaller } = options;
  if (isSimulatedByCaller || isPositionSimulated(pose)) return simulatedStatus(pose, isSimulatedByCaller);
  const phase = options.observedPhase ?? observedPhaseOf(aircraft);
  if (isPredicted || pose.positionEstimated) return predictedStatus(phase);
  if (pose.waiting) return { kind: 'waiting', phase: WAITING, tag: WAITING, simulation: false };
  return { kind: 'observed', phase: specialPhaseOf(pose, options) ?? phase, tag: OBSERVED_TAG, simulation: false };
}

function lastKnownStatus(ageS: number | undefined): PositionStatus {
  const since = isNumber(ageS) ? ` · ${Math.max(0, Math.floor(ageS))} 秒前` : '';
  return { kind: 'last', phase: LAST + since, tag: LAST, simulation: false };
}

const goAroundStatus = (label: string, isPredicted: boolean): PositionStatus =>
  isPredicted ? predictedStatus(label) : { kind: 'observed', phase: label, tag: '觀測趨勢待確認', simulation: false };

const predictedStatus = (phase: string): PositionStatus => ({
  kind: 'prediction',
  phase: `${PREDICTED_PREFIX}${phase}`,
  tag: PREDICTED_TAG,
  simulation: false,
});

/** Returns a text that is shown in place of the observed movement, or undefined. */
function specialPhaseOf(pose: Partial<AircraftPose>, { recovered: isBackOnGround }: PositionStatusOptions) {
  if (pose.recoveryUnaligned) return '觀測位置標記';
  return isBackOnGround ? '地面觀測已恢復' : undefined;
}

/** If the reported speed is missing, the drawn one tells whether the aircraft still rolls. */
function observedPhaseOf({ on_ground, speed_kmh, vertical_rate, renderState }: StatusAircraft): string {
  if (on_ground) return (speed_kmh ?? renderState?.speed ?? 0) > MOVING_KMH ? '地面移動' : '地面停留';
  if ((vertical_rate ?? 0) > CLIMB_FPM) return '爬升';
  return (vertical_rate ?? 0) < -CLIMB_FPM ? '下降' : '空中';
}

function isPositionSimulated(pose: Partial<AircraftPose>): boolean {
  const isTakingOffOrLanding = pose.modelLanding || pose.modelTakeoff || pose.runwayControlled || pose.runwayTransition;
  const isTaxiing = pose.inferredArrival || pose.inferredGround;
  return Boolean(isTakingOffOrLanding || isTaxiing);
}

/** Returns the status of a simulated aircraft. `isTaxiing` matters only if `pose` shows no take-off or landing. */
function simulatedStatus(pose: Partial<AircraftPose>, isTaxiing = false): PositionStatus {
  const { phase, transitionKind } = pose;
  const createStatus = (defaultPhase: string, tag: string): PositionStatus => ({
    kind: 'model',
    phase: simulationPhaseText(phase, defaultPhase),
    tag,
    simulation: true,
  });
  if (pose.modelTakeoff || transitionKind === 'departure') return createStatus('起飛', '起飛模擬');
  if (pose.modelLanding || pose.inferredArrival || transitionKind === 'arrival')
    return createStatus('降落／滑行', '降落／滑行模擬');
  return createStatus('地面動作', pose.inferredGround || isTaxiing ? '地面模擬' : '起降模擬');
}

type FeedSources = {
  sources?: readonly { source?: string; status?: string }[];
  source?: string;
  fallback_active?: boolean;
};

/** Returns the text that credits the sources of the live positions. */
export function positionSourceLine(feed: FeedSources | null | undefined): string {
  const { sources, source, fallback_active } = feed ?? {};
  const active = sources?.filter(({ status }) => status === 'live' || status === 'delayed');
  const named = active?.map((entry) => entry.source) ?? [source];
  const names = [...new Set(named.map((name) => name?.trim()).filter(Boolean))];
  const backup = fallback_active && names.length === 1 && names[0] === POSITION_SOURCES.aggregator.name;
  return `航機位置：${names.join('＋') || '暫無有效來源'}${backup ? ' 備援' : ''} ↗`;
}
