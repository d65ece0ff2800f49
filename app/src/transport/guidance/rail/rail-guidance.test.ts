// @vitest-environment happy-dom
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import {
  changeMember,
  closeHost,
  guidanceCardText,
  startPhone,
  stopPhoneAndPage,
} from '../../../../../host/native/journeys/guided-phone.node';
import type { GeoPoint } from '../../../core/geo-frame';
import { taipeiTimeFormat } from '../../../core/taipei-time';
import type { GuidanceContext } from '../../../journeys/guidance/state';
import type { TransitPlan } from '../../../journeys/transit/responses';
import { fixAt, HOSTILE, offsetGeoPoint } from '../../../journeys/transit/transit.fixture';
import { enterValue, find, settle, tap, texts } from '../../page/page-fixture.node';
import type { RailGuidanceOptions } from '../../page/parts';
import { createRailGuidance } from './rail-guidance';

const STORED = 'airport-active-rail-guidance-v1';
const [CITY_HALL, TAIPEI_METRO, TERMINAL_2] = ['TRTC:BL18', 'TRTC:BL12', 'TYMC:A13'];

afterAll(closeHost);
afterEach(() => {
  stopPhoneAndPage();
  sessionStorage.clear();
});

const press = (action: string) => tap(`[data-guidance-action="${action}"]`);
const mainButton = () => texts('.app-transport-fixed-actions button').join();
const arrival = () =>
  texts('.app-guidance-eta-row strong')
    .join()
    .match(/\d\d:\d\d|待更新|尚未/)?.[0] ?? '';
const minutesOf = (clock: string) => Number(clock.slice(0, 2)) * 60 + Number(clock.slice(3));
const nextStation = () => texts('.app-guidance-station h3').join();

async function openPage(source = 'off') {
  const renders: (() => void)[] = [];
  const counted = (options: RailGuidanceOptions) =>
    createRailGuidance({
      ...options,
      onRender() {
        options.onRender();
        for (const listener of renders) listener();
      },
    });
  return { ...(await startPhone({ createRailGuidance: counted }, source)), renders };
}
type Page = Awaited<ReturnType<typeof openPage>>;

/**
 * Plans a trip between the station and Terminal 2 of Taoyuan airport. Then waits a while and starts the guidance for
 * the first route.
 */
async function startTrip(page: Page, station = CITY_HALL, mode: 'to' | 'from' = 'to', readS = 0): Promise<void> {
  await page.openAt('RCTP', 'T2', mode);
  await enterValue('select[data-rail-station]', station);
  await tap('[data-rail-action="plan"]');
  await settle(readS * 1000);
  await tap('[data-rail-action="start"]');
}

async function trip(source = 'off', station = CITY_HALL, mode: 'to' | 'from' = 'to') {
  const page = await openPage(source);
  await startTrip(page, station, mode);
  return page;
}

const legsOf = (page: Page) => (page.summary() as unknown as GuidanceContext).itinerary.legs;

test('guides from City Hall to the terminal without buttons, names every stop, and sends each notice once', async () => {
  const page = await trip('guidance');
  const [phases, stations] = [['approach'], [] as string[]];
  let ridingRedraws = 0;
  let ridingS = 0;
  let cardReminder = '';
  page.renders.push(() => {
    const { phase } = page.summary()!;
    if (phase !== phases.at(-1)) phases.push(phase);
    if (phase !== 'riding') return;
    ridingRedraws += 1;
    if (nextStation() !== stations.at(-1)) stations.push(nextStation());
    cardReminder ||= texts('.app-guidance-transfer-notice').join();
  });
  await page.until(() => {
    ridingS += Number(page.summary()!.phase === 'riding');
    return mainButton() === '完成引導';
  });
  const rides = legsOf(page).filter(({ mode }) => mode === 'rail');
  await press('finish');

  expect(phases.join(' ')).toBe('approach waiting riding transfer waiting riding walking complete');
  expect(stations).toEqual(rides.flatMap(({ stops }) => stops!.slice(1).map(({ name }) => name)));
  expect(page.notifications.map(({ body }) => body)).toEqual([
    '已接近 市政府，請依指標前往候車處。',
    expect.stringMatching(/^推估下一站 台北車站，請準備下車，轉乘 .+。$/),
    '請確認下一段交通工具、月台與行車方向。',
    '本趟引導已完成。',
  ]);
  expect(cardReminder).toMatch(/^推估下一站 台北車站，請準備下車轉乘 .+。$/);
  const metres = rides.reduce((sum, { geometry }) => sum + geometry!.length_m, 0);
  expect(ridingRedraws).toBeLessThan(metres / 50 + ridingS / 15);
  expect([page.device.watches.size, sessionStorage.getItem(STORED)]).toEqual([0, null]);
});

