// @vitest-environment happy-dom
import { Group, PerspectiveCamera } from 'three';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { serviceActorFootprint } from '../../../app/src/aircraft/motion/ground/pushback-crew';
import { footprintsOverlap } from '../../../app/src/aircraft/placement/ground-obstacles';
import { aircraftFootprintOf } from '../../../app/src/aircraft/placement/model-placement';
import { buildTaichung, type TaichungSceneData } from '../../../app/src/airports/taichung/build-taichung';
import type { TaichungSurroundingsData } from '../../../app/src/airports/taichung/surroundings/data';
import type { OfficialDisplayRow, OfficialDisplaySchedule } from '../../../app/src/flights/schedule-payload';
import { createOrientedBox, setOrientedBox } from '../../../app/src/ground/routing/boxes';
import {
  registerServiceStructuresInSlices,
  serviceStructuresFor,
} from '../../../app/src/ground/routing/static-collision';
import { advanceFrames } from '../../../app/src/runtime/page/frame-time.fixture';
import { finishNow, withoutPauses } from '../../../app/src/scene/blocks/geometry/sliced-build';
import { openTestSelection } from '../../../app/src/scene/selection/entity-selection.fixture';
import type { ObservationPosition } from '../../../app/src/simulation/observations/layer';
import { createSurfaceIndex } from '../../../app/src/simulation/observations/surfaces';
import {
  boardOf,
  boardRow,
  findElement,
  openTaichungPage,
  unixTimeAt,
} from '../../../app/src/simulation/taichung-page.fixture';
import { apronJoinPolygons } from '../../../app/src/simulation/timetable/apron-join';
import { buildRunwayPaths } from '../../../app/src/simulation/timetable/runway-paths';
import { PHASE } from '../../../app/src/simulation/timetable/simulation-state';
import { createTaichungSimulationInSlices } from '../../../app/src/simulation/timetable/taichung-simulation';
import { createScheduleResponse } from '../../../host/world/responses/schedules';
import { buildTaichungData } from '../../airports/taichung/taichung';
import { paveLargestApronGap } from './apron-join';
import { buildTaichungSurroundingsData } from './step';

const createTaichungSimulation = withoutPauses(createTaichungSimulationInSlices);
const registerServiceStructures = withoutPauses(registerServiceStructuresInSlices);

const NOON = unixTimeAt('12:00:00');
const UNDER_WAY = [
  PHASE.pushback,
  PHASE.taxiOut,
  PHASE.hold,
  PHASE.roll,
  PHASE.approach,
  PHASE.rollout,
  PHASE.taxiIn,
] as string[];
let data: TaichungSceneData;
let context: TaichungSurroundingsData;

beforeAll(() => {
  data = buildTaichungData().data;
  context = { ...buildTaichungSurroundingsData(data), buildings: [], landcover: [] };
  registerServiceStructures(data, buildTaichung(data, { surroundings: context }).groups.buildings);
});
beforeEach(openTaichungPage);

function open(rows: OfficialDisplayRow[], start: number, { prepared = true } = {}) {
  const world = { now: start, rows, observed: [] as ObservationPosition[] };
  const simulation = createTaichungSimulation({
    data,
    context,
    group: new Group(),
    camera: new PerspectiveCamera(),
    selectEntity: (kind, id) => selection.selectEntity(kind, id),
    getBoard: () => boardOf(world.rows, world.now),
    getObserved: () => world.observed,
    now: () => world.now,
    clock: () => 0,
  });
  const selection = openTestSelection(simulation.entitySources);
  const select = (id = 'RCMQ-SIM') => selection.selectEntity('taichung-simulation', id);
  if (prepared) finishNow(simulation.prepareInSlices());
  function step(dt: number): void {
    world.now += dt;
    simulation.update(dt);
    selection.update(world.now * 1000);
  }
  /** Runs the page with frames of different lengths, as a browser does. */
  function play(seconds: number, look = () => {}): void {
    for (let frame = 0, end = world.now + seconds; world.now < end; frame++) {
      step([0.1, 0.05, 0.08][frame % 3]);
      look();
    }
  }
  return { world, simulation, select, step, play };
}

