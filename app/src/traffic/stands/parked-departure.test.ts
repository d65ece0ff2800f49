// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { createDepartureMotion, type DepartureSample } from '../../aircraft/motion/ground/departure-motion';
import { buildDepartureSegments, type DepartureSegments } from '../../aircraft/motion/ground/departure-segments';
import { createGroundOccupancy } from '../../aircraft/motion/ground/occupancy';
import type { DepartureRoute, RouteStation } from '../../aircraft/motion/ground/planner';
import { locateOnRoute } from '../../aircraft/motion/ground/route-stations';
import { aircraftFootprint, type Footprint } from '../../aircraft/placement/footprints';
import { NOON, testAircraft } from '../panels/flight-page.fixture';
import { boardAt, clockAt, departure, gateAt, openStands } from './boarding-stands.fixture';
import { departurePlansConflict } from './departure-conflicts';
import { createDeparturePreparation } from './departure-preparation';

vi.mock('../../aircraft/motion/ground/departure-motion', () => ({ createDepartureMotion: vi.fn() }));
vi.mock('../../aircraft/motion/ground/departure-segments', () => ({ buildDepartureSegments: vi.fn() }));

const station = (x: number, z: number, distance: number, yaw = Math.PI / 2): RouteStation => ({
  point: [x, z],
  distance,
  yaw,
  limit: 2,
});
/** Pushback from gate A5 to the taxiway, then eastwards past gate A6. */
const pushed = [station(0, 30, 0), station(0, 130, 100)];
const taxied = [station(0, 130, 0, 0), station(500, 130, 500, 0)];
const segments: DepartureSegments = [
  { kind: 'pushback', stations: pushed, length: 100 },
  { kind: 'taxi', stations: taxied, length: 500 },
];
const route = { stations: [...pushed, ...taxied], length: 600, pushLength: 100 } as DepartureRoute;
const sample: DepartureSample = {
  point: [0, 60],
  yaw: Math.PI / 2,
  speed: 1,
  distance: 30,
  remaining: 570,
  parked: false,
  blocked: false,
  reverse: true,
  finished: false,
  pushStopped: false,
  groundDispatch: null,
};
const atRunway: DepartureSample = { ...sample, point: [500, 130], distance: 600, reverse: false, finished: true };
let current = sample;

beforeEach(() => {
  current = sample;
  vi.mocked(buildDepartureSegments).mockReturnValue({ segments, reason: null, station: null });
  vi.mocked(createDepartureMotion).mockReturnValue({ sample: () => current });
});

const first = ({ parked }: ReturnType<typeof openStands>) => [...parked.values()][0];

test('an aircraft waits for its bridge, crew and tug, is pushed back, and taxies to the runway', () => {
  const stands = openStands({ route });
  const row = departure(200);
  stands.play(10, [row]);
  const parked = first(stands);
  const flags = { released: false, allowed: 0 };
  const { userData } = parked.object;
  Object.assign(userData, {
    allowBoardingBridge: () => (flags.allowed += 1),
    releaseBoardingBridge: () => flags.released,
  });
  const phaseAt = (second: number) => {
    stands.play(second, [row]);
    return first(stands).groundPlan?.phase;
  };
  expect([phaseAt(79), phaseAt(81)]).toEqual(['行李裝載推估', '空橋撤離中（推估）']);
  expect(flags.allowed).toBeGreaterThan(0);
  flags.released = true;
  expect(phaseAt(199)).toBe('牽引準備推估');
  userData['serviceCrewReady'] = false;
  expect(phaseAt(201)).toBe('地勤人員派遣中（推估）');
  Object.assign(userData, { serviceCrewReady: true, serviceFleetPushReady: false });
  expect(phaseAt(202)).toBe('牽引車派遣中（推估）');
  expect(parked.object.position.z).toBe(30);
  delete userData['serviceFleetPushReady'];

  expect(phaseAt(203)).toBe('後推轉向推估');
  expect(parked.groundPlan).toMatchObject({ push: 0.3, tug: true, marshal: true, departureTaxi: false, speed: 3.6 });
  expect(parked.object.position.z).toBe(60);
  const phases = [
    { blocked: true },
    { pushStopped: true },
    { pushStopped: true, groundDispatch: { label: '人車撤離中' } as never },
    { reverse: false },
    { reverse: false, finished: true },
  ].map((change, index) => {
    current = { ...sample, ...change };
    return phaseAt(204 + index);
  });
  expect(phases).toEqual(['地面等待推估', '推出完成，停穩（推估）', '人車撤離中', '出發滑行推估', '跑道前等待推估']);
  expect(parked.groundPlan?.holding).toBe(true);
});

