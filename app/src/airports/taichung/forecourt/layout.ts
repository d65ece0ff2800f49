/*
 * Turns the planned forecourt outlines into flat meshes for road, paving and planting, and tests
 * whether a plan point lies on the road. The layout is computed once and returned, so markings and
 * ramps given it share the same outlines. Paint at 0.039 lies 0.014 m above the road at 0.025.
 */
import type { Mesh } from 'three';
import { type PlanPoint, pointInPolygonSet } from '../../../core/plan';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { TerminalBuild } from '../terminals/terminal-build';
import { type ForecourtLayout, layoutForecourt } from './outlines';

export const FORECOURT_CARRIAGEWAY = 'Estimated forecourt carriageway';
export const FORECOURT_MARKINGS = 'Estimated forecourt bay and island markings';
export const FORECOURT_PAVING = 'Estimated forecourt pedestrian edges';
/** Heights of the surfaces above the scene's ground, metres. */
export const FORECOURT_Y = { road: 0.025, paint: 0.039, paving: 0.05, planting: 0.055 };

/**
 * Marks meshes as lying on the ground. They cast no shadow, and `terminal-pair.ts` moves them to the group of the
 * roads.
 */
export function markAsGround(...meshes: Mesh[]): void {
  for (const mesh of meshes) mesh.userData.estimatedGroundSurface = true;
}

/**
 * The rings after the first are holes, so a point on the waiting island or a planted island is off
 * the carriageway.
 */
export const isOnCarriageway = ({ outer, holes }: ForecourtLayout, [x, z]: PlanPoint): boolean =>
  pointInPolygonSet([[outer, ...holes]], x, z);

export function buildTerminalForecourt({ root, parameters, materials }: TerminalBuild): ForecourtLayout {
  const layout = layoutForecourt(parameters);
  const { outer, holes, paving, planted } = layout;
  // Wraps each bed as a polygon of one ring; `paving` already holds ring lists, such as an island
  // with its bed cut out.
  const beds = planted.map((outline) => [outline]);
  markAsGround(
    addSurface(
      root,
      FORECOURT_CARRIAGEWAY,
      buildPolygonGeometry([[outer, ...holes]], FORECOURT_Y.road),
      materials.road,
    ),
    addSurface(root, FORECOURT_PAVING, buildPolygonGeometry(paving, FORECOURT_Y.paving), materials.paving),
    addSurface(
      root,
      'Estimated forecourt planting island',
      buildPolygonGeometry(beds, FORECOURT_Y.planting),
      materials.island,
    ),
  );
  return layout;
}
