// @vitest-environment happy-dom
import { BoxGeometry, Mesh, type Object3D } from 'three';
import { afterEach, expect, test, vi } from 'vitest';
import { kaohsiungMetroNetwork, kaohsiungTransit } from '../../../../data/rail/scene/kaohsiung';
import { kaohsiungTimetable } from '../../../../data/rail/scene/kaohsiung-timetable';
import { withoutPauses } from '../../scene/blocks/geometry/sliced-build';
import { findEntity } from '../../scene/contracts/entity';
import type { MetroNetworkData } from '../kit/network-data';
import { createTestSound } from '../kit/sound/sound.fixture';
import { createStationAudio } from '../kit/sound/station-audio';
import { kaohsiungStationClips } from '../kit/sound/station-clips';
import { flipSwitch, openMetro, taipeiSeconds } from '../metro.fixture';
import { find, settle, textOf } from '../page.fixture';
import { buildKaohsiungAlignmentsInSlices } from './alignments';
import { createKaohsiungMetroLayer } from './layer';
import { buildKaohsiungMetroNetwork } from './network';
import { expandKaohsiungMetroData, type KaohsiungMetroData } from './rail-data';
import { estimateKaohsiungTrains, nextKaohsiungArrivals, readKaohsiungTimetable } from './timetable';
import type { TimetableTrain } from './timetable-trains';

/**
 * Runs the sliced build in one go, so that its error is thrown directly to `toThrow`.
 */
const buildKaohsiungAlignments = withoutPauses(buildKaohsiungAlignmentsInSlices);

// In the simulated DOM, import.meta.dirname is not a file path.
vi.mock('../../../../data/lib/sources', () => ({ REPOSITORY: process.cwd() }));

/**
 * A Wednesday that is not the eve of a holiday, so the weekday schedule applies.
 */
const NOON = taipeiSeconds('2026-12-23T12:00:00');
const section = kaohsiungMetroNetwork() as unknown as MetroNetworkData;
const city = { meta: { airport: 'RCKH' }, transit: kaohsiungTransit(), sources: [] };
const file = kaohsiungTimetable();
const timetable = readKaohsiungTimetable(file);
const whole: KaohsiungMetroData = { ...expandKaohsiungMetroData(section, city), timetable: file };
/**
 * `server_time` is untyped and `mode` can be replaced, so that the clock test can also send
 * responses that must be refused.
 */
const snapshot = (server_time: unknown, mode = 'station-page-snapshot') => ({
  airport: 'RCKH',
  mode,
  stations: [],
  server_time,
});

/**
 * By default the simulated server answers with the page's own time, so polling does not shift the
 * clock. Tests replace `data` to leave out or alter parts of it.
 */
async function open(data: unknown = whole) {
  const sound = createTestSound();
  const audio = createStationAudio({ ...sound.surroundings, config: kaohsiungStationClips });
  const page = await openMetro({ icao: 'RCKH', data, now: NOON, answer: (_, now) => snapshot(now) }, (options) =>
    createKaohsiungMetroLayer({ ...options, audio }),
  );
  // Demonstration trains share the map but have a different state, so the type guard keeps them
  // out.
  const running = () =>
    [...page.layer.trains.values()].filter((train): train is TimetableTrain => train.kind === 'timetable');
  return Object.assign(page, { sound, running });
}

/**
 * An object is drawn only if all its ancestors are visible too. The walk ends above the root,
 * where the parent is null; for the same reason an unknown station counts as shown.
 */
function isShown(object: Object3D | null | undefined): boolean {
  return !object || (object.visible && isShown(object.parent));
}

afterEach(() => window.dispatchEvent(new Event('pagehide')));

test('every station has trains in both directions, which stand at its platform at the time of departure', async () => {
  const page = await open();
  const { stationObjects } = page.layer.network;
  page.camera.position.copy(stationObjects.get('R10')!.position); // the interchange of two lines
  const served = new Set<string>();
  const faults = new Set<string>();
  for (let second = 0; second < 1500; second++) {
    for (let frame = 0; frame < 4; frame++) page.step();
    for (const id of page.culled) faults.add(`${id} is hidden`);
    for (const { state, position } of page.running()) {
      const standsFor = page.now - state.estimatedArrivalAt;
      // A train is judged only from 15 s after its estimated arrival, when it must have come to
      // rest. Trains still under way give a negative or small value and are skipped.
      if (standsFor < 15) continue;
      // The key joins line, direction and station, such as "R0 R10", and must match the one built
      // from the timetable's paths below.
      const key = `${state.line}${state.direction} ${state.next}`;
      // Only the horizontal distance counts, because the height of a train's position differs from
      // that of the station object.
      const apart = position.clone().sub(stationObjects.get(state.next)!.position).setY(0).length();
      if (apart < 30) served.add(key);
      else faults.add(key);
    }
  }
  // One misplaced stop is enough to fail, even if other trains stood correctly at the same
  // platform.
  expect([...faults]).toEqual([]);
  for (const [line, { stops }] of Object.entries(file.paths)) {
    // The two ends of each path are left out, because a terminus has departures in one direction
    // only.
    for (const { station } of stops.slice(1, -1))
      expect(
        [0, 1].filter((way) => !served.has(`${line}${way} ${station}`)),
        station,
      ).toEqual([]);
  }
});

