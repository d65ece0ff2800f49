/*
 * Runs the scene batcher without a GPU and checks which draw calls each frame would need. Every
 * test builds a small scene, and the helpers call the scene's render hooks in the order of
 * three.js: update matrices, prepare the frame, visit what is left in the scene, restore it. A
 * frame becomes a list of draw calls, each given as the x positions that it draws, so an object's
 * x serves as its name in the expectations. Frames must run in sequence, because the batcher
 * carries its frame count, its records and unfinished copies from one to the next.
 */
import {
  BackSide,
  type BatchedMesh,
  BoxGeometry,
  type DataTexture,
  Group,
  InstancedMesh,
  Matrix4,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  OrthographicCamera,
  PerspectiveCamera,
  PlaneGeometry,
  type Points,
  Scene,
} from 'three';
import { expect, test, vi } from 'vitest';
import { addShaderPatch } from '../../blocks/geometry/shader-patch';
import { createSoftLights } from '../../blocks/lights/soft-lights';
import { freezeMatrices, updatePartMatrices } from '../../contracts/frozen-matrices';
import { createSceneBatcher } from './scene-batcher';

/**
 * The number is both position and colour, so boxes with different x also have different materials.
 * At 50 units from a default camera the view reaches about 23 units to either side (50 × tan 25°),
 * which is why 900 is out of view.
 */
const box = (x: number, material = new MeshStandardMaterial({ color: x })) => {
  const mesh = new Mesh(new BoxGeometry(), material);
  mesh.position.set(x, 0, -50);
  return mesh;
};

/** Ids of the items that three.js would draw now. */
function listOf(batch: BatchedMesh): number[] {
  // Neither field is part of the public API of three.js, hence the cast.
  const { _indirectTexture: list, _multiDrawCount: length } = batch as unknown as {
    _indirectTexture: DataTexture;
    _multiDrawCount: number;
  };
  // The texture can have more room than the list needs, so entries after the draw count are left
  // out.
  return [...(list.image.data as Uint32Array).subarray(0, length)];
}

function open(...objects: Object3D[]) {
  return openWith({}, ...objects);
}

/**
 * With the default clock no time passes, so the frame budget never runs out and meshes need not
 * wait for later frames. The default renderer has no `compileAsync`, so new batches count as ready
 * at once.
 */
function openWith({ renderer = {}, clock = () => 0 }: { renderer?: object; clock?(): number }, ...objects: Object3D[]) {
  // The extra group makes the objects grandchildren of the scene. Tests reach it through `parent`,
  // for example to take everything out of the scene at once.
  const scene = new Scene().add(new Group().add(...objects));
  const camera = new PerspectiveCamera();
  // The returned methods are not needed here: creating the batcher sets the scene's
  // `onBeforeRender` and `onAfterRender`, which `draws` calls.
  createSceneBatcher(scene, { clock });

  /** Returns each draw call of one frame as three.js would make it: the x of every mesh or item that it draws. */
  function draws(): number[][] {
    const found: number[][] = [];
    scene.updateMatrixWorld();
    const hooked = [renderer, scene, camera] as unknown as Parameters<Scene['onBeforeRender']>;
    // From here until `onAfterRender`, `scene.children` holds only what three.js must draw.
    // Visiting the scene before this call would find the original meshes instead.
    scene.onBeforeRender(...hooked);
    scene.traverseVisible((object) => {
      const batch = object as BatchedMesh;
      if (batch.isBatchedMesh) {
        // three.js calls this hook just before it draws a batch. The list of visible items is read
        // only after it.
        batch.onBeforeRender({} as never, scene, camera, batch.geometry, batch.material as never, null as never);
        // Batches of materials that are not mixable keep the matrix on the batch and not on the
        // items, so both matrices are multiplied. Element 12 is the x translation.
        const xOf = (id: number) => batch.getMatrixAt(id, new Matrix4()).premultiply(batch.matrixWorld).elements[12];
        // Without a comparator, `sort` compares as text and would put 10 before 2. Expected lists
        // of batched meshes therefore use x values of one digit.
        found.push(listOf(batch).map(xOf).sort());
      } else if ((object as Points).isPoints) {
        const { attributes, drawRange } = (object as Points).geometry;
        // The draw range of a geometry is infinite by default, so the number of points limits it.
        const length = Math.min(drawRange.count, attributes['position'].count);
        found.push(Array.from({ length }, (_, light) => attributes['position'].getX(light)));
      } else if ((object as Mesh).isMesh) found.push([object.matrixWorld.elements[12]]);
    });
    // Puts the real children back. Without this, the next frame would start from the shortened
    // list.
    scene.onAfterRender(...hooked);
    return found;
  }
  return { scene, draws };
}