test.each(['A320', 'B738', 'AT76'])(
  'an %s lands, is served, and another one departs, always on pavement and with a full ground crew',
  (model) => {
    const rows = [
      boardRow({ model }),
      boardRow({ model, flight_display: 'AE762', direction: 'departure', scheduled_clock: '13:10' }),
    ];
    const { world, simulation, play } = open(rows, NOON - 60);
    const { services } = simulation;
    const surface = createSurfaceIndex(data, context);
    const crewByPhase = new Map<string, Set<string>>();
    const faults = new Set<string>();
    const wheelsAt: number[] = [];
    let wasOnGround = false;
    let frame = 0;

    play(75 * 60, () => {
      const aircraft = simulation.model;
      if (!aircraft || frame++ % 3) return;
      const [{ phase = '', ground = false }] = simulation.followCandidates();
      if (ground !== wasOnGround) wheelsAt.push(world.now - NOON);
      wasOnGround = ground;
      const crew = crewByPhase.get(phase) ?? crewByPhase.set(phase, new Set()).get(phase)!;
      for (const [key, { visible, parent }] of Object.entries(services.objects))
        if (visible && parent === services.root) crew.add(key);
      if (services.tow.visible) crew.add('bar');
      if (!ground) return;
      const { position, rotation, userData } = aircraft;
      const footprint = aircraftFootprintOf(aircraft);
      if (!footprint.wheels.every(surface))
        faults.add(
          `off the paving at ${Math.round(position.x / 20) * 20},${Math.round(position.z / 20) * 20} ${phase}`,
        );
      const outline = setOrientedBox(
        createOrientedBox(),
        [position.x, position.z],
        rotation.y,
        userData.profile.length / 2,
        userData.profile.span / 2,
      );
      if (!serviceStructuresFor(data)!.clear(outline, userData.profile.height)) faults.add(`in a building: ${phase}`);
      for (const { object, kind } of services.retirement.records) {
        const body = {
          point: [object.position.x, object.position.z] as [number, number],
          yaw: object.rotation.y,
          kind,
        };
        if (phase === '機坪滑行・前往跑道' && footprintsOverlap(footprint, serviceActorFootprint(body)))
          faults.add(`runs over ${kind}`);
      }
    });

    expect([...faults]).toEqual([]);
    expect(wheelsAt[0]).toBeCloseTo(0, 0);
    expect(wheelsAt.at(-1)).toBeCloseTo(70 * 60, 0); // so it has not had to wait for its crew
    const crewAt = (phase: string) => [...crewByPhase.get(phase)!].sort().join(' ');
    expect(crewAt('離開跑道・滑行至機坪')).toBe('baggage fuel marshal');
    expect(crewAt('機坪停妥・到站地勤')).toBe('baggage fuel marshal');
    expect(crewAt('地勤整備・裝卸行李')).toBe('baggage fuel left marshal right');
    expect(crewAt('後推・翼尖監護')).toBe('bar left marshal right tug');
    expect(crewAt('地勤敬禮放行（模型推估）')).toBe('marshal right');
    expect([simulation.model, services.ready]).toEqual([null, true]);
  },
);

test('an observed aircraft nearby hides and stops the flight, and one with the same callsign ends it', () => {
  const { world, simulation, select, play } = open([boardRow()], NOON + 200);
  play(2);
  select();
  findElement('[data-sim-follow]').click(); // stops following
  const { elapsed } = simulation;
  const row = { id: '899001', observed_at: world.now, latitude: 24.26, longitude: 120.62 };
  world.observed = [{ row, position: [simulation.model!.position.x + 150, 0, simulation.model!.position.z] }];
  play(5);
  expect([simulation.elapsed, simulation.followPosition()]).toEqual([elapsed, null]);
  expect(simulation.operationsSnapshot()).toMatchObject({ message: '實際航機通行中', arrival: [], ground: [] });
  expect(findElement('[data-sim-follow]').textContent).toBe('位置待更新');

  world.observed = [];
  play(1);
  expect(simulation.elapsed - elapsed).toBeCloseTo(1, 0);
  world.observed = [{ row: { ...row, callsign: 'MDA761' }, position: null }];
  play(2);
  expect([simulation.model, findElement('#detail').hidden]).toEqual([null, true]);
});

test('a departure that is hidden by an observed parked aircraft does not block the next arrival', () => {
  const leaving = boardRow({ flight_display: 'B78635', direction: 'departure', model: 'AT76' });
  const { world, simulation, play } = open([leaving], NOON - 970);
  play(20);
  expect(simulation.followCandidates()).toMatchObject([{ phase: PHASE.turnaround }]);
  const { x, z } = simulation.model!.position;
  const row = { id: '899001', observed_at: world.now, latitude: 24.26, longitude: 120.62 };
  world.observed = [{ row, position: [x + 40, 0, z] }];
  play(60);
  world.rows = [{ ...leaving, status_display: '已飛' }, boardRow({ scheduled_clock: '11:50' })];
  play(350);
  expect(simulation.name()).toBe('AE761 · 模擬');
});

test.each([
  [PHASE.hook, false],
  [PHASE.pushback, true],
])('when the board says that a departure has left, and its phase is %s, it goes on: %s', (phase, goesOn) => {
  const leaving = boardRow({ direction: 'departure', model: 'AT76' });
  const { world, simulation, play } = open([leaving], NOON - 970);
  for (let second = 0; second < 90 && simulation.followCandidates()[0]?.phase !== phase; second++) play(1);
  expect(simulation.followCandidates()).toMatchObject([{ phase }]);
  world.rows = [{ ...leaving, status_display: '已飛' }];
  play(30);
  expect(simulation.model !== null).toBe(goesOn);
});

test.each([
  ['departure', -1000],
  ['arrival', -60],
] as const)('the %s looks the same at one frame a second as at a smooth frame rate', (direction, from) => {
  const progressAt = (frameS: number) => {
    const { simulation, step } = open([boardRow({ direction, model: 'AT76' })], NOON + from);
    advanceFrames(300, frameS, step);
    return simulation.elapsed;
  };
  const smooth = progressAt(1 / 30);
  expect(smooth).toBeGreaterThan(270);
  expect(Math.abs(progressAt(1) - smooth)).toBeLessThan(2);
});

