import { expect, test } from 'vitest';
import { normalizeModelDesignator, resolveRunwayAircraftModel } from './aircraft-model';
import { runwayGeometry } from './geometry';
import { classifyRunwayMovements } from './movements';

const NOW = 1_773_030_000; // noon in Taipei, 2026-03-09
const COURSE = { RCTP: 53, RCSS: 95, RCKH: 92, RCMQ: 177 }; // heading for each runway's first name

type Icao = keyof typeof runwayGeometry;
/**
 * Returns a position on a runway or its extension, `along` metres after its start. `towards` is the end to which the
 * aircraft moves.
 */
function spot(icao: Icao, index: number, along: number, { towards = 0, cross = 0, y = 5 } = {}) {
  const { points } = runwayGeometry[icao].runways[index]!;
  const [end, start] = towards === 0 ? points : [points[1], points[0]];
  const length = Math.hypot(end[0] - start[0], end[1] - start[1]);
  const u = [(end[0] - start[0]) / length, (end[1] - start[1]) / length] as const;
  return [start[0] + u[0] * along - u[1] * cross, y, start[1] + u[1] * along + u[0] * cross];
}

const aircraft = (fields: object) => ({
  id: 'a',
  callsign: 'CAL1',
  observed_at: NOW - 2,
  position: spot('RCTP', 0, 1000),
  track: 57,
  speed_kmh: 120,
  altitude_m: 30,
  vertical_rate: 0,
  on_ground: true,
  samples: [],
  ...fields,
});
const flew = [{ observed_at: NOW - 90, on_ground: false, position: [0, 80, 0] }];
const stood = [{ observed_at: NOW - 90, on_ground: true, position: [0, 5, 0] }];
const snapshot = (list: unknown[], fields = {}) => ({
  airport: 'RCTP',
  status: 'live',
  snapshot_at: NOW - 3,
  aircraft: list,
  ...fields,
});
const first = (list: unknown[], fields = {}) => classifyRunwayMovements('RCTP', snapshot(list, fields), NOW)[0]!;

test.each([
  ['rolls after a flight', { speed_kmh: 60, samples: flew }, '落地滑跑', 'arrival'],
  ['rolls slowly from the ground', { speed_kmh: 60, samples: stood }, '跑道位置觀測', 'unknown'],
  ['rolls fast from the ground', { samples: stood }, '起飛滑跑', 'departure'],
  [
    'rolls fast, but is to arrive',
    { samples: stood, schedule_candidates: [{ kind: 'arrival' }] },
    '跑道位置觀測',
    'unknown',
  ],
  ['taxies', { speed_kmh: 30, samples: flew }, undefined, undefined],
  ['crosses the axis', { track: 57 + 13, samples: flew }, undefined, undefined],
  [
    'climbs away',
    { on_ground: false, speed_kmh: 280, vertical_rate: 1500, altitude_m: 200, samples: stood },
    '離地爬升',
    'departure',
  ],
  [
    'comes in',
    {
      on_ground: false,
      speed_kmh: 260,
      vertical_rate: -700,
      altitude_m: 300,
      position: spot('RCTP', 0, -5000, { y: 260 }),
    },
    '進場降落',
    'arrival',
  ],
  ['passes low and level', { on_ground: false, speed_kmh: 200 }, '跑道位置觀測', 'unknown'],
  [
    'floats after its descent',
    {
      on_ground: false,
      speed_kmh: 230,
      samples: [
        {
          observed_at: NOW - 20,
          on_ground: false,
          vertical_rate: -700,
          track: 57,
          position: spot('RCTP', 0, -900, { y: 50 }),
        },
      ],
    },
    '跑道位置觀測',
    'arrival',
  ],
])('classifies an aircraft that %s', (_, fields, phase, kind) => {
  const { movement } = first([aircraft(fields)]);
  expect([movement?.phase, movement?.kind]).toEqual([phase, kind]);
});

