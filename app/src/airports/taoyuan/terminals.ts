import type { Object3D } from 'three';
import type { SceneFeature } from '../../scene/scene-data';
import { buildT1Terminal } from './t1-terminal';
import { buildT2Terminal } from './t2-terminal';
import { placeInTerminalFrame } from './terminal-frames';

/** The body of Terminal 1 or 2, in its own frame, added to the feature's group. */
export function buildTerminalBody(group: Object3D, feature: SceneFeature): Object3D {
  const root = feature.id === 'T2' ? placeInTerminalFrame(buildT2Terminal().root, 'T2') : buildT1Terminal(feature.id);
  group.add(root);
  return root;
}
