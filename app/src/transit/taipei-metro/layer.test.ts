// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { songshanMetroNetwork } from '../../../../data/rail/scene/songshan';
import { taipeiRegionalRail } from '../../../../data/rail/scene/taipei-lines';
import { createAirportMrtResponse } from '../../../../host/transit/live/airport-mrt';
import { createTaipeiMetroResponse } from '../../../../host/transit/live/taipei-metro';
import { setPageVisible } from '../../runtime/page/page-visibility.fixture';
import { findEntity } from '../../scene/contracts/entity';
import { readMetroReport } from '../kit/airport-line/read-report';
import { createTestSound } from '../kit/sound/sound.fixture';
import { createStationAudio } from '../kit/sound/station-audio';
import { taipeiStationClips } from '../kit/sound/station-clips';
import { createTrackPath } from '../kit/track-path';
import { flipSwitch, openMetro, taipeiSeconds } from '../metro.fixture';
import { find, settle, textOf } from '../page.fixture';
import { estimateOnPath, refreshSegmentTiming } from './a1-estimate';
import { createWenhuMetroLayer } from './layer';
import { stationDistance } from './train-motion';

// In the simulated DOM, import.meta.dirname is not a file path.
vi.mock('../../../../data/lib/sources', () => ({ REPOSITORY: process.cwd() }));

const MORNING = taipeiSeconds('2026-12-23T08:00:00');
const wenhu = songshanMetroNetwork();
const regional = taipeiRegionalRail();
/**
 * Adds the regional stations behind those of the Wenhu line, because the layer reads its stations
 * from one list and only the tracks of the other lines from `regional`.
 */
const whole = { ...wenhu, regional, stations: [...wenhu.stations, ...regional.stations] };
/**
 * Chooses the answer by the end of the address. Both responses are made for the time of the
 * request, so a later poll gets later estimates.
 */
const host = (url: string, now: number) =>
  url.endsWith('TSA') ? createTaipeiMetroResponse(now) : createAirportMrtResponse(now);

/**
 * Opens the page with the layer under test. The players run on the simulated sound, so a test can
 * read in `sound.started` which clips have begun.
 */
async function open(data: unknown = whole) {
  const sound = createTestSound();
  const players = {
    airportLine: createStationAudio(sound.surroundings),
    taipei: createStationAudio({ ...sound.surroundings, config: taipeiStationClips }),
  };
  const page = await openMetro({ icao: 'RCSS', data, now: MORNING, answer: host }, (options) =>
    createWenhuMetroLayer({ ...options, players }),
  );
  /** Requests all feeds, as the page does regularly. */
  async function play(seconds: number, dt: number, look = () => {}): Promise<void> {
    // The number of frames follows from the step: 1200 seconds at 0.25 are 4800 frames.
    for (let frame = 1; frame <= seconds / dt; frame++) {
      // Polls once per 30 simulated seconds, which is every 120th frame at a step of 0.25 and
      // every 15th at 2. The poll comes before the step, so that this frame already works with the
      // answer.
      if (frame % (30 / dt) === 0) await page.poll();
      page.step(dt);
      look();
    }
  }
  // A function rather than a list, because trains come and go while the page plays.
  const shown = () => [...page.layer.trains.values()].filter(({ visible }) => visible);
  return Object.assign(page, { sound, play, shown });
}

// The layer disposes its feeds and players on this event. Without it, the page of one test would
// go on into the next.
afterEach(() => window.dispatchEvent(new Event('pagehide')));