test('draws meshes of any colour with one draw call, also after they have moved, hidden, faded or left the scene', () => {
  const [one, two, three] = [box(1), box(2), box(3)];
  const { draws } = open(one, two, three, box(900));
  expect(draws()).toEqual([[1, 2, 3]]); // the fourth is out of view
  expect([one.visible, one.parent!.visible]).toEqual([true, true]);

  one.position.x = 4;
  two.visible = false;
  expect(draws()).toEqual([[3, 4]]);
  three.material.transparent = true;
  // Mesh 3 has left the batch. Its draw call comes first because the batcher appends the group of
  // batches after the objects that are in none.
  expect(draws()).toEqual([[3], [4]]);
  three.material.transparent = false;
  one.removeFromParent();
  expect(draws()).toEqual([[3]]);
});

test("draws the shadow map from a list of its own, including shadow casters outside the camera's view", () => {
  const parts = [box(1), box(2), box(900)];
  for (const part of [parts[1], parts[2]]) part.castShadow = true;
  const { scene, draws } = open(...parts);
  const sun = new OrthographicCamera(-10, 10, 10, -10, 1, 100);
  const castBy = () => {
    const batch = scene.getObjectByName('Pooled meshes') as BatchedMesh;
    sun.updateMatrixWorld();
    // Works on the placements that the last `draws()` stored, so a mesh that has moved needs a
    // `draws()` before its new place shows up here.
    batch.onBeforeShadow(undefined as never, scene, sun, sun, batch.geometry, undefined as never, undefined as never);
    return listOf(batch).map((id) => batch.getMatrixAt(id, new Matrix4()).elements[12]);
  };
  expect(draws()).toEqual([[1, 2]]);
  expect(castBy()).toEqual([2]);
  // The sun now covers x from 885 to 905, which takes in 900 and later 898, but no longer 2.
  sun.position.x = 895;
  expect(castBy()).toEqual([900]);
  parts[1].position.x = 898; // out of the camera's view
  expect(draws()).toEqual([[1]]);
  expect(castBy()).toEqual([898, 900]);
});

test('draws meshes that fade out in a single pass with one draw call, however far each has faded', () => {
  const parts = [box(1), box(2), box(3)];
  const { draws } = open(...parts, box(4));
  expect(draws()).toEqual([[1, 2, 3, 4]]);
  for (const { material } of parts)
    Object.assign(material, { transparent: true, depthWrite: false, forceSinglePass: true, opacity: 0.3 });
  expect(draws()).toEqual([[4], [1, 2, 3]]);
  parts[0].material.opacity = 0.2;
  expect(draws()).toEqual([[4], [1, 2, 3]]);
});

test('follows parts of a static group that hide, appear, leave, turn or change their material', () => {
  const [one, two, three, wheel] = [box(1), box(2), box(3), box(5)];
  const city = new Group().add(one, two, three, wheel);
  const { scene, draws } = open(city);
  freezeMatrices(city);
  expect(draws()).toEqual([[1, 2, 3, 5]]);
  two.visible = false;
  expect(draws()).toEqual([[1, 3, 5]]);
  city.add(box(4));
  one.removeFromParent();
  expect(draws()).toEqual([[3, 4, 5]]);
  for (const x of [6, 7]) {
    wheel.position.x = x;
    // The matrices of the group are frozen, so a new position takes effect only through this call.
    updatePartMatrices(wheel);
    expect(draws()).toEqual([[3, 4, x]]);
  }
  three.material.transparent = true;
  for (let frame = 0; frame < 16; frame++) draws(); // each mesh is checked in one of 16 frames
  expect(draws()).toEqual([[3], [4, 7]]);

  const land = city.parent!;
  // Brings the count from 22 to 112 frames. The 30 frames without the group then run from 114 to
  // 143 and include frame 120, in which the batcher removes meshes that have left the scene.
  for (let frame = 0; frame < 90; frame++) draws();
  two.visible = true;
  expect(draws()).toEqual([[3], [2, 4, 7]]);
  scene.remove(land);
  for (let frame = 0; frame < 30; frame++) draws(); // meanwhile, the batches remove its meshes
  scene.add(land);
  expect(draws()).toEqual([[3], [2, 4, 7]]);
});

