/*
 * Registers a ribbon of the given width and height along a line as a driving surface, so that
 * tests can build small road scenes.
 */
import type { Object3D } from 'three';
import type { Polyline } from '../../../core/plan';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { registerDrivingSurface } from '../../../scene/blocks/roads/surfaces';

export function addRoad(roads: Object3D, points: Polyline, { width = 8, y = 0, oneway = 'no' } = {}): void {
  registerDrivingSurface(roads, buildRibbonGeometry(points, width, y), { width, oneway });
}