test("does not redraw for the noise of a standing train's positions", async () => {
  const page = await trip();
  await press('board-now');
  const stop = legsOf(page)[0]!.stops![5] as GeoPoint; // 4254 m along the leg, which runs from east to west
  page.device.send(fixAt(stop));
  const redraw = vi.fn();
  page.renders.push(redraw);
  for (let second = 1; second < 15; second += 1) {
    await settle(1000);
    page.device.send(fixAt(offsetGeoPoint(second % 2 ? 8 : -8, 0, stop)));
  }
  expect(redraw).not.toHaveBeenCalled();
});

test('continues by the timetable in a tunnel, says so, and stops five minutes after the end', async () => {
  const page = await trip('tunnels');
  await page.until(() => page.summary()!.phase === 'riding');
  await page.until(() => nextStation() === '忠孝敦化');
  expect(texts('.app-guidance-estimate-basis')).toEqual(['TDX 站間時分推估']);
  expect([page.summary()!.nextStationEstimated, guidanceCardText().includes('定位訊號不足')]).toEqual([true, true]);

  page.receiver.isOn = false;
  await page.until(() => guidanceCardText().includes('推估已到本段目的站，請確認下車。'));
  const ended = Date.now();
  await page.until(() => guidanceCardText().includes('時分推估已暫停，請確認目前車站。'));
  const waitedS = (Date.now() - ended) / 1000;
  // five minutes, and up to two more if the signal was lost between two stops
  expect([waitedS >= 285, waitedS <= 420]).toEqual([true, true]);
  expect(page.notifications.map(({ title }) => title)).toEqual(['已接近上車站', '定位訊號不足', '準備下車轉乘']);

  await press('station');
  await tap('[data-guidance-action="set-station"][data-index="2"]');
  expect([nextStation(), texts('.app-guidance-trip-footer strong')]).toEqual(['忠孝復興', ['4 站']]);
});

test.each([
  ['wrong-way', 'waiting', '目前位置未能對上所選軌道，請確認路線與方向。'],
  ['past-stop', 'riding', '疑似坐過下車站，請確認目前車站。'],
])('notices the replay "%s" while %s', async (variant, phase, sentence) => {
  const page = await trip(variant);
  await page.until(() => page.summary()!.phase === phase);
  await settle(75_000);
  expect(guidanceCardText()).not.toContain(sentence);
  await page.until(() => guidanceCardText().includes(sentence), 1500);
  await settle(60_000);
  expect([page.summary()!.phase, guidanceCardText()]).toEqual([phase, expect.stringContaining(sentence)]);
});

test('reports fixes that run backwards along the leg, and withdraws the reminder', async () => {
  const page = await trip();
  await press('board-now');
  const { coordinates } = legsOf(page)[0]!.geometry!;
  const track = coordinates.slice(0, Math.floor(coordinates.length / 2)).reverse();
  for (const point of track) {
    if (guidanceCardText().includes('與所選路線方向相反')) break;
    await settle(9000);
    page.device.send(fixAt(point));
  }
  expect(texts('.app-guidance-direction.is-reverse')).toEqual(['與所選路線方向相反']);
  expect(page.calls.findLast(({ name }) => name === 'transferReminder')!.request).toEqual({ cancel: true, owner: '' });
});