test('draws a batched mesh once, although three.js draws one of its parents', () => {
  const [pane, frame, handle] = [box(1), box(1), box(1)];
  pane.material.transparent = true;
  pane.add(frame.add(handle));
  const house = new Group().add(pane);
  const { draws } = open(house);
  for (let picture = 0; picture < 2; picture++) {
    // The pane is drawn on its own and the other two in a batch. The first round runs with live
    // matrices, the second with frozen ones.
    expect(draws().map((xs) => xs.length)).toEqual([1, 2]);
    expect([frame.visible, handle.visible]).toEqual([true, true]);
    freezeMatrices(house);
  }
  updatePartMatrices(handle); // three.js draws it below the pane, or a batch does, but never both
  expect(draws().flat()).toHaveLength(3);
});

test('draws meshes individually that would look different in a batch', () => {
  const patched = new MeshStandardMaterial();
  addShaderPatch(patched, 'reads its own frame', (shader) => shader);
  const mirrored = box(3);
  mirrored.scale.x = -1;
  const rewritten = box(4);
  const { draws } = open(box(1, patched), box(2, patched), mirrored, rewritten, box(5));
  // Each rewrite after the first frame raises the mesh's change count. It reaches the limit of 3
  // in the fourth frame, and from then on the mesh stays out of batches.
  for (let frame = 0; frame < 5; frame++) {
    rewritten.geometry.attributes['position'].needsUpdate = true;
    draws();
  }
  expect(draws()).toEqual([[1], [2], [3], [4], [5]]);
});

test('keeps meshes in their batch when their materials only need other shader programs, as when shadows are switched off', () => {
  const meshes = Array.from({ length: 9 }, (_, x) => box(x));
  let time = 0;
  const { draws } = openWith({ clock: () => (time += 0.1) }, ...meshes); // a frame has time for only a few meshes
  expect(draws().length).toBeGreaterThan(1);
  for (let frame = 0; frame < 20; frame++) draws();
  expect(draws()).toHaveLength(1);
  for (const { material } of meshes) material.needsUpdate = true;
  expect(draws()).toHaveLength(1);
  // Unlike `needsUpdate` alone, another side changes how the mesh must be drawn, so it can't stay
  // with the other eight.
  meshes[3].material.side = BackSide;
  meshes[3].material.needsUpdate = true;
  expect(draws()).toHaveLength(2);
});

test('draws instances at their positions, and deletes a batch with its last mesh', () => {
  const posts = new InstancedMesh(new BoxGeometry(), new MeshStandardMaterial(), 2);
  posts.setMatrixAt(0, new Matrix4().makeTranslation(-7, 0, -50));
  posts.setMatrixAt(1, new Matrix4().makeTranslation(7, 0, -50));
  const { scene, draws } = open(posts);
  draws();
  const { geometry } = scene.getObjectByName('Pooled meshes') as BatchedMesh;
  geometry.computeBoundingBox();
  // Both instances are copied into the batch at their own places: ±7 plus half the width of a box
  // gives ±7.5.
  expect([geometry.boundingBox!.min.x, geometry.boundingBox!.max.x]).toEqual([-7.5, 7.5]);
  posts.removeFromParent();
  // Cleanup runs in every 120th frame. It first removes the mesh that has left and then deletes
  // the batch, which is empty by then.
  for (let frame = 0; frame < 130; frame++) draws();
  expect(scene.getObjectByName('Pooled meshes')).toBeUndefined();
});

const plane = (x: number, squares: number) =>
  new Mesh(new PlaneGeometry(1, 1, squares, squares), new MeshStandardMaterial()).translateX(x).translateZ(-50);

test('does not grow a full batch for one more mesh while the page is in use', () => {
  const leaving = [plane(1, 100), plane(2, 100)];
  const { scene, draws } = open(...leaving);
  expect(draws()).toEqual([[1, 2]]);
  scene.add(plane(4, 100), box(5));
  expect(draws()).toEqual([[1, 2, 5], [4]]);
  for (const mesh of leaving) mesh.removeFromParent();
  // Runs past frame 120, when the ranges of the removed planes become free.
  for (let picture = 0; picture < 200; picture++) draws();
  // Needs 131 × 131 = 17,161 vertices. One plane that has left frees only 101 × 101 = 10,201, but
  // both together free 20,402, so it fits only if the two ranges are merged.
  scene.add(plane(6, 130));
  expect(draws()).toEqual([[5, 6], [4]]); // reuses the room of both meshes that have left
});