// Ten minutes after midnight the trains still belong to the service day of the 23rd. At 03:00 no
// red train runs, so both expected values are undefined. The last row checks a date ten years
// ahead.
test.each([
  ['2026-12-24T00:10:00', 'weekday', '20261223'],
  ['2026-12-24T03:00:00', undefined, undefined],
  ['2026-12-24T12:00:00', 'before_holiday', '20261224'],
  ['2026-12-26T12:00:00', 'saturday', '20261226'],
  ['2026-12-27T12:00:00', 'sunday', '20261227'],
  ['2036-12-23T12:00:00', 'weekday', '20361223'],
])('at %s the red line runs by the %s schedule of %s', (time, kind, serviceDay) => {
  const red = estimateKaohsiungTrains(timetable, taipeiSeconds(time)).find(({ line }) => line === 'R');
  // The fifth part of a train's id, split at the hyphens, is its service day.
  expect([red?.kind, red?.id.split('-')[4]]).toEqual([kind, serviceDay]);
});

test('a terminus has departures in one direction only, and those of the circular line name the next stop', () => {
  // No station names are passed, so the stops next to C1 appear as codes. Sorting makes the result
  // independent of which tram leaves first.
  const next = (station: string) =>
    nextKaohsiungArrivals(timetable, station, NOON)
      .map(({ destination }) => destination)
      .sort();
  expect([next('R3'), next('C1')]).toEqual([['岡山車站'], ['C2', 'C37']]);
});

test('cards list only their own line; metro stations have announcements, tram stops do not', async () => {
  const { selection, step, sound } = await open();
  const listen = async (id: string) => {
    selection.selectEntity('metroStation', id);
    await settle();
    // Drops the clips started before this point, so that the set holds only those of the station
    // under test.
    sound.started.length = 0;
    for (let second = 0; second < 600; second++) {
      step(1);
      // Ends the current clip after each simulated second, so that a long one does not hold back
      // the next.
      sound.endClip();
    }
    return [
      new Set([...document.querySelectorAll('.metro-kind')].map((kind) => kind.textContent)),
      new Set(sound.started),
    ];
  };
  // R10 and O5 are the two codes of one interchange, yet each has the rows and the departure clip
  // of its own line.
  expect(await listen('R10')).toEqual([new Set(['紅線']), new Set(['kaohsiung-arrival', 'kaohsiung-red-departure'])]);
  expect(await listen('O5')).toEqual([new Set(['橘線']), new Set(['kaohsiung-arrival', 'kaohsiung-orange-departure'])]);
  expect(await listen('C3')).toEqual([new Set(['環狀輕軌']), new Set()]);
  selection.selectEntity('metroStation', 'EXIT-2');
  expect(textOf('#detail')).toContain('R4 出口 2 國內線');
});

// Both stations have corrected positions, so a camera target taken from the uncorrected map data
// would miss them. Only x and z are compared, as the height may differ.
test('the camera looks at a station where it is drawn', async () => {
  const { layer } = await open();
  for (const id of ['R16', 'C21']) {
    const { x, z } = layer.network.stationObjects.get(id)!.position;
    expect(findEntity(layer.entitySources, { kind: 'metroStation', id })!.position()).toMatchObject({ x, z });
  }
});

test("a line switch hides the line's stations, trains and rows; the interchange stays while either line is on", async () => {
  const { layer, step, running } = await open();
  const shown = () => ['R4', 'R10', 'O1', 'C3'].filter((id) => isShown(layer.network.stationObjects.get(id)));
  flipSwitch('[data-khh-line="R"]', false);
  step();
  expect(shown()).toEqual(['R10', 'O1', 'C3']);
  // Trains of the red line may stay in the map while their line is off, so only the visible ones
  // are collected.
  expect(new Set(running().flatMap(({ visible, state }) => (visible ? state.line : [])))).toEqual(new Set(['O', 'C']));
  expect([find('[data-khh-station="R4"]').hidden, layer.network.ghostTrains.visible]).toEqual([true, true]);
  // No step follows this switch: the stations must change at once, without waiting for a frame.
  flipSwitch('[data-khh-line="O"]', false);
  expect(shown()).toEqual(['C3']);
});

