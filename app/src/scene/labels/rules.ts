import type { SceneFeature } from '../contracts/scene-data';
import type { SceneContext } from '../start/scene-context';

/**
 * Label categories that the user can switch on and off. Those of the railways, `TRA` and `THSR`, are listed elsewhere.
 */
export const LABEL_CATEGORIES = ['bus', 'parking', 'gate', 'flight', 'runway', 'road', 'building', 'river'] as const;
/** Groups of the model that can be hidden, together with their labels. */
export const LABEL_GROUPS = ['bus', 'roads', 'gates', 'aircraft', 'airfield', 'buildings', 'terrain'] as const;

/** When labels of one type are shown, and how wide they are. */
type LabelRule = {
  /** Group of the model that must be visible. */
  group?: (typeof LABEL_GROUPS)[number];
  /** The label is shown only while the camera is nearer than this to its target. Selected labels ignore this. */
  maxDistanceM?: number;
  /** The label is shown only while the camera is farther than this from its target. */
  minDistanceM?: number;
  /** Width that is reserved on the screen, whatever the text. */
  widthPx?: number;
};

const RAILWAY: LabelRule = { maxDistanceM: 5000, widthPx: 135 };
const RULES: Readonly<Partial<Record<string, LabelRule>>> = {
  TRA: RAILWAY,
  THSR: RAILWAY,
  bus: { group: 'bus', maxDistanceM: 3000, widthPx: 200 },
  parking: { group: 'roads', maxDistanceM: 2200 },
  gate: { group: 'gates', maxDistanceM: 1350 },
  flight: { group: 'aircraft', widthPx: 65 },
  runway: { group: 'airfield', minDistanceM: 900 },
  road: { group: 'roads', maxDistanceM: 6000, widthPx: 135 },
  building: { group: 'buildings', widthPx: 135 },
  river: { group: 'terrain' },
};
const NO_RULE: LabelRule = {};
const DEFAULT_WIDTH_PX = 35;
const MAX_TOWER_DISTANCE_M = 2200;

const isRailway = (type: string): boolean => RULES[type] === RAILWAY;
export const labelWidth = (type: string): number => RULES[type]?.widthPx ?? DEFAULT_WIDTH_PX;

export type LabelView = { distanceM: number; selectedId: string | undefined };
type CheckedLabel = { id: string; type: string; element: HTMLElement; train?: boolean };

/** Whether the user's settings and the distance allow a label. It can still be hidden for lack of room. */
export function isLabelAllowed(
  { session, model, layers }: SceneContext,
  { distanceM, selectedId }: LabelView,
  { id, type, element, train }: CheckedLabel,
  feature: SceneFeature | undefined,
): boolean {
  if (!session.labelsShown || session.labelCategories[type] === false) return false;
  if (feature?.status === 'planned' && session.scenario === 'current') return false;
  if (isRailway(type) && !layers.nationalRail?.root.visible) return false;
  if (train && !element.textContent) return false;
  if (type === 'flight' && !layers.traffic?.flights.get(id.slice('FLIGHT-'.length))?.object.visible) return false;

  const { group, maxDistanceM = Infinity, minDistanceM = 0 } = RULES[type] ?? NO_RULE;
  if (group && !model.groups[group]?.visible) return false;
  if (minDistanceM > 0 && distanceM <= minDistanceM) return false;
  if (id === selectedId || feature?.transport_guide) return true;
  return distanceM < maxDistanceM && !(id === 'TOWER' && distanceM > MAX_TOWER_DISTANCE_M);
}
