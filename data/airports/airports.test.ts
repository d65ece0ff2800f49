import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, test } from 'vitest';
import { runwaysOf, thresholdDisplacement } from '../../app/src/aircraft/motion/runway/runways';
import { rectangleAlong } from '../../app/src/aircraft/placement/ground-obstacles';
import { SCENE_CAPABILITIES } from '../../app/src/airports/facts';
import type { TaichungSceneData } from '../../app/src/airports/taichung/build-taichung';
import { buildTaoyuan } from '../../app/src/airports/taoyuan/build-taoyuan';
import { AIRPORT_CODES, type AirportCode } from '../../app/src/core/capabilities';
import { distance, pointInPolygon } from '../../app/src/core/plan';
import { type AirportSceneData, loadAirportSceneData } from '../../app/src/scene/contracts/scene-data';
import { REPOSITORY } from '../lib/sources';
import { runSteps } from '../lib/steps';
import { steps } from '../steps';
import { UNCONFIRMED } from './airfield';
import { airportStepNames } from './airports-step';
import { checkGates } from './gate-check';
import { kaohsiungReferencedTaxiways } from './kaohsiung/taxiways';
import { standSteps } from './stands-step';
import { placeTaoyuanGates } from './taoyuan/gates';
import { readTaoyuanTaxiways } from './taoyuan/taxiways';

const airports = new Map<AirportCode, AirportSceneData>();

beforeAll(async () => {
  await runSteps(steps, { only: airportStepNames(...AIRPORT_CODES) });
  for (const icao of AIRPORT_CODES) {
    const text = readFileSync(join(REPOSITORY, 'build/packages', icao, 'airport.json'), 'utf8');
    airports.set(icao, JSON.parse(text));
  }
});

// Features that the pages look up by id, besides gates.
const IDS: Record<AirportCode, string[]> = {
  RCTP: [
    ...['T1', 'T2', 'T3', 'T3N', 'T3S', 'TOWER', 'MFB', 'A', 'B', 'C', 'D', 'RWY-05L', 'RWY-05R'],
    ...['T1-LINK-A', 'T1-LINK-B', 'T3-LINK-N', 'T3-LINK-S', 'T2-NORTH-OBSERVATION-LOWER', 'PARK-395947062'],
    ...[758856658, 758856660, 758856661, 758856662, 758856663, 256728260, 618029527].map((way) => `OSM-${way}`),
    ...[1222881669, 1222882827, 1222882830, 1222882831, 1222882832, 429086433, 285658185].map((way) => `OSM-${way}`),
    ...['GATE-A1', 'GATE-A9', 'GATE-B9', 'GATE-C10', 'GATE-D10', 'GATE-D11', 'GATE-D18', 'GATE-S01', 'GATE-S08'],
  ],
  RCSS: [
    ...['T1', 'T2', 'TOWER', 'CAA', 'AIRBASE', 'TENNIS', 'MIRAMAR', 'P1', 'P2', 'P3', 'RWY-10'],
    ...['STAND-3A', 'STAND-3B', 'STAND-9', 'STAND-12'],
  ],
  RCKH: [
    ...['INT', 'DOM', 'DEPARTURE-ROAD', 'WORKS-119613298', 'PARKING-OSM-119613280', 'RWY-09-27', 'STAND-D1'],
    ...[350949403, 350949405, 526614742, 526614743, 526614961, 527699045].map((way) => `FACILITY-${way}`),
    ...[4, 5, 6, 7, 8, 12, 13, 14, 15, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31, 32, 33, 34, 35, 36].map(standId),
    ...[511, 512, 516, 522, 526, 527].map(standId),
  ],
  RCMQ: ['RCMQ-DOM', 'RCMQ-RWY'],
};

function standId(ref: number): string {
  return `STAND-${ref}`;
}

describe.each(AIRPORT_CODES)('%s', (icao) => {
  test('passes the checks of its page, and has every id that the page looks up exactly once', async () => {
    const data = airports.get(icao)!;
    const load = async (url: string) => (url.startsWith('/api/airport?') ? data : {});
    await expect(loadAirportSceneData(SCENE_CAPABILITIES[icao], load)).resolves.toBeDefined();

    const ids = data.features.map(({ id }) => id);
    expect(ids.filter((id, index) => ids.indexOf(id) !== index)).toEqual([]);
    expect(IDS[icao].filter((id) => !ids.includes(id))).toEqual([]);
    for (const list of ['taxiways', 'aprons', 'stands', 'bridges', 'roads', 'context', 'sources'] as const) {
      if (icao === 'RCKH' && list === 'context') continue; // the page has these buildings in its code
      if (icao === 'RCMQ' && list === 'bridges') continue; // the page builds its own boarding bridges
      expect(data[list].length, list).toBeGreaterThan(0);
    }
  });
});

