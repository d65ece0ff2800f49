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

/**
 * A change of the current lighting after which all lit materials need other shader programs. Omitted members stay as
 * they are.
 */
type LightingChange = { areLampsOn?: boolean; sunCastsShadows?: boolean; areShadowsOn?: boolean };

const NIGHT: LightingChange = { areLampsOn: true, sunCastsShadows: false };
const DAY: LightingChange = { areLampsOn: false, sunCastsShadows: true };
/** The lighting at dusk, at night and by day. Dawn needs the same shader programs as dusk. */
const DAY_AND_NIGHT: readonly LightingChange[] = [{ areLampsOn: true, sunCastsShadows: true }, NIGHT, DAY];
/** While the phone is too hot, there are no shadows. Later they are switched on again. */
const OVERHEATING_LIGHTING: readonly LightingChange[] = [{ areShadowsOn: false }, { areShadowsOn: true }];

const SLICE_MS = 2;
const PAUSE_MS = { normal: 60, urgent: 8 };
const BATCH_SIZE = { loading: 12, running: 2 };
const CHECK_INTERVAL_MS = 5_000;
const LOW_SUN_DEG = 12; // reached about 50 minutes before sunset
/**
 * If `airportDeviceLoad` has at least this level, the phone may soon overheat. At level 3, shadows are switched off.
 */
const WARM_LEVEL = 2;

type ProgramOptions = {
  renderer: Pick<WebGLRenderer, 'compile' | 'info' | 'shadowMap' | 'getContext'>;
  scene: Scene;
  camera: Camera;
};
type CompileOptions = Pick<ProgramOptions, 'renderer' | 'camera'>;

/**
 * Compiles the shader programs that the scene needs after each of these changes, in time slices. When the number of
 * lights or shadows changes, all lit materials need new programs at once, and compiling them then would block the main
 * thread. Resolves when the graphics driver has compiled them.
 */