test('lets the native side notice the boarding in the background; a tap on its reminder opens the ride', async () => {
  const page = await trip('guidance');
  await page.until(() => page.summary()!.phase === 'waiting');
  const { noticeKey: key, trackingRevision: revision, boardingReminder } = page.summary()!;
  const { adoptNativeProgress } = page.runtime.transportGuidance!;
  const refused = [
    { key: 'old' },
    { revision: revision - 1 },
    { at: Date.now() + 3000 },
    { action: 'arrive' as const },
  ];
  for (const wrong of refused)
    expect(adoptNativeProgress({ key, revision, at: Date.now(), action: 'board', ...wrong })).toBe(false);

  page.navigation.closeContextPage();
  page.phone.set({ background: true });
  const asked = page.server.requestedUrls.length;
  const sent = Date.now();
  await page.until(() => page.notifications.at(-1)!.title === '準備下車轉乘');
  expect([page.device.watches.size, page.server.requestedUrls.length, page.summary()!.phase]).toEqual([
    0,
    asked,
    'waiting',
  ]);
  expect(Date.now() - sent).toBeGreaterThan(boardingReminder!.offsetSeconds * 1000);

  await page.journeys.openLatestNotification();
  const { state } = page.journeys.plugin.methods;
  expect([await state!({}), await state!({})]).toMatchObject([{ pendingTransport: true }, { pendingTransport: false }]);
  page.runtime.transportGuidance!.resume();
  await settle(3000);
  expect([mainButton(), texts('.app-guidance-estimate-basis')]).toEqual(['我已下車', ['定位推估']]);
  expect(['善導寺', '台北車站']).toContain(nextStation()); // by timetable, the train is near its last stop
  await page.until(() => page.summary()!.phase === 'transfer', 400);
  expect(page.notifications.filter(({ title }) => title === '準備下車轉乘').length).toBe(1);
});

test('reminds of the transfer even if the phone was put away on the way to the station', async () => {
  const page = await trip('guidance');
  await settle(30_000);
  page.phone.set({ background: true });
  await page.until(() => page.notifications.at(-1)?.title === '準備下車轉乘');
  page.phone.set({ background: false });
  await settle(3000);
  expect([page.summary()!.phase, mainButton()]).toEqual(['riding', '我已下車']);
});

test('counts the arrival from the next train if positions show that the traveller has not boarded', async () => {
  const page = await trip();
  await press('wait');
  const { noticeKey: key, trackingRevision: revision } = page.summary()!;
  page.runtime.transportGuidance!.adoptNativeProgress({ key, revision, at: Date.now(), action: 'board' });
  expect(page.summary()!.phase).toBe('riding');
  await page.until(() => {
    page.device.send(fixAt(legsOf(page)[0]!.stops![0] as GeoPoint));
    return page.summary()!.phase === 'waiting';
  }, 300);
  const first = arrival();
  await settle(20 * 60_000);
  expect(minutesOf(arrival()) - minutesOf(first)).toBeGreaterThan(10);
});

test('shows an arrival time from the start to the end', async () => {
  const page = await trip('guidance');
  const [first, shown] = [arrival(), new Set<string>()];
  await page.until(() => {
    if (page.summary()!.phase === 'walking') return true;
    shown.add(arrival());
    return false;
  });
  expect([...shown].filter((text) => !/^\d\d:\d\d$/.test(text))).toEqual([]);
  expect(Math.abs(minutesOf([...shown].at(-1)!) - minutesOf(taipeiTimeFormat.format(Date.now())))).toBeLessThan(6);
  expect(Math.abs(minutesOf([...shown].at(-1)!) - minutesOf(first))).toBeLessThan(20);

  expect([mainButton(), arrival()]).toEqual(['完成引導', '']);
  await settle(25 * 60_000);
  expect(page.summary()?.phase).toBe('walking');
  await settle(10 * 60_000);
  expect(page.summary()).toBeNull(); // the guidance has ended by itself
});

