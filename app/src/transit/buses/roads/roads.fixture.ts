import type { Object3D } from 'three';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { registerDrivingSurface } from '../../../scene/blocks/roads/surfaces';
import type { PlanPoint } from '../../../scene/contracts/scene-data';

export function addRoad(roads: Object3D, points: PlanPoint[], { width = 8, y = 0, oneway = 'no' } = {}): void {
  registerDrivingSurface(roads, buildRibbonGeometry(points, width, y), { width, oneway });
}
