import {
  BackSide,
  BoxGeometry,
  type Camera,
  Color,
  DirectionalLight,
  DoubleSide,
  InstancedMesh,
  Light,
  type Material,
  Mesh,
  MeshDepthMaterial,
  Object3D,
  Scene,
  type WebGLRenderer,
  type WebGLRenderTarget,
} from 'three';
import { isPageVisible } from '../../runtime/page/page-visibility';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import { solarPosition } from '../environment/solar-position';
import type { SceneContext } from '../start/scene-context';

/** Differences from the current lighting. The shader programs of all lit materials depend on them. */
type LightingChange = { lamps?: boolean; sun?: boolean; shadows?: boolean };

const NIGHT: LightingChange = { lamps: true, sun: false };
const DAY: LightingChange = { lamps: false, sun: true };
/** From dusk on, the lamps come on, then the sun sets and no longer casts shadows. At dawn the order is reversed. */
const EVENING: readonly LightingChange[] = [{ lamps: true, sun: true }, NIGHT, DAY];
/** The overheating protection turns shadows off, and later on again. */
const OVERHEATING: readonly LightingChange[] = [{ shadows: false }, { shadows: true }];

const SLICE_MS = 2;
const PAUSE_MS = { normal: 60, urgent: 8 };
const BATCH_SIZE = { loading: 12, running: 2 };
const CHECK_INTERVAL_MS = 5_000;
const LOW_SUN_DEG = 12; // about 50 minutes before sunset
const WARM_LEVEL = 2; // from level 3 on, there are no shadows

type ProgramOptions = {
  renderer: Pick<WebGLRenderer, 'compile' | 'info' | 'shadowMap' | 'getContext'>;
  scene: Scene;
  camera: Camera;
};
type CompileOptions = Pick<ProgramOptions, 'renderer' | 'camera'>;

/**
 * Compiles the shader programs for other lights or shadows in advance, a few materials at a time. All lit materials
 * need new programs when the number of lights or shadows changes, which would otherwise block that frame. Resolves when
 * the graphics driver has compiled them.
 */
async function prepareLighting(
  lightings: readonly LightingChange[],
  { renderer, scene, camera }: ProgramOptions,
  yieldControl: () => Promise<void>,
): Promise<void> {
  const { shadowMap } = renderer;
  const samples = findSampleObjects([scene]);
  for (const lighting of lightings) {
    const lightScene = createLightScene(scene, lighting);
    let sliceEndsAt = 0;
    for (const sample of samples) {
      if (performance.now() >= sliceEndsAt) {
        await yieldControl();
        sliceEndsAt = performance.now() + SLICE_MS;
      }
      const { enabled } = shadowMap;
      shadowMap.enabled = lighting.shadows ?? enabled;
      renderer.compile(wrapObjects([sample]), camera, lightScene);
      shadowMap.enabled = enabled;
    }
  }
  await initializePrograms(renderer);
}

/** Objects, and the scene that provides their lights and fog. */
export type LitObjects = { objects: readonly Object3D[]; scene: Scene };

/**
 * Compiles the shader programs that these objects need in the current light, in time slices. Resolves when all are
 * ready.
 */
export async function preparePrograms(parts: readonly LitObjects[], renders: CompileOptions): Promise<void> {
  await compileAll(parts, renders, BATCH_SIZE.loading, yieldToMain);
  await waitUntilCompiled(renders.renderer);
}

const initializedPrograms = new WeakSet<Program>();

/**
 * Waits until new shader programs are compiled, and then reads their uniforms, which their first draw would do
 * otherwise. Also prevents three.js from deleting programs that are temporarily unused, because the same materials
 * return all day.
 */
export async function initializePrograms(renderer: Pick<WebGLRenderer, 'info' | 'getContext'>): Promise<void> {
  const newPrograms = programsOf(renderer).filter((program) => !initializedPrograms.has(program));
  if (newPrograms.length === 0) return;
  for (const program of newPrograms) program.usedTimes++;
  await waitUntilCompiled(renderer);
  await waitUntilDrawn(renderer); // otherwise reading the first uniforms would block the main thread until then
  for (const program of newPrograms) {
    program.getUniforms();
    initializedPrograms.add(program);
    await yieldToMain();
  }
}

async function waitUntilCompiled(renderer: Pick<WebGLRenderer, 'info'>): Promise<void> {
  while (!programsOf(renderer).every((program) => program.isReady()))
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS.urgent));
}

/**
 * Resolves when the graphics card has executed all commands so far. If the graphics context is lost, waits until it is
 * restored.
 */
export async function waitUntilDrawn(renderer: Pick<WebGLRenderer, 'getContext'>): Promise<void> {
  const gl = renderer.getContext() as WebGL2RenderingContext;
  const pause = () => new Promise((resolve) => setTimeout(resolve, PAUSE_MS.urgent));
  const sync = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0);
  if (sync) {
    gl.flush();
    while (!gl.isContextLost() && gl.getSyncParameter(sync, gl.SYNC_STATUS) === gl.UNSIGNALED) await pause();
    gl.deleteSync(sync);
  }
  while (gl.isContextLost()) await pause();
}

/**
 * Compiles the shader programs of objects that the first view does not show, while the page is in use. Starts with the
 * objects that were added last, because those are the ones that move.
 */
export async function prepareHidden({ scene, sun, ...renders }: ProgramOptions & ShadowOptions): Promise<void> {
  prepareShadows({ scene, sun, ...renders });
  await compileAll([{ objects: scene.children.toReversed(), scene }], renders, BATCH_SIZE.running, () =>
    pauseUntilInitialized(renders.renderer, PAUSE_MS.urgent),
  );
}

