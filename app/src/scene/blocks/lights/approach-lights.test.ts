/*
 * Checks the approach lights and threshold flashers by building them into an empty group and
 * reading back geometry, shader text and clock, without a renderer. The runway lies along the x
 * axis, so x measures distance along it and z distance across it.
 */
import { Box3, Group } from 'three';
import { expect, test } from 'vitest';
import { buildApproachLights, buildThresholdFlashers, type LitRunway } from './approach-lights';

const runway: LitRunway = {
  name: '10/28',
  width: 60,
  points: [
    [0, 0],
    [2000, 0],
  ],
};

// Stations run every 30 m from 30 to 720 before the threshold at x = 100, so from x = 70 to −620:
// 24 stations of 5 lights give 120. Index 23 is the outermost, with phase 0.
test('places the lights before the threshold, facing the approach; the flash starts at the outermost one', () => {
  const displaced = { ...runway, thresholds: [{ ref: '10', point: [100, 0] as const }] };
  const { bars, sequence } = buildApproachLights(new Group(), displaced, { thresholdRef: '10', height: () => 2 })!;
  const { min, max } = new Box3().setFromObject(bars);
  expect(bars.geometry.attributes.position.count).toBe(120);
  expect([min.x, max.x, min.z, max.z]).toEqual([-620, 70, -3, 3]);
  expect(min.y).toBeCloseTo(2.65);
  const { position, flashPhase, lightDirection } = sequence.geometry.attributes;
  expect([position.getX(23), flashPhase.getX(23), flashPhase.getX(0)]).toEqual([-620, 0, 1]);
  expect(lightDirection.getX(0)).toBe(-1);

  // A text replacement that finds no match changes nothing and raises no error, so the patched
  // source itself is checked.
  const shader = { vertexShader: sequence.material.vertexShader };
  sequence.material.onBeforeCompile(shader as never, undefined as never);
  expect(shader.vertexShader).toMatch(/attribute float flashPhase[\s\S]*sector \*= .*flashPhase/);
});

test('builds nothing shorter than 30 m, or for a runway without length', () => {
  expect(buildApproachLights(new Group(), runway, { thresholdRef: '10', length: 29 })).toBeNull();
  expect(buildThresholdFlashers(new Group(), { points: Array(2).fill([0, 0]) }, { thresholdRef: '10' })).toBeNull();
});

// The step of 0.3 comes while the lights are hidden and must not count. Of −1, NaN and 3, only the
// last advances the clock, by the limit of 1 s; 29 more seconds reach 30, which wraps to 0.
test('uses the far end for an unknown designator, and advances the flash only while the lights are visible', () => {
  const lights = buildThresholdFlashers(new Group(), runway, { thresholdRef: '99' })!;
  const { min, max } = new Box3().setFromObject(lights.points);
  expect([min.x, min.z, max.z]).toEqual([2000, -34, 34]);
  const clock = lights.points.material.uniforms.sequenceTime;
  lights.update(0.3);
  lights.night(true);
  for (const dt of [-1, Number.NaN, 3]) lights.update(dt);
  expect(clock.value).toBe(1);
  for (let i = 0; i < 29; i++) lights.update(1);
  expect(clock.value).toBe(0);
});