test('the bridge stays at an aircraft whose departure time becomes unreadable', () => {
  const stands = openStands({ route });
  stands.play(10, [departure(200)]);
  first(stands).object.userData['releaseBoardingBridge'] = () => false;
  stands.play(12, [departure(200, { estimated: '待公告' })]);
  expect(first(stands).groundPlan?.phase).toBe('停靠推估 · 時序待更新');
});

test('a delayed departure keeps its tug and crew', () => {
  const stands = openStands({ route });
  const row = departure(10);
  stands.play(5, [row]);
  first(stands).object.userData['serviceFleetPushReady'] = false;
  stands.play(200, [row]);
  expect(first(stands).groundPlan).toMatchObject({ phase: '牽引車派遣中（推估）', tug: true, marshal: true });
});

test('an aircraft that the board expected until now waits for a tug and a crew before its pushback', () => {
  const stands = openStands({ route });
  const row = departure(10, { remark: '準時ON TIME' });
  stands.play(600, [row]);
  const { userData } = first(stands).object;
  // left over from before a crew was needed
  Object.assign(userData, { serviceFleetPushReady: true, serviceCrewReady: true });
  const gone = { ...row, remark: '出發DEPARTED', completed: true, actual: clockAt(600) };
  const phaseAt = (second: number) => {
    stands.play(second, [gone]);
    return first(stands).groundPlan?.phase;
  };
  expect(phaseAt(602)).toBe('地勤人員派遣中（推估）');
  userData['serviceCrewReady'] = true;
  expect(phaseAt(605)).toBe('後推轉向推估');
});

const ON_ITS_WAY = { ...sample, distance: 200, reverse: false };
/** Times are in seconds after the board says that the aircraft has left its gate. */
test.each([
  ['reaches the runway after a long wait for its tug', 1300, 1900, atRunway, 1910],
  ['is stuck on the taxiway for 20 minutes', 100, 1299, ON_ITS_WAY, 1310],
  ['cannot leave its gate within half an hour', Infinity, 1799, ON_ITS_WAY, 1810],
])('after the board says that it has left, an aircraft stays until it %s', (_case, tugAt, lastSeenAt, end, goneAt) => {
  const stands = openStands({ route });
  const row = departure(10, { remark: '準時ON TIME' });
  stands.play(20, [row]);
  const gone = { ...row, remark: '出發DEPARTED', completed: true, actual: clockAt(20) };
  const { userData } = first(stands).object;
  userData['serviceFleetPushReady'] = false;
  current = ON_ITS_WAY;
  stands.play(20 + Math.min(tugAt, lastSeenAt), [gone]);
  userData['serviceFleetPushReady'] = tugAt < lastSeenAt;
  stands.play(20 + lastSeenAt, [gone]);
  expect(first(stands).groundHold).toBe(false);
  current = end;
  stands.play(20 + goneAt, [gone]);
  expect(stands.parked.size).toBe(0);
});

test.each([
  ['close by', 3, ['A5', 'A6']],
  ['over its stand', 20, ['A5']],
])('a parked aircraft is hidden only by a pushback across its stand, not by one %s', (_way, aside, seen) => {
  const stations = [station(0, 30, 0), station(aside, 31, 4), station(aside, 130, 100)];
  const near: DepartureSegments = [{ ...segments[0], stations }, segments[1]];
  vi.mocked(buildDepartureSegments).mockReturnValue({ segments: near, reason: null, station: null });
  const stands = openStands({ route, features: [gateAt('A5', 0), gateAt('A6', 40)] });
  stands.play(12, [departure(5), departure(1200, { gate: 'A6' })]);
  const visible = [...stands.parked.values()].filter(({ object }) => object.visible);
  expect(visible.map(({ flight }) => flight.gate)).toEqual(seen);
});

