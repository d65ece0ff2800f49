/*
 * Tests what the Kaohsiung page shows around observed traffic: the ground cycle, context aircraft,
 * runway demonstration, schedule estimates and parking tool. The airport and its cycle plan are
 * built once, while `openPage` gives each test a new DOM and a `world` of time, observed aircraft
 * and occupied areas. Tests change `world`, then call `play`, which advances the clock in fixed
 * steps and updates the page and the selection. Results are read from the objects and from the
 * texts on the page.
 */
import { Window } from 'happy-dom';
import { Group, type Mesh, PerspectiveCamera } from 'three';
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { aircraftFootprint, type Footprint } from '../../../app/src/aircraft/placement/footprints';
import { footprintsOverlap } from '../../../app/src/aircraft/placement/ground-obstacles';
import { parseTaipeiTime } from '../../../app/src/core/taipei-time';
import type { SchedulePayload, ScheduleRow } from '../../../app/src/flights/schedule-payload';
import { createKaohsiungApronContext } from '../../../app/src/ground/kaohsiung/context/apron-context';
import type { ObservedFlight } from '../../../app/src/ground/kaohsiung/context/context-options';
import { groundCycleStageNames } from '../../../app/src/ground/kaohsiung/cycle/stages';
import { createKaohsiungParkingPreview } from '../../../app/src/ground/kaohsiung/parking-preview';
import type { EntitySource } from '../../../app/src/scene/contracts/entity';
import { openTestSelection } from '../../../app/src/scene/selection/entity-selection.fixture';
import { createScheduleApronEstimates } from '../../../app/src/traffic/stands/schedule-apron-estimates';
import { buildKaohsiungWithRoutes, type KaohsiungWithRoutes } from './apron';
import { planGroundCycle } from './ground-cycle';
import { buildKaohsiungData } from './kaohsiung';

/**
 * The time at which each page starts, in seconds: `play` adds `STEP_S` to it, and the selection
 * gets it times 1000. It equals `fetched_at` in `boardOf`, so a schedule is new when its page
 * opens.
 */
const TEN = parseTaipeiTime('2026-12-30T10:00:00');
const STEP_S = 0.1;

let apron: KaohsiungWithRoutes;
let cycleFile: unknown;
beforeAll(() => {
  apron = buildKaohsiungWithRoutes(buildKaohsiungData().data);
  // The round trip through JSON leaves only what a file can hold, so the page gets plain data
  // instead of the planner's own objects.
  cycleFile = JSON.parse(JSON.stringify(planGroundCycle(apron)));
});

/**
 * Fields in `more` come last and replace the defaults. This is how a test turns the row into an
 * arrival.
 */
const departure = (code: string, clock: string, more: ScheduleRow = {}): ScheduleRow => ({
  airport: 'RCKH',
  kind: 'departure',
  date: '2026-12-30',
  code,
  model: 'A320',
  scheduled: `2026-12-30T${clock}:00`,
  scheduled_clock: clock,
  ...more,
});
const boardOf = (services: ScheduleRow[], status: SchedulePayload['status'] = 'live'): SchedulePayload => ({
  airport: 'RCKH',
  status,
  service_date_verified: true,
  fetched_at: '2026-12-30T10:00:00',
  services,
});

/**
 * Opens a page in a new window. Only `undefined` selects the default cycle, so a test passes
 * `null` to open a page without one. The globals have to be replaced before anything looks up an
 * element, since the code under test works on the global `document`.
 */
