import { BoxGeometry, type BufferGeometry, type Material, Matrix4, Mesh, type Object3D } from 'three';
import type { Polyline } from '../../core/plan';
import { extrudeOutline } from '../../scene/blocks/geometry/extrude-outline';
import { mergeAndDispose } from '../../scene/blocks/geometry/join-geometries';
import { createMergedShapes } from '../../scene/blocks/geometry/merged-shapes';
import { splitIntoTiles } from '../../scene/blocks/geometry/mesh-tiles';
import { addSurface } from '../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import { buildPolygonGeometry, buildRibbonGeometry, copyGeometry } from '../../scene/blocks/geometry/surface-geometry';
import type { SongshanMaterials } from './palette';

/** Drawing functions and materials for the builders of the airport's features. */
export type SongshanBuildTools = { box: typeof box; polygon: typeof createPolygonMesh; mats: SongshanMaterials };

export const createBuildTools = (mats: SongshanMaterials): SongshanBuildTools => ({
  box,
  polygon: createPolygonMesh,
  mats,
});

/** Adds a box centred at (x, y, z) to `parent`. */
export function box(
  parent: Object3D,
  width: number,
  height: number,
  depth: number,
  material: Material,
  x: number,
  y: number,
  z: number,
  yaw = 0,
): Mesh {
  const mesh = new Mesh(new BoxGeometry(width, height, depth), material);
  mesh.position.set(x, y, z);
  mesh.rotation.y = yaw;
  mesh.castShadow = true;
  parent.add(mesh);
  return mesh;
}

/**
 * Returns a mesh from a plan outline: flat at the height `base`, or a solid that rises from there by `height`. The
 * caller adds it to the scene.
 */
function createPolygonMesh(points: Polyline, material: Material, height = 0, base = 0): Mesh {
  const isSolid = height > 0;
  const geometry = isSolid ? extrudeOutline(points, height, base) : buildPolygonGeometry([[points]], base);
  const mesh = new Mesh(geometry, material);
  mesh.castShadow = isSolid;
  mesh.receiveShadow = true;
  return mesh;
}

export type SurfaceBatches = ReturnType<typeof createSurfaceBatches>;

/**
 * Collects flat strips and discs, and merges those with the same parent and material into one mesh. Their geometries
 * must have an index, and no attributes but positions and normals.
 */
export function createSurfaceBatches() {
  const batches = new Map<string, { parent: Object3D; material: Material; parts: BufferGeometry[] }>();

  function add(parent: Object3D, material: Material, geometry: BufferGeometry): void {
    const key = parent.uuid + material.uuid;
    const batch = batches.get(key);
    if (batch) batch.parts.push(geometry);
    else batches.set(key, { parent, material, parts: [geometry] });
  }

  function ribbon(parent: Object3D, material: Material, points: Polyline, width: number, y: number | number[]): void {
    if (points.length > 1) add(parent, material, buildRibbonGeometry(points, width, y));
  }

  function* finish(): SlicedBuild<void> {
    for (const { parent, material, parts } of batches.values()) {
      splitIntoTiles(addSurface(parent, material.name, mergeAndDispose(parts), material));
      yield;
    }
    batches.clear();
  }

  return { add, ribbon, finish };
}

/**
 * Whether an object is one of the parts of a fixed boarding bridge that are hidden while the movable bridge is shown.
 * Such parts must keep meshes of their own.
 */
const canBeHiddenSeparately = ({ userData }: Object3D) =>
  userData.boardingSegment !== undefined || userData.boardingBridgeStaticCabin !== undefined;

/**
 * Merges the meshes below an object into one for each of the airport's shared materials, in the object's own
 * coordinates. Parts of boarding bridges that can be hidden separately keep separate meshes.
 */
export function mergeMeshesBySharedMaterial(object: Object3D, mats: SongshanMaterials): void {
  const meshesByMaterial = new Map<unknown, Mesh[]>(Object.values(mats).map((material) => [material, []]));
  const separateParts: Object3D[] = [];
  const collectMeshes = (part: Object3D) => {
    if (canBeHiddenSeparately(part)) {
      separateParts.push(part);
      return;
    }
    if (part instanceof Mesh && !part.userData.runtimeLighting) meshesByMaterial.get(part.material)?.push(part);
    part.children.forEach(collectMeshes);
  };
  object.children.forEach(collectMeshes);
  for (const part of separateParts) mergeMeshesBySharedMaterial(part, mats);

  const meshesToMerge = [...meshesByMaterial.values()].filter((meshes) => meshes.length > 1).flat();
  if (meshesToMerge.length === 0) return;
  object.updateWorldMatrix(true, true);
  const worldToObject = object.matrixWorld.clone().invert();
  const placement = new Matrix4();
  const shapes = createMergedShapes(object);
  for (const mesh of meshesToMerge) {
    placement.multiplyMatrices(worldToObject, mesh.matrixWorld);
    shapes.add(copyGeometry(mesh.geometry).applyMatrix4(placement), mesh.material as Material);
    mesh.geometry.dispose();
    mesh.removeFromParent();
  }
  shapes.finish();
}
