import { type Group, type Material, Mesh, type Object3D } from 'three';
import { createMeshBatch, type MeshBatch } from '../../../scene/blocks/geometry/mesh-batch';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { LandmarkSite } from '../scene-data';
import { buildBackgroundTower } from './background-tower';
import { addBackdropOfficeTowers, addBreezeLettering, addLinkBridge } from './beside-sites';
import {
  addFrameGroup,
  createTaipeiLandmarkKit,
  type FootprintFrame,
  fitFootprintFrame,
  type LandmarkLighting,
  ringToFrame,
} from './kit';
import { buildTaipeiLandmarkModel } from './models';

export type TaipeiLandmarkGroup = {
  root: Group;
  /** The groups of the selectable sites by id. Their `userData` has `landmarkId` and `status`. */
  buildings: Map<string, Object3D>;
  /** Ids of the mapped buildings that the landmarks replace. */
  replacedIds: Set<string>;
  lighting: LandmarkLighting;
};

// Landmarks are lowered as much as the hills, which are drawn this far below their measured height. Otherwise a gap
// would show under them.
const HILL_LOWER_M = 0.04;

/** Distance at which details disappear. They stay visible from farther away on large buildings. */
const detailDistance = ({ width, depth }: FootprintFrame) => Math.min(2200, 11 * Math.max(width, depth) + 380);

export function* buildTaipeiLandmarksInSlices(
  parent: Object3D,
  sites: readonly LandmarkSite[],
  heightAt: GroundHeight,
): SlicedBuild<TaipeiLandmarkGroup> {
  const root = addGroup(parent, '臺北地標');
  const kit = createTaipeiLandmarkKit();
  addBackdropOfficeTowers(parent, kit, heightAt);
  const buildings = new Map<string, Object3D>();
  const modelGroups: Group[] = [];

  for (const site of sites) {
    const { id, name, sourceIds, status, rings, holes } = site;
    const isBackground = status === 'background-exterior';
    const group = addGroup(root, name);
    group.userData = { landmarkId: id, sourceIds, status, architecturalEstimate: true };
    for (const [index, ring] of rings.entries()) {
      const frame = fitFootprintFrame(ring, site.facing);
      if (index === 0) frame.holes = holes.map((hole) => ringToFrame(frame, hole));
      const modelGroup = addFrameGroup(group, frame, Math.max(0, heightAt(...frame.center) - HILL_LOWER_M));
      const builder = kit.start(modelGroup);
      if (isBackground) buildBackgroundTower(builder, frame, site);
      else buildTaipeiLandmarkModel(builder, frame, id, index, modelGroup);
      builder.flush(detailDistance(frame));
      if (id === 'cathay-landmark' && index === 0) addBreezeLettering(modelGroup, frame.ring);
      modelGroups.push(modelGroup);
      yield;
    }
    if (id === 'songshan-station') {
      const [, westTower, eastTower] = rings;
      addLinkBridge(group, kit, [westTower, eastTower], heightAt);
    }
    if (!isBackground && site.selectable !== false) buildings.set(id, group);
  }
  yield* batchGlassInSlices(root, modelGroups);
  return { root, buildings, replacedIds: new Set(sites.flatMap(({ sourceIds }) => sourceIds)), lighting: kit.lighting };
}

/**
 * Merges the glass of all landmarks into one mesh for each material. The scene does that for plain materials, but not
 * for glass with lit windows.
 */
function* batchGlassInSlices(root: Object3D, modelGroups: readonly Group[]): SlicedBuild<void> {
  const batchByMaterial = new Map<Material, MeshBatch>();
  for (const body of modelGroups.flatMap(({ children }) => children)) {
    if (!(body instanceof Mesh) || !body.material.userData.cityWindowLighting) continue;
    if (!batchByMaterial.has(body.material))
      batchByMaterial.set(body.material, createMeshBatch(root, `All landmark ${body.name}`));
    batchByMaterial.get(body.material)!.add(body);
  }
  for (const batch of batchByMaterial.values()) {
    batch.refresh();
    yield;
  }
}
