import type { KaohsiungServiceKind } from '../../services/service-clearance';

/** The stages of the simulated turnaround, in their order, with the names that the page shows. */
export const groundCycleStageNames = {
  arrival: '滑行進位',
  fuelIn: '燃油車進場',
  fuelWork: '加油作業',
  fuelOut: '燃油車撤離',
  baggageIn: '行李拖車進場',
  baggageWork: '裝卸行李',
  baggageOut: '行李拖車撤離',
  tugIn: '牽引車接近',
  hook: '牽引連接',
  pushback: '後推轉向',
  tugOut: '地勤確認與放行',
  taxi: '出發滑行',
  hold: '模型等待點停穩',
  gap: '準備下一輪',
} as const;

type NamedStage = keyof typeof groundCycleStageNames;
/** In "recycle", the last stage, the next turnaround waits until all vehicles of this one have left. */
export type GroundCycleStage = NamedStage | 'recycle';

const STAGE_ORDER: readonly GroundCycleStage[] = [...(Object.keys(groundCycleStageNames) as NamedStage[]), 'recycle'];

export function stageName(stage: GroundCycleStage): string {
  if (stage === 'recycle') return groundCycleStageNames.gap;
  return groundCycleStageNames[stage];
}

/** Returns the next stage. After the last one, the first follows. */
export function stageAfter(stage: GroundCycleStage): GroundCycleStage {
  const nextIndex = STAGE_ORDER.indexOf(stage) + 1;
  return STAGE_ORDER[nextIndex % STAGE_ORDER.length];
}

/** Durations of the stages in which nothing moves. In a real turnaround, they are a hundred times as long. */
export const STAGE_DURATION_S = {
  fuelWork: 15,
  baggageWork: 18,
  hook: 3,
  hold: 10, // after the taxi, at the holding point
  gap: 5, // before the next turnaround
};

/** The vehicle that is on its way or at work in a stage. */
export const STAGE_VEHICLE: Partial<Record<GroundCycleStage, KaohsiungServiceKind>> = {
  fuelIn: 'fuel',
  fuelWork: 'fuel',
  fuelOut: 'fuel',
  baggageIn: 'baggage',
  baggageWork: 'baggage',
  baggageOut: 'baggage',
  tugIn: 'tug',
  hook: 'tug',
};

/** The stages in which the aircraft moves. */
export const MOVING_STAGES: readonly GroundCycleStage[] = ['arrival', 'pushback', 'taxi'];
/** The stages in which the aircraft's engines run. */
export const ENGINE_STAGES: readonly GroundCycleStage[] = [...MOVING_STAGES, 'tugOut', 'hold'];

/** Texts that explain why a stage waits. */
export const WAIT_REASONS = {
  actorsStillLeaving: '地勤返場待命',
  vehiclePlaceTaken: '觀測航機優先 · 地勤車等待',
  aircraftPlaceTaken: '觀測航機優先 · 地面流程暫停',
  arrival: '滑行占用等待',
  departure: '航機占用等待',
  vehicle: '地勤車等待',
  dispatch: '地勤確認中',
} as const;
