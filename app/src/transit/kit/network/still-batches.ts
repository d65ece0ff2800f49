import {
  BufferAttribute,
  BufferGeometry,
  InstancedMesh,
  type Material,
  Mesh,
  type MeshBasicMaterial,
  type Object3D,
} from 'three';
import { groupBy } from '../../../core/group-by';

import { createMeshBatch } from '../../../scene/blocks/geometry/mesh-batch';
import { type SlicedBuild, withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import { type DistanceFlags, hideBeyond } from '../../../scene/contracts/drawing';
import { freezeMatrices } from '../../../scene/contracts/frozen-matrices';

/** Marks a material as a plain colour that never changes. Meshes with such materials share one draw call. */
export function markPlainColour<Paint extends Material>(material: Paint): Paint {
  material.userData['plainColour'] = true;
  return material;
}

const isPlainColour = ({ userData }: Material): boolean => userData['plainColour'] === true;

function drawCallKey({ material, renderOrder }: Mesh): string {
  const { type, transparent, side, uuid } = material as Material;
  return `${renderOrder}|${isPlainColour(material as Material) ? [type, transparent, side] : uuid}`;
}

/**
 * Merges the meshes under `root` to save draw calls: one call for each material, and a shared one for all plain
 * colours. The meshes can still be tapped, but no longer moved or hidden one by one. Hide `root` or a material instead.
 */
export const mergeStaticMeshes = withoutPauses(mergeStaticMeshesInSlices);

export function* mergeStaticMeshesInSlices(root: Object3D): SlicedBuild<void> {
  const meshes: Mesh[] = [];
  root.traverse((part) => {
    if (part instanceof Mesh && !(part instanceof InstancedMesh) && !Array.isArray(part.material)) meshes.push(part);
  });
  for (const batchedMeshes of groupBy(meshes, drawCallKey).values()) {
    if (batchedMeshes.length < 2) continue;
    if (isPlainColour(batchedMeshes[0].material as Material)) bakeColours(batchedMeshes);
    const batch = createMeshBatch(root, batchedMeshes[0].name);
    batchedMeshes.forEach(batch.add);
    batch.refresh(); // adds the merged mesh to `root`
    const mergedMesh = root.children.at(-1)!;
    mergedMesh.renderOrder = batchedMeshes[0].renderOrder;
    transferMaxCameraDistance(batchedMeshes, mergedMesh);
    yield;
  }
  freezeMatrices(root);
}

/**
 * Hides the merged mesh beyond the greatest `maxCameraDistance` of the meshes in it, and removes the limits of these
 * meshes.
 */
function transferMaxCameraDistance(batchedMeshes: readonly Mesh[], mergedMesh: Object3D): void {
  const farthestM = Math.max(
    ...batchedMeshes.map(({ userData }) => (userData as DistanceFlags).maxCameraDistance ?? Infinity),
  );
  if (farthestM < Infinity) hideBeyond(farthestM, mergedMesh);
  for (const { userData } of batchedMeshes) delete (userData as DistanceFlags).maxCameraDistance;
}

function bakeColours(batchedMeshes: readonly Mesh[]): void {
  const shared = (batchedMeshes[0].material as MeshBasicMaterial).clone();
  shared.setValues({ color: 0xffffff, opacity: 1, vertexColors: true });
  for (const mesh of batchedMeshes) {
    const { color, opacity } = mesh.material as MeshBasicMaterial;
    const rgba = shared.transparent ? [...color.toArray(), opacity] : color.toArray();
    const { attributes, index } = mesh.geometry;
    const colours = new Float32Array(attributes['position'].count * rgba.length);
    for (let at = 0; at < colours.length; at += rgba.length) colours.set(rgba, at);
    mesh.geometry = new BufferGeometry() // a new one, because copies in the underground view may share the old one
      .setIndex(index)
      .setAttribute('position', attributes['position'])
      .setAttribute('color', new BufferAttribute(colours, rgba.length));
    if (attributes['normal']) mesh.geometry.setAttribute('normal', attributes['normal']);
    mesh.material = shared;
  }
}