test.each([
  ['a tunnel hides the station', (page: Page, away: boolean) => void (page.receiver.isOn = !away)],
  ['the phone is away', (page: Page, away: boolean) => page.phone.set({ background: away })],
])('catches up with a transfer that was not noticed because %s', async (_, hide) => {
  const page = await trip('guidance');
  await page.until(() => nextStation() === '善導寺');
  hide(page, true);
  const rides = legsOf(page).flatMap(({ mode, stops = [] }) =>
    mode === 'rail' ? { from: stops[0] as GeoPoint, to: stops.at(-1) as GeoPoint } : [],
  );
  const { boardedAt } = (await page.actualRideTimes(rides)).at(-1)!;
  await settle(boardedAt + 90_000 - Date.now());
  hide(page, false);
  await settle(30_000);
  expect([page.summary()!.phase, page.summary()!.transportSystem?.code]).toEqual(['riding', 'TYMC']);
  expect(guidanceCardText()).not.toMatch(/目前位置未能對上所選軌道|疑似坐過下車站/);
});

const vagueFix = (page: Page) => page.device.send(fixAt(legsOf(page)[0]!.stops![0] as GeoPoint, { accuracy: 60 }));

test.each<[string, (page: Page) => unknown, number]>([
  ['no position comes', () => {}, 0],
  ['only vague ones come', vagueFix, 0],
  ['the traveller says so', (page) => page.summary()!.phase === 'waiting' && press('board'), 16],
])('counts a ride into a tunnel from its start when %s, also if the phone is away later', async (_, act, lateS) => {
  const page = await trip();
  await press('wait');
  const [leg] = legsOf(page);
  const start = Date.now() / 1000;
  for (let second = 0; second <= 15; second += 1) {
    page.device.send(fixAt(offsetGeoPoint(-8 * second, 0, leg!.stops![0] as GeoPoint)));
    await settle(1000);
  }
  for (let second = 0; second < 20; second += 1) {
    await act(page);
    await settle(1000);
  }
  expect(page.summary()!.phase).toBe('riding');
  await settle(60_000);
  page.phone.set({ background: true });
  const { boardedAt } = legsOf(page)[0] as unknown as { boardedAt: number };
  expect(Math.abs(boardedAt - start - lateS)).toBeLessThan(5);
});

test('does not ask travellers to check the route when they have just reached the platform', async () => {
  const page = await trip('guidance', 'TRTC:R28', 'from');
  await page.until(() => {
    expect(guidanceCardText()).not.toContain('目前位置未能對上所選軌道');
    return page.summary()!.phase === 'waiting' && page.summary()!.originName !== '機場第二航廈';
  });
  for (let second = 0; second < 90 && page.summary()!.phase === 'waiting'; second += 1) {
    await settle(1000);
    expect(guidanceCardText()).not.toContain('目前位置未能對上所選軌道');
  }
});

test.each<[string, (page: Page) => unknown, string]>([
  [
    'consent refused',
    ({ device: { location } }) => {
      location.state.error = '需要精確位置。';
      location.requestGuidanceTracking = async () => false;
    },
    '需要精確位置。',
  ],
  [
    'an unverified track',
    ({ server }) => {
      server.changeResponse = (_, { itineraries = [] }: TransitPlan) => {
        for (const leg of itineraries.flatMap(({ legs }) => legs)) if (leg.geometry) leg.geometry.verified = false;
      };
    },
    '本段軌道資料目前無法驗證',
  ],
])('explains %s on the card, and works by buttons alone', async (_, arrange, sentence) => {
  const page = await openPage();
  arrange(page);
  await startTrip(page);
  await press('wait');
  expect([guidanceCardText(), page.device.watches.size]).toEqual([expect.stringContaining(sentence), 0]);
  const pressed: string[] = [];
  while (mainButton() !== '返回交通指南') {
    pressed.push(mainButton());
    await tap('.app-transport-fixed-actions button');
  }
  expect(pressed).toEqual(['我已上車', '我已下車', '已到轉乘候車處', '我已上車', '我已下車', '完成引導']);
});

