// Not built yet: the hall of Terminal 3.
import type { Object3D } from 'three';
import type { SceneFeature } from '../../scene/scene-data';

export function buildT3WaveRoof(_group: Object3D, _feature: SceneFeature): void {}