test.each([
  ['being pushed back', sample],
  ['taxiing', { ...sample, distance: 200, reverse: false }],
])('an aircraft %s stays while a reported one comes near, and fades out before they touch', (_case, underWay) => {
  const occupancy = createGroundOccupancy({ clear: () => true, clock: () => NOON });
  const corridor = { owner: 'flight:1', layout: aircraftFootprint('A320', [0, 60], [0, -1]) };
  let willTouch = false;
  const stands = openStands({ route, occupancy, isInReportedPath: () => willTouch });
  current = underWay;
  stands.play(6, [departure(5)]);
  const parked = first(stands);
  occupancy.track('received-corridors', () => [corridor]);
  stands.play(8, [departure(5)]);
  expect([parked.object.visible, parked.estimateEnded]).toEqual([true, undefined]);
  willTouch = true;
  stands.play(10, [departure(5)]);
  expect([parked.object.visible, parked.estimateEnded?.reason]).toEqual([true, 'in-the-way']);
  expect(parked.object.userData['serviceOpacity']).toBeLessThan(1);
});

test('of two departures with crossing routes, the second waits until the first has reached the runway', () => {
  const stands = openStands({ route });
  const rows = [departure(5), departure(8, { gate: 'A6' })];
  stands.play(12, rows);
  const phases = () => [...stands.parked.values()].map(({ groundPlan }) => groundPlan?.phase);
  expect(phases()).toEqual(['後推轉向推估', '滑行通道待命（推估）']);
  current = atRunway;
  stands.play(14, rows);
  expect(phases()).toEqual(['跑道前等待推估', '跑道前等待推估']);
});

test('the taxiway is cleared first for the departure that was due earlier', () => {
  let isFree = false;
  vi.mocked(createDepartureMotion).mockReturnValueOnce({ sample: () => (isFree ? atRunway : sample) });
  const stands = openStands({ route, features: [0, 100, 200].map((x) => gateAt(`A${5 + x / 100}`, x)) });
  const [under, late, early] = [departure(10), departure(14, { gate: 'A6' }), departure(12, { gate: 'A7' })];
  stands.play(5, [under, late]);
  const phases = () => [...stands.parked.values()].map(({ flight, groundPlan }) => [flight.gate, groundPlan?.phase]);
  stands.play(30, [under, late, early]);
  isFree = true;
  stands.play(32, [under, late, early]);
  expect(phases()).toEqual([
    ['A5', '跑道前等待推估'],
    ['A6', '滑行通道待命（推估）'],
    ['A7', '後推轉向推估'],
  ]);
});

test('a departure that fades out at the runway does not hide aircraft where it was pushed back', () => {
  const stands = openStands({ route, features: [gateAt('A5', 0), gateAt('A7', 0, { stand: [0, 110] })] });
  const left = departure(5);
  const stays = departure(1200, { gate: 'A7' });
  stands.play(6, [left]);
  current = atRunway;
  stands.play(20, [left, stays]);
  const isInSight = () => [...stands.parked.values()].some(({ gate, object }) => gate.ref === 'A7' && object.visible);
  expect(isInSight()).toBe(true);
  stands.play(22, [{ ...left, remark: '已起飛', completed: true, actual: clockAt(21) }, stays]);
  expect([isInSight(), first(stands).groundHold]).toEqual([true, true]);
});

test.each([
  ['taxiing behind the other', [200, 0], [900, 0], 300, false],
  ['coming towards it', [900, 0], [200, 0], 300, true],
  ['crossing its way, both in sight', [250, 400], [250, -400], 300, false],
  ['pushed into its way', [200, 0], [900, 0], 30, true],
  ['far away', [900, 900], [200, 900], 300, false],
] as const)('route conflict of two departures, one %s', (_case, from, to, pushedTo, conflict) => {
  const plan = (from: readonly [number, number], to: readonly [number, number], pushedTo: number) => {
    const way = (a: readonly [number, number], b: readonly [number, number]) => [station(...a, 0), station(...b, 100)];
    const back = way([from[0], pushedTo + 50], [from[0], pushedTo]);
    return {
      model: 'A320',
      segments: [
        { kind: 'pushback', stations: back, length: 100 },
        { kind: 'taxi', stations: way(from, to), length: 100 },
      ] as DepartureSegments,
    };
  };
  const [own, other] = [plan([0, 0], [500, 0], 500), plan(from, to, pushedTo)];
  expect(departurePlansConflict(own, other)).toBe(conflict);
  expect(departurePlansConflict(own, { ...other, distance: 250 })).toBe(false); // it has passed the conflict
});