test('after the page was hidden during an approach, the aircraft is where the timetable has it, and its card is still open', () => {
  const { world, simulation, select, play } = open([boardRow()], NOON - 30);
  play(5);
  select();
  const { elapsed } = simulation;
  expect(simulation.model!.position.y).toBeGreaterThan(50);
  world.now += 300;
  simulation.update(0);
  expect(simulation.elapsed - elapsed).toBeCloseTo(300, 0);
  expect(simulation.model!.position.y).toBeLessThan(10);
  expect(findElement('#detail').hidden).toBe(false);
});

test('after the page was hidden while a crew worked, the next flight is at its stand without waiting for the old crew', () => {
  const rows = [boardRow(), boardRow({ flight_display: 'B78635', direction: 'departure', scheduled_clock: '13:10' })];
  const { world, simulation, play } = open(rows, NOON + 400);
  play(600);
  expect(simulation.name()).toBe('AE761 · 模擬');
  world.now += 2300;
  play(5);
  expect(simulation.name()).toBe('B78635 · 模擬');
});

test("an arrival replaces a parked departure, and cards and bar name each flight's other airport", () => {
  const leaving = { direction: 'departure', origin_display: '臺中', destination_display: '<b>澎湖</b>' } as const;
  const rows = [boardRow(), boardRow({ ...leaving, flight_display: 'B78635', scheduled_clock: '12:30' })];
  const { simulation, select, play } = open(rows, NOON - 60);
  play(5);
  expect(simulation.name()).toBe('B78635 · 模擬');
  play(25);
  expect(simulation.name()).toBe('AE761 · 模擬');

  const { arrival, departure } = simulation.operationsSnapshot();
  expect([arrival[0].route, departure[0].route]).toEqual(['來自 金門', '前往 <b>澎湖</b>']);
  select(departure[0].key);
  expect(findElement('#detail').textContent).toContain('前往 <b>澎湖</b> · 表定 12:30');
  expect(findElement('[data-sim-follow]')).toBeNull();
  select();
  expect(findElement('#detail').textContent).toMatch(/降落進場\s*來自 金門/);
});

test('an aircraft that waits on the runway takes off, although another one is taxiing in', () => {
  const leaving = boardRow({ direction: 'departure' });
  const { world, simulation, play } = open([leaving], NOON - 60);
  play(5);
  world.rows = [boardRow({ flight_display: 'AE762', scheduled_clock: '11:57' }), leaving];
  play(45);
  expect(simulation.followCandidates()).toMatchObject([{ label: 'AE761 · 模擬', phase: '起飛滑跑' }]);
});

test.each([true, false])(
  'a departure with known routes (%s) is where the timetable has it, and one that had to wait starts with its loading',
  (prepared) => {
    const { simulation, play } = open([boardRow({ direction: 'departure', model: 'A320' })], NOON - 300, { prepared });
    play(130);
    const [{ phase }] = simulation.followCandidates();
    expect(phase).toBe(prepared ? '機坪滑行・前往跑道' : '後推・翼尖監護');
  },
);

test('no aircraft disappears on its way, whenever the page is opened', () => {
  const boardAt = (now: number) => (createScheduleResponse('RCMQ', now, false) as OfficialDisplaySchedule).rows;
  const faults: string[] = [];
  const phases = new Set<string>();
  for (let opening = 0; opening < 30; opening++) {
    const start = unixTimeAt('07:00:00') + opening * 1820;
    const { world, simulation, play } = open(boardAt(start), start);
    let shown = { name: '', phase: '' };
    for (let minute = 0; minute < 15; minute++) {
      world.rows = boardAt(world.now);
      play(60, () => {
        const [candidate] = simulation.followCandidates();
        const name = simulation.model ? simulation.name() : '';
        if (name !== shown.name && UNDER_WAY.includes(shown.phase))
          faults.push(`${opening}: ${shown.name} ${shown.phase}`);
        shown = { name, phase: candidate?.phase ?? '' };
        phases.add(shown.phase);
      });
    }
    simulation.dispose();
  }
  expect(faults).toEqual([]);
  expect([...phases]).toEqual(expect.arrayContaining(UNDER_WAY));
});

test('rejects missing routes and routes that leave the runway too early, and joins the aprons as the map data does', () => {
  expect(() => buildRunwayPaths(data, { taxiways: context.taxiways.slice(1) })).toThrow(
    'Missing reviewed taxiway 1468130608:0',
  );
  const early = buildRunwayPaths(data, context)['36'].at(340);
  const taxiways = context.taxiways.map((way) =>
    way.id === '491706498:0' ? { ...way, points: [early, ...way.points] } : way,
  );
  expect(() => buildRunwayPaths(data, { taxiways })).toThrow('Runway exit too close to the threshold');
  expect(paveLargestApronGap(data)).toEqual(apronJoinPolygons);
});
