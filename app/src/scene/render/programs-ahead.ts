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

/** What differs from now; all of it is part of every lit material's program. */
type Lighting = { lamps?: boolean; sun?: boolean; shadows?: boolean };

const NIGHT: Lighting = { lamps: true, sun: false };
const DAY: Lighting = { lamps: false, sun: true };
/** From dusk on: the lamps come on, then the sun goes down and casts no more shadows; at dawn the other way round. */
const EVENING: readonly Lighting[] = [{ lamps: true, sun: true }, NIGHT, DAY];
/** The protection from heat puts the shadows out, and on again. */
const HEAT: readonly Lighting[] = [{ shadows: false }, { shadows: true }];

const SLICE_MS = 2;
const PAUSE_MS = { usual: 60, awaited: 8 };
const AT_ONCE = { loading: 12, running: 2 };
const LOOK_MS = 5_000;
const LOW_SUN_DEG = 12; // some fifty minutes before it sets
const WARM_LEVEL = 2; // from 3 on there are no shadows

type ProgramOptions = {
  renderer: Pick<WebGLRenderer, 'compile' | 'info' | 'shadowMap' | 'getContext'>;
  scene: Scene;
  camera: Camera;
};
type Renders = Pick<ProgramOptions, 'renderer' | 'camera'>;

/**
 * Whatever changes how many lights or shadows there are would halt the frame in which it does: every program is made
 * anew. This asks for them ahead, a few materials between two frames, and answers when the driver has made them.
 */
async function prepareLighting(
  lightings: readonly Lighting[],
  { renderer, scene, camera }: ProgramOptions,
  yieldControl: () => Promise<void>,
): Promise<void> {
  const { shadowMap } = renderer;
  const wearers = wearersOf([scene]);
  for (const lighting of lightings) {
    const then = lightsOf(scene, lighting);
    let end = 0;
    for (const wearer of wearers) {
      if (performance.now() >= end) {
        await yieldControl();
        end = performance.now() + SLICE_MS;
      }
      const { enabled } = shadowMap;
      shadowMap.enabled = lighting.shadows ?? enabled;
      renderer.compile(only([wearer]), camera, then);
      shadowMap.enabled = enabled;
    }
  }
  await readPrograms(renderer);
}

/** Some objects and the scene whose lights and fog they stand in. */
export type Lit = { objects: readonly Object3D[]; scene: Scene };

/** Makes the programs that these objects take in the light of this moment, in slices, and answers when all are ready. */
export async function preparePrograms(parts: readonly Lit[], renders: Renders): Promise<void> {
  await compileAll(parts, renders, AT_ONCE.loading, yieldToMain);
  await untilMade(renders.renderer);
}

const read = new WeakSet<Program>();

/**
 * Asks what each new program takes, as its first draw would, once it is made. It also stays from then on, even while
 * nobody wears it: the same looks come again all day.
 */
export async function readPrograms(renderer: Pick<WebGLRenderer, 'info' | 'getContext'>): Promise<void> {
  const unread = programsOf(renderer).filter((program) => !read.has(program));
  if (unread.length === 0) return;
  for (const program of unread) program.usedTimes++;
  await untilMade(renderer);
  await untilDrawn(renderer); // or the first question would halt the page for as long
  for (const program of unread) {
    program.getUniforms();
    read.add(program);
    await yieldToMain();
  }
}

async function untilMade(renderer: Pick<WebGLRenderer, 'info'>): Promise<void> {
  while (!programsOf(renderer).every((program) => program.isReady()))
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS.awaited));
}

/** Answers when the graphics card has done all that it was asked for. Lost graphics are waited for. */
export async function untilDrawn(renderer: Pick<WebGLRenderer, 'getContext'>): Promise<void> {
  const gl = renderer.getContext() as WebGL2RenderingContext;
  const look = () => new Promise((resolve) => setTimeout(resolve, PAUSE_MS.awaited));
  const sync = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0);
  if (sync) {
    gl.flush();
    while (!gl.isContextLost() && gl.getSyncParameter(sync, gl.SYNC_STATUS) === gl.UNSIGNALED) await look();
    gl.deleteSync(sync);
  }
  while (gl.isContextLost()) await look();
}

/** Those of all that the first view does not show, while the page runs. What moves was added last, and comes first. */
export async function prepareHidden({ scene, sun, ...renders }: ProgramOptions & ShadowOptions): Promise<void> {
  prepareShadows({ scene, sun, ...renders });
  await compileAll([{ objects: scene.children.toReversed(), scene }], renders, AT_ONCE.running, () =>
    pauseUntilRead(renders.renderer, PAUSE_MS.awaited),
  );
}

type ShadowOptions = {
  renderer: Pick<WebGLRenderer, 'getRenderTarget' | 'setRenderTarget'>;
  sun: DirectionalLight;
};