test('during a recorded morning, all lines have trains, which neither jump nor pass their next station, and arrive at BR13 on time', async () => {
  const page = await open();
  const last = new Map<string, number>();
  const [lines, faults, atAirport, atTerminus] = [new Set(), new Set(), new Set(), new Set()];
  await page.play(1200, 0.25, () => {
    for (const train of page.shown()) {
      const { distance, sign, speed } = train.motion!;
      // Multiplying by the sign makes forward movement positive in both directions. A train seen
      // for the first time is compared with itself and has moved 0.
      const moved = (distance - (last.get(train.id) ?? distance)) * sign;
      last.set(train.id, distance);
      // A train counts as standing at the terminus when it is slower than 1 and less than 30 from
      // A1 along its own path.
      if (train.kind === 'taoyuan-a1' && speed < 1 && Math.abs(distance - train.path.anchor('A1')!) < 30) {
        // The main track is recognised by object identity: a train whose path is not the network's
        // path for its direction is on a side track.
        atTerminus.add(
          `${train.report.vehicle_type} ${train.path === page.layer.network.paths.get(`A-${train.direction}`) ? 'main' : 'side'}`,
        );
      }
      if (train.kind !== 'estimate') continue;
      const { line, next_station, estimated_arrival_at } = train.entry;
      // What is left to the next station, positive before it and negative behind it, whichever way
      // the train runs.
      const left = (stationDistance(train.path!, next_station) - distance) * sign;
      lines.add(line);
      // At four frames a second, 6 m per frame are 24 m/s, so a larger step is a jump. A negative
      // one means that the train ran backwards.
      if (moved < 0 || moved > 6) faults.add(`${train.id} jumps`);
      // The tolerance of 1 cm absorbs rounding when a train stands exactly at its station.
      if (left < -0.01) faults.add(`${train.id} passes ${next_station}`);
      // Punctuality is checked at BR13 alone, from 3 seconds after the estimated arrival. By then,
      // a train may be at most 15 m short of the station.
      if (next_station !== 'BR13' || page.now < estimated_arrival_at + 3) continue;
      if (left > 15) faults.add(`${train.id} is late`);
      atAirport.add(train.direction);
    }
  });
  // The faults are collected as texts and compared as a list, so a failure names the trains
  // concerned instead of stopping at the first one.
  expect([...faults]).toEqual([]);
  expect([lines.size, atAirport.size]).toEqual([5, 2]);
  // Comparing whole sets also rules out the reverse: an express on the side track or a commuter
  // train on the main one would add an entry.
  expect(atTerminus).toEqual(new Set(['express main', 'commuter side']));
});

test('each station plays its own announcements', async () => {
  const { selection, play, sound } = await open();
  for (const [station, clips] of Object.entries({
    BR13: ['taipei-departure'],
    BL12: ['taipei-bl-arrival', 'taipei-departure'],
    A1: ['taoyuan-arrival', 'taoyuan-door-closing'],
  })) {
    selection.selectEntity('metroStation', station);
    await settle();
    // Forgets the clips of the station selected before, so that the list holds only what starts
    // from here on.
    sound.started.length = 0;
    // Ends the current clip after each frame, so that it does not hold up the next announcement
    // during the 600 seconds.
    await play(600, 2, () => sound.endClip());
    // Duplicates are removed and the names sorted, so this checks which clips play, but neither
    // how often nor in which order.
    expect([...new Set(sound.started)].sort(), station).toEqual(clips);
  }
});

test('every row of the train list selects a train in the scene, and each airport-line station lists its trains', async () => {
  const { layer, selection, play } = await open();
  find('#metro-button').click();
  await play(60, 0.5);
  const rows = [...document.querySelectorAll<HTMLElement>('.wenhu-position-estimates [data-wenhu-train]')];
  // A row is lost if its train is missing from the layer or is there but not visible.
  const lost = rows.filter(({ dataset }) => !layer.trains.get(dataset['wenhuTrain']!)?.visible);
  // Comparing the texts of the rows makes a failure show which trains were lost.
  expect(lost.map(({ textContent }) => textContent)).toEqual([]);
  expect(rows.length).toBeGreaterThan(80);
  for (const station of ['A1', 'A2']) {
    selection.selectEntity('metroStation', station);
    // The flag `s` lets the dots match line breaks too, since the parts stand in different
    // elements of the card.
    expect(textOf('#detail'), station).toMatch(/機場捷運.*往 .* 發車/s);
    expect(find('#detail .a1-airport-link').getAttribute('href')).toBe('/?airport=RCTP&metro=1');
  }
});

test("A1 lists a train with an old report while the feed works, and the train's card leads to the station", async () => {
  const page = await open();
  // The report is 300 seconds old, although the answer that carries it is stamped with the current
  // time.
  const report = {
    id: 'old',
    vehicle_type: 'express',
    direction: 'N',
    segment: ['A2', 'A1'],
    observed_at: MORNING - 300,
  };
  const answer = { status: 'live_estimated', observed_at: MORNING, trains: [report] };
  page.answer = (url, now) => (url.endsWith('TSA') ? host(url, now) : answer);
  await page.poll();
  page.step();
  page.selection.selectEntity('metroStation', 'A1');
  find('[data-a1-report="old"]').click();
  expect(textOf('#detail')).toContain('官方區間回報');
  // The report's id is looked up among the stations, not the trains, because its card belongs to
  // the place.
  expect(findEntity(page.layer.entitySources, { kind: 'metroStation', id: 'old' })!.locateDistanceM).toBe(380);

  // An empty object stands for a failed request here. The city's feed keeps working, so only the
  // airport line is affected.
  page.answer = (url, now) => (url.endsWith('TSA') ? host(url, now) : {});
  await page.play(120, 1);
  page.selection.selectEntity('metroStation', 'A1');
  expect(find('[data-a1-report]')).toBeNull();
});

