import { POSITION_SOURCES } from '../../../core/sources';
import type { AircraftPose } from '../aircraft-pose';
import { isNumber } from '../motion-units';
import { simulationPhaseText } from '../phase-text';
import type { ObservedAircraft } from './observed-aircraft';

/** Whether a drawn position was observed, predicted or modelled. */
export type PositionStatus = {
  kind: 'last' | 'prediction' | 'observed' | 'model' | 'waiting';
  /** What the aircraft does, for labels and lists. */
  phase: string;
  /** How the position is known, for badges. */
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
  /** The text of `goAroundLabel`. */
  goAround?: string;
  /** Whether to show the notice that the aircraft is reported on the ground again. */
  recovered?: boolean;
  observedPhase?: string;
};

type StatusAircraft = Partial<
  Pick<ObservedAircraft, 'position_kind' | 'predicted' | 'on_ground' | 'speed_kmh' | 'vertical_rate'>
> & { renderState?: Partial<AircraftPose> };

const LAST = '最後位置 · 非即時';
const ESTIMATE = '位置推估 · ';
const ESTIMATED_TAG = '位置推估 · 非新觀測';
const OBSERVED_TAG = '即時位置觀測';
const WAITING = '等待新觀測';

const MOVING_KMH = 4;
const CLIMB_FPM = 250;

/** Returns the status. The first matching rule applies, and old positions come first. */
export function positionStatusOf(aircraft: StatusAircraft = {}, options: PositionStatusOptions = {}): PositionStatus {
  const { lost: isSignalLost, age, model: isSimulated, goAround: goAroundLabel } = options;
  const { recovered: isBackOnGround, observedPhase } = options;
  const pose = aircraft.renderState ?? {};
  const isPredicted = Boolean(pose.predicted || aircraft.predicted);
  if (isSignalLost || pose.lastObserved || aircraft.position_kind === 'last_observed') {
    const since = isNumber(age) ? ` · ${Math.max(0, Math.floor(age))} 秒前` : '';
    return { kind: 'last', phase: LAST + since, tag: LAST, simulation: false };
  }
  if (goAroundLabel) {
    return isPredicted
      ? { kind: 'prediction', phase: ESTIMATE + goAroundLabel, tag: ESTIMATED_TAG, simulation: false }
      : { kind: 'observed', phase: goAroundLabel, tag: '觀測趨勢待確認', simulation: false };
  }
  if (isSimulated || isPositionSimulated(pose)) {
    return { kind: 'model', ...modelledPhase(pose, isSimulated), simulation: true };
  }
  const phase = observedPhase ?? observedPhaseOf(aircraft);
  if (isPredicted || pose.positionEstimated) {
    return { kind: 'prediction', phase: ESTIMATE + phase, tag: ESTIMATED_TAG, simulation: false };
  }
  if (pose.waiting) return { kind: 'waiting', phase: WAITING, tag: WAITING, simulation: false };
  const notice = pose.recoveryUnaligned ? '觀測位置標記' : isBackOnGround ? '地面觀測已恢復' : undefined;
  return { kind: 'observed', phase: notice ?? phase, tag: OBSERVED_TAG, simulation: false };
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

function modelledPhase(pose: Partial<AircraftPose>, isSimulated = false): Pick<PositionStatus, 'phase' | 'tag'> {
  const { phase, transitionKind } = pose;
  if (pose.modelTakeoff || transitionKind === 'departure') {
    return { phase: simulationPhaseText(phase, '起飛'), tag: '起飛模擬' };
  }
  if (pose.modelLanding || pose.inferredArrival || transitionKind === 'arrival') {
    return { phase: simulationPhaseText(phase, '降落／滑行'), tag: '降落／滑行模擬' };
  }
  return {
    phase: simulationPhaseText(phase, '地面動作'),
    tag: pose.inferredGround || isSimulated ? '地面模擬' : '起降模擬',
  };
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
