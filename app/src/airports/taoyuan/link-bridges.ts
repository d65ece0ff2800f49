// Not built yet: the links between the terminals and the observation terraces.
import type { Object3D } from 'three';
import type { SceneFeature } from '../../scene/scene-data';

export function buildT1Link(_group: Object3D, _feature: SceneFeature): void {}

export function buildT3LinkBridge(_group: Object3D, _feature: SceneFeature): void {}

export function buildObservationTerrace(_group: Object3D, _feature: SceneFeature): void {}