test.each([
  ['RCTP', COURSE.RCTP, '05L'],
  ['RCSS', COURSE.RCSS, '10'],
  ['RCKH', COURSE.RCKH, '09'],
  ['RCMQ', COURSE.RCMQ, '18'],
] as const)("names the runway of %s by the aircraft's track, not by the order of its points", (icao, track, end) => {
  const rolling = aircraft({ position: spot(icao, 0, 1000), track, samples: flew });
  const back = aircraft({ ...rolling, track: track + 180 });
  const nameOf = (one: object) =>
    classifyRunwayMovements(icao, { ...snapshot([one]), airport: icao }, NOW)[0]!.movement?.runway;
  expect(nameOf(rolling)).toBe(end);
  expect(nameOf(back)).not.toBe(end);
});

test('shows no aircraft for a conflict, prefers a roll to a climb, and the newer of two reports', () => {
  const landing = aircraft({ id: 'landing', samples: flew });
  const starting = aircraft({ id: 'starting', samples: stood });
  const climbing = aircraft({
    id: 'climbing',
    on_ground: false,
    speed_kmh: 280,
    vertical_rate: 1500,
    samples: stood,
  });
  expect(first([landing, starting])).toMatchObject({ ambiguous: true, movement: undefined, arrival: [] });
  expect(first([climbing, landing])).toMatchObject({ ambiguous: false, arrival: [{ id: 'landing' }] });
  expect(first([{ ...landing, id: 'old', observed_at: NOW - 9 }, landing]).movement!.id).toBe('landing');
});

test.each([
  ['50 s old', { snapshot_at: NOW - 50 }],
  ['of another airport', { airport: 'RCSS' }],
  ['simulated', { mode: 'simulation' }],
  ['a fixture', { sample_kind: 'synthetic-fixture' }],
  ['empty and yet full', { status: 'empty' }],
  ['without a list', { aircraft: 'none' }],
])('ignores a snapshot that is %s', (_, fields) => {
  expect(first([aircraft({ samples: flew })], fields)).toMatchObject({ fresh: false, movement: undefined });
});

test('skips only invalid and simulated aircraft', () => {
  const good = aircraft({ id: 'good', samples: flew });
  const bad = [null, 7, { ...good, position: null }, { ...good, track: 'east' }, { ...good, simulated: true }];
  const late = { ...good, id: 'late', observed_at: NOW - 45 };
  expect(first([...bad, late, good]).movement!.id).toBe('good');
});

test.each([
  ['A321', 'A321'],
  ['Boeing 787-9', '787-9'],
  ['atr 72-600', 'ATR 72-600'],
  ['DH8D', 'DH8D'],
  ['A321NEO', ''],
  ['未提供', ''],
])('normalizes the type %j to %j', (text, designator) => {
  expect(normalizeModelDesignator(text)).toBe(designator);
});

test('takes the type from the schedule only if exactly one flight of today matches', () => {
  const row = {
    source: 'tdx',
    airport: 'RCTP',
    date: '2026-03-09',
    service_date_verified: true,
    kind: 'arrival',
    service_id: 's1',
    model: 'A333',
  };
  const modelAt = (now: number, ...rows: object[]) =>
    resolveRunwayAircraftModel({ schedule_candidates: rows }, 'RCTP', 'arrival', now).model;
  const model = (...rows: object[]) => modelAt(NOW, ...rows);
  expect(model(row, { ...row, kind: 'departure', model: 'A321' })).toBe('A333');
  expect(model(row, { ...row, service_id: 's2' })).toBe('');
  expect(model({ ...row, date: '2026-03-08' })).toBe('');
  const late = { ...row, scheduled: '2026-03-09T23:50:00+08:00', estimated: '2026-03-10T00:10:00+08:00' };
  const tonight = {
    ...row,
    service_id: 's2',
    date: '2026-03-10',
    scheduled: '2026-03-10T23:50:00+08:00',
    model: 'A321',
  };
  expect(modelAt(Date.parse(late.estimated) / 1000, late, tonight)).toBe('A333');
});
