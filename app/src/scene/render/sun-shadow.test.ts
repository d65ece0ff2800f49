/*
 * Checks how the sun's shadow map is fitted, how often it is redrawn, and which objects cast
 * shadows into it. There is no renderer: `open` builds a small scene with the camera straight
 * above the focus, and the tests read the state of the light and its shadow camera directly.
 * Redraws are counted through `needsUpdate`, which the test clears itself after each simulated
 * frame. Most tests call `set` first, since it forces a complete update and so gives the later
 * frames a fitted map to start from.
 */
import {
  BoxGeometry,
  DirectionalLight,
  Group,
  Mesh,
  MeshStandardMaterial,
  Object3D,
  PerspectiveCamera,
  ShaderLib,
  Vector3,
} from 'three';
import { expect, test } from 'vitest';
import type { SceneModel } from '../contracts/scene-model';
import { fitSunShadow, sunDirection } from './sun-shadow';

const LEVEL_1 = { maxRadius: 2000, updateHz: 15, staticHz: 10, cityCasters: false };

function open({ distance = 1000, profile = LEVEL_1 } = {}) {
  const [buildings, gates, aircraft] = [new Group(), new Group(), new Group()];
  const material = new MeshStandardMaterial();
  const building = new Mesh(new BoxGeometry(), material);
  const city = new Mesh(new BoxGeometry(), new MeshStandardMaterial());
  city.userData['cityContext'] = true;
  buildings.add(building, city);
  const model = { groups: { buildings, gates, aircraft } } as unknown as SceneModel;
  const camera = new PerspectiveCamera(38, 0.5);
  camera.position.set(0, distance, 0);
  const sun = new DirectionalLight();
  sun.shadow.mapSize.setScalar(1024);
  const focus = new Vector3();
  const shadow = fitSunShadow({ sun, camera, focus, airport: model, quality: () => profile });

  /** How often the shadow map is drawn during one second of frames. */
  function drawsInSecond({ panM = 0, busyOf = 0 } = {}): number {
    let draws = 0;
    for (let frame = 0; frame < 60; frame += 1) {
      focus.x += panM;
      // With `busyOf` 3, frames 0, 3, 6 and so on are busy. Time still adds up in them, so a
      // redraw that falls due is made up for in the next free frame.
      const canWait = busyOf > 0 && frame % busyOf === 0;
      shadow.update(1 / 60, { canWait });
      if (sun.shadow.needsUpdate) draws += 1;
      if (canWait) expect(sun.shadow.needsUpdate).toBe(false);
      // Stands in for the renderer, which clears the flag after drawing. `update` never does so,
      // and every later frame would otherwise count as a draw.
      sun.shadow.needsUpdate = false;
    }
    return draws;
  }
  return { shadow, sun, camera, focus, building, city, material, aircraft, profile, drawsInSecond };
}

test("converts the sun's angles to a direction in the scene", () => {
  const toArray = (...angles: [number, number, number]) => sunDirection(...angles).toArray();
  expect(toArray(0, 90, 90)).toEqual([expect.closeTo(1), 0, expect.closeTo(0)]); // +x is east
  expect(toArray(0, 180, 90)).toEqual([expect.closeTo(0), 0, expect.closeTo(1)]); // +z is south
  expect(toArray(90, 123, 45)[1]).toBeCloseTo(1);
});

test('covers what the camera sees, and moves the shadow map by whole texels', () => {
  const { shadow, sun, focus, camera } = open();
  shadow.set(90, 0, 0);
  const { camera: box, mapSize } = sun.shadow;
  // The camera sees 1000 * tan(19°), about 344 m. Times the margin of 1.35 that is 465 m, rounded
  // up to the next step of 25 m: 475 m. The other 20 m are the fixed margin.
  expect(box.right).toBeCloseTo(475 + 20);
  const texel = (box.right - box.left) / mapSize.width;

  const before = sun.target.position.clone();
  // Below the tolerance of 0.5 m the view counts as unchanged, so the map is redrawn but its
  // centre stays.
  focus.x = 0.3;
  shadow.update(1);
  expect(sun.target.position).toEqual(before);
  // A texel is 990 / 1024, about 0.97 m. The 3.3 m are 3.4 texels, which are rounded to a move of
  // 3.
  focus.x = 3.3;
  shadow.update(1);
  const texels = (sun.target.position.x - before.x) / texel;
  expect(texels).toBeGreaterThan(2);
  expect(texels).toBeCloseTo(Math.round(texels), 6);

  // From this height the reach would be about 9300 m, so `maxRadius` limits it to 2000 m.
  camera.position.y = 20_000;
  shadow.update(1);
  expect(box.right).toBeCloseTo(2000 + 20);
});

