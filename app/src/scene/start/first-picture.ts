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
/** A few pools hold more than all other objects together. */
const DRAWN_AT_ONCE = { objects: 24, vertices: 300_000 };

/** Everything that the first seconds show is compiled and drawn once behind the loading screen. */
export async function prepareFirstPicture({ context, frameLoop, renderScene }: ComposedScene): Promise<void> {
  const { scene, camera, controls, model, layers, intro } = context;
  controls.update();
  layers.environment?.update(0);
  controls.update();
  layers.distantBatches = await createDistantBatches(model, { yieldControl: yieldToMain, sightM: camera.far });
  scene.matrixAutoUpdate = model.root.matrixAutoUpdate = false; // or all that they hold would be placed anew every frame
  const { terrain, airfield, roads, buildings, gates, bus } = model.groups; // bridges move within their meshes
  for (const group of [terrain, airfield, roads, buildings, gates]) freezeMatrices(group);
  drawTransparentOnce(scene);
  const countParked = () => layers.traffic?.parked.size;
  let parkedBefore: number | undefined;
  do {
    parkedBefore = countParked();
    await finishInSlices(frameLoop.prepareInSlices());
    await layers.traffic?.syncStands();
  } while (countParked() !== parkedBefore); // who has come since is served, too
  await settleDetail(context);
  // Tunnels show through the ground, and fade into the haze with it.
  const overlays = [layers.metro?.network.overlay, layers.nationalRail?.overlay].flatMap((overlay) =>
    overlay ? { objects: [overlay], scene: Object.assign(overlay, { fog: scene.fog }) } : [],
  );
  // Whatever of these shows later is drawn by itself until a pool takes it in. A new program would halt that frame.
  const soonShown = [buildings, gates, context.aircraftGroup, ...(bus ? [bus] : [])];
  const lit = [{ objects: [...listDrawn(context), ...soonShown], scene }, ...overlays];
  await withTimeout(preparePrograms(lit, context), {
    timeout: COMPILE_MS,
    message: '畫面準備逾時，請重新載入。',
  });
  await initializePrograms(context.renderer); // however long the graphics card is at work
  scene.add(createGhostLooks(context.aircraftGroup)); // for `prepareHidden`, and for other lights
  await drawInParts(context);
  const drawWhole = () => {
    renderScene();
    return waitUntilDrawn(context.renderer); // pictures that queue would halt the page at the next new program
  };
  await drawWhole();
  if (!isPageVisible()) return;
  intro.start(performance.now());
  camera.updateMatrixWorld();
  while (layers.distantBlocks?.settle() === false) await yieldToMain(); // from so high, more is far away
  await drawWhole();
  intro.finish();
  await drawWhole();
}

/**
 * Far buildings and aircraft are simplified and meshes pooled now, so that the first seconds are as smooth as the later
 * ones.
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
  layers.environment?.update(1); // after a second, new walls get the material that takes shadows
  await inSlices(() => pools.fillPools(camera, SETTLE.sliceMs));
}

/** What the renderer would draw now, among it all pools. */
function listDrawn({ renderer, scene, camera, layers }: SceneContext): Object3D[] {
  scene.onBeforeRender(renderer, scene, camera, undefined as never, undefined as never, undefined as never);
  const drawn = [...scene.children];
  layers.drawPools?.restoreScene();
  return drawn;
}

/**
 * Draws the picture's objects a few at a time. What is drawn for the first time hands its shapes and textures to the
 * graphics card, and all of them at once would hold up the page.
 */
async function drawInParts({ renderer, scene, camera, sun }: SceneContext): Promise<void> {
  const gather = scene.onBeforeRender; // the scene's children are a list of what is drawn from then on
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
    scene.children = parts.filter((part) => next.includes(part) || holdsLight(part)); // each program is for so many lights
  };
  try {
    while (!isWhole) {
      sun.shadow.needsUpdate = true;
      renderer.render(scene, camera);
      await waitUntilDrawn(renderer); // a new program's first question waits for all that was drawn before
    }
  } finally {
    scene.onBeforeRender = gather;
  }
  sun.shadow.needsUpdate = true; // until now it was cast by a few
}

const CONTAINERS = ['Group', 'Object3D'];

const partsOf = (object: Object3D): Object3D[] =>
  CONTAINERS.includes(object.type) && object.renderOrder === 0
    ? object.children.filter(({ visible }) => visible).flatMap(partsOf)
    : [object];

const holdsLight = (object: Object3D): boolean => 'isLight' in object || object.children.some(holdsLight);