test('exits, reported trains and demonstration trains have cards', async () => {
  const { layer, selection, step } = await open();
  selection.selectEntity('metroStation', 'BR13');
  find('#detail [data-wenhu-exit="BR13-3"]').click();
  expect(textOf('#detail')).toContain('BR13 出口 3');
  // The search list ends with the exits, so the third item from the end is exit 1. Its id carries
  // the prefix for exits and is selected as a station.
  selection.selectEntity('metroStation', layer.search().at(-3)!.id);
  expect(textOf('#detail')).toContain('BR13 出口 1');
  selection.selectEntity('metroStation', 'A1');
  find('[data-a1-report]').click();
  expect(textOf('#detail')).toContain('車輛編組');
  find('#metro-button').click();
  flipSwitch('#wenhu-animation', true);
  // The demonstration trains are counted and listed only after a frame has run with the switch on.
  step();
  expect(textOf('#metro-train-count')).toContain(' · 2 列展示');
  find('[data-wenhu-train="WENHU-DEMO-N"]').click();
  expect([layer.trains.get('WENHU-DEMO-N')!.visible, textOf('#detail').includes('非實際班次')]).toEqual([true, true]);
});

test('after a failed request for Taipei, trains run until they expire; then their cards close, and shared geometry stays', async () => {
  const page = await open();
  const train = page.shown().find(({ kind }) => kind === 'estimate')!;
  // Moves the camera to the train, so that the following frames draw it as a model and fill
  // `train.meshes`, which are needed below.
  page.camera.position.copy(train.position);
  page.camera.updateMatrixWorld();
  for (let frame = 0; frame < 20; frame++) page.step();
  // Three.js sends this event when a geometry is disposed. Trains share their geometry, so
  // disposing it with one expired train would affect the others.
  const released = vi.fn();
  for (const { geometry } of train.meshes!) geometry.addEventListener('dispose', released);
  find('#metro-button').click();
  page.answer = (url, now) => (url.endsWith('TSA') ? null : host(url, now));
  // Thirty frames of one second contain exactly one poll, in the last frame, so the status shows
  // the first failure.
  await page.play(30, 1);
  expect(textOf('#metro-status')).toBe('官方到站紀錄 · 位置推估 · 更新暫中斷');
  expect(page.shown().length).toBeGreaterThan(20);
  page.selection.selectEntity('metro', train.id);
  // By the end of these 450 seconds, the last estimates received have expired, which must also
  // close the card of the selected train.
  await page.play(450, 1);
  expect([find('#detail').hidden, page.shown().some(({ kind }) => kind === 'estimate')]).toEqual([true, false]);
  expect(released).not.toHaveBeenCalled();
  find('#metro-button').click();
  expect(textOf('#metro-status')).toBe('到站資料暫無有效紀錄');
  page.selection.selectEntity('metroStation', 'BR13');
  expect(textOf('#detail')).toContain('暫無到站時間');
});

test("a train's card stays open if its estimate expired while the page was hidden", async () => {
  const page = await open();
  const AWAY_S = 170;
  // The ids that the city's response will contain after the absence. The selected train must be
  // among them, or its card would rightly close.
  const later = createTaipeiMetroResponse(page.now + AWAY_S).estimates.map(({ id }) => `WENHU-ARRIVAL-${id}`);
  page.selection.selectEntity('metro', page.shown().find(({ id }) => later.includes(id))!.id);
  setPageVisible(false);
  page.now += AWAY_S;
  setPageVisible(true);
  page.layer.resume!();
  // The clock is 170 seconds ahead, so this frame runs the update that is due each second, but the
  // new answer has not arrived yet. The card must survive that gap.
  page.step(0);
  expect(find('#detail').hidden).toBe(false);
  // Lets the requests finish. The next frame then works with the new estimates and must find the
  // selected train in them.
  await settle();
  page.step();
  expect(find('#detail').hidden).toBe(false);
});

test("a failed request for the airport line removes no train until the report is too old, and then only that line's trains", async () => {
  const page = await open();
  page.selection.selectEntity('metro', page.shown().find(({ kind }) => kind === 'taoyuan-a1')!.id);
  page.answer = (url, now) => (url.endsWith('TSA') ? host(url, now) : {});
  const kinds = () => [...new Set(page.shown().map(({ kind }) => kind))].sort();
  await page.poll();
  page.step();
  expect(kinds()).toEqual(['estimate', 'taoyuan-a1']);
  // Polling goes on with 50 failed answers for the airport line, while the city's feed still
  // answers. Therefore estimates remain and only the other kind disappears.
  await page.play(1500, 1);
  expect(kinds()).toEqual(['estimate']);
  expect(textOf('#detail')).toContain('目前沒有有效的A1附近列車區間回報');
});

