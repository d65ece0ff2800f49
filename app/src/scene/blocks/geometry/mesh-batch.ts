import { BufferAttribute, BufferGeometry, Matrix4, Mesh, type Object3D, type TypedArray } from 'three';
import { mergeAndDispose } from './join-geometries';

/** Layer of meshes that are drawn as a part of a batch. Taps still hit them there, but cameras do not draw it. */
export const TAP_LAYER = 1;

/**
 * Draws many static meshes of one material in one draw call. Each remains an object of its own that can be tapped, tinted and
 * hidden. Call `refresh` after adding or hiding one. Geometry attributes that some of the meshes lack are left out.
 */
export function createMeshBatch(parent: Object3D, name: string) {
  const members: Mesh[] = [];
  /** Where each member's corners end in `order`. */
  const ends: number[] = [];
  let order: TypedArray = new Uint32Array(0);
  let drawn: Mesh | undefined;

  function add(mesh: Mesh): void {
    mesh.layers.set(TAP_LAYER);
    members.push(mesh);
  }

  function merge(): void {
    parent.updateWorldMatrix(true, false);
    const toParent = parent.matrixWorld.clone().invert();
    const names = Object.keys(members[0]!.geometry.attributes).filter((name) =>
      members.every(({ geometry }) => geometry.hasAttribute(name)),
    );
    ends.length = 0;
    const shapes = members.map(({ geometry }) => {
      const shape = new BufferGeometry().setIndex(geometry.index ?? cornersInTurn(geometry));
      for (const name of names) shape.setAttribute(name, geometry.getAttribute(name));
      ends.push((ends.at(-1) ?? 0) + shape.index!.count);
      return shape;
    });
    const geometry = mergeAndDispose(shapes);
    let at = 0;
    for (const mesh of members) {
      mesh.updateWorldMatrix(true, false);
      const end = at + mesh.geometry.getAttribute('position').count * 3;
      const part = new BufferGeometry();
      for (const name of ['position', 'normal']) {
        const whole = geometry.getAttribute(name);
        if (whole) part.setAttribute(name, new BufferAttribute(whole.array.subarray(at, end), 3, whole.normalized));
      }
      part.applyMatrix4(new Matrix4().multiplyMatrices(toParent, mesh.matrixWorld)); // where it stands in the whole
      at = end;
    }
    order = geometry.index!.array.slice();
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

/** Builders make shapes with and without an index, and only shapes of one kind can be merged. */
const cornersInTurn = ({ attributes }: BufferGeometry): BufferAttribute =>
  new BufferAttribute(
    Uint32Array.from({ length: attributes['position']!.count }, (_, corner) => corner),
    1,
  );

export type DrawnTogether = ReturnType<typeof createMeshBatch>;
