import { Fog, PerspectiveCamera, Scene, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { createSceneRender } from './render-scene';

function drawnFog(distance: number, { near = 10_000, far = 18_000, lift = 0, taichung = false, broken = false } = {}) {
  const scene = new Scene();
  const fog = new Fog(0, near, far);
  scene.fog = fog;
  const camera = new PerspectiveCamera();
  camera.position.set(0, distance, 0);
  let drawn: number[] = [];
  const renderScene = createSceneRender({
    renderer: {
      render() {
        drawn = [fog.near, fog.far];
        if (broken) throw new Error('lost');
      },
    } as never,
    scene,
    camera,
    controls: { target: new Vector3() } as never,
    model: { terrainHeight: () => -100 } as never,
    layers: {},
    intro: { heightLift: lift },
    follow: { target: null },
    viewport: () => ({ height: 800 }),
    taichungSurroundings: taichung,
  });
  if (broken) expect(renderScene).toThrow('lost');
  else renderScene();
  expect([fog.near, fog.far]).toEqual([near, far]);
  return drawn;
}

test('moves the fog away for one frame when the camera is far, also if that frame fails', () => {
  expect(drawnFog(6000)).toEqual([10_000, 18_000]);
  expect(drawnFog(10_000)).toEqual([14_000, 22_000]);
  expect(drawnFog(10_000, { lift: 500, broken: true })).toEqual([14_500, 22_500]);
  expect(drawnFog(20_000, { taichung: true })).toEqual([24_000, 36_000]);
});

test('never hides more than half of a distant view in thick fog, and never ends the fog within an airport', () => {
  const thick = { near: 300, far: 1800 };
  expect(drawnFog(1000, thick)).toEqual([300, 1800]);
  expect(drawnFog(2000, thick)).toEqual([300, 3700]);
  expect(drawnFog(21_000, thick)).toEqual([17_000, 25_000]);
});