test('draws the shadow map some times a second, and more often only while an aircraft moves nearby', () => {
  const { shadow, aircraft, profile, drawsInSecond } = open();
  shadow.set(60, 120, 0);
  const flight = new Object3D();
  flight.userData['flightId'] = 'EVA1';
  aircraft.add(flight);
  // No renderer updates the world matrices here, so this must be done after every move.
  const place = (x: number, y: number) => {
    flight.position.set(x, y, 0);
    flight.updateMatrixWorld();
  };

  place(2500, 0);
  const still = drawsInSecond();
  // The draws are tested against limits instead of an exact number, because they fall on whole
  // frames. Sums of 1/60 can also end just below an interval, which delays the draw by one frame.
  expect(still).toBeGreaterThan(5);
  expect(still).toBeLessThanOrEqual(profile.staticHz);
  place(1500, 0);
  const moving = drawsInSecond();
  expect(moving).toBeGreaterThan(still);
  expect(moving).toBeLessThanOrEqual(profile.updateHz);
  // Higher up, the aircraft is even closer to the camera, but it must no longer raise the rate:
  // height counts, not distance alone.
  place(1500, 200);
  expect(drawsInSecond()).toBe(still);

  // Each frame moves the focus by 5 m, far beyond the tolerance, yet the map may not be fitted
  // again in each of them.
  expect(drawsInSecond({ panM: 5 })).toBeLessThanOrEqual(profile.updateHz);

  // Skips frames that have much other work, but draws hardly less often
  expect(drawsInSecond({ busyOf: 3 })).toBeGreaterThanOrEqual(still - 1);
});

test('casts no shadows while the sun is on the horizon, but still shines from there', () => {
  const { shadow, sun, drawsInSecond } = open();
  // An altitude of 0.3° is below the minimum of 0.5° for shadows. `update` then returns before it
  // can request a redraw.
  shadow.set(0.3, 270, 0);
  expect(sun.castShadow).toBe(false);
  expect(drawsInSecond()).toBe(0);
  expect(
    sun.position
      .clone()
      .normalize()
      .distanceTo(sunDirection(0.3, 270, 0)),
  ).toBeLessThan(1e-6);
});

test('lets the city cast shadows only on fast devices, and aircraft once they are more than a last position', () => {
  const poor = open();
  poor.shadow.set(60, 120, 0);
  expect([poor.building.castShadow, poor.city.castShadow]).toEqual([true, false]);
  const rich = open({ profile: { ...LEVEL_1, cityCasters: true } });
  rich.shadow.set(60, 120, 0);
  expect(rich.city.castShadow).toBe(true);

  const body = new Mesh(new BoxGeometry(), new MeshStandardMaterial());
  const marker = new Mesh(new BoxGeometry(), new MeshStandardMaterial());
  const plane = new Group().add(body, marker);
  plane.userData = { profile: {}, family: 'A320', positionMarker: marker, visualLastPosition: true };
  rich.aircraft.add(new Group().add(plane));
  rich.shadow.update(0.3);
  expect(body.castShadow).toBe(false);
  plane.userData['visualLastPosition'] = false;
  rich.shadow.update(0.3);
  expect([body.castShadow, marker.castShadow]).toEqual([true, false]);
});

test('gives roofs their extra bias without changing the shared materials', () => {
  // At this distance the radius reaches its limit of 8500 m, which makes the texels coarse, about
  // 22.7 m wide for the sun set below.
  const { shadow, building, material } = open({ distance: 20_000, profile: { ...LEVEL_1, maxRadius: 8500 } });
  shadow.set(60, 120, 0);
  const proxy = building.material;
  expect(proxy).not.toBe(material);
  expect(proxy).toBeInstanceOf(MeshStandardMaterial);

  // Changes must pass in both directions: colour and version from the shared material to the
  // proxy, roughness from the proxy to the material.
  material.color.set(0xff0000);
  material.needsUpdate = true;
  proxy.roughness = 0.3;
  expect([proxy.color.getHex(), proxy.version, material.roughness]).toEqual([0xff0000, material.version, 0.3]);

  // The vertex shader is the real one of three.js, so the test also notices if the patch no longer
  // fits its text.
  const shader = { uniforms: {} as Record<string, { value: number }>, vertexShader: ShaderLib.standard.vertexShader };
  proxy.onBeforeCompile(shader as never, undefined as never);
  expect(shader.uniforms['airportArchitectureReceiverBias']!.value).toBeCloseTo(2.46);
  expect(shader.vertexShader).toContain('max( airportArchitectureReceiverBias');

  shadow.dispose();
  expect(building.material).toBe(material);
});
