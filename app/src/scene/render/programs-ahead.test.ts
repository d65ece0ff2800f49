// @vitest-environment happy-dom
import {
  BoxGeometry,
  DirectionalLight,
  Group,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  PerspectiveCamera,
  PointLight,
  Scene,
  SpotLight,
} from 'three';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SceneContext } from '../start/scene-context';
import {
  compileForCurrentLighting,
  compileForPreview,
  compileForUpcomingLighting,
  compileWholeScene,
  initializePrograms,
  waitUntilDrawn,
} from './programs-ahead';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  // This global outlives a test. Left at level 2, it would make `compileForUpcomingLighting`
  // compile for overheating at its first check in a later test.
  globalThis.airportDeviceLoad = undefined;
});

/** Opens Taoyuan at a time of day on 20 March 2026, when the sun sets at 18:05. */
function open(time: string) {
  const scene = new Scene();
  // The spotlight itself stays visible and unmarked. Only its group is hidden and flagged below,
  // so its state must be derived from the parent.
  const [sun, lamp, headlights] = [new DirectionalLight(), new PointLight(), new Group().add(new SpotLight())];
  sun.castShadow = true;
  for (const light of [lamp, headlights]) {
    light.userData.runtimeLighting = true;
    light.visible = false;
  }
  const [stone, steel] = [new MeshStandardMaterial(), new MeshStandardMaterial()];
  // Two walls share `stone`, so these three meshes need only two compilations.
  const walls = [stone, stone, steel].map((material) => new Mesh(new BoxGeometry(), material));
  scene.add(sun, lamp, headlights, ...walls);

  const compiled: string[] = [];
  const program = { isReady: () => true, getUniforms: vi.fn(), usedTimes: 1 };
  const shadowMap = { enabled: true };
  const compile = (few: Object3D, _: unknown, lights: Scene) => {
    // Reads direct children only, so lights must be passed in a flat scene. A "!" marks a light
    // that casts shadows while the shadow map is enabled at the moment of the call.
    const shining = lights.children
      .filter((light) => 'isLight' in light && light.visible)
      .map((light) => light.type + (light.castShadow && shadowMap.enabled ? '!' : ''));
    few.traverse((object) => {
      const { material } = object as Mesh<BoxGeometry, MeshStandardMaterial>;
      compiled.push([material === stone ? 'stone' : 'steel', ...shining].join(' '));
    });
  };
  /** The graphics card is busy when it is asked first, and done the second time. */
  const signals = ['busy', 'done'];
  const graphics = { isLost: false };
  const gl = {
    UNSIGNALED: 'busy',
    fenceSync: () => (graphics.isLost ? null : {}),
    // Each poll takes one signal. An empty list gives `undefined`, which is not "busy", so the
    // wait ends.
    getSyncParameter: () => signals.shift(),
    flush() {},
    isContextLost: () => graphics.isLost,
    deleteSync() {},
  };
  // The scene's clock stands still at `time`, however far the timers advance. `sun.shadow.map` is
  // never set, so the shadow programs are skipped and the renderer needs no render targets here.
  const context = {
    renderer: { compile, shadowMap, info: { programs: [program] }, getContext: () => gl },
    scene,
    sun,
    camera: new PerspectiveCamera(),
    data: { meta: { origin: { lat: 25.077, lon: 121.232 } } },
    layers: { environment: { now: () => new Date(`2026-03-20T${time}:00+08:00`) } },
  } as unknown as SceneContext;
  return { context, compiled, program, signals, graphics, sun, lamp, headlights, walls };
}

/**
 * Stone comes first for each lighting, in the order in which the walls were added.
 */
const forBoth = (...lights: string[]) => lights.flatMap((light) => [`stone ${light}`, `steel ${light}`]);

test('before dusk, compiles the shader programs for each light of the evening without changing the scene', async () => {
  const { context, compiled, sun, lamp, headlights, walls } = open('17:30');
  compileForUpcomingLighting(context);
  // The first check comes after 5 seconds. Each later pause takes about 60 ms, so all three
  // lightings are done well within 10 seconds.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(compiled).toEqual(
    forBoth('DirectionalLight! PointLight SpotLight', 'DirectionalLight PointLight SpotLight', 'DirectionalLight!'),
  );
  // The lights are cloned and the meshes are never added to the compile root, which would have
  // taken them from their parent.
  expect([lamp.visible, headlights.visible, sun.castShadow, walls[0].parent]).toEqual([
    false,
    false,
    true,
    context.scene,
  ]);
});