test.each<[string, object]>([
  ['numbers in the place of names', { destination: 5, headsign: 7, line_name: {}, boarding_name: 1 }],
  ['a null among the stops', { stops: [null] }],
  ['no list of stops', { stops: 'BL18' }],
])('ignores %s in a plan, and keeps the rest', async (_, odd) => {
  const page = await openPage();
  page.server.changeResponse = (_, { itineraries = [] }: TransitPlan) => {
    for (const leg of itineraries.flatMap(({ legs }) => legs)) {
      Object.assign(leg, odd);
      if (leg.geometry) Object.assign(leg.geometry, { stop_distances: [null] });
    }
  };
  await startTrip(page);
  await press('board-now');
  expect([mainButton(), page.summary()!.phase]).toEqual(['我已下車', 'riding']);
});

test('stops for an approximate position, keeps the watch after a failure, and switches off by "尚未上車"', async () => {
  const { device, ...page } = await trip();
  device.send(fixAt(offsetGeoPoint(1500, 0, page.summary()!.walkTarget!.to)));
  expect(texts('[data-access-mode]').length).toBe(3);
  device.send(fixAt(offsetGeoPoint(0, 0), { accuracyAuthorization: 'reduced' }));
  expect([guidanceCardText(), device.watches.size]).toEqual([
    expect.stringContaining('位置精確度不足，請開啟精確位置。'),
    0,
  ]);
  await press('auto');
  [...device.watches.values()][0]!.failure!({ code: 3 });
  expect([guidanceCardText(), device.watches.size]).toEqual([expect.stringContaining('定位訊號不足，保留最後進度'), 1]);
  await press('board-now');
  await press('correct');
  expect(texts('#app-transport-guidance-correction .app-dropdown-option').length).toBe(4);
  await press('notBoarded');
  expect([mainButton(), device.watches.size]).toEqual(['我已上車', 0]);
});

test('refreshes the next train also after recognition starts, and stops the countdown after an invalid response', async () => {
  const page = await openPage();
  page.device.location.requestGuidanceTracking = async () => false;
  await startTrip(page);
  await settle(200_000);
  let release = () => {};
  page.server.changeResponse = () => new Promise<void>((done) => (release = done));
  await press('wait');
  page.device.location.requestGuidanceTracking = () => page.device.location.setEnabled(true);
  await press('auto');
  const before = page.countRequests('departures');
  const timeOfAnswer = () => (legsOf(page)[0] as { timingSourceTime?: number }).timingSourceTime;
  const old = timeOfAnswer();
  release();
  await settle();
  expect([timeOfAnswer() === old, guidanceCardText()]).toEqual([false, expect.stringContaining('下一班 ')]);

  page.server.changeResponse = (_, answer: { station: string }) => void (answer.station = TAIPEI_METRO);
  await settle(105_000);
  expect(page.countRequests('departures')).toBe(before + 1);
  expect([guidanceCardText().includes('下一班 '), nextStation()]).toEqual([false, '市政府']);
  expect(guidanceCardText()).toContain('離線資料，請以現場資訊確認班次');
});

test('always shows the next train, even if the plan was read for minutes before the start', async () => {
  const page = await openPage();
  await startTrip(page, CITY_HALL, 'to', 170);
  for (let second = 0; second < 120; second += 5) {
    expect([second, guidanceCardText()]).toEqual([second, expect.stringContaining('下一班 ')]);
    await settle(5000);
  }
});

test.each(['to', 'from'] as const)('never boards a walk at the end of a trip %s the airport', async (mode) => {
  const page = await trip('off', TAIPEI_METRO, mode);
  expect(legsOf(page).map((leg) => leg.mode)).toContain('transfer');
  for (const label of ['我在候車處', '我已上車', '我已下車', '完成引導']) {
    expect(mainButton()).toBe(label);
    if (label === '我已上車') expect(page.summary()!.transportSystem?.code).toBe('TYMC');
    await tap('.app-transport-fixed-actions button');
  }
});