function openPage({ schedule, groundCycle = cycleFile }: { schedule?: SchedulePayload; groundCycle?: unknown } = {}) {
  const window = new Window({ width: 1200, height: 800 });
  for (const [name, value] of Object.entries({ window, document: window.document })) vi.stubGlobal(name, value);
  document.body.innerHTML = '<div id="labels"></div><div id="list"></div><div id="detail" hidden></div>';
  // The getters in `shared` read these fields at each call, so a test has to assign to the fields
  // of `world`, not replace the object.
  const world = { now: TEN, observed: [] as ObservedFlight[], occupied: [] as Footprint[] };
  // The selection receives this array while it is empty. Sources are pushed into it later, as soon
  // as the objects that own them exist.
  const things: EntitySource[] = [];
  const selection = openTestSelection(things);
  const shared = {
    ...apron,
    group: new Group(),
    camera: new PerspectiveCamera(),
    container: document.getElementById('list'),
    now: () => world.now,
    clock: () => 0,
    getSchedule: () => schedule,
    getObserved: () => world.observed,
    getOccupied: () => world.occupied,
    moveCamera() {},
    selectEntity: selection.selectEntity,
  };
  const context = createKaohsiungApronContext({
    ...shared,
    groundCycle,
    isNight: () => false,
    isLightingEnabled: () => true,
  });
  things.push(...context.entitySources);
  /** Runs frames until `isDone` returns true. Returns false if that takes more than `seconds`. */
  function play(seconds: number, isDone = () => false, update = context.update): boolean {
    // `play(5)` runs 5 / 0.1 = 50 frames. The condition is checked after each update, so at least
    // one frame runs even if it already holds. Without a condition the result is false, which then
    // only means that the time has passed.
    for (let frame = 0; frame < seconds / STEP_S; frame++) {
      world.now += STEP_S;
      update(STEP_S);
      selection.update(world.now * 1000);
      if (isDone()) return true;
    }
    return false;
  }
  return { world, shared, context, things, selection, play };
}

const element = (selector: string) => document.querySelector<HTMLInputElement>(selector)!;
const textOf = (selector: string) => element(selector).textContent;
/**
 * Sets a field's value, or a checkbox if given a boolean. Assigning a property fires no event, so
 * the change event has to be sent separately.
 */
function choose(selector: string, value: string | boolean): void {
  Object.assign(element(selector), typeof value === 'string' ? { value } : { checked: value });
  element(selector).dispatchEvent(new window.Event('change'));
}

describe('the ground cycle', () => {
  test.each(['1', '3', '6'])(
    'passes through every stage of three laps at %s×, and no vehicle touches the aircraft',
    (speed) => {
      const { context, play } = openPage();
      const ground = context.ground!;
      choose('#khh-ground-speed', speed);
      const stages: string[] = [];
      const met = new Set<string>();
      const isDone = () => {
        // Notes a stage once, when it begins. The pause between laps, 'recycle', is no part of a
        // lap. The limit on `round` keeps out the first stage of lap four, which may already be
        // current in the frame that ends the run.
        if (ground.stage !== 'recycle' && ground.stage !== stages.at(-1) && ground.round <= 3)
          stages.push(ground.stage);
        // The first footprint belongs to the aircraft, the others to vehicles. Overlaps count only
        // while the cycle is visible.
        const [aircraft, ...vehicles] = ground.occupied;
        if (ground.object.visible && vehicles.some((vehicle) => footprintsOverlap(vehicle, aircraft)))
          met.add(ground.stage);
        return ground.round > 3;
      };
      // The time limit shrinks as the speed grows: 2400 s at 1×, 400 s at 6×. Passing
      // `ground.update` runs the cycle alone, without the other parts of the context.
      expect(play(2400 / Number(speed), isDone, ground.update)).toBe(true);
      const lap = Object.keys(groundCycleStageNames);
      expect(stages).toEqual([...lap, ...lap, ...lap]);
      expect([...met]).toEqual([]);
    },
  );

  test('pauses and hides while an observed aircraft is there, and continues afterwards', () => {
    const { world, context, selection, play } = openPage();
    const ground = context.ground!;
    play(200, () => ground.stage === 'fuelWork');
    // An A320 exactly where the cycle parks its own aircraft, so that the two cannot be shown
    // together.
    world.occupied = [aircraftFootprint('A320', ground.cycle.arrival.layout.center, [1, 0])];
    play(30);
    expect(textOf('#khh-ground-status')).toBe('第 1 輪 · 觀測航機優先 · 地面流程暫停 · 3× 模擬');
    expect(ground.root.visible).toBe(false);
    // While the cycle is hidden, its locate button must neither follow anything nor open the card.
    element('#khh-ground-locate').click();
    expect([selection.followedName(), element('#detail').hidden]).toEqual([undefined, true]);
    world.occupied = [];
    play(1);
    // The stage is the one from before the 30 seconds of waiting, so the cycle resumes instead of
    // starting over.
    expect([ground.stage, ground.root.visible]).toEqual(['fuelWork', true]);
  });

  test('starts a new lap when it is switched off and on while one vehicle leaves and the tug arrives', () => {
    const { context, play } = openPage();
    const ground = context.ground!;
    expect(play(600, () => ground.stage === 'tugIn', ground.update)).toBe(true);
    // One more second puts the switch in the middle of the stage, when vehicles are under way,
    // rather than at its first frame.
    play(1, undefined, ground.update);
    choose('#khh-ground-enabled', false);
    choose('#khh-ground-enabled', true);
    expect(ground.stage).toBe('recycle');
    expect(play(600, () => ground.round === 2, ground.update)).toBe(true);
  });

  // Covers no file at all, a file of another airport, and one of the right airport that lacks the
  // plan itself. The page has to open in each case.
  test.each([null, { airport: 'RCSS' }, { airport: 'RCKH' }])('has no controls if its file is %j', (groundCycle) => {
    openPage({ groundCycle });
    expect(element('#khh-ground-controls').hidden).toBe(true);
  });
});