test('compiles the shader programs without shadows when the phone gets warm', async () => {
  const { context, compiled } = open('12:00');
  compileForUpcomingLighting(context);
  // Four checks pass in this time. The sun is about 65° high at noon, far above the limit of 12°,
  // and no device load is set.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(compiled).toEqual([]);
  globalThis.airportDeviceLoad = { level: 2, lowPower: false };
  await vi.advanceTimersByTimeAsync(10_000);
  expect(compiled).toEqual(forBoth('DirectionalLight', 'DirectionalLight!'));
  // The flag is changed only around each `compile()` call and then put back, so frames drawn
  // between two slices keep their shadows.
  expect(context.renderer.shadowMap.enabled).toBe(true);
});

test('resolves a preview when the driver has compiled its shader programs', async () => {
  const { context, compiled, program } = open('12:00');
  program.isReady = () => false;
  const ready = vi.fn();
  compileForPreview('night', context).then(ready);
  await vi.advanceTimersByTimeAsync(1000);
  expect(compiled).toEqual(forBoth('DirectionalLight PointLight SpotLight'));
  expect(ready).not.toHaveBeenCalled();
  program.isReady = () => true;
  // Leaves time for the next readiness poll and then for the fence, which is still "busy" at its
  // first poll.
  await vi.advanceTimersByTimeAsync(100);
  expect(ready).toHaveBeenCalled();
});

test('compiles only the shader programs that the first frame needs before it', async () => {
  // The calls below are awaited directly. With fake timers, nothing would advance the clock and
  // their timeouts would never fire.
  vi.useRealTimers();
  const { context, compiled, program, signals, walls } = open('12:00');
  const { scene } = context;
  // Uniforms may be read only after the fence has reported "done", when both signals are used up.
  program.getUniforms.mockImplementation(() => expect(signals).toEqual([]));
  await compileForCurrentLighting([{ objects: [walls[2]], scene }], context);
  await initializePrograms(context.renderer);
  expect(compiled).toEqual(['steel DirectionalLight!']);
  compiled.length = 0;
  await compileWholeScene(context);
  // The newest objects come first, so steel, which was added last, precedes stone.
  expect(compiled).toEqual(forBoth('DirectionalLight!').toReversed());
  // The second pass finds the program already initialized, so it neither reads the uniforms nor
  // raises `usedTimes` again.
  expect(program.getUniforms).toHaveBeenCalledOnce();
  expect(program.usedTimes).toBe(2); // keeps the program while no material uses it
});

test('never queues shader programs for later, so that those of the next frame need not wait', async () => {
  const { context, compiled, signals, walls } = open('12:00');
  // With stone and steel, this makes six materials, which are compiled in three batches of two.
  for (let more = 0; more < 4; more++) context.scene.add(new Mesh(walls[0].geometry, new MeshStandardMaterial()));
  // At one poll every 8 ms, 100 busy signals last about 800 ms, so the first batch is still
  // pending after 400 ms.
  signals.unshift(...Array(100).fill('busy'));
  const isDone = vi.fn();
  compileWholeScene(context).then(isDone);
  await vi.advanceTimersByTimeAsync(400);
  expect(compiled).toHaveLength(2);
  signals.length = 0;
  await vi.advanceTimersByTimeAsync(400);
  expect(compiled).toHaveLength(6);
  expect(isDone).toHaveBeenCalled();
});

test('waits without blocking while the graphics context is lost', async () => {
  const { context, graphics } = open('12:00');
  // `fenceSync()` now returns null, so only the loop that polls `isContextLost()` keeps the
  // promise pending.
  graphics.isLost = true;
  const isDrawn = vi.fn();
  waitUntilDrawn(context.renderer).then(isDrawn);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(isDrawn).not.toHaveBeenCalled();
  graphics.isLost = false;
  await vi.advanceTimersByTimeAsync(100);
  expect(isDrawn).toHaveBeenCalled();
});
