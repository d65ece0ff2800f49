// The operator publishes only the headway, so trains run in a cycle with assumed run and dwell times.
import { MathUtils } from 'three';
import { easeProgress } from '../kit/track-path';

export type ApmEstimate = {
  mode: 'estimated' | 'preview' | 'on-demand';
  /** Position between the stops: 0 at Terminal 1, 1 at Terminal 2. */
  fraction: number;
  /** +1 if the train runs towards Terminal 2 or waits to depart for it, otherwise −1. */
  direction: 1 | -1;
  /** The stop at which the train stands, or null while it runs. */
  station: 0 | 1 | null;
  state: string;
};
export type ApmTiming = { preview?: boolean };

export const CYCLE_S = 240;
const DWELL_S = 25;
const RUN_S = 95;
const RAMP_SHARE = 0.15;
const SERVICE_START_S = 5 * 3600; // 05:00
const DAY_S = 86_400;
const TAIPEI_UTC_OFFSET_S = 8 * 3600;

const statesWithSuffix = (ending: string) => ({
  standing: [`第一航廈停站${ending}`, `第二航廈停站${ending}`],
  leaving: [`往第二航廈${ending}`, `往第一航廈${ending}`],
});
const STATES = { estimated: statesWithSuffix('（推估）'), preview: statesWithSuffix('（預覽）') };

const easeApmTravel = (progress: number): number => easeProgress(progress, RAMP_SHARE);

export const taipeiDayNumber = (timeMs: number): number => Math.floor((timeMs / 1000 + TAIPEI_UTC_OFFSET_S) / DAY_S);

/** Returns the seconds since 05:00 in Taipei. Negative before that, when trains run only on demand. */
export const secondsSinceServiceStart = (timeMs: number): number =>
  ((timeMs / 1000 + TAIPEI_UTC_OFFSET_S) % DAY_S) - SERVICE_START_S;

export const createApmEstimate = (): ApmEstimate => ({
  mode: 'estimated',
  fraction: 0,
  direction: 1,
  station: 0,
  state: '',
});

export function estimateApmPosition(
  timeMs: number,
  offsetS = 0,
  { preview = false }: ApmTiming = {},
  into = createApmEstimate(),
): ApmEstimate {
  const seconds = secondsSinceServiceStart(timeMs);
  const isParked = seconds < 0 && !preview;
  const cycleS = MathUtils.euclideanModulo((isParked ? 0 : seconds) + offsetS, CYCLE_S);
  const isTowardsT2 = cycleS < CYCLE_S / 2;
  const start = isTowardsT2 ? 0 : 1;
  const destination = isTowardsT2 ? 1 : 0;
  const sinceArrivalS = isTowardsT2 ? cycleS : cycleS - CYCLE_S / 2;
  const isStanding = isParked || sinceArrivalS < DWELL_S;
  const progress = isStanding ? 0 : easeApmTravel((sinceArrivalS - DWELL_S) / RUN_S);
  into.direction = isTowardsT2 ? 1 : -1;
  into.station = isStanding ? start : null;
  into.fraction = MathUtils.lerp(start, destination, progress);
  if (isParked) {
    into.mode = 'on-demand';
    into.state = '月台呼叫服務 · 無逐班資料';
  } else {
    into.mode = preview ? 'preview' : 'estimated';
    into.state = STATES[into.mode][isStanding ? 'standing' : 'leaving'][start];
  }
  return into;
}