test('aims at the transfer station between express and local trains, and boards while a dialog closes', async () => {
  const page = await trip('guidance', 'TYMC:A2', 'from');
  expect(legsOf(page).map(({ boarding_station }) => boarding_station)).toEqual([TERMINAL_2, 'TYMC:A8']);
  await page.until(() => page.summary()!.phase === 'waiting');
  find('#app-transport-guidance-correction').dataset.appDropdownState = 'closing';
  await press('board');
  expect(page.summary()!.phase).toBe('waiting');
  await page.until(() => page.summary()!.phase === 'transfer');
  expect(page.summary()!.walkTarget).toMatchObject({ from: { id: 'TYMC:A8' }, to: { id: 'TYMC:A8' } });
  await page.until(() => page.summary()!.phase === 'waiting', 20);
  expect(page.countRequests('route-preview')).toBe(0);
});

test('restores leg, phase and tracking after a reload, without asking again', async () => {
  await trip();
  for (const action of ['board-now', 'alight', 'wait']) await press(action);
  stopPhoneAndPage();
  const page = await openPage();
  expect(page.summary()).toMatchObject({ phase: 'waiting', targetName: '台北車站', paused: true });
  const ask = vi.spyOn(page.device.location, 'requestGuidanceTracking');
  await page.device.location.setEnabled(true);
  page.runtime.transportGuidance!.resume();
  expect([texts('.app-guidance-station span'), page.device.watches.size > 0, ask.mock.calls]).toEqual([
    ['A1'],
    true,
    [],
  ]);
});

test.each<[string, (page: Page) => Promise<Page>]>([
  [
    'a reload',
    async () => {
      stopPhoneAndPage();
      return openPage();
    },
  ],
  [
    'a look at another airport',
    async (page) => {
      page.navigation.closeContextPage();
      await page.openAt('RCKH', 'INT', 'to');
      page.navigation.closeContextPage();
      return page;
    },
  ],
])('shows the guided route on the map again after %s', async (_, leave) => {
  const page = await leave(await trip());
  page.runtime.transportGuidance!.resume();
  expect(texts('[data-map-kind]')).toEqual(['所選路線 · 官方座標']);
  expect(document.querySelectorAll('.app-transport-map-line').length).toBeGreaterThan(1);
});

test('restores nothing from a damaged, expired or foreign record, and survives a full storage', async () => {
  await trip();
  stopPhoneAndPage();
  const record = JSON.parse(sessionStorage.getItem(STORED)!);
  const changes = [{ owner: 'a@b.tw' }, { schema: 2 }, { expires: 1 }, { context: { itinerary: { legs: [null] } } }];
  for (const text of ['{', ...changes.map((change) => JSON.stringify({ ...record, ...change }))]) {
    sessionStorage.setItem(STORED, text);
    expect((await openPage()).summary()).toBeNull();
    stopPhoneAndPage();
  }
  const page = await openPage();
  page.server.changeResponse = (_, { itineraries }: TransitPlan) =>
    void (itineraries && (itineraries[0]!.legs[0]!.boarding_name = HOSTILE));
  const refuse = () => {
    throw new DOMException('The storage is full', 'QuotaExceededError');
  };
  vi.stubGlobal('sessionStorage', { setItem: refuse, removeItem: refuse });
  await startTrip(page);
  await press('wait');
  vi.unstubAllGlobals();
  expect([mainButton(), nextStation(), document.querySelector('[onerror]')]).toEqual(['我已上車', HOSTILE, null]);
});

test.each([
  ['ending it', () => press('end')],
  ['a change of member', () => changeMember('other@example.tw')],
])('leaves no watch, no record and no reminder after %s', async (_, end) => {
  const page = await trip();
  await press('board-now');
  expect(page.calls.findLast(({ name }) => name === 'transferReminder')!.request).toMatchObject({ cancel: false });
  page.navigation.closeContextPage();
  page.runtime.transportGuidance!.resume();
  await end();
  page.navigation.closeContextPage(); // the planner watches the position itself
  await settle(900_000);
  expect([page.summary(), page.device.watches.size, sessionStorage.getItem(STORED)]).toEqual([null, 0, null]);
  expect(page.calls.findLast(({ name }) => name === 'transferReminder')!.request).toMatchObject({ cancel: true });
  expect(page.calls.findLast(({ name }) => name === 'guidanceMonitoring')!.request).toMatchObject({ active: false });
  expect(page.notifications).toEqual([]);
});
