/*
 * Checks which reverser each aircraft type gets, when it opens and how fast it moves. The models
 * come from the real builder, but a small in-memory store stands in for the bundled geometry, so
 * every test starts with an empty store and its first model fills it. The later tests feed poses
 * to `updateThrustReversers` frame by frame and read the amount, which is kept on the model
 * between calls.
 */
import { type BufferGeometry, Mesh, type Object3D } from 'three';
import { beforeEach, expect, test, vi } from 'vitest';
import { buildAircraftModel } from '../aircraft-model';
import { type AircraftPose, createAircraftPose } from '../motion/aircraft-pose';
import { reverserKindFor, updateThrustReversers } from './reversers';

/** Replaces the app's geometry store: the first model of each key is stored, and all others get its geometries. */
const stored = vi.hoisted(() => new Map<string, BufferGeometry[]>());
// Vitest moves this call above the imports, so the map it uses must come from `vi.hoisted`.
vi.mock('../../runtime/packages/vehicle-geometry', () => ({
  *loadNamedGeometriesInSlices() {
    yield;
    return [];
  },
  useBundledGeometry(model: Object3D, key: string) {
    const meshes: Mesh[] = [];
    const collect = (part: Object3D) => {
      // Returning here skips the children too, so lights and fans take no place in the order by
      // which meshes and stored shapes are paired.
      if (part.userData.runtimeLighting || part.userData.runtimeEngineFans) return;
      if (part instanceof Mesh) meshes.push(part);
      part.children.forEach(collect);
    };
    collect(model);
    // Clones, so the store holds no geometry that the first model was built with. That model gets
    // the clones as well.
    const shapes = stored.get(key) ?? meshes.map((mesh) => mesh.geometry.clone());
    stored.set(key, shapes);
    if (shapes.length !== meshes.length) throw new Error(`交通工具資源需要更新：${key}`);
    meshes.forEach((mesh, i) => {
      const built = mesh.geometry.attributes.position.count;
      if (shapes[i].attributes.position.count !== built) throw new Error(`交通工具外型不相容：${key}`);
      mesh.geometry = shapes[i];
    });
    return model;
  },
}));
beforeEach(() => stored.clear());

test.each([
  ['A320', 'pivot', 8],
  ['A20N', 'cascade', 4],
  ['B732', 'target', 4],
  ['A388', 'cascade', 4], // only on the inner engines
  ['AT76', 'propeller', 0],
] as const)('an %s has %s reversers', (designator, kind, moving) => {
  const model = buildAircraftModel(designator);
  expect(reverserKindFor(designator, model.userData.family)).toBe(kind);
  let parts = 0;
  model.traverse((part) => {
    if (!part.userData.aircraftReverser) return;
    expect(part.name).toBe(`Thrust reverser · ${kind}`);
    // A pivot reverser's group holds four door holders and the patch of openings, which does not
    // move: (5 - 1) × 2 engines = 8. A cascade has a sleeve and a grille, and a target reverser
    // two hinges, hence 2 × 2 = 4.
    parts += kind === 'pivot' ? part.children.length - 1 : part.children.length;
  });
  expect(parts).toBe(moving);
});

test('keeps the reverser doors of a 737-200 while other 737s use stored geometry', () => {
  buildAircraftModel('B738');
  const shapes = new Set(stored.get('aircraft:737'));
  const bodyOf = (designator: string) =>
    buildAircraftModel(designator).children.filter((part) => part instanceof Mesh)[1];
  expect(shapes.has((bodyOf('B738') as Mesh).geometry)).toBe(true);
  expect(shapes.has((bodyOf('B732') as Mesh).geometry)).toBe(false);
});

const LANDED: AircraftPose = { ...createAircraftPose(), ground: true, speed: 200, time: 10, touchdownAt: 0 };

test.each<[string, Partial<AircraftPose>, { lost?: boolean; goAround?: boolean; dt?: number }, boolean]>([
  ['after touchdown', {}, {}, true],
  ['just before they may open', { time: 0.39 }, {}, false],
  ['from 0.4 s on', { time: 0.4 }, {}, true],
  ['after 45 s', { time: 45 }, {}, false],
  ['slow', { speed: 65 }, {}, false],
  ['without a touchdown', { touchdownAt: null }, {}, false],
  ['going around', {}, { goAround: true }, false],
  ['lost', {}, { lost: true }, false],
  ['an arrival without reports', { inferredArrival: true }, {}, false],
  ['one whose touchdown was observed', { inferredArrival: true, touchdownVerified: true }, {}, true],
  ['one that was modelled', { inferredArrival: true, modelLanding: true, touchdownEstimated: true }, {}, true],
  ['a frame that took no time', {}, { dt: Number.NaN }, false],
])('%s: whether reversers open', (_, pose, options, opens) => {
  const model = buildAircraftModel('A320');
  const { amount } = updateThrustReversers(model, { ...LANDED, ...pose }, { dt: 0.5, ...options });
  // The 0.5 s frame counts as only 0.1 s, so one step opens 0.1 / 1.3 ≈ 0.077. When closing, the
  // amount would fall below 0 and is clamped.
  expect(amount).toBeCloseTo(opens ? 0.1 / 1.3 : 0);
});

test('opens reversers in 1.3 s, closes them in 1 s, and turns the blades of a turboprop', () => {
  const model = buildAircraftModel('AT76');
  const run = (frames: number, pose: AircraftPose) => {
    for (let i = 0; i < frames; i++) updateThrustReversers(model, pose, { dt: 0.05 });
    return model.userData.propellerReverse;
  };
  // 13 frames of 0.05 s are 0.65 s, half of 1.3 s. The 14 that follow go slightly past the end, so
  // the clamp gives exactly 1 despite rounding. Closing works likewise with 10 and 11 frames.
  expect(run(13, LANDED)).toBeCloseTo(0.5);
  expect(run(14, LANDED)).toBe(1);
  expect(run(10, { ...LANDED, speed: 50 })).toBeCloseTo(0.5);
  expect(run(11, { ...LANDED, speed: 50 })).toBe(0);
});
