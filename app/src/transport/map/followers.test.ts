// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAppHeading } from '../../../../host/native/location/app-heading';
import { type HeadingReading, isCompassHeadingUsable } from '../../core/geo-frame';
import { createTestLocation, fixAt, NOW, offsetGeoPoint } from '../../journeys/transit/transit.fixture';
import { type AppHeadingPlugin, createHeadingFollower } from './heading-follower';
import { createLocationFollower } from './location-follower';

// Stops the clock at `NOW`, so that the age of positions and compass readings is exact.
beforeEach(() => void vi.useFakeTimers({ now: NOW }));
afterEach(() => void vi.useRealTimers());

test('starts following by button or guidance, and stops when the user pans', async () => {
  const { location, geolocation, send, watches } = createTestLocation(false);
  const [fixes, statuses] = [[] as string[], [] as string[]];
  let active = true;
  const follower = createLocationFollower({
    settings: location,
    geolocation,
    isActive: () => active,
    // Keeps both flags as one text, for example "true false" for a map that follows without
    // zooming in.
    onFix: (_fix, { following, shouldZoomIn }) => fixes.push(`${following} ${shouldZoomIn}`),
    onState: ({ status }) => statuses.push(status),
  });
  const here = fixAt(offsetGeoPoint(0, 0));
  location.requestTracking = async () => {
    follower.startOrStopWatch(); // the settings notify listeners before location is on
    await location.setEnabled(true);
    send(here); // the device has a position before the user has answered
    return { confirmed: true, enabled: true };
  };
  await follower.follow();
  // After the repeated position come one that is 1 ms older, one with an accuracy of 81 m and one
  // outside the supported area. The last one determines the final status.
  for (const fix of [
    here,
    { ...here, timestamp: NOW - 1 },
    fixAt(here.coords, { accuracy: 81 }),
    fixAt({ latitude: 35, longitude: 139 }),
  ])
    send(fix);
  expect([statuses[0], statuses.at(-1)]).toEqual(['定位未開啟', '目前位置不在地圖支援範圍']);
  follower.manualPan();
  send(here);
  follower.guidance(true);
  // Only the first position and the start of guidance ask for zooming in. After the pan, positions
  // still arrive, but without following.
  expect(fixes).toEqual(['true true', 'true false', 'true false', 'false false', 'true true']);

  active = false;
  // The follower doesn't notice by itself that `isActive` has changed. This call makes it check
  // again and end its watch.
  follower.startOrStopWatch();
  expect(watches.size).toBe(0);
});

test('reports inaccurate positions, but keeps an earlier good one in view', () => {
  const { geolocation, location, send } = createTestLocation();
  const statuses: string[] = [];
  createLocationFollower({
    geolocation,
    settings: location,
    isActive: () => true,
    onFix() {},
    onState: ({ status }) => statuses.push(status),
  }).guidance(true);
  // Accurate to only 2000 m. `more` adds or replaces fields of the fix.
  const vague = (more = {}) => fixAt(offsetGeoPoint(0, 0), { accuracy: 2000, ...more });
  for (const fix of [vague(), vague({ accuracyAuthorization: 'reduced' }), fixAt(offsetGeoPoint(0, 0)), vague()])
    send(fix);
  // The list ends with the empty status, so the last vague position doesn't bring the warning back
  // after a good one.
  expect(statuses.slice(-3)).toEqual([
    '暫時無法取得可靠位置',
    '地圖定位需要精確位置，請在 Android 設定開啟精確位置。',
    '',
  ]);
});

test('switches the compass once per change, and drops a heading after 2.5 s', async () => {
  // Does nothing until the follower registers its listener, which it does as soon as it is
  // created.
  let read: (reading: HeadingReading) => void = () => undefined;
  const native = {
    reference: vi.fn(async () => undefined),
    setEnabled: vi.fn(async () => undefined),
    async addListener(_name: string, listener: typeof read) {
      read = listener;
      return { remove: async () => undefined };
    },
  };
  const headings: unknown[] = [];
  const follower = createHeadingFollower({
    isActive: () => true,
    onHeading: (heading) => headings.push(heading),
    native: native as AppHeadingPlugin,
  });
  // Without a position, the compass stays off. The first real position sends a reference and
  // switches it on, the second only sends a new reference. This explains two reference calls but
  // one `setEnabled` call.
  for (const fix of [null, fixAt(offsetGeoPoint(0, 0)), fixAt(offsetGeoPoint(9, 0))]) follower.sync(fix);
  // The reading is already 1000 ms old, so 1500 ms of its 2500 ms remain. The heading must survive
  // 1499 ms and disappear 1 ms later.
  read({ heading: 90, reliable: true, reference: 'true', timestamp: NOW - 1000 });
  // The async variant also lets promises settle, which is needed because `setEnabled` waits until
  // the listener has been added.
  await vi.advanceTimersByTimeAsync(1499);
  expect([headings, native.reference.mock.calls.length, native.setEnabled.mock.calls]).toEqual([
    [90],
    2,
    [[{ enabled: true }]],
  ]);
  await vi.advanceTimersByTimeAsync(1);
  expect(headings).toEqual([90, null]);
});

test('gives usable compass readings on the desktop', () => {
  const readings: HeadingReading[] = [];
  const options = { page: window, device: { state: { locationSource: 'browser' } } } as unknown as Parameters<
    typeof createAppHeading
  >[0];
  const { methods, events } = createAppHeading(options);
  // Collects the readings instead of sending them on.
  vi.spyOn(events!, 'emit').mockImplementation((_name, reading) => void readings.push(reading as HeadingReading));
  methods.setEnabled!({ enabled: true });
  // `alpha` grows anticlockwise but a compass heading clockwise, so 270 becomes 360 - 270 = 90,
  // which is east.
  window.dispatchEvent(Object.assign(new Event('deviceorientationabsolute'), { alpha: 270, absolute: true }));
  expect(readings.map((reading) => [reading.heading, isCompassHeadingUsable(reading)])).toEqual([[90, true]]);
});
