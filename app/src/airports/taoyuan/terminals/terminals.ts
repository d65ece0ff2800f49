/*
 * Chooses the builder by the feature's id, where any id but T2 gets the Terminal 1 body, and
 * passes the builder's pauses on to the caller. The root joins the group only once its builder has
 * finished.
 */
import type { Object3D } from 'three';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { buildT1TerminalInSlices } from './t1-terminal';
import { buildT2TerminalInSlices } from './t2/terminal';
import { placeInTerminalFrame } from './terminal-frames';

/** Builds the body of Terminal 1 or 2 and adds it to the feature's group. */
export function* buildTerminalBodyInSlices(group: Object3D, feature: SceneFeature): SlicedBuild<Object3D> {
  const isT2 = feature.id === 'T2';
  const root = isT2
    ? placeInTerminalFrame((yield* buildT2TerminalInSlices()).root, 'T2')
    : yield* buildT1TerminalInSlices(feature.id);
  group.add(root);
  return root;
}