// Lists that only this airport's page reads.
const OWN_LISTS: Partial<Record<AirportCode, string[]>> = {
  RCSS: [
    'parking',
    'waterSurface',
    'terrainSurface',
    'forecourt.parking',
    'taxiwaySurface.pavement',
    'city_parks',
    'city_landmarks',
    'terrainElevation.heights',
  ],
  RCKH: ['parking', 'waterSurface'],
  RCMQ: ['taxiway_control_points'],
};

test.each(Object.entries(OWN_LISTS))('%s has the lists that only its page reads', (icao, lists) => {
  for (const path of lists) {
    const list = path
      .split('.')
      .reduce<unknown>((part, key) => (part as Record<string, unknown>)[key], airports.get(icao as AirportCode));
    expect((list as unknown[]).length, path).toBeGreaterThan(0);
  }
});

test("Taoyuan's page builds from the data, all surfaces exist, and the response stays small", () => {
  const data = airports.get('RCTP')!;
  const core = { ...data, context: [] };
  const { terrain, aprons, plannedAprons, taxiways, roads, parkingAisles, landcover } = data.surfaceLayout!;
  for (const surface of [terrain, aprons, plannedAprons, taxiways, roads, parkingAisles, landcover]) {
    expect(surface.length).toBeGreaterThan(0);
  }
  expect(data.parking.map(({ name }) => name)).toEqual(['1號停車場', '2號停車場', '3號停車場', '4號停車場']);
  expect(JSON.stringify(core).length).toBeLessThan(3e6);

  const model = buildTaoyuan(core);
  for (const id of ['T1', 'T2', 'T3', 'TOWER', 'GATE-A1', 'RWY-05L']) {
    expect(model.features.has(id), id).toBe(true);
  }
});

test('Kaohsiung has the taxiways that its routes refer to, with points at the right indices', () => {
  const { taxiways } = airports.get('RCKH')!;
  const byId = new Map(taxiways.map((taxiway) => [taxiway.id, taxiway]));
  for (const { id, nodes, ref, width } of kaohsiungReferencedTaxiways) {
    const taxiway = byId.get(id)!;
    expect(taxiway, id).toMatchObject({ ...(ref && { ref }), ...(width && { width }) });
    const near = nodes.filter(([index]) => index <= nodes[0][0] + 1);
    expect(near.map(([index]) => taxiway.points[index])).toEqual(near.map(([, x, z]) => [x, z]));
  }
  expect(byId.get('TWY-OSM-102244714')!.points.length).toBeGreaterThan(10);
  expect(taxiways.filter(({ current_status }) => current_status === UNCONFIRMED)).toHaveLength(1);
});

test("no taxiway mark lies on Taichung's runway", () => {
  const { features, taxiway_control_points: marks = [] } = airports.get('RCMQ') as TaichungSceneData;
  const { points, width } = features.find(({ id }) => id === 'RCMQ-RWY')!;
  const runway = rectangleAlong(points![0], points![1], width! / 2);
  expect(marks.filter(({ center: [x, z] }) => pointInPolygon(runway, x, z))).toEqual([]);
});

test('arrivals at Kaohsiung touch down beyond the painted thresholds', () => {
  const [runway] = runwaysOf(airports.get('RCKH')!);
  const painted = runway.thresholds!.map(({ point }, end) => distance(runway.points[end], point));
  expect([thresholdDisplacement(runway, true), thresholdDisplacement(runway, false)]).toEqual(
    painted.map((metres) => expect.closeTo(metres, 0)),
  );
});

test('reports a gate that is too narrow for its aircraft', () => {
  const data = airports.get('RCTP')!;
  const { occupiedStands } = placeTaoyuanGates(readTaoyuanTaxiways());
  const wrong = occupiedStands.map((entry) => (entry.gate.ref === 'A4' ? { ...entry, largest: 'A388' } : entry));
  expect(checkGates(data, wrong, [], null).faults.join()).toContain('A4: touches the aircraft of a neighbour');
});

test("aircraft can use every stand, and the check runs again after changes to the apron's rules", async () => {
  await runSteps(steps, { only: standSteps.map(({ name }) => name) });
  for (const { inputs } of standSteps) expect(inputs).toContain('app/src/ground/services/service-spots.ts');
});
