import type { Object3D } from 'three';
import type { BuildSteps } from '../../../scene/blocks/geometry/build-steps';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { buildT1TerminalSteps } from './t1-terminal';
import { buildT2TerminalSteps } from './t2/terminal';
import { placeInTerminalFrame } from './terminal-frames';

/** The body of Terminal 1 or 2, in its own frame, added to the feature's group. */
export function* buildTerminalBodySteps(group: Object3D, feature: SceneFeature): BuildSteps<Object3D> {
  const isT2 = feature.id === 'T2';
  const root = isT2
    ? placeInTerminalFrame((yield* buildT2TerminalSteps()).root, 'T2')
    : yield* buildT1TerminalSteps(feature.id);
  group.add(root);
  return root;
}