type ShadowOptions = {
  renderer: Pick<WebGLRenderer, 'getRenderTarget' | 'setRenderTarget'>;
  sun: DirectionalLight;
};

/**
 * Compiles the shader programs that draw shadows. There is one for each kind of mesh and each choice of sides that cast
 * shadows.
 */
function prepareShadows({ renderer, scene, camera, sun }: ProgramOptions & ShadowOptions): void {
  if (!sun.shadow.map) return;
  const shape = new BoxGeometry();
  const casters = [BackSide, DoubleSide].flatMap((side) => {
    const material = new MeshDepthMaterial({ side });
    const coloured = new InstancedMesh(shape, material, 1);
    coloured.setColorAt(0, new Color());
    return [new Mesh(shape, material), new InstancedMesh(shape, material, 1), coloured];
  });
  const lights = createLightScene(scene, {});
  lights.fog = null;
  const target = renderer.getRenderTarget();
  renderer.setRenderTarget(sun.shadow.map as WebGLRenderTarget);
  renderer.compile(wrapObjects(casters), camera, lights);
  renderer.setRenderTarget(target);
}

async function compileAll(
  parts: readonly LitObjects[],
  { renderer, camera }: CompileOptions,
  batchSize: number,
  yieldControl: () => Promise<void>,
): Promise<void> {
  for (const { objects, scene } of parts) {
    const samples = findSampleObjects(objects);
    for (let start = 0; start < samples.length; start += batchSize) {
      renderer.compile(wrapObjects(samples.slice(start, start + batchSize)), camera, scene);
      await yieldControl();
    }
  }
}

/** three.js deletes a program when `usedTimes` reaches 0. */
type Program = { isReady(): boolean; getUniforms(): unknown; usedTimes: number };

const programsOf = ({ info }: Pick<WebGLRenderer, 'info'>) => [...((info.programs ?? []) as unknown as Program[])];

/** Wraps objects for `renderer.compile()`, without their children and without removing them from their parents. */
function wrapObjects(objects: readonly Object3D[]): Object3D {
  const wrapper = new Object3D();
  wrapper.traverse = (visit) => objects.forEach(visit);
  wrapper.traverseVisible = () => {}; // compile() would collect lights here, but they come from the scene
  return wrapper;
}

/** For a preview of the other half of the day, which the user may open at any moment. */
export const prepareForPreview = (half: 'day' | 'night', options: ProgramOptions): Promise<void> =>
  prepareLighting([half === 'night' ? NIGHT : DAY], options, () => pauseUntilVisible(PAUSE_MS.urgent));

/**
 * Compiles the shader programs for other lights shortly before they are needed: around dusk and dawn, and when the
 * phone gets warm. Most visits need none of them.
 */
export async function prepareLaterLights(context: SceneContext): Promise<void> {
  const { data, layers } = context;
  const { lat, lon } = data.meta.origin;
  const isSunLow = () =>
    Math.abs(solarPosition(layers.environment?.now() ?? new Date(), lat, lon).altitude) < LOW_SUN_DEG;
  const isWarm = () => (globalThis.airportDeviceLoad?.level ?? 0) >= WARM_LEVEL;
  const prepareOnce = async (isNear: () => boolean, lightings: readonly LightingChange[]) => {
    do await pauseUntilVisible(CHECK_INTERVAL_MS);
    while (!isNear());
    await prepareLighting(lightings, context, () => pauseUntilInitialized(context.renderer, PAUSE_MS.normal));
  };
  await Promise.all([prepareOnce(isSunLow, EVENING), prepareOnce(isWarm, OVERHEATING)]);
}

/**
 * Pauses, at least until all requested programs are compiled. If they queued up, a program that the next frame needs
 * would have to wait for all of them.
 */
async function pauseUntilInitialized(renderer: Pick<WebGLRenderer, 'info' | 'getContext'>, ms: number): Promise<void> {
  await Promise.all([initializePrograms(renderer), pauseUntilVisible(ms)]);
}

/** Waits for `ms`, and repeats this until the page is visible. */
async function pauseUntilVisible(ms: number): Promise<void> {
  do await new Promise((resolve) => setTimeout(resolve, ms));
  while (!isPageVisible());
}

/** Creates a scene with as many lights of each kind as the real scene has in that lighting. */
function createLightScene(scene: Scene, { lamps, sun }: LightingChange): Scene {
  const lightScene = new Scene();
  lightScene.fog = scene.fog;
  lightScene.environment = scene.environment;
  const copyActiveLights = (object: Object3D, isShown: boolean) => {
    const isOn = (object.userData['runtimeLighting'] ? lamps : undefined) ?? (isShown && object.visible);
    if (object instanceof Light && isOn) {
      const light = object.clone(false);
      light.visible = true;
      if (light instanceof DirectionalLight) light.castShadow = sun ?? object.castShadow;
      lightScene.add(light);
    }
    for (const child of object.children) copyActiveLights(child, isOn);
  };
  copyActiveLights(scene, true);
  return lightScene;
}

/** Returns one object for each combination of materials and kind of mesh, because shader programs depend on both. */
function findSampleObjects(roots: readonly Object3D[]): Object3D[] {
  const samples = new Map<string, Object3D>();
  const addSample = (object: Object3D) => {
    const { material, geometry } = object as Partial<Mesh>;
    if (!material) return;
    const { isInstancedMesh, instanceColor } = object as Partial<InstancedMesh>;
    const materialIds = ([material].flat() as Material[]).map(({ id }) => id);
    const colorSize = geometry?.getAttribute('color')?.itemSize;
    samples.set([object.type, isInstancedMesh, Boolean(instanceColor), colorSize, ...materialIds].join(), object);
  };
  for (const root of roots) root.traverse(addSample);
  return [...samples.values()];
}
