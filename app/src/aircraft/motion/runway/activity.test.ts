/*
 * Checks how classifyRunwayActivity labels one aircraft against one runway at a fixed time. The
 * first table varies height, speed, course and history on a simple 3000 m strip and compares the
 * complete result, or null. The second table places an aircraft on real runway geometry and checks
 * which designator is reported for each direction of travel. Both build their input with the same
 * airport and aircraft helpers, where later overrides win.
 */
import { expect, test } from 'vitest';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { POSE_GROUND_Y } from '../aircraft-pose';
import { EASTWARD_BEARING, groundReport, report } from '../flight-reports.fixture';
import { classifyRunwayActivity, type RunwayActivityAircraft, type RunwayActivityAirport } from './activity';

/**
 * The cast lets a feature carry only the fields given here, so the compiler won't report others
 * that are missing.
 */
const airportOf = (bearing: number, name: string, points: [number, number][]): RunwayActivityAirport => ({
  meta: { bearing },
  features: [{ id: name, kind: 'runway', name, center: [0, 0], points, width: 60 }] as AirportSceneData['features'],
});
const NOW = 1000;
/**
 * Starting at x = 0 makes an eastbound aircraft's x equal its expected order once it is past that
 * end. On approach the order is the distance still to go: x = -5000 gives 5000.
 */
const airport = airportOf(EASTWARD_BEARING, '09/27', [
  [0, 0],
  [3000, 0],
]);
const high = report(NOW - 60, { position: [-3000, 150, 0] });

/** An aircraft on course 90; x is the distance along the runway. */
const flying = (x: number, height: number, change: Partial<RunwayActivityAircraft> = {}): RunwayActivityAircraft => ({
  ...report(NOW),
  code: 'CI7',
  position: [x, POSE_GROUND_Y + height, 0],
  altitude_m: height,
  speed_kmh: 250,
  history: [],
  ...change,
});
/**
 * Two ground samples are the default because one is not enough: the row that lowers the count to 1
 * expects null.
 */
const rolling = (x: number, speed_kmh: number, change: Partial<RunwayActivityAircraft> = {}) =>
  flying(x, 0, { on_ground: true, groundSamples: 2, speed_kmh, ...change });

// Several rows differ in one input to pin a limit: 180 s since being airborne still yields null,
// 181 s yields a departure.
test.each<[string, RunwayActivityAircraft, string | null, string?, number?]>([
  ['rolls fast', rolling(900, 120), '跑道加速中', 'departure', 900],
  ['waits at the end', rolling(100, 0), '跑道端低速航機', 'departure', 100],
  ['taxis along the runway', rolling(500, 30), null],
  ['is known to arrive', rolling(900, 120, { matchedService: { kind: 'arrival' } }), null],
  ['was in the air 180 s ago', rolling(900, 120, { lastAirborne: NOW - 180 }), null],
  ['was in the air 181 s ago', rolling(900, 120, { lastAirborne: NOW - 181 }), '跑道加速中', 'departure', 900],
  ['has just landed', rolling(900, 120, { history: [high], lastAirborne: NOW - 60 }), '落地滑跑中', 'arrival', 900],
  ['has one report on the ground', rolling(900, 120, { groundSamples: 1 }), null],
  [
    'climbs out',
    flying(3500, 200, { vertical_rate: 1500, history: [groundReport(NOW - 40, 500, 100)] }),
    '離場爬升中',
    'departure',
    3500,
  ],
  ['approaches level', flying(-5000, 600), '進場中', 'arrival', 5000],
  ['approaches without a vertical rate', flying(-5000, 600, { vertical_rate: null }), null],
  ['sinks over the runway', flying(200, 30, { vertical_rate: -600 }), '跑道接地區觀測', 'arrival', 200],
  ['skims the runway', flying(1500, 5), '跑道高速航機（起降待確認）', 'runway', 1500],
  ['skims it on its way in', flying(1500, 5, { history: [high] }), '跑道高速航機（起降待確認）', 'arrival', 1500],
  ['crosses the runway', flying(1500, 5, { track: 106 }), null],
  ['has no course', flying(1500, 5, { track: null }), null],
])('an aircraft that %s', (_name, aircraft, state, kind, order) => {
  const activity = classifyRunwayActivity(airport, aircraft, NOW);
  // Rows that expect null omit kind and order, so `order!` is only reached where a number was
  // given.
  if (state === null) expect(activity).toBeNull();
  else
    expect(activity).toEqual({
      id: aircraft.id,
      code: 'CI7',
      runway: '09',
      state,
      kind,
      order: expect.closeTo(order!),
    });
});

// The runways as the airports' data have them. Only Taoyuan lists the end of the second designator first.
test.each<[string, number, string, [number, number][], towardsFirst: string, towardsSecond: string]>([
  [
    'RCTP',
    53,
    '05L/23R',
    [
      [2093.54, -861.3],
      [-1564.55, -606.71],
    ],
    '05L',
    '23R',
  ],
  [
    'RCTP',
    53,
    '05R/23L',
    [
      [2029.86, 656.11],
      [-1767.38, 920.85],
    ],
    '05R',
    '23L',
  ],
  [
    'RCSS',
    90,
    '10/28',
    [
      [-1298.5, -36.49],
      [1303.26, 65.25],
    ],
    '28',
    '10',
  ],
  [
    'RCKH',
    90,
    '09/27',
    [
      [-1583.24, -66.17],
      [1563.53, 38.96],
    ],
    '27',
    '09',
  ],
  [
    'RCMQ',
    176.69,
    '18/36',
    [
      [-1837.14, 16.636],
      [1822.27, 5.926],
    ],
    '36',
    '18',
  ],
])('%s names the end of %s %s that is in use', (_icao, bearing, name, points, towardsFirst, towardsSecond) => {
  const [first, second] = points;
  // Halfway between the ends, position favours neither, so the track has to decide.
  const midway: [number, number, number] = [(first[0] + second[0]) / 2, POSE_GROUND_Y, (first[1] + second[1]) / 2];
  const endTowards = (from: [number, number], to: [number, number]) => {
    const yaw = Math.atan2(from[1] - to[1], to[0] - from[0]);
    // Inverts yawOfHeading. Adding 360 keeps the remainder positive: for RCSS towards the first
    // point, yaw is about 177.8°, and 90 - 177.8 + 360 gives 272.2, matching runway 28.
    const track = (bearing - (yaw * 180) / Math.PI + 360) % 360;
    return classifyRunwayActivity(airportOf(bearing, name, points), rolling(0, 120, { position: midway, track }), NOW)
      ?.runway;
  };
  expect(endTowards(second, first)).toBe(towardsFirst);
  expect(endTowards(first, second)).toBe(towardsSecond);
});
