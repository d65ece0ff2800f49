import type { Mesh, Object3D } from 'three';
import { createGhostLooks } from '../../aircraft/motion/track/last-position-ghost';
import { isPageVisible } from '../../runtime/page/page-visibility';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import { finishInSlices } from '../blocks/geometry/sliced-build';
import type { ComposedScene } from '../composition/compose-scene';
import { freezeMatrices } from '../contracts/frozen-matrices';
import { withTimeout } from '../contracts/load-status';
import { createDistantBatches } from '../render/distant-batches';
import { createDrawPools } from '../render/pools/draw-pools';
import { initializePrograms, preparePrograms, waitUntilDrawn } from '../render/programs-ahead';
import { drawTransparentOnce } from '../render/renderer';
import type { SceneContext } from './scene-context';

const SETTLE = { sliceMs: 30, maxMs: 10_000 };
const COMPILE_MS = 15_000;
/** Limits for what is drawn in one step. A few pools contain more vertices than all other objects together. */
const DRAWN_AT_ONCE = { objects: 24, vertices: 300_000 };

/** Compiles and draws everything that the first seconds show, while the loading screen still covers it. */
export async function prepareFirstPicture({ context, frameLoop, renderScene }: ComposedScene): Promise<void> {
  const { scene, camera, controls, model, layers, intro } = context;
  controls.update();
  layers.environment?.update(0);
  controls.update();
  layers.distantBatches = await createDistantBatches(model, { yieldControl: yieldToMain, sightM: camera.far });
  // otherwise everything below them would be updated in every frame
  scene.matrixAutoUpdate = model.root.matrixAutoUpdate = false;
  // gates can be frozen, because their boarding bridges move within the meshes
  const { terrain, airfield, roads, buildings, gates, bus } = model.groups;
  for (const group of [terrain, airfield, roads, buildings, gates]) freezeMatrices(group);
  drawTransparentOnce(scene);
  const countParked = () => layers.traffic?.parked.size;
  let parkedBefore: number | undefined;
  do {
    parkedBefore = countParked();
    await finishInSlices(frameLoop.prepareInSlices());
    await layers.traffic?.syncStands();
  } while (countParked() !== parkedBefore); // aircraft that have arrived meanwhile need ground services, too
  await settleDetail(context);
  // Tunnels are drawn over the ground, and fade into the same fog.
  const overlays = [layers.metro?.network.overlay, layers.nationalRail?.overlay].flatMap((overlay) =>
    overlay ? { objects: [overlay], scene: Object.assign(overlay, { fog: scene.fog }) } : [],
  );
  // Objects that appear later in these groups are drawn individually until they are in a pool. Their shader programs
  // must be ready by then, because compiling one would block that frame.
  const soonShown = [buildings, gates, context.aircraftGroup, ...(bus ? [bus] : [])];
  const lit = [{ objects: [...listDrawn(context), ...soonShown], scene }, ...overlays];
  await withTimeout(preparePrograms(lit, context), {
    timeout: COMPILE_MS,
    message: '畫面準備逾時，請重新載入。',
  });
  await initializePrograms(context.renderer); // has no timeout, because the graphics card may still be busy
  scene.add(createGhostLooks(context.aircraftGroup)); // so that their shader programs are compiled later, too
  await drawInParts(context);
  const drawWhole = () => {
    renderScene();
    // otherwise frames would queue, and the next new shader program would have to wait for them
    return waitUntilDrawn(context.renderer);
  };
  await drawWhole();
  if (!isPageVisible()) return;
  intro.start(performance.now());
  camera.updateMatrixWorld();
  // seen from this height, more buildings are far away
  while (layers.distantBlocks?.settle() === false) await yieldToMain();
  await drawWhole();
  intro.finish();
  await drawWhole();
}

/**
 * Simplifies distant buildings and aircraft, and adds meshes to pools. Otherwise this would happen during the first
 * seconds and make them less smooth.
 */
async function settleDetail({ scene, camera, layers }: SceneContext): Promise<void> {
  const pools = createDrawPools(scene);
  layers.drawPools = pools;
  const end = performance.now() + SETTLE.maxMs;
  const inSlices = async (step: () => boolean) => {
    while (performance.now() < end && !step()) await yieldToMain();
  };
  camera.updateMatrixWorld();
  layers.culling?.refresh();
  layers.culling?.update(performance.now());
  await inSlices(() => layers.distantBlocks?.settle() ?? true);
  await inSlices(() => layers.visualLod?.settle(SETTLE.sliceMs) ?? true);
  layers.environment?.update(1); // lets a second pass, so that new walls get the material that receives shadows
  await inSlices(() => pools.fillPools(camera, SETTLE.sliceMs));
}

/** Returns the objects that three.js would draw now, including all pools. */
function listDrawn({ renderer, scene, camera, layers }: SceneContext): Object3D[] {
  scene.onBeforeRender(renderer, scene, camera, undefined as never, undefined as never, undefined as never);
  const drawn = [...scene.children];
  layers.drawPools?.restoreScene();
  return drawn;
}

/**
 * Draws the scene's objects a few at a time. The first draw of an object uploads its geometry and textures, and
 * uploading all at once would block the main thread.
 */
async function drawInParts({ renderer, scene, camera, sun }: SceneContext): Promise<void> {
  const gather = scene.onBeforeRender; // replaces the scene's children with the objects to draw
  const seen = new Set<Object3D>();
  let isWhole = false;
  scene.onBeforeRender = (...hooked) => {
    gather.apply(scene, hooked);
    const parts = scene.children.flatMap(partsOf);
    const next: Object3D[] = [];
    let vertices = 0;
    for (const part of parts) {
      if (seen.has(part)) continue;
      if (next.length === DRAWN_AT_ONCE.objects || vertices > DRAWN_AT_ONCE.vertices) break;
      vertices += (part as Partial<Mesh>).geometry?.getAttribute('position')?.count ?? 0;
      next.push(part);
      seen.add(part);
    }
    isWhole = next.length === 0;
    // lights always stay, because shader programs depend on their number
    scene.children = parts.filter((part) => next.includes(part) || holdsLight(part));
  };
  try {
    while (!isWhole) {
      sun.shadow.needsUpdate = true;
      renderer.render(scene, camera);
      // a new program cannot be initialized before everything that was drawn earlier is finished
      await waitUntilDrawn(renderer);
    }
  } finally {
    scene.onBeforeRender = gather;
  }
  sun.shadow.needsUpdate = true; // so far, only some objects have cast shadows
}

const CONTAINERS = ['Group', 'Object3D'];

const partsOf = (object: Object3D): Object3D[] =>
  CONTAINERS.includes(object.type) && object.renderOrder === 0
    ? object.children.filter(({ visible }) => visible).flatMap(partsOf)
    : [object];

const holdsLight = (object: Object3D): boolean => 'isLight' in object || object.children.some(holdsLight);
