import type { Object3D } from 'three';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { TaoyuanSite } from '../build-operations';

const ROOF_M = 0.25;
const POST_M = 0.24;
const POST_INSET = 0.1; // distance from the corner, as a share of the way to the centre
const DEFAULT_HEIGHT_M = 4.2;

/** Builds a thin roof with a post near each of its corners. */
export function buildCanopy({ polygon, batchBox, mats }: TaoyuanSite, group: Object3D, feature: SceneFeature): void {
  const { points = [], center, structure } = feature;
  const height = (structure === 'driveway-canopy' && feature.height) || DEFAULT_HEIGHT_M;
  const postHeight = height - ROOF_M;
  group.add(polygon(points, mats.roof, ROOF_M, postHeight));
  for (const [x, z] of points) {
    const postX = x + (center[0] - x) * POST_INSET;
    const postZ = z + (center[1] - z) * POST_INSET;
    batchBox(group, POST_M, postHeight, POST_M, mats.white, postX, postHeight / 2, postZ);
  }
}
