import { expect, test } from 'vitest';
import { createAircraftPose } from '../aircraft-pose';
import { type Relocated, relocationOpacity, updateRelocationFade } from './relocation';

test('an aircraft that is reported elsewhere flies on at its old position until it has faded out', () => {
  const aircraft: Relocated = {};
  const place = { x: 0, z: 1700 };
  const pose = createAircraftPose();
  pose.position = [8, 500, 1700];
  expect(updateRelocationFade(aircraft, { position: place, rotation: { y: 0 } }, pose, 0, 0.1)).toBe(false);
  place.x = 8;

  pose.position = [10, 500, 0];
  for (let frame = 1; frame < 7; frame += 1) {
    expect(updateRelocationFade(aircraft, { position: place, rotation: { y: 0 } }, pose, frame / 10, 0.1)).toBe(true);
    expect(place).toEqual({ x: expect.closeTo(8 * (frame + 1)), z: 1700 });
  }
  expect(updateRelocationFade(aircraft, { position: place, rotation: { y: 0 } }, pose, 0.7, 0.1)).toBe(false);
  expect(relocationOpacity(aircraft, 0.7)).toBeCloseTo(0);
});

test('at one frame a second, an aircraft that must change its position twice does not shoot off', () => {
  const aircraft: Relocated = {};
  const place = { x: 0, z: 0 };
  const pose = createAircraftPose();
  const drawn = [100, 10_000, 10_100, 20_000].map((x, second) => {
    pose.position = [x, 500, 0];
    if (!updateRelocationFade(aircraft, { position: place, rotation: { y: 0 } }, pose, second, 1)) place.x = x;
    return place.x;
  });
  expect(drawn).toEqual([100, 200, 10_100, 10_200]);
});

test('an aircraft that proves to point the other way does not turn round between two frames', () => {
  const aircraft: Relocated = {};
  const drawn = { position: { x: 0, z: 0 }, rotation: { y: 3 } };
  const pose = createAircraftPose();
  pose.yaw = -3;
  expect(updateRelocationFade(aircraft, drawn, pose, 0, 0.1)).toBe(false);
  pose.yaw = 0;
  expect([0.1, 0.5, 0.8].map((time) => updateRelocationFade(aircraft, drawn, pose, time, 0.1))).toEqual([
    true,
    true,
    false,
  ]);
});
