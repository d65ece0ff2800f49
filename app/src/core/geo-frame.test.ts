/*
 * Checks the conversion from latitude and longitude to scene metres, and the limits within which
 * sensor readings and places are accepted. The conversions start from one shared frame, which
 * tests copy with some fields changed. Times are passed in as numbers, so no result depends on the
 * real clock.
 */
import { expect, test } from 'vitest';
import { geoToScene, isCompassHeadingUsable, isInTaiwan, isPositionFixUsable } from './geo-frame';

const taoyuan = { origin: { lat: 25.077, lon: 121.232 }, bearing: 53, coordinate_frame: 'legacy-equirectangular-v1' };

test('turns north and east by the bearing of the scene', () => {
  const north = { latitude: 25.087, longitude: 121.232 };
  // 0.01 degrees of latitude times 111,320 metres is 1113.2. At bearing 90 the +x axis points
  // east, so north lies at negative z.
  expect(geoToScene(north, { ...taoyuan, bearing: 0 })[0]).toBeCloseTo(1113.2);
  expect(geoToScene(north, { ...taoyuan, bearing: 90 })[1]).toBeCloseTo(-1113.2);
  const east = { latitude: 25.077, longitude: 121.242 };
  expect(geoToScene(east, { ...taoyuan, bearing: 90 })[0]).toBeGreaterThan(1000);
});

test('places a point 0.5 % less far north on the ellipsoid than on the flat map', () => {
  const point = { latitude: 25.087, longitude: 121.232 };
  const [north] = geoToScene(point, { ...taoyuan, bearing: 0, coordinate_frame: 'wgs84-enu-surface-v1' });
  expect(north / 1113.2).toBeGreaterThan(0.994);
  expect(north / 1113.2).toBeLessThan(0.996);
});

// Latitude 89.95 is a valid coordinate but beyond the frame's limit of 89.9, hence the second
// message and not the third.
test.each([
  ['Unsupported scene projection', { latitude: 24.2, longitude: 120.6 }, { ...taoyuan, icao: 'RCMQ' }],
  ['Invalid local frame', { latitude: 24.2, longitude: 120.6 }, { lat: 89.95, lon: 0, bearing: 0 }],
  ['Invalid geographic coordinate', { latitude: 24.2, longitude: 180.5 }, taoyuan],
])('refuses: %s', (message, point, frame) => {
  expect(() => geoToScene(point, frame)).toThrow(message);
});

test('accepts fixes and compass readings only while they are recent and accurate', () => {
  const coords = { latitude: 25, longitude: 121, accuracy: 80 };
  // The limits are inclusive: an age of 15,000 ms and an error of 80 m both still pass.
  expect(isPositionFixUsable({ coords, timestamp: 0 }, 15000)).toBe(true);
  expect(isPositionFixUsable({ coords, timestamp: 0 }, 15100)).toBe(false);
  expect(isPositionFixUsable({ coords: { ...coords, accuracy: 81 }, timestamp: 0 }, 0)).toBe(false);
  expect(isPositionFixUsable({ coords: { ...coords, accuracyAuthorization: 'reduced' }, timestamp: 0 }, 0)).toBe(false);
  const compass = { heading: 10, reference: 'true', reliable: true, timestamp: 0 };
  expect(isCompassHeadingUsable(compass, 2500)).toBe(true);
  expect(isCompassHeadingUsable(compass, 2600)).toBe(false);
  expect(isCompassHeadingUsable({ ...compass, reference: 'magnetic' }, 0)).toBe(false);
  expect(isInTaiwan({ latitude: 21.8, longitude: 118.05 })).toBe(true);
  expect(isInTaiwan({ latitude: 21.7, longitude: 121 })).toBe(false);
});