test("when a selected train of the airport line is gone, A1's announcements play only while the card is open", async () => {
  const heard: number[] = [];
  // Both cases use the same steps on a page of their own. They differ only in whether the train's
  // card is closed at the start.
  for (const isRead of [true, false]) {
    const { selection, shown, play, sound, layer } = await open();
    const { id } = shown().find(({ kind }) => kind === 'taoyuan-a1')!;
    selection.selectEntity('metro', id);
    if (!isRead) find('#close-detail').click();
    await settle();
    await play(1500, 2, () => sound.endClip());
    // With the card open, the selection moves from the vanished train to A1. With the card closed,
    // nothing becomes selected.
    expect([layer.trains.has(id), selection.session.selection?.id]).toEqual([false, isRead ? 'A1' : undefined]);
    heard.push(sound.started.length);
    // Ends the first page before the loop opens the second, because afterEach runs only once both
    // are done.
    window.dispatchEvent(new Event('pagehide'));
  }
  expect(heard).toEqual([expect.any(Number), 0]);
  expect(heard[0]).toBeGreaterThan(0);
});

/**
 * A valid estimate as the basis, so that each case below differs from a real response only in the
 * fields it names.
 */
const [sample] = createTaipeiMetroResponse(MORNING).estimates;
test.each([
  ['an unknown station', { estimates: [{ ...sample, next_station: 'X9' }] }],
  ['an unknown line', { estimates: [{ ...sample, line: 'Y' }, null] }],
  ['no lists', { estimates: 'none', regional_estimates: undefined }],
  [
    'absurd times',
    { server_time: 1e300, fetched_at: -1, estimates: [{ ...sample, observed_at: 1e300, estimated_arrival_at: 1e99 }] },
  ],
  [
    'markup',
    { timing_note: '<img src=x>', estimates: [{ ...sample, destination: '<img src=x>', station_name: '<img src=x>' }] },
  ],
  ['script addresses', { source_url: 'javascript:alert(1)', timing_source: 'javascript:alert(1)' }],
])('a response with %s neither stops the page nor adds markup to it', async (_, fault) => {
  const page = await open({
    ...wenhu,
    entrances: wenhu.entrances.map((exit) => ({ ...exit, official_source: 'javascript:alert(1)' })),
  });
  // Spreading `false` adds nothing, so the fault changes the city's response alone.
  page.answer = (url, now) => ({ ...host(url, now), ...(url.endsWith('TSA') && fault) });
  await page.poll();
  page.step();
  find('#metro-button').click();
  // Selects each id both as a train and as a station, including pairs that do not fit. BR13 as a
  // station comes last, which is the card checked after the loop.
  for (const id of [`WENHU-ARRIVAL-${sample.id}`, 'EXIT-BR13-1', 'BR13']) {
    page.selection.selectEntity('metro', id);
    page.selection.selectEntity('metroStation', id);
    page.step(1);
    expect(document.querySelector('img[src="x"], [href^="javascript"]')).toBeNull();
  }
  expect(textOf('#detail')).toContain('下一班車');
});

// The segment runs from A2 at 3100 to A1 at 100, so 1600 is its middle. That is expected for a
// train just observed without times, and for one 150 seconds before its arrival. Long after the
// observation, a train waits at 115, 15 before A1. In the last case, A3 is not on the path, and 20
// seconds before the arrival the train is 440 away from A1.
test.each([
  ['an arrival alone', { timeline: [{ station: 'A1', arrival: 1400 }] }, 1250, 1600, '行駛中'],
  ['no times', {}, 1000, 1600, '行駛中'],
  ['an arrival long past', {}, 1166, 115, '等候區間更新'],
  [
    'a station beyond the scene',
    {
      position_basis: 'timetable',
      segment: ['A3', 'A1'],
      timeline: [
        { station: 'A3', departure: 500 },
        { station: 'A1', arrival: 1020 },
      ],
    },
    1000,
    540,
    '進站中',
  ],
])('estimates a train towards A1 with %s', (_, fields, time, distance, state) => {
  const path = createTrackPath({
    points: [
      [0, 0, 0],
      [4000, 0, 0],
    ],
    stations: { A1: { distance: 100 }, A2: { distance: 3100 } },
  });
  // The report passes through the same reader as a feed's answer. The case's fields come last, so
  // they can replace the segment.
  const [report] = readMetroReport({
    trains: [{ id: '1', vehicle_type: 'express', direction: 'N', segment: ['A2', 'A1'], observed_at: 1000, ...fields }],
  }).trains;
  expect(estimateOnPath(report, path, refreshSegmentTiming(report), time)).toEqual({
    distance,
    state,
    next: 'A1',
  });
});