test('a followed train is released when its trip ends, without disposing of shared geometry; an invalid source is no link', async () => {
  // The page gets just this one schedule, whose source is a script address instead of a web link.
  // The card must leave the link out.
  const schedule = { ...file.schedules.R['weekday'], source: 'javascript:alert(1)' };
  const page = await open({ ...whole, timetable: { ...file, schedules: { R: { weekday: schedule } } } });
  const { layer, selection, step, running } = page;
  const train = running().find(({ state }) => state.direction === 1)!;
  page.camera.position.copy(train.position);
  step();
  const released = vi.fn();
  // Trains share geometry, so a dispose event when one of them ends would release buffers that the
  // others still draw with.
  for (const { geometry } of train.meshes!) geometry.addEventListener('dispose', released);
  expect(train.cabinLit).toBe(true);
  const name = train.label!.textContent;
  selection.selectEntity('metro', train.id);
  expect([selection.followedName(), textOf('#khh-follow-train')]).toEqual([name, '停止跟隨']);
  expect(find('#detail').innerHTML).not.toContain('javascript');
  // The loop stops once the train has left the map. The expectations are read one step later, when
  // the selection has had a frame to respond.
  while (layer.trains.has(train.id)) step(1);
  step(1);
  expect(selection.followedName()).toBeUndefined();
  expect(textOf('#detail')).toContain('時刻表推估已結束');
  expect(released).not.toHaveBeenCalled();
});

test('only a valid response sets the clock, and a late one never sets it back', async () => {
  const page = await open();
  find('#metro-button').click();
  // The answer is stamped before 30 s pass in transit. It says 12:01:01 when the page's clock
  // already reads 12:01:31, so the clock must ignore it and show 12:01:32 after the next step.
  function late() {
    const answer = snapshot(page.now + 60);
    page.now += 30;
    return answer;
  }
  const answers: [() => unknown, string][] = [
    [() => snapshot(NOON + 60), '12:01:01'],
    [late, '12:01:32'],
    [() => snapshot(NOON + 500, 'page-snapshot'), '12:01:33'],
    [() => snapshot(`${NOON + 500}`), '12:01:34'],
    [() => undefined, '12:01:35'],
  ];
  // Every round adds one second by `step(1)`. The last three answers are invalid, so the clock
  // only ticks on; accepting a time of `NOON + 500` would make it jump to 12:08:21.
  for (const [answer, shown] of answers) {
    page.answer = answer;
    await page.poll();
    page.step(1);
    expect(textOf('#metro-updated')).toBe(shown);
  }
  // The trains must keep running although the last responses were refused.
  expect(page.running().length).toBeGreaterThan(10);
});

test.each([
  ['the timetable', { ...whole, timetable: undefined }],
  [
    "the city's file",
    { ...section, stations: section.stations.map((station) => ({ ...station, name: '<img src=x>' })) },
  ],
])('without %s the only trains are those of the demonstration, which ends by itself', async (_, data) => {
  // The second data set also puts markup into the station names. The check at the end proves that
  // it created no image element in the card, the panel or the labels.
  const { layer, selection, step } = await open(data);
  find('#metro-button').click();
  expect(textOf('#metro-train-count')).toBe('尚無列車定位');
  flipSwitch('#khh-metro-demo', true);
  expect([...layer.trains.values()].map(({ visible }) => visible)).toEqual([true, true]);
  // The demonstration advances by at most 0.1 s per update, so larger steps would not shorten the
  // loop. 3000 frames cover 300 s, enough for both trains to leave the scene.
  for (let frame = 0; frame < 3000; frame++) step(0.1);
  expect(textOf('#metro-train-count')).toBe('尚無列車定位');
  expect(find('#khh-metro-demo')).toHaveProperty('checked', false);
  selection.selectEntity('metroStation', 'R4');
  expect(document.querySelector('#detail img, #metro-panel img, #labels img')).toBeNull();
});

test('data of another airport and stations in the wrong order are rejected', () => {
  expect(() => expandKaohsiungMetroData(section, { ...city, meta: { airport: 'RCSS' } })).toThrow(
    'KHH regional transit scope',
  );
  // R7 gets the position of another station, which breaks the order along the red line. The error
  // must name both the line and the station.
  const stations = whole.stations.map((station) =>
    station.id === 'R7' ? { ...station, position: whole.stations[1].position } : station,
  );
  expect(() => buildKaohsiungAlignments(timetable!, { stations })).toThrow(
    'Non-monotone KHH rail station anchors R R7',
  );
});

test('an exit under a low road has only a marker', () => {
  const road = new Mesh(new BoxGeometry(10, 0.5, 10));
  // The box is 0.5 m thick and centred at 2 m, so its underside is 1.75 m above ground zero, right
  // over the first exit.
  road.position.fromArray(section.entrances![0].position).setY(2);
  const { entrances } = buildKaohsiungMetroNetwork(section as KaohsiungMetroData, { roadObjects: [road] });
  // The second exit has no road above it and serves as the comparison: it keeps all four visible
  // parts, while the first keeps one.
  expect([...entrances.values()].map(({ children }) => children.filter(({ visible }) => visible).length)).toEqual([
    1, 4,
  ]);
});
