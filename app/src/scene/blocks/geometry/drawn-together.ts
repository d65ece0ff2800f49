import { BufferAttribute, BufferGeometry, Matrix4, Mesh, type Object3D, type TypedArray } from 'three';
import { mergeAndRelease } from './join-geometries';

/** What is drawn as a part of another mesh stays in this layer: taps find it there, but no camera looks at it. */
export const TAP_LAYER = 1;

/**
 * Draws many still meshes of one material at once, while each remains an object of its own that can be tapped, tinted
 * and hidden. Whoever adds or hides one calls `refresh`. What not all have of a geometry's attributes is left out.
 */
export function createSelectableBatch(parent: Object3D, name: string) {
  const members: Mesh[] = [];
  /** Where each member's corners end in `fullIndex`. */
  const indexEnds: number[] = [];
  let fullIndex: TypedArray = new Uint32Array(0);
  let mergedMesh: Mesh | undefined;

  function add(mesh: Mesh): void {
    mesh.layers.set(TAP_LAYER);
    members.push(mesh);
  }

  function merge(): void {
    parent.updateWorldMatrix(true, false);
    const toParent = parent.matrixWorld.clone().invert();
    const attributeNames = Object.keys(members[0]!.geometry.attributes).filter((name) =>
      members.every(({ geometry }) => geometry.hasAttribute(name)),
    );
    indexEnds.length = 0;
    const shapes = members.map(({ geometry }) => {
      const shape = new BufferGeometry().setIndex(geometry.index ?? createSequentialIndex(geometry));
      for (const name of attributeNames) shape.setAttribute(name, geometry.getAttribute(name));
      indexEnds.push((indexEnds.at(-1) ?? 0) + shape.index!.count);
      return shape;
    });
    const geometry = mergeAndRelease(shapes);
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
      memberGeometry.applyMatrix4(new Matrix4().multiplyMatrices(toParent, mesh.matrixWorld)); // where it stands in the whole
      start = end;
    }
    fullIndex = geometry.index!.array.slice();
    if (mergedMesh) {
      mergedMesh.geometry.dispose();
      mergedMesh.geometry = geometry;
      return;
    }
    const [first] = members;
    mergedMesh = new Mesh(geometry, first!.material);
    mergedMesh.name = name;
    mergedMesh.userData.drawnTogether = true; // whoever measures the scene reads the members, and not this copy
    mergedMesh.castShadow = first!.castShadow;
    mergedMesh.receiveShadow = first!.receiveShadow;
    parent.add(mergedMesh);
  }

  function refresh(): void {
    if (members.length === 0) return;
    if (indexEnds.length < members.length) merge();
    const index = mergedMesh!.geometry.index!;
    let indexCount = 0;
    members.forEach((mesh, i) => {
      if (!mesh.visible) return;
      const memberIndex = fullIndex.subarray(indexEnds[i - 1] ?? 0, indexEnds[i]);
      index.array.set(memberIndex, indexCount);
      indexCount += memberIndex.length;
    });
    index.needsUpdate = true;
    mergedMesh!.geometry.setDrawRange(0, indexCount);
    mergedMesh!.visible = indexCount > 0;
  }

  let isQueued = false;
  /** Once for all that changes in this frame: zooming out turns a hundred houses at a time. */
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

/** Builders make shapes with and without an index, and only shapes of one kind can be merged. */
const createSequentialIndex = ({ attributes }: BufferGeometry): BufferAttribute =>
  new BufferAttribute(
    Uint32Array.from({ length: attributes['position']!.count }, (_, vertex) => vertex),
    1,
  );

export type SelectableBatch = ReturnType<typeof createSelectableBatch>;