describe('the context aircraft', () => {
  test('are illustrations without a schedule, give way to observed aircraft, and disappear with the switch', () => {
    const { world, context, play } = openPage();
    expect(textOf('#khh-presence-count')).toBe('0 架班表情境推估 · 6 架機坪示意（非即時位置）');
    const covered = context.aircraft.get('ILLUSTRATION-2')!;
    const object = new Group();
    object.position.copy(covered.object.position);
    // The observed aircraft takes the exact place of an illustration, which has to vanish in the
    // next frame. Within another second five aircraft remain, and the illustration with this id
    // stands elsewhere.
    world.observed = [{ object, on_ground: true }];
    world.occupied = [aircraftFootprint('A320', covered.pose.center, covered.pose.u)];
    play(STEP_S);
    expect(covered.object.visible).toBe(false);
    play(1);
    expect(context.aircraft.size).toBe(5);
    expect(context.aircraft.get('ILLUSTRATION-2')!.stand).not.toBe(covered.stand);

    choose('#khh-presence-enabled', false);
    expect(textOf('#khh-presence-count')).toBe('情境機體已關閉');
    expect([context.aircraft.size, context.demo, context.ground!.root.visible]).toEqual([0, null, false]);
    expect(element('#labels').children).toHaveLength(1); // the label of the ground cycle, which is hidden
  });

  test('represent the next departures with at most three domestic ones, and escape texts from outside', () => {
    // Four domestic flights leave from 10:21 to 10:24, before CI1 at 10:50. The fourth is passed
    // over because of the limit of three, and CI1 is shown although it leaves later.
    const domestic = [1, 2, 3, 4].map((n) =>
      departure(`B7${n}`, `10:2${n}`, { model: 'AT76', route_type: 'domestic' }),
    );
    const { context } = openPage({
      schedule: boardOf([...domestic, departure('CI1', '10:50', { airline: '<i>' })], 'stale'),
    });
    const flights = [...context.aircraft.values()].filter(({ row }) => row);
    expect(flights.map(({ row, stand }) => `${row!.code} ${stand.ref}`)).toEqual([
      'B71 D1',
      'B72 D2',
      'B73 D3',
      'CI1 21',
    ]);
    element('[data-khh-presence*=CI1]').click();
    // The text content contains `<i>` only if it was escaped. As markup it would have become an
    // element and be missing from the text.
    expect(textOf('#detail')).toMatch(/<i>[\s\S]*班表來源目前較舊/);
    expect(context.operationsSnapshot!().ground).toHaveLength(7);
  });
});