/** Casting a shadow takes a small program of its own, by the kind of mesh and the sides that cast. */
function prepareShadows({ renderer, scene, camera, sun }: ProgramOptions & ShadowOptions): void {
  if (!sun.shadow.map) return;
  const shape = new BoxGeometry();
  const casters = [BackSide, DoubleSide].flatMap((side) => {
    const material = new MeshDepthMaterial({ side });
    const coloured = new InstancedMesh(shape, material, 1);
    coloured.setColorAt(0, new Color());
    return [new Mesh(shape, material), new InstancedMesh(shape, material, 1), coloured];
  });
  const lights = lightsOf(scene, {});
  lights.fog = null;
  const target = renderer.getRenderTarget();
  renderer.setRenderTarget(sun.shadow.map as WebGLRenderTarget);
  renderer.compile(only(casters), camera, lights);
  renderer.setRenderTarget(target);
}

async function compileAll(
  parts: readonly Lit[],
  { renderer, camera }: Renders,
  atOnce: number,
  yieldControl: () => Promise<void>,
): Promise<void> {
  for (const { objects, scene } of parts) {
    const wearers = wearersOf(objects);
    for (let at = 0; at < wearers.length; at += atOnce) {
      renderer.compile(only(wearers.slice(at, at + atOnce)), camera, scene);
      await yieldControl();
    }
  }
}

/** The renderer lets go of a program when `usedTimes` is 0. */
type Program = { isReady(): boolean; getUniforms(): unknown; usedTimes: number };

const programsOf = ({ info }: Pick<WebGLRenderer, 'info'>) => [...((info.programs ?? []) as unknown as Program[])];

/** Stands for these objects before the renderer, without what they hold; they also stay where they are. */
function only(objects: readonly Object3D[]): Object3D {
  const few = new Object3D();
  few.traverse = (visit) => objects.forEach(visit);
  few.traverseVisible = () => {}; // the lights come from the scene
  return few;
}

/** For a preview of the other half of the day, which somebody may ask for in a moment. */
export const prepareForPreview = (half: 'day' | 'night', options: ProgramOptions): Promise<void> =>
  prepareLighting([half === 'night' ? NIGHT : DAY], options, () => pauseInUse(PAUSE_MS.awaited));

/** Most visits see one kind of light on a cool phone. The other programs are made when they come near. */
export async function prepareLaterLights(context: SceneContext): Promise<void> {
  const { data, layers } = context;
  const { lat, lon } = data.meta.origin;
  const isSunLow = () =>
    Math.abs(solarPosition(layers.environment?.now() ?? new Date(), lat, lon).altitude) < LOW_SUN_DEG;
  const isWarm = () => (globalThis.airportDeviceLoad?.level ?? 0) >= WARM_LEVEL;
  const prepareOnce = async (isNear: () => boolean, lightings: readonly Lighting[]) => {
    do await pauseInUse(LOOK_MS);
    while (!isNear());
    await prepareLighting(lightings, context, () => pauseUntilRead(context.renderer, PAUSE_MS.usual));
  };
  await Promise.all([prepareOnce(isSunLow, EVENING), prepareOnce(isWarm, HEAT)]);
}

/** Programs that nobody waits for never queue: one that the next picture needs would halt the page until all are made. */
async function pauseUntilRead(renderer: Pick<WebGLRenderer, 'info' | 'getContext'>, ms: number): Promise<void> {
  await Promise.all([readPrograms(renderer), pauseInUse(ms)]);
}

/** Goes on when somebody looks at the page. */
async function pauseInUse(ms: number): Promise<void> {
  do await new Promise((resolve) => setTimeout(resolve, ms));
  while (!isPageVisible());
}

/** A scene with as many lights of each kind as the real one will have then. */
function lightsOf(scene: Scene, { lamps, sun }: Lighting): Scene {
  const then = new Scene();
  then.fog = scene.fog;
  then.environment = scene.environment;
  const visit = (object: Object3D, isShown: boolean) => {
    const shines = (object.userData['runtimeLighting'] ? lamps : undefined) ?? (isShown && object.visible);
    if (object instanceof Light && shines) {
      const light = object.clone(false);
      light.visible = true;
      if (light instanceof DirectionalLight) light.castShadow = sun ?? object.castShadow;
      then.add(light);
    }
    for (const child of object.children) visit(child, shines);
  };
  visit(scene, true);
  return then;
}

/** One object for each material and kind of mesh, since a program depends on both. */
function wearersOf(roots: readonly Object3D[]): Object3D[] {
  const wearers = new Map<string, Object3D>();
  const visit = (object: Object3D) => {
    const { material, geometry } = object as Partial<Mesh>;
    if (!material) return;
    const { isInstancedMesh, instanceColor } = object as Partial<InstancedMesh>;
    const worn = ([material].flat() as Material[]).map(({ id }) => id);
    const colours = geometry?.getAttribute('color')?.itemSize;
    wearers.set([object.type, isInstancedMesh, Boolean(instanceColor), colours, ...worn].join(), object);
  };
  for (const root of roots) root.traverse(visit);
  return [...wearers.values()];
}
