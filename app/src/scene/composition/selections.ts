import { findThing, type ThingKey } from '../contracts/thing';
import type { SceneContext } from '../start/scene-context';

type SelectingLayer = 'traffic' | 'apronContext' | 'apronEstimates' | 'deviceLocation';
type ClearedLayer = 'traffic' | 'apronContext';
type SelectionRule = { clears: readonly ClearedLayer[]; hides?: readonly string[]; refreshesStatus?: boolean };

/** One thing is selected at a time: what a layer's selection takes back from the others. */
const RULES = {
  traffic: { clears: [], hides: ['apm-panel', 'metro-panel'] },
  apronContext: { clears: ['traffic'], hides: ['metro-panel'] },
  apronEstimates: { clears: ['traffic', 'apronContext'], refreshesStatus: true },
  deviceLocation: { clears: ['traffic', 'apronContext'] },
} satisfies Record<SelectingLayer, SelectionRule>;

export type LayerSelection = {
  selection: ThingKey | null;
  /** What the camera then follows; without it, it only stops following. */
  follow?: ThingKey | undefined;
};

/** Called by a layer when something of it was selected. */
export function selectFromLayer(
  { motion, session, chosen, things, layers }: SceneContext,
  layer: SelectingLayer,
  { selection, follow }: LayerSelection,
): void {
  const { clears, hides = [], refreshesStatus }: SelectionRule = RULES[layer];
  chosen.leave();
  if (selection) motion.beginFollow(follow && findThing(things, follow));
  else motion.stopFollow();
  session.selection = selection;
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
