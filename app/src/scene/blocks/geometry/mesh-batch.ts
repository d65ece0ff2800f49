import { BufferAttribute, BufferGeometry, Matrix4, Mesh, type Object3D, type TypedArray } from 'three';
import { mergeAndDispose } from './join-geometries';

/**
 * Layer for meshes that are not drawn themselves, because they are part of a merged mesh. No camera draws this layer,
 * but taps are tested against it.
 */
export const TAP_LAYER = 1;

/**
 * Draws many static meshes of one material as a single mesh. Each mesh can still be tapped and hidden on its own. Call
 * `refresh` after you have added or hidden meshes. Vertex attributes that some of the meshes lack are dropped.
 */
export function createMeshBatch(parent: Object3D, name: string) {
  const members: Mesh[] = [];
  /** For each member, the position in `indexOfAllMembers` where its part ends. */
  const memberIndexEnds: number[] = [];
  let indexOfAllMembers: TypedArray = new Uint32Array(0);
  let mergedMesh: Mesh | undefined;

  function add(mesh: Mesh): void {
    mesh.layers.set(TAP_LAYER);
    members.push(mesh);
  }

  /** Merges the geometries of all members, and records in `memberIndexEnds` where the part of each ends. */
  function mergeMembers(): BufferGeometry {
    parent.updateWorldMatrix(true, false);
    const toParent = parent.matrixWorld.clone().invert();
    const attributeNames = Object.keys(members[0]!.geometry.attributes).filter((name) =>
      members.every(({ geometry }) => geometry.hasAttribute(name)),
    );
    memberIndexEnds.length = 0;
    const shapes = members.map(({ geometry }) => {
      const shape = new BufferGeometry().setIndex(geometry.index ?? createSequentialIndex(geometry));
      for (const name of attributeNames) shape.setAttribute(name, geometry.getAttribute(name));
      memberIndexEnds.push((memberIndexEnds.at(-1) ?? 0) + shape.index!.count);
      return shape;
    });
    const geometry = mergeAndDispose(shapes);
    let start = 0;
    for (const mesh of members) {
      mesh.updateWorldMatrix(true, false);
      const end = start + mesh.geometry.getAttribute('position').count * 3;
      const memberGeometry = new BufferGeometry();
      for (const name of ['position', 'normal']) {
        const mergedAttribute = geometry.getAttribute(name);
        if (mergedAttribute)
          memberGeometry.setAttribute(
            name,
            new BufferAttribute(mergedAttribute.array.subarray(start, end), 3, mergedAttribute.normalized),
          );
      }
      // `memberGeometry` shares its arrays with the merged geometry, so this moves the vertices there, too.
      memberGeometry.applyMatrix4(new Matrix4().multiplyMatrices(toParent, mesh.matrixWorld));
      start = end;
    }
    return geometry;
  }

  function addMergedMesh(geometry: BufferGeometry): Mesh {
    const { material, castShadow, receiveShadow } = members[0]!;
    const mesh = new Mesh(geometry, material);
    mesh.name = name;
    // Code that looks for obstacles in the scene skips this mesh, and uses the separate meshes that it replaces.
    mesh.userData.drawnTogether = true;
    mesh.castShadow = castShadow;
    mesh.receiveShadow = receiveShadow;
    parent.add(mesh);
    return mesh;
  }

  function rebuildMergedMesh(): void {
    const geometry = mergeMembers();
    indexOfAllMembers = geometry.index!.array.slice();
    if (mergedMesh) {
      mergedMesh.geometry.dispose();
      mergedMesh.geometry = geometry;
    } else {
      mergedMesh = addMergedMesh(geometry);
    }
  }

  function refresh(): void {
    if (members.length === 0) return;
    const hasNewMembers = memberIndexEnds.length < members.length;
    if (hasNewMembers) rebuildMergedMesh();
    drawOnlyVisibleMembers();
  }

  function drawOnlyVisibleMembers(): void {
    const index = mergedMesh!.geometry.index!;
    let indexCount = 0;
    members.forEach((mesh, i) => {
      if (!mesh.visible) return;
      const memberIndex = indexOfAllMembers.subarray(memberIndexEnds[i - 1] ?? 0, memberIndexEnds[i]);
      index.array.set(memberIndex, indexCount);
      indexCount += memberIndex.length;
    });
    index.needsUpdate = true;
    mergedMesh!.geometry.setDrawRange(0, indexCount);
    mergedMesh!.visible = indexCount > 0;
  }

  let isQueued = false;
  /**
   * Refreshes the merged mesh once, after the current task has made all its changes. Zooming can replace the facades of
   * a hundred houses in one task.
   */
  function scheduleRefresh(): void {
    if (isQueued) return;
    isQueued = true;
    queueMicrotask(() => {
      isQueued = false;
      refresh();
    });
  }

  return { add, refresh, scheduleRefresh };
}

/** Creates the index 0, 1, 2, … for a geometry without one, so that it can be merged with indexed geometries. */
const createSequentialIndex = ({ attributes }: BufferGeometry): BufferAttribute =>
  new BufferAttribute(
    Uint32Array.from({ length: attributes['position']!.count }, (_, vertex) => vertex),
    1,
  );

export type MeshBatch = ReturnType<typeof createMeshBatch>;
