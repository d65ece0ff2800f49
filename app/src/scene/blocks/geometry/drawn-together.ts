import { BufferAttribute, type BufferGeometry, Matrix4, Mesh, type Object3D } from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { copyGeometry } from './surface-geometry';

/** What is drawn as a part of another mesh stays in this layer: taps find it there, but no camera looks at it. */
export const TAP_LAYER = 1;

/**
 * Draws many still meshes of one material at once, while each remains an object of its own that can be tapped, tinted
 * and hidden. Whoever adds or hides one calls `refresh`. What not all have of a geometry's attributes is left out.
 */
export function createDrawnTogether(parent: Object3D, name: string) {
  const members: Mesh[] = [];
  /** Where each member's corners end in `order`. */
  const ends: number[] = [];
  let order = new Uint32Array(0);
  let drawn: Mesh | undefined;

  function add(mesh: Mesh): void {
    mesh.layers.set(TAP_LAYER);
    members.push(mesh);
  }

  function merge(): void {
    parent.updateWorldMatrix(true, false);
    const toParent = parent.matrixWorld.clone().invert();
    const placed = members.map((mesh) => {
      mesh.updateWorldMatrix(true, false);
      const copy = copyGeometry(mesh.geometry).applyMatrix4(new Matrix4().multiplyMatrices(toParent, mesh.matrixWorld));
      copy.clearGroups();
      return copy;
    });
    const geometry = mergeGeometries(alike(placed));
    ends.length = 0;
    for (const copy of placed) {
      ends.push((ends.at(-1) ?? 0) + (copy.index ?? copy.getAttribute('position')).count);
      copy.dispose();
    }
    order = Uint32Array.from(geometry.index?.array ?? { length: ends.at(-1)! }, (corner, i) => corner ?? i);
    geometry.setIndex(new BufferAttribute(order.slice(), 1));
    if (drawn) {
      drawn.geometry.dispose();
      drawn.geometry = geometry;
      return;
    }
    const [first] = members;
    drawn = new Mesh(geometry, first!.material);
    drawn.name = name;
    drawn.userData.drawnTogether = true; // whoever measures the scene reads the members, and not this copy
    drawn.castShadow = first!.castShadow;
    drawn.receiveShadow = first!.receiveShadow;
    parent.add(drawn);
  }

  function refresh(): void {
    if (members.length === 0) return;
    if (ends.length < members.length) merge();
    const index = drawn!.geometry.index!;
    let used = 0;
    members.forEach((mesh, i) => {
      if (!mesh.visible) return;
      const shown = order.subarray(ends[i - 1] ?? 0, ends[i]);
      index.array.set(shown, used);
      used += shown.length;
    });
    index.needsUpdate = true;
    drawn!.geometry.setDrawRange(0, used);
    drawn!.visible = used > 0;
  }

  let isQueued = false;
  /** Once for all that changes in this frame: zooming out turns a hundred houses at a time. */
  function refreshSoon(): void {
    if (isQueued) return;
    isQueued = true;
    queueMicrotask(() => {
      isQueued = false;
      refresh();
    });
  }

  return { add, refresh, refreshSoon };
}

/** Only geometries of one layout can be merged; builders make them with and without an index or texture places. */
function alike(geometries: readonly BufferGeometry[]): BufferGeometry[] {
  const isIndexed = geometries.every(({ index }) => index !== null);
  return geometries.map((geometry) => {
    for (const name of Object.keys(geometry.attributes)) {
      if (!geometries.every((other) => other.hasAttribute(name))) geometry.deleteAttribute(name);
    }
    return isIndexed || !geometry.index ? geometry : geometry.toNonIndexed();
  });
}

export type DrawnTogether = ReturnType<typeof createDrawnTogether>;
