import { type BufferGeometry, InstancedMesh, type Material, Mesh, type Object3D } from 'three';
import { groupBy } from '../../core/group-by';
import { createMeshBatch, TAP_LAYER } from '../../scene/blocks/geometry/mesh-batch';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import { copyGeometry } from '../../scene/blocks/geometry/surface-geometry';
import type { SceneModel } from '../../scene/contracts/scene-model';

const MESHES_PER_DRAW = 400; // joining more at once would hold up the page

/** What carries one of these is switched, replaced or batched by somebody else, with all that it holds. */
const KEPT_APART = [
  'runtimeLighting',
  'cityContext',
  'contextOnly',
  'drawnTogether',
  'boardingSegment',
  'genericFacadeCandidate',
];

/**
 * Draws the thousand still meshes of the airport with a few calls for each layer and material. They all stay where they
 * are, to be tapped and tinted, and the box of each still keeps parked aircraft away.
 */
export function* drawKaohsiungTogetherInSlices({ groups }: Pick<SceneModel, 'groups'>): SlicedBuild<void> {
  for (const layer of [groups.airfield, groups.roads, groups.buildings, groups.gates]) {
    const meshes = stillMeshes(layer).flatMap(singleMaterialMeshes);
    for (const alike of groupBy(meshes, lookOf).values()) {
      for (let first = 0; first < alike.length; first += MESHES_PER_DRAW) {
        yield;
        const batch = createMeshBatch(layer, `Still meshes of ${layer.name}`);
        for (const mesh of alike.slice(first, first + MESHES_PER_DRAW)) batch.add(mesh);
        batch.refresh();
      }
    }
  }
}

const lookOf = ({ material, castShadow, receiveShadow }: Mesh): string =>
  [(material as Material).uuid, castShadow, receiveShadow].join();

function stillMeshes(object: Object3D): Mesh[] {
  if (!object.visible || KEPT_APART.some((mark) => object.userData[mark])) return [];
  const isStill = object instanceof Mesh && !(object instanceof InstancedMesh) && !object.layers.isEnabled(TAP_LAYER);
  return [...(isStill ? [object] : []), ...object.children.flatMap(stillMeshes)];
}

/** The mesh itself, or for one of several materials a stand-in for each of them, placed as it is in the scene. */
function singleMaterialMeshes(mesh: Mesh): Mesh[] {
  const { geometry, material } = mesh;
  if (!Array.isArray(material)) return [mesh];
  mesh.layers.set(TAP_LAYER);
  mesh.updateWorldMatrix(true, false);
  return geometry.groups.map(({ start, count, materialIndex = 0 }) => {
    const standIn = new Mesh(cornersOf(geometry, start, count).applyMatrix4(mesh.matrixWorld), material[materialIndex]);
    standIn.castShadow = mesh.castShadow;
    standIn.receiveShadow = mesh.receiveShadow;
    return standIn;
  });
}

function cornersOf(geometry: BufferGeometry, start: number, count: number): BufferGeometry {
  const order = Array.from({ length: count }, (_, i) => geometry.index?.getX(start + i) ?? start + i);
  return copyGeometry(geometry).setIndex(order);
}
