/*
 * Checks `prepareForDusk` with a fake `compile`, so no graphics context is needed. The fake turns
 * each call into a string: the material being prepared, then the types of the lights passed along,
 * with `!` after one that casts shadows. The test compares these strings in order, then checks
 * that the scene kept its objects and light settings.
 */
import {
  BoxGeometry,
  DirectionalLight,
  Group,
  Light,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  PerspectiveCamera,
  PointLight,
  Scene,
  SpotLight,
} from 'three';
import { expect, test } from 'vitest';
import { prepareForDusk } from './night-programs';

test('each time of an evening is compiled with its own lights, once for each material, and the scene stays as it is', async () => {
  const scene = new Scene();
  const [sun, lamp, headlights] = [new DirectionalLight(), new PointLight(), new Group().add(new SpotLight())];
  sun.castShadow = true;
  for (const light of [lamp, headlights]) {
    // The flag sits on the lamp itself and on the group around the spotlight, so both a marked
    // light and one that inherits from its parent are covered.
    light.userData.runtimeLighting = true;
    light.visible = false;
  }
  const [stone, steel] = [new MeshStandardMaterial(), new MeshStandardMaterial()];
  const walls = [stone, stone, steel].map((material) => new Mesh(new BoxGeometry(), material));
  scene.add(sun, lamp, headlights, ...walls);
  const objects = new Set<Object3D>();
  scene.traverse((object) => void objects.add(object));

  const compiled: string[] = [];
  const compile = (few: Object3D, _: unknown, lights: Scene) => {
    const shining = lights.children.filter((light) => light instanceof Light && light.visible);
    const [mesh] = few.children as Mesh<BoxGeometry, MeshStandardMaterial>[];
    compiled.push(
      [
        mesh.material === stone ? 'stone' : 'steel',
        ...shining.map((light) => light.type + (light.castShadow ? '!' : '')),
      ].join(' '),
    );
    return new Set();
  };
  const renderer = { compile } as never;
  await prepareForDusk({ renderer, scene, camera: new PerspectiveCamera(), pause: async () => {} });

  const times = [
    'DirectionalLight! PointLight SpotLight',
    'DirectionalLight PointLight SpotLight',
    'DirectionalLight!',
  ];
  expect(compiled).toEqual(times.flatMap((lights) => [`stone ${lights}`, `steel ${lights}`]));
  // Whatever is left in the set afterwards would be an object that had been taken out of the
  // scene.
  scene.traverse((object) => void objects.delete(object));
  expect(objects.size).toBe(0);
  expect([lamp.visible, headlights.visible, sun.castShadow, walls[0].parent]).toEqual([false, false, true, scene]);
});
