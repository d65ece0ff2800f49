// Not built yet: roofs on posts over driveways.
import type { Object3D } from 'three';
import type { SceneFeature } from '../../scene/scene-data';
import type { TaoyuanSite } from './build-operations';

export function buildCanopy(_site: TaoyuanSite, _group: Object3D, _feature: SceneFeature): void {}
