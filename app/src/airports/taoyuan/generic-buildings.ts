// Not built yet: the body of every building without a builder of its own.
import type { Object3D } from 'three';
import type { SceneFeature } from '../../scene/scene-data';
import type { TaoyuanSite } from './build-operations';

export function buildGenericBuilding(_site: TaoyuanSite, _group: Object3D, _feature: SceneFeature): void {}
