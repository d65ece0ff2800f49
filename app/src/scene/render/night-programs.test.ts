import { DirectionalLight, Group, PerspectiveCamera, PointLight, Scene, SpotLight } from 'three';
import { expect, test } from 'vitest';
import { prepareForDusk } from './night-programs';

test('each time of an evening is compiled with its own lights, and the scene is left as it was', async () => {
  const scene = new Scene();
  const [sun, lamp, headlights] = [new DirectionalLight(), new PointLight(), new Group().add(new SpotLight())];
  sun.castShadow = true;
  for (const light of [lamp, headlights]) {
    light.userData.runtimeLighting = true;
    light.visible = false;
  }
  scene.add(sun, lamp, headlights);
  const state = () => [lamp.visible, headlights.visible, sun.castShadow];
  const compiled: boolean[][] = [];
  const paused: boolean[][] = [];
  const renderer = { compile: () => new Set(void compiled.push(state()) as never) };
  await prepareForDusk(renderer as never, scene, new PerspectiveCamera(), async () => paused.push(state()));
  expect(compiled).toEqual([
    [true, true, true],
    [true, true, false],
    [false, false, true],
  ]);
  expect(paused).toEqual(compiled.map(() => [false, false, true]));
});
