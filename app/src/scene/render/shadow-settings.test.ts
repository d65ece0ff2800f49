/*
 * Takes one renderer and one scene through a series of shadow profiles and checks when a redraw is
 * reported, when the material needs new shaders and when the old shadow map is released. Each call
 * is compared with the settings that the previous call left behind, so the order of the steps
 * matters. The material's version serves as a counter, because three.js raises it whenever
 * `needsUpdate` is set to true.
 */
import { DirectionalLight, Mesh, MeshStandardMaterial, PCFShadowMap, Scene, type WebGLRenderer } from 'three';
import { expect, test, vi } from 'vitest';
import { renderProfileFor } from '../contracts/render-profile';
import { applyShadowProfile, currentShadowProfile } from './shadow-settings';

test('changes shadows only with their profile, including those of a sun that has set', () => {
  const material = new MeshStandardMaterial();
  const sun = new DirectionalLight();
  const dispose = vi.fn();
  sun.shadow.map = { dispose } as never;
  const scene = new Scene().add(new Mesh(undefined, material), sun);
  const renderer = { shadowMap: { enabled: false, type: PCFShadowMap } } as unknown as WebGLRenderer;
  const rich = renderProfileFor('quality');
  const light = renderProfileFor('auto', { level: 1 });

  expect(applyShadowProfile(renderer, scene, rich)).toBe(true);
  expect(material.version).toBe(1);
  expect(sun.shadow.mapSize.width).toBe(2048);
  expect(applyShadowProfile(renderer, scene, rich)).toBe(false);

  expect(applyShadowProfile(renderer, scene, light)).toBe(true);
  expect(material.version).toBe(1); // a smaller map needs no new shaders
  expect(sun.shadow).toMatchObject({ map: null, needsUpdate: true });
  expect(sun.shadow.mapSize.width).toBe(1024);
  // The first call already released the map: with no profile applied yet, the size counted as
  // changed. The second call finds null there.
  expect(dispose).toHaveBeenCalledTimes(1);
  Object.assign(renderer, { shadowMap: { ...renderer.shadowMap } }); // as after a lost graphics context
  expect(currentShadowProfile(renderer)).toBe(light.shadowProfile);
  expect(applyShadowProfile(renderer, scene, light)).toBe(false);

  expect(applyShadowProfile(renderer, scene, { ...light, shadows: false })).toBe(true);
  expect(renderer.shadowMap.enabled).toBe(false);
  expect(material.version).toBe(2);
});