describe('the runway demonstration', () => {
  test('alternates between arrivals and departures, keeps being followed, and frees its geometry', () => {
    const { context, selection, play } = openPage({ groundCycle: null });
    expect(textOf('#khh-demo-status')).toBe('中性 A320 · 起飛滑跑模擬（非即時位置）');
    element('#khh-demo-locate').click();
    const alive = new Set<unknown>();
    const sizes: number[] = [];
    for (let round = 0; round < 20; round++) {
      expect(context.demo!.kind).toBe(round % 2 ? 'arrival' : 'departure');
      // Collects the geometries of this round's aircraft, and removes each one when it is disposed
      // of. If rounds left geometries behind, the set would grow, so its size after the last round
      // has to equal that after the first.
      context.demoObject!.traverse((part) => {
        const { geometry } = part as Mesh;
        if (geometry) alive.add(geometry);
        geometry?.addEventListener('dispose', () => alive.delete(geometry));
      });
      play(100, () => !context.demo);
      sizes.push(alive.size);
      play(1);
      expect(textOf('#khh-presence-follow')).toBe('等待下一架');
      // With the second played above, the next movement starts between 2.8 s and 3.2 s after the
      // last one ended.
      expect([play(1.8, () => context.demo !== null), play(0.4, () => context.demo !== null)]).toEqual([false, true]);
    }
    expect([selection.followedName(), sizes.at(-1)]).toEqual(['A320 · 起降模擬', sizes[0]]);
    element('#khh-demo-stop').click();
    // Nine seconds is far longer than the usual gap of about three, so no further movement is
    // coming.
    expect([element('#khh-auto-flights').checked, play(9, () => context.demo !== null)]).toEqual([false, false]);
    expect([selection.followedName(), element('#detail').hidden]).toEqual([undefined, true]);
  });

  test('waits while an observed aircraft is nearby, and gives up a flight number that is observed', () => {
    const { world, context, play } = openPage({
      schedule: boardOf([departure('CI1', '10:05'), departure('CI2', '10:30')]),
    });
    play(5);
    const { elapsed, row, object: flown } = context.demo!;
    const object = new Group();
    // 150 m beside the demonstration's aircraft along x. That is near enough to stop it, so
    // `elapsed` must not change during the next five seconds.
    object.position.copy(flown.position).x += 150;
    world.observed = [{ object }];
    play(5);
    expect(textOf('#khh-demo-status')).toBe('觀測航機或地面占用優先 · 起降模擬暫停');
    expect([row!.code, context.demo!.elapsed]).toEqual(['CI1', elapsed]);
    // The aircraft is now 900 m up, so it no longer blocks the runway. It carries the number CI1,
    // however, so the demonstration has to go on with the next flight.
    world.observed = [{ object: new Group().translateY(900), flight_code: 'CI1' }];
    play(1);
    expect(context.demo).toMatchObject({ kind: 'departure', row: { code: 'CI2' } });
  });
});

test('estimates at most six flights, with a card for each, until the schedule is outdated', () => {
  const landed = departure('BR9', '09:50', {
    kind: 'arrival',
    completed: true,
    actual: '2026-12-30T09:55:00',
    gate: '26',
  });
  // Six departures and one arrival make seven candidates for six places. The arrival is expected
  // first.
  const leaving = [1, 2, 3, 4, 5, 6].map((n) => departure(`CI${n}`, `10:2${n}`));
  const { world, shared, things, selection } = openPage({ schedule: boardOf([...leaving, landed]) });
  const estimates = createScheduleApronEstimates(shared);
  things.push(...estimates.entitySources);
  estimates.update();
  const [first] = estimates.aircraft.values();
  expect([estimates.aircraft.size, first.label.textContent]).toEqual([6, 'BR9 · 機坪推估']);
  first.label.click();
  expect(textOf('#detail')).toContain('抵達後停靠推估公告登機門26模型機位（推估）21');
  expect(selection.followedName()).toBe('BR9');
  // No frames have run, so the clock still shows 10:00:00. This makes the schedule 301 s old, one
  // second more than five minutes. The selection needs its own update to notice that the followed
  // aircraft is gone.
  world.now += 301;
  estimates.update();
  selection.update(0);
  expect([estimates.aircraft.size, element('#detail').hidden, selection.followedName()]).toEqual([0, true, undefined]);
});

// `usual` is the stand the tool picks by itself once a model is chosen. `pushed` is the stand the
// test selects for the departure.
test.each([
  ['AT76', '12', '12'],
  ['A320', '22', '34'],
  ['B738', '22', '34'],
  ['B77W', '31', '516'],
])('the parking tool plays all three movements of an %s', (model, usual, pushed) => {
  const { shared, play } = openPage({ groundCycle: null });
  const preview = createKaohsiungParkingPreview(shared);
  // Starts a movement and waits up to 600 s for the status text that marks its end.
  const ends = (action: string, text: string) => {
    element(`[data-action=${action}]`).click();
    return play(600, () => textOf('[data-role=status]') === text, preview.update);
  };
  choose('[data-role=model]', model);
  expect(ends('play', `${usual} · 停妥（模型估算）`)).toBe(true);
  expect(ends('taxi', `${usual} · 停妥（模型估算）`)).toBe(true);
  choose('[data-role=stand]', pushed);
  expect(ends('depart', `${pushed} · 等待點停止（模型估算）`)).toBe(true);
});