test('aircraft keep their speed while models for new ones are built between frames', () => {
  const features = ['A5', 'A6', 'A7', 'A8'].map((ref, index) => gateAt(ref, 100 * index));
  const stands = openStands({ route, features });
  stands.play(8, [departure(5)]);
  const steps: number[] = [];
  vi.mocked(createDepartureMotion).mock.results.at(-1)!.value.sample = (dt: number) => {
    steps.push(dt);
    return current;
  };
  const rows = [departure(5), ...['A6', 'A7', 'A8'].map((gate) => departure(1500, { gate }))];
  let now = NOON + 8;
  const counts = new Set([stands.parked.size]);
  for (const walk = stands.syncInSlices(boardAt(now, rows), [], () => now); !walk.next().done; ) {
    now += 0.05;
    stands.update(now, []);
    counts.add(stands.parked.size);
  }
  expect([...counts, stands.parked.size]).toEqual([1, 2, 3, 4]);
  expect(steps.reduce((sum, dt) => sum + dt, 0)).toBeCloseTo(now - NOON - 8);
});

const songshan = { airport: 'RCSS', gate: '2', route_type: 'domestic', model: 'AT76' } as const;
const features = [{ id: 'STAND-2', kind: 'stand', ref: '2', center: [0, 0], route_types: ['domestic'] }] as never;

test('without a route, an aircraft is pushed straight back as far as there is room', () => {
  vi.mocked(buildDepartureSegments).mockReturnValue({
    segments: null,
    reason: 'invalid-route-envelope',
    station: null,
  });
  const stands = openStands({ icao: 'RCSS', features });
  const row = departure(10, songshan);
  stands.play(55, [row]);
  const parked = first(stands);
  expect(parked.pushDistance).toBe(16); // for an ATR 72
  expect(parked.object.position.z).toBeCloseTo(8);

  const wall = { ...parked.layout, bounds: { minX: -50, maxX: 50, minZ: 26, maxZ: 30 } } as Footprint;
  const polygon = [
    [-50, 26],
    [50, 26],
    [50, 30],
    [-50, 30],
  ] as const;
  const blocked = { ...wall, parts: [{ polygon, bounds: wall.bounds, minY: 0, maxY: 20 }] };
  parked.pushDistance = 16;
  for (let time = 56; time < 100; time++) stands.update(parked.syncedAt + time - 55, [blocked]);
  expect(parked.groundPlan?.phase).toBe('後推等待推估');
  expect(parked.object.position.z).toBeLessThan(13);

  parked.pushDistance = 0;
  stands.update(parked.syncedAt + 50, []);
  expect(parked.groundPlan?.phase).toBe('後推空間待確認（推估）');
});

test('at Kaohsiung, a stand without a departure route stays empty, and an estimate without progress ends', () => {
  const kaohsiung = {
    icao: 'RCKH',
    features: [{ ...(features[0] as object), max_aircraft: 'A321' }] as never,
  } as const;
  const row = departure(10, { ...songshan, airport: 'RCKH' });
  vi.mocked(buildDepartureSegments).mockReturnValue({
    segments: null,
    reason: 'invalid-route-envelope',
    station: null,
  });
  const closed = openStands({ ...kaohsiung, route });
  closed.play(5, [row]);
  expect([closed.parked.size, [...closed.states.values()][0].short]).toEqual([0, '暫無相容機位']);

  vi.mocked(buildDepartureSegments).mockReturnValue({ segments, reason: null, station: null });
  const stands = openStands({ ...kaohsiung, route });
  stands.play(15, [row]);
  const parked = first(stands);
  expect(parked.groundPlan?.phase).toBe('後推轉向推估');
  current = { ...sample, reverse: false, finished: true };
  stands.play(104, [row]);
  expect(parked.estimateEnded).toBeUndefined();
  stands.play(107, [row]);
  expect(parked.estimateEnded?.reason).toBe('runway-hold-ended');
  expect(parked.label.textContent).toBe('CI100 · 推估結束');
  stands.play(112, [row]);
  expect(stands.parked.size).toBe(0);
  stands.play(130, [row]);
  expect(stands.parked.size).toBe(0);
});

