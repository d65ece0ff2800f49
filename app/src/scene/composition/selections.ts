import type { FollowKind } from '../camera/follow';
import type { SceneSelection } from '../selection/selection';
import type { SceneContext } from '../start/scene-context';

type SelectingLayer =
  | 'coaches'
  | 'traffic'
  | 'apronContext'
  | 'metro'
  | 'apm'
  | 'apronEstimates'
  | 'observations'
  | 'simulation'
  | 'deviceLocation';
type ClearedLayer = 'traffic' | 'metro' | 'apm' | 'apronContext';
type SelectionRule = { clears: readonly ClearedLayer[]; hides?: readonly string[]; refreshesStatus?: boolean };

/** One thing is selected at a time: what a layer's selection takes back from the others. */
const RULES = {
  coaches: { clears: ['traffic', 'metro', 'apm'], hides: ['metro-panel', 'apm-panel'], refreshesStatus: true },
  traffic: { clears: ['metro', 'apm'], hides: ['apm-panel', 'metro-panel'] },
  apronContext: { clears: ['traffic', 'metro', 'apm'], hides: ['metro-panel'] },
  metro: { clears: ['traffic', 'metro', 'apm'], hides: ['apm-panel'] },
  apm: { clears: ['traffic', 'metro'], hides: ['metro-panel', 'layer-panel', 'flight-list', 'environment-panel'] },
  apronEstimates: { clears: ['traffic', 'metro', 'apm', 'apronContext'], refreshesStatus: true },
  observations: { clears: ['traffic', 'metro', 'apm'] },
  simulation: { clears: ['traffic', 'metro'] },
  deviceLocation: { clears: ['traffic', 'metro', 'apm', 'apronContext'] },
} satisfies Record<SelectingLayer, SelectionRule>;

export type LayerSelection = {
  selection: SceneSelection | null;
  /** What the camera then follows; without it, it only stops following. */
  follow?: { kind: FollowKind; id: string } | undefined;
};

/** Called by a layer when something of it was selected. */
export function selectFromLayer(
  { motion, session, selection: operations, layers }: SceneContext,
  layer: SelectingLayer,
  { selection, follow }: LayerSelection,
): void {
  const { clears, hides = [], refreshesStatus }: SelectionRule = RULES[layer];
  if (selection) motion.beginFollow(follow?.kind, follow?.id);
  else motion.stopFollow();
  session.selection = selection;
  operations.clearSelectionHighlight();
  for (const name of clears) layers[name]?.clearSelection();
  for (const id of hides) {
    const panel = document.getElementById(id);
    if (panel) panel.hidden = true;
  }
  if (refreshesStatus) motion.updateFollowStatus();
}

/** The traffic layer also lists flights that have no aircraft to follow. */
export function trafficFollowTarget(id: string, trackable = true): LayerSelection['follow'] {
  if (!trackable || id.startsWith('SCHEDULE-')) return undefined;
  return id.startsWith('PARKED-') ? { kind: 'parked', id: id.slice('PARKED-'.length) } : { kind: 'flight', id };
}
