import type { Mesh, Object3D } from 'three';
import { createShaderWarmUpMeshes } from '../../aircraft/motion/track/last-position-ghost';
import { isPageVisible } from '../../runtime/page/page-visibility';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import { finishInSlices } from '../blocks/geometry/sliced-build';
import type { ComposedScene } from '../composition/compose-scene';
import { freezeMatrices } from '../contracts/frozen-matrices';
import { withTimeout } from '../contracts/load-status';
import { createSceneBatcher, type SceneBatcher } from '../render/batches/scene-batcher';
import { createDistantBatches } from '../render/distant-batches';
import { compileForCurrentLighting, initializePrograms, waitUntilDrawn } from '../render/programs-ahead';
import { drawTransparentInOnePass } from '../render/renderer';
import type { SceneContext } from './scene-context';

const PREPARATION = { sliceMs: 30, maxMs: 10_000 };
const COMPILE_TIMEOUT_MS = 15_000;
/**
 * Limits for what is drawn in one step. Vertices are limited as well, because a single object can have very many: a
 * batch is one mesh with the shapes of many others.
 */
const MAX_PER_STEP = { objects: 24, vertices: 300_000 };

/** Compiles and draws everything that is visible in the first seconds, while the loading screen still covers it. */
export async function prepareFirstFrame({ context, frameLoop, renderScene }: ComposedScene): Promise<void> {
  const { scene, camera, controls, model, layers, intro } = context;
  controls.update();
  layers.environment?.update(0);
  controls.update();
  layers.distantMeshMerger = await createDistantBatches(model, {
    yieldControl: yieldToMain,
    maxViewDistanceM: camera.far,
  });
  // Otherwise, three.js would update the matrices of all objects in every frame.
  scene.matrixAutoUpdate = model.root.matrixAutoUpdate = false;
  // Gates can be frozen as well: their boarding bridges move, but only by the matrices of instances.
  const { terrain, airfield, roads, buildings, gates, bus } = model.groups;
  for (const group of [terrain, airfield, roads, buildings, gates]) freezeMatrices(group);
  drawTransparentInOnePass(scene);
  await updateUntilAllAircraftAreParked(layers, frameLoop);
  const batcher = await simplifyAndMergeMeshes(context);
  // Tunnels are drawn over the ground, in a scene of their own that needs the same fog.
  const overlays = [layers.metro?.network.overlay, layers.nationalRail?.overlay].filter(
    (overlay) => overlay !== undefined,
  );
  for (const overlay of overlays) overlay.fog = scene.fog;
  // New objects in these groups are drawn individually until a batch contains them. Their shader programs are compiled
  // now, because compiling them later would block the frame that shows the first such object.
  const groupsShownSoon = [buildings, gates, context.aircraftGroup, ...(bus ? [bus] : [])];
  const drawnObjects = batcher.listObjectsToDraw(context.renderer, camera);
  const litObjects = [
    { objects: [...drawnObjects, ...groupsShownSoon], scene },
    ...overlays.map((overlay) => ({ objects: [overlay], scene: overlay })),
  ];
  await withTimeout(compileForCurrentLighting(litObjects, context), {
    timeout: COMPILE_TIMEOUT_MS,
    message: '畫面準備逾時，請重新載入。',
  });
  // Has no timeout, because a slow graphics card may need long to finish its earlier work.
  await initializePrograms(context.renderer);
  // Added now, so that `compileWholeScene` compiles their shader programs.
  scene.add(createShaderWarmUpMeshes(context.aircraftGroup));
  await drawInParts(context);
  const drawWholeScene = () => {
    renderScene();
    // Otherwise several frames could queue up, and the next new shader program would have to wait for all of them.
    return waitUntilDrawn(context.renderer);
  };
  await drawWholeScene();
  if (!isPageVisible()) return;
  intro.start(performance.now());
  camera.updateMatrixWorld();
  // The intro starts from high up, where more buildings are drawn in a simplified form. These must be built now.
  while (layers.distantObjectSimplifier?.buildForFirstFrame() === false) await yieldToMain();
  await drawWholeScene();
  intro.finish();
  await drawWholeScene();
}