test('at Kaohsiung, departures use the current take-off direction, or the opposite one if no route leads there', () => {
  const { data } = openStands({ icao: 'RCKH' });
  const [nearest, west] = [
    { ...route, runway: 'nearest' },
    { ...route, runway: 'west' },
  ];
  let takeOffYaw: number | null = null;
  let isOpen = true;
  const preparation = createDeparturePreparation({
    data,
    standLayout: { clear: () => true, place: () => null },
    routes: {
      *departureRouteSteps(_layout, _model, yaw) {
        yield { phase: 'test' };
        return yaw === Math.PI ? (isOpen ? west : null) : nearest;
      },
    },
    aircraft: () => [],
    getTakeOffYaw: () => takeOffYaw,
    clock: () => 0,
  });
  function routeFrom(x: number) {
    const layout = { ...aircraftFootprint('A320', [x, 30], [0, -1]), yaw: Math.PI / 2, adjusted: false };
    for (let frame = 0; frame < 1000 && !preparation.findCheckedRoute('A320', layout); frame++) preparation.advance();
    return preparation.findCheckedRoute('A320', layout)?.value?.runway;
  }
  expect(routeFrom(0)).toBe('nearest');
  takeOffYaw = Math.PI;
  expect(routeFrom(0)).toBe('west');
  isOpen = false;
  expect(routeFrom(200)).toBe('nearest');
});

test('departures use the runway direction into the wind until a take-off in another direction is observed', () => {
  const asked: unknown[] = [];
  const runway = {
    id: 'R',
    kind: 'runway',
    name: '18/36',
    center: [500, 0],
    width: 60,
    points: [
      [500, -1500],
      [500, 1500],
    ],
  };
  const stands = openStands({
    features: [gateAt('A5', 0), gateAt('A6', 100), runway as never],
    wind: () => ({ x: 0, z: -1, speed: 12 }),
    routes: {
      locate: locateOnRoute,
      *departureRouteSteps(_layout, _model, ...takeOff) {
        asked.push(takeOff);
        yield { phase: 'test' };
        return route;
      },
    },
  });
  stands.play(2, [departure(60)]);
  const track = stands.data.meta.bearing + 90;
  const rolling = { track, altitude_m: 30, speed_kmh: 150, groundSamples: 2, flight_code: 'BR9' };
  const flights = [testAircraft({ ...rolling, position: [500, 5, -1200] })];
  stands.sync(boardAt(NOON + 3, [departure(60)]), flights, NOON + 3);
  stands.play(6, [departure(60), departure(60, { gate: 'A6' })]);
  expect(asked).toEqual([
    [Math.PI / 2, undefined],
    [expect.closeTo(-Math.PI / 2), '18'],
  ]);
});

test('at Kaohsiung, an aircraft waits until its best stand is checked, even if another one is checked earlier', () => {
  const stand = { ...(features[0] as object), max_aircraft: 'A321' };
  const stands = openStands({
    icao: 'RCKH',
    features: [
      { ...stand, id: 'STAND-1', ref: '1', center: [0, 30] },
      { ...stand, id: 'STAND-2', ref: '2', center: [200, 30] },
    ] as never,
    routes: {
      locate: locateOnRoute,
      *departureRouteSteps({ center }) {
        for (let step = 0; step < (center[0] === 0 ? 1000 : 1); step++) yield { phase: 'test' };
        return route;
      },
    },
  });
  stands.play(30, [departure(1200, { ...songshan, airport: 'RCKH' })]);
  expect(first(stands).gate.ref).toBe('1');
});

test('at Kaohsiung, no aircraft is parked beside the departure route of another one', () => {
  const standAt = (ref: string, center: readonly [number, number]) => ({
    ...(features[0] as object),
    max_aircraft: 'A321',
    id: `STAND-${ref}`,
    ref,
    center,
  });
  const stands = openStands({
    icao: 'RCKH',
    features: [standAt('1', [0, 30]), standAt('2', [0, 130]), standAt('3', [200, -100])] as never,
    route,
  });
  const row = { ...songshan, airport: 'RCKH' } as const;
  stands.play(30, [departure(1200, row), departure(1500, { ...row, gate: 'A6', code: 'CI200' })]);
  expect([...stands.parked.values()].map(({ gate }) => gate.ref)).toEqual(['1', '3']);
});

test('at Songshan, an estimate that has left its stand ends where it touches a reported aircraft', () => {
  const stands = openStands({ icao: 'RCSS', features, route });
  const row = departure(10, songshan);
  stands.play(8, [row]);
  const parked = first(stands);
  stands.update(parked.syncedAt + 1, [parked.layout]);
  expect(parked.estimateEnded).toBeUndefined(); // at its stand, it stays
  stands.play(12, [row]);
  expect(parked.groundPlan?.phase).toBe('後推轉向推估');
  stands.update(parked.syncedAt + 1, [aircraftFootprint('AT76', [0, 60], [0, -1])]);
  expect(parked.estimateEnded?.reason).toBe('in-the-way');
  stands.play(20, [row]);
  expect(stands.parked.size).toBe(0);
});