test('copies a large shape over several frames, and draws its mesh individually until then', () => {
  let time = 0;
  const large = plane(2, 100);
  const { scene, draws } = openWith({ clock: () => (time += 0.2) }, box(1), large);
  const pictures = Array.from({ length: 40 }, () => {
    const began = time;
    const picture = draws();
    // Each piece of work reads the clock twice: it is charged 0.2 ms while the time advances by
    // 0.4. The budget of 2 ms allows about 10 pieces, or some 4 ms on this clock.
    expect(time - began).toBeLessThan(5);
    return JSON.stringify(picture);
  });
  expect(new Set(pictures)).toEqual(new Set(['[[2],[1]]', '[[1,2]]']));
  const { index, attributes } = (scene.getObjectByName('Pooled meshes') as BatchedMesh).geometry;
  const { count } = large.geometry.index!;
  const drawn = index!.array.subarray(36, 36 + count); // the indices after those of the box
  const xOf = (list: typeof attributes, order: ArrayLike<number>) =>
    Array.from(order, (at) => list['position'].getX(at));
  // Compares positions and not raw indices, because the vertices of the plane come after those of
  // the box in the batch and its indices are shifted accordingly.
  expect(xOf(attributes, drawn)).toEqual(xOf(large.geometry.attributes, large.geometry.index!.array));
});

test('draws the lamps of several vehicles with one draw call, except those that fade into the haze', () => {
  const lamps = [10, 20].map((x) => createSoftLights([{ position: [1, 0, 0] }]).translateX(x));
  const street = createSoftLights([{ position: [30, 0, 0] }], { fades: true });
  // The x values are those of the points: 10 + 1 and 20 + 1 for the pooled lamps, whose points are
  // stored with the vehicle's offset included.
  expect(open(...lamps, street).draws()).toEqual([[30], [11, 21]]);
});

test("draws meshes individually until their batch's shader program is compiled", async () => {
  let finish = () => {};
  const made = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const [one, two, passing] = [box(1), box(2), box(3)];
  const { draws } = openWith({ renderer: { compileAsync: () => made, info: {} } }, one, two, passing);
  expect(draws()).toEqual([[1], [2], [3]]);
  const freed = vi.fn();
  for (const { geometry } of [one, passing]) geometry.addEventListener('dispose', () => freed(geometry));
  passing.visible = false;
  expect(draws()).toEqual([[1], [2]]);
  expect(freed).not.toHaveBeenCalled();
  finish();
  // Compilation finishes some asynchronous steps after `finish()`, so frames are repeated until
  // the batch is ready.
  await vi.waitFor(() => expect(draws()).toEqual([[1, 2]]));
  // Geometries are freed at the start of a frame, and only if no mesh was waiting in the frame
  // before, so this takes one more frame.
  draws();
  expect(freed.mock.calls).toEqual([[one.geometry], [passing.geometry]]); // three.js no longer draws either of them
});

test('draws a fading mesh with its old material until a batch can draw it faded', async () => {
  let finish = () => {};
  const compileAsync = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)));
  const [one, two] = [box(1), box(2)];
  const { draws } = openWith({ renderer: { compileAsync, info: {} } }, one, two);
  const prepare = async (batches: number) => {
    // `finish` belongs to the latest `compileAsync` call, so it may be called only after the
    // expected compilation has started.
    await vi.waitFor(() => expect(compileAsync).toHaveBeenCalledTimes(batches));
    finish();
  };
  draws();
  await prepare(1);
  await vi.waitFor(() => expect(draws()).toEqual([[1, 2]]));
  Object.assign(one.material, { transparent: true, depthWrite: false, forceSinglePass: true, needsUpdate: true });
  one.position.x = 4;
  // The old batch keeps drawing the mesh with its old material but follows its move to x = 4, in
  // the second frame too.
  expect([draws(), draws()]).toEqual([[[2, 4]], [[2, 4]]]);
  await prepare(2);
  // The mesh moves while its new batch already holds it at x = 4. The expected 5 shows that its
  // placement is updated when the batches are switched.
  one.position.x = 5;
  await vi.waitFor(() => expect(draws()).toEqual([[2], [5]]));
});
