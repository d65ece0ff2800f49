import { type BufferGeometry, InstancedMesh, type Material, Mesh, type Object3D } from 'three';
import { groupBy } from '../../core/group-by';
import { createMeshBatch, TAP_LAYER } from '../../scene/blocks/geometry/mesh-batch';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import { copyGeometry } from '../../scene/blocks/geometry/surface-geometry';
import type { SceneModel } from '../../scene/contracts/scene-model';

const MAX_BATCH_SIZE = 400; // merging more at once would block the main thread

/**
 * Objects with one of these `userData` flags are not merged, nor are their children. Other code switches, replaces or
 * merges them.
 */
const EXCLUDING_FLAGS = [
  'runtimeLighting',
  'cityContext',
  'contextOnly',
  'drawnTogether',
  'boardingSegment',
  'genericFacadeCandidate',
];

/**
 * Merges the airport's thousand static meshes into a few for each layer and material. The original meshes stay in the
 * scene, so that they can be tapped and tinted, and their bounding boxes still keep parked aircraft away.
 */
export function* mergeKaohsiungMeshesInSlices({ groups }: Pick<SceneModel, 'groups'>): SlicedBuild<void> {
  for (const layer of [groups.airfield, groups.roads, groups.buildings, groups.gates]) {
    const staticMeshes = listStaticMeshes(layer);
    const singleMaterialMeshes = staticMeshes.flatMap(splitByMaterial);
    // Meshes with several materials are hidden, because their parts are drawn instead.
    for (const mesh of staticMeshes) if (Array.isArray(mesh.material)) hideButKeepTappable(mesh);
    for (const similarMeshes of groupBy(singleMaterialMeshes, batchKey).values()) {
      for (let first = 0; first < similarMeshes.length; first += MAX_BATCH_SIZE) {
        yield;
        const batch = createMeshBatch(layer, `Still meshes of ${layer.name}`);
        for (const mesh of similarMeshes.slice(first, first + MAX_BATCH_SIZE)) batch.add(mesh);
        batch.refresh();
      }
    }
  }
}

const batchKey = ({ material, castShadow, receiveShadow }: Mesh): string =>
  [(material as Material).uuid, castShadow, receiveShadow].join();

function listStaticMeshes(object: Object3D): Mesh[] {
  if (!object.visible || EXCLUDING_FLAGS.some((flag) => object.userData[flag])) return [];
  const isStatic = object instanceof Mesh && !(object instanceof InstancedMesh) && !object.layers.isEnabled(TAP_LAYER);
  return [...(isStatic ? [object] : []), ...object.children.flatMap(listStaticMeshes)];
}

/** Returns a mesh in world coordinates for each material, or the mesh itself if it has only one. */
function splitByMaterial(mesh: Mesh): Mesh[] {
  const { geometry, material } = mesh;
  if (!Array.isArray(material)) return [mesh];
  mesh.updateWorldMatrix(true, false);
  return geometry.groups.map(({ start, count, materialIndex = 0 }) => {
    const part = new Mesh(
      copyIndexRange(geometry, start, count).applyMatrix4(mesh.matrixWorld),
      material[materialIndex],
    );
    part.castShadow = mesh.castShadow;
    part.receiveShadow = mesh.receiveShadow;
    return part;
  });
}

const hideButKeepTappable = (mesh: Mesh): void => mesh.layers.set(TAP_LAYER);

function copyIndexRange(geometry: BufferGeometry, start: number, count: number): BufferGeometry {
  const index = Array.from({ length: count }, (_, i) => geometry.index?.getX(start + i) ?? start + i);
  return copyGeometry(geometry).setIndex(index);
}