async function compileForLightingChanges(
  changes: readonly LightingChange[],
  { renderer, scene, camera }: ProgramOptions,
  yieldControl: () => Promise<void>,
): Promise<void> {
  const { shadowMap } = renderer;
  const objects = findOneObjectPerProgram([scene]);
  for (const change of changes) {
    const lightScene = createSceneWithLightsOnly(scene, change);
    let sliceEndsAt = 0;
    for (const object of objects) {
      if (performance.now() >= sliceEndsAt) {
        await yieldControl();
        sliceEndsAt = performance.now() + SLICE_MS;
      }
      const { enabled } = shadowMap;
      shadowMap.enabled = change.areShadowsOn ?? enabled;
      renderer.compile(createCompileOnlyRoot([object]), camera, lightScene);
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
export async function compileForCurrentLighting(
  litObjects: readonly LitObjects[],
  options: CompileOptions,
): Promise<void> {
  await compileObjects(litObjects, options, BATCH_SIZE.loading, yieldToMain);
  await waitUntilCompiled(options.renderer);
}

const initializedPrograms = new WeakSet<Program>();

/**
 * Waits until new shader programs are compiled, and reads their uniforms. Otherwise, the first frame that uses a
 * program would do this. Also prevents three.js from deleting programs that no object uses at the moment, because new
 * aircraft and vehicles will need them again.
 */
export async function initializePrograms(renderer: Pick<WebGLRenderer, 'info' | 'getContext'>): Promise<void> {
  const newPrograms = programsOf(renderer).filter((program) => !initializedPrograms.has(program));
  if (newPrograms.length === 0) return;
  newPrograms.forEach(preventDeletion);
  await waitUntilCompiled(renderer);
  // Reading uniforms blocks the main thread until the graphics card has executed all earlier commands.
  await waitUntilDrawn(renderer);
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
 * Compiles the shader programs of all objects, also of those that the first view does not show, while the page is in
 * use. Begins with the objects that were added last, such as aircraft and trains: they move and may come into view at
 * any moment.
 */
export async function compileWholeScene({
  scene,
  sun,
  ...compileOptions
}: ProgramOptions & ShadowOptions): Promise<void> {
  compileShadowPrograms({ scene, sun, ...compileOptions });
  const newestFirst = scene.children.toReversed();
  await compileObjects([{ objects: newestFirst, scene }], compileOptions, BATCH_SIZE.running, () =>
    pauseUntilProgramsReady(compileOptions.renderer, PAUSE_MS.urgent),
  );
}

type ShadowOptions = {
  renderer: Pick<WebGLRenderer, 'getRenderTarget' | 'setRenderTarget'>;
  sun: DirectionalLight;
};

/**
 * Compiles the shader programs that draw shadows. Each kind of mesh needs one, and so does each choice of sides that
 * cast shadows.
 */
function compileShadowPrograms({ renderer, scene, camera, sun }: ProgramOptions & ShadowOptions): void {
  if (!sun.shadow.map) return;
  const shape = new BoxGeometry();
  const sampleCasters = [BackSide, DoubleSide].flatMap((side) => {
    const material = new MeshDepthMaterial({ side });
    const colouredInstances = new InstancedMesh(shape, material, 1);
    colouredInstances.setColorAt(0, new Color());
    return [new Mesh(shape, material), new InstancedMesh(shape, material, 1), colouredInstances];
  });
  const lightScene = createSceneWithLightsOnly(scene);
  lightScene.fog = null;
  const previousTarget = renderer.getRenderTarget();
  renderer.setRenderTarget(sun.shadow.map as WebGLRenderTarget);
  renderer.compile(createCompileOnlyRoot(sampleCasters), camera, lightScene);
  renderer.setRenderTarget(previousTarget);
}

async function compileObjects(
  litObjects: readonly LitObjects[],
  { renderer, camera }: CompileOptions,
  batchSize: number,
  yieldControl: () => Promise<void>,
): Promise<void> {
  for (const { objects, scene } of litObjects) {
    const objectsToCompile = findOneObjectPerProgram(objects);
    for (let start = 0; start < objectsToCompile.length; start += batchSize) {
      const batch = objectsToCompile.slice(start, start + batchSize);
      renderer.compile(createCompileOnlyRoot(batch), camera, scene);
      await yieldControl();
    }
  }
}

/** three.js deletes a program when `usedTimes` reaches 0. */
type Program = { isReady(): boolean; getUniforms(): unknown; usedTimes: number };

const preventDeletion = (program: Program): void => {
  program.usedTimes++;
};

const programsOf = ({ info }: Pick<WebGLRenderer, 'info'>) => [...((info.programs ?? []) as unknown as Program[])];

/**
 * Returns a root for `renderer.compile()`, which then compiles the programs of `objects`, but not of their children.
 * The objects are not added to this root, because `add()` would remove them from their real parents.
 */
function createCompileOnlyRoot(objects: readonly Object3D[]): Object3D {
  const root = new Object3D();
  root.traverse = (compileMaterials) => objects.forEach(compileMaterials);
  // compile() also looks for lights here, but all lights are in the scene that it gets as another argument.
  root.traverseVisible = () => {};
  return root;
}

/**
 * Compiles the shader programs for `half`. Called when the user opens the light settings, which can show the night by
 * day, and the day by night.
 */
export const compileForPreview = (half: 'day' | 'night', options: ProgramOptions): Promise<void> =>
  compileForLightingChanges([half === 'night' ? NIGHT : DAY], options, () => pauseUntilPageVisible(PAUSE_MS.urgent));

/**
 * Compiles the shader programs for other lighting shortly before it is needed: around dusk and dawn, and when the phone
 * gets so warm that shadows may soon be switched off. Most visits end before that.
 */
export async function compileForUpcomingLighting(context: SceneContext): Promise<void> {
  const { data, layers } = context;
  const { lat, lon } = data.meta.origin;
  const isSunLow = () => {
    const now = layers.environment?.now() ?? new Date();
    return Math.abs(solarPosition(now, lat, lon).altitude) < LOW_SUN_DEG;
  };
  const isDeviceWarm = () => (globalThis.airportDeviceLoad?.level ?? 0) >= WARM_LEVEL;
  const compileWhenNeededSoon = async (isNeededSoon: () => boolean, changes: readonly LightingChange[]) => {
    do {
      await pauseUntilPageVisible(CHECK_INTERVAL_MS);
    } while (!isNeededSoon());
    await compileForLightingChanges(changes, context, () => pauseUntilProgramsReady(context.renderer, PAUSE_MS.normal));
  };
  await Promise.all([
    compileWhenNeededSoon(isSunLow, DAY_AND_NIGHT),
    compileWhenNeededSoon(isDeviceWarm, OVERHEATING_LIGHTING),
  ]);
}

/**
 * Waits until all requested shader programs are compiled, but at least for `minMs`. Otherwise requests would queue up,
 * and a program that the next frame needs would have to wait for all of them.
 */
async function pauseUntilProgramsReady(
  renderer: Pick<WebGLRenderer, 'info' | 'getContext'>,
  minMs: number,
): Promise<void> {
  await Promise.all([initializePrograms(renderer), pauseUntilPageVisible(minMs)]);
}

/** Waits for `minMs`, and continues to wait while the page is hidden. */
async function pauseUntilPageVisible(minMs: number): Promise<void> {
  do {
    await new Promise((resolve) => setTimeout(resolve, minMs));
  } while (!isPageVisible());
}

/**
 * Creates an empty scene with the lights that `scene` will have after a lighting change. Shader programs depend on the
 * number of lights of each kind, so this scene is used to compile them in advance.
 */
function createSceneWithLightsOnly(scene: Scene, { areLampsOn, sunCastsShadows }: LightingChange = {}): Scene {
  const lightScene = new Scene();
  lightScene.fog = scene.fog;
  lightScene.environment = scene.environment;
  const copyShownLights = (object: Object3D, isParentShown: boolean) => {
    const isSwitchedLamp = Boolean(object.userData['runtimeLighting']);
    let isShown = isParentShown && object.visible;
    if (isSwitchedLamp && areLampsOn !== undefined) isShown = areLampsOn;
    if (object instanceof Light && isShown) {
      const light = object.clone(false);
      light.visible = true;
      if (light instanceof DirectionalLight) light.castShadow = sunCastsShadows ?? object.castShadow;
      lightScene.add(light);
    }
    for (const child of object.children) copyShownLights(child, isShown);
  };
  copyShownLights(scene, true);
  return lightScene;
}

/**
 * Returns one object for each combination of materials and kind of mesh. Objects with the same combination use the same
 * shader programs.
 */
function findOneObjectPerProgram(roots: readonly Object3D[]): Object3D[] {
  const objectByProgram = new Map<string, Object3D>();
  const addObject = (object: Object3D) => {
    const { material, geometry } = object as Partial<Mesh>;
    if (!material) return;
    const { isInstancedMesh, instanceColor } = object as Partial<InstancedMesh>;
    const materialIds = ([material].flat() as Material[]).map(({ id }) => id);
    const colorSize = geometry?.getAttribute('color')?.itemSize;
    const programKey = [object.type, isInstancedMesh, Boolean(instanceColor), colorSize, ...materialIds].join();
    objectByProgram.set(programKey, object);
  };
  for (const root of roots) root.traverse(addObject);
  return [...objectByProgram.values()];
}