/**
 * Runs all updates of a frame without drawing it, so that parked aircraft and their ground vehicles are in place. The
 * flight schedule may load meanwhile and add more aircraft, so this is repeated until no new ones appear.
 */
async function updateUntilAllAircraftAreParked(
  { traffic }: SceneContext['layers'],
  frameLoop: ComposedScene['frameLoop'],
): Promise<void> {
  let hasNewAircraft: boolean;
  do {
    const countBefore = traffic?.parked.size;
    await finishInSlices(frameLoop.prepareInSlices());
    await traffic?.syncStands();
    hasNewAircraft = traffic?.parked.size !== countBefore;
  } while (hasNewAircraft);
}

/**
 * Simplifies distant buildings and aircraft, and merges meshes into batches, so that many are drawn at once. This is
 * done before the scene is visible, because it would make the first seconds of animation jerky.
 */
async function simplifyAndMergeMeshes({ scene, camera, layers }: SceneContext): Promise<SceneBatcher> {
  const batcher = createSceneBatcher(scene);
  layers.sceneBatcher = batcher;
  const deadline = performance.now() + PREPARATION.maxMs;
  const repeatUntilDone = async (step: () => boolean) => {
    while (performance.now() < deadline && !step()) await yieldToMain();
  };
  camera.updateMatrixWorld();
  layers.culling?.refresh();
  layers.culling?.update(performance.now());
  await repeatUntilDone(() => layers.distantObjectSimplifier?.buildForFirstFrame() ?? true);
  await repeatUntilDone(() => layers.visualLod?.createAllProxies(PREPARATION.sliceMs) ?? true);
  // Each update of the environment gives some new walls and roofs the material that corrects their shadows (see
  // `createArchitectureReceiverBias`). Advancing it by a second does this for many of them before they are merged.
  layers.environment?.update(1);
  await repeatUntilDone(() => batcher.fillBatches(camera, PREPARATION.sliceMs));
  return batcher;
}

/**
 * Draws the scene's objects a few at a time. The first draw of an object uploads its geometry and textures, and
 * uploading all at once would block the main thread.
 */
async function drawInParts({ renderer, scene, camera, sun }: SceneContext): Promise<void> {
  // This hook replaces `scene.children` by the batches and the objects that no batch draws.
  const hookOfBatcher = scene.onBeforeRender;
  const drawnObjects = new Set<Object3D>();
  let isComplete = false;

  function takeNextObjects(objects: readonly Object3D[]): Object3D[] {
    const nextObjects: Object3D[] = [];
    let vertexCount = 0;
    for (const object of objects) {
      if (drawnObjects.has(object)) continue;
      if (nextObjects.length === MAX_PER_STEP.objects || vertexCount > MAX_PER_STEP.vertices) break;
      vertexCount += (object as Partial<Mesh>).geometry?.getAttribute('position')?.count ?? 0;
      nextObjects.push(object);
      drawnObjects.add(object);
    }
    return nextObjects;
  }

  scene.onBeforeRender = (...hookArguments) => {
    hookOfBatcher.apply(scene, hookArguments);
    const objects = scene.children.flatMap(ungroup);
    const nextObjects = takeNextObjects(objects);
    isComplete = nextObjects.length === 0;
    // Lights always stay in the scene, because shader programs depend on their number.
    scene.children = objects.filter((object) => nextObjects.includes(object) || containsLight(object));
  };
  try {
    while (!isComplete) {
      sun.shadow.needsUpdate = true;
      renderer.render(scene, camera);
      // Otherwise, initializing the next new shader program would block until the graphics card has finished.
      await waitUntilDrawn(renderer);
    }
  } finally {
    scene.onBeforeRender = hookOfBatcher;
  }
  sun.shadow.needsUpdate = true; // until now, only some of the objects have cast shadows
}

const CONTAINERS = ['Group', 'Object3D'];

/** Splits a group into its visible objects, so that they can be drawn one at a time. Returns anything else as it is. */
function ungroup(object: Object3D): Object3D[] {
  const isDivisible = CONTAINERS.includes(object.type) && object.renderOrder === 0;
  return isDivisible ? object.children.filter(({ visible }) => visible).flatMap(ungroup) : [object];
}

const containsLight = (object: Object3D): boolean => 'isLight' in object || object.children.some(containsLight);
