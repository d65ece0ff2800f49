// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { guidanceResumeCardMarkup } from '../guidance/card';
import type { GuidanceSummary } from '../guidance/summary';
import { transitIdentityMarkup, transitSystemIdentity } from './identity';
import { lineColor, railLineClass, railServiceLabel } from './lines';
import { arrivalWindowText, nextTrainCountdown, nextTrainText, trainRowMarkup } from './next-train';
import type { LiveArrival } from './responses';
import { routeOptionCardMarkup } from './route-cards';
import { createRouteInfoDialog } from './route-info';
import { stationOptionsMarkup } from './station-options';
import { HOSTILE, NOW, parsed, withoutMotion } from './transit.fixture';

const now = NOW / 1000;
/**
 * A live arrival that passes all checks; each case overrides the one field that it is about.
 */
const live = (more: Partial<LiveArrival> = {}) => ({
  live_arrivals: [
    {
      arrival_at: now + 400,
      observed_at: now - 10,
      fetched_at: now - 5,
      matches_service_type: true,
      time_basis: 'source_eta',
      freshness: 'fresh',
      ...more,
    },
  ],
});
/**
 * Departures as offsets in seconds from `now`, kept in the given order, so that lists can be
 * unsorted or contain a train that has left.
 */
const scheduled = (...seconds: number[]) => ({
  next_departures: seconds.map((s) => ({ departure_at: now + s, time_basis: 'scheduled' })),
});
const headway = { headway_reference: { min_minutes: 4, max_minutes: 8 } };

// The clock stands at 10:05. An arrival in 400 seconds therefore reads 10:11 and about 7 minutes,
// and it wins over a scheduled train in 120 seconds. A report observed 91 seconds ago is too old,
// so the schedule takes over: of 600, -5 and 120 the nearest future departure is chosen, at 10:07.
// The long offset of 71,580 seconds is 19 hours 53 minutes and ends on the next day, which is why
// a date appears.
test.each([
  ['TYMC', live(), { offline: true }, '離線 班次待更新'],
  ['TYMC', live(), { stale: true }, '待更新 暫無最新班次'],
  ['TYMC', { ...live(), ...scheduled(120) }, {}, '10:11 約 7 分到站 · 即時'],
  ['TYMC', { ...live({ observed_at: now - 91 }), ...scheduled(600, -5, 120) }, {}, '10:07 約 2 分後 · 表定'],
  ['TYMC', { ...live({ fetched_at: now - 180 }), ...headway }, {}, '4–8 分 班距參考'],
  ['TYMC', live({ matches_service_type: false }), {}, '暫無班次 請留意車站公告'],
  ['KRTC', scheduled(50), {}, '約 1 分 表定'],
  ['KRTC', scheduled(5 * 3600), {}, '15:05 約 300 分後 · 表定'], // The last train has left.
  ['KRTC', scheduled(71_580), {}, '3/10 05:58 約 1193 分後 · 表定'],
  ['TRTC', live({ arrival_at: now + 50 }), {}, '即將到站 即時'],
  ['TRTC', live({ time_basis: 'arrival_event' }), {}, '到站紀錄 10:04 · 非下一班倒數'],
  ['TRTC', headway, {}, '未提供倒數 目前 TDX 來源為到站紀錄'],
])('describes the next train of %s (%#)', (system, answer, options, expected) => {
  // The system is passed only as the prefix of `pattern_id`. It matters: with nothing but a
  // headway, TRTC gets a note about its source instead of the interval.
  const { main, note } = nextTrainCountdown({ pattern_id: `${system}:x`, ...answer }, { now, ...options });
  expect(`${main} ${note}`).toBe(expected);
});

test('uses the first entry of a list, and only recent reports of future arrivals', () => {
  // Unlike the countdown above, this text still uses a report that is 91 seconds old, and it takes
  // the first departure listed, 600 seconds away, although one in 120 seconds follows.
  expect(
    [live({ observed_at: now - 91 }), scheduled(600, 120), headway].map((answer) => nextTrainText(answer, NOW)),
  ).toEqual([
    '來源預估約 7 分鐘到站 · 來源回報 10:03',
    '表定 10:15 發車 · 約 10 分鐘',
    '班距參考 4～8 分鐘；下一班待確認',
  ]);
  // The window is shown from its first to its last entry, 10:06 to 10:10, and the middle one has
  // no effect. An `estimated_arrival_at` in the past takes precedence and does not fall back to
  // the window.
  const window = { estimated_arrival_window: [now + 60, now + 70, now + 300] };
  expect([
    arrivalWindowText(window, { now }),
    arrivalWindowText({ ...window, estimated_arrival_at: now - 1 }, { now }),
    arrivalWindowText(window, { now, stale: true }),
  ]).toEqual(['約 10:06–10:10 抵達', '抵達時間尚未提供', '抵達時間待更新']);
});

// The system code outranks the operator's name: a ride marked TRTC stays 北捷 even if the operator
// is called 台灣高鐵. Prefix and branch number are removed from a line code, so `TRTC:BR-1` gives the
// class ending in `br`. A system that isn't recognised gets a general name and no colour.
test.each([
  [
    { system: 'TRTC', operator: { name: '台灣高鐵' }, line: 'TRTC:BR-1' },
    '北捷|文湖線|metro app-rail-line-trtc-br|#9c6c32',
  ],
  [{ system: 'TRTC', line: 'Y' }, '北捷|環狀線|metro|#ffdb00'],
  [{ system: 'TYMC', line: 'A-4' }, '機捷|捷運|metro|#8246af'],
  [{ system: 'TYMC', service_type: 'express' }, '機捷|直達車|express|#8246af'],
  [{ mode: 'metro', route_label: '淡水信義線' }, '北捷|捷運|metro|#cb2c30'],
  [{ mode: 'rail' }, '臺鐵|捷運|metro|'],
  [{ mode: 'rail', system: 'AFR' }, '鐵路|捷運|metro|'],
  [{ mode: 'bus', operator: { name: '臺北客運' }, line: '1819' }, '公車|1819|metro|'],
])('returns operator, name, class and colour of a ride (%#)', (ride, expected) => {
  expect(
    [transitSystemIdentity(ride).shortName, railServiceLabel(ride), railLineClass(ride), lineColor(ride)].join('|'),
  ).toBe(expected);
});

test('escapes names in markup and in data attributes', () => {
  const bus = { mode: 'bus', operator: { name: HOSTILE }, route_label: `${HOSTILE}線` };
  const summary = {
    phase: 'riding',
    label: '乘車中',
    originName: HOSTILE,
    nextStation: HOSTILE,
    transportSystem: transitSystemIdentity(bus),
  };
  // All markup goes into one page, so a single query can find an element that any of the builders
  // let through.
  const page = parsed(
    transitIdentityMarkup(bus) +
      routeOptionCardMarkup({
        title: HOSTILE,
        legs: [bus, { mode: 'walk' }, bus],
        route: HOSTILE,
        action: 'select-route',
        index: 0,
      }) +
      trainRowMarkup({ destination: HOSTILE, line: HOSTILE }, nextTrainCountdown({})) +
      guidanceResumeCardMarkup(summary as GuidanceSummary) +
      `<select>${stationOptionsMarkup({ stations: [{ id: 'TYMC:A1', name: HOSTILE }], airport_stations: [] })}</select>`,
  );
  // An image or an `onerror` attribute would exist only if a name had been parsed as HTML.
  expect(page.querySelector('img, [onerror]')).toBeNull();
  // `getAttribute` returns the value with its entities decoded, so the JSON must parse and contain
  // the names unchanged.
  const copy = (name: string) => JSON.parse(page.querySelector(`[${name}]`)!.getAttribute(name)!);
  expect(copy('data-transit-identity')).toMatchObject({ system: { name: HOSTILE }, route: `${HOSTILE}線` });
  // Shows the length in place of the key for an array: the two bus rides share an operator and the
  // walk has none, which leaves one system.
  expect(
    Object.entries(copy('data-route-card')).map(([key, value]) => (Array.isArray(value) ? value.length : key)),
  ).toEqual(['title', 'eta', 1, 'route', 'meta']);
  expect(page.querySelector('option')!.textContent).toBe(`${HOSTILE} · A1`);
  expect(page.querySelector('.app-guidance-resume-main')!.textContent).toBe(`下一站${HOSTILE}›`);
});

test('lists nearby stations first, then those of the same line, then all others', () => {
  const ids = Array.from({ length: 12 }, (_, index) => `TRTC:G${index}`);
  const catalog = {
    stations: ids.map((id) => ({ id, name: id })),
    airport_stations: [],
    nearbyStationIds: ['TRTC:G11'],
  };
  const groups = parsed(
    `<select>${stationOptionsMarkup({ ...catalog, patterns: [{ id: 'g', system: 'TRTC', direction: 0, stations: ids }] }, 'TRTC:G1')}</select>`,
  );
  // Boarding at G1 suggests G0 to G7, which makes eight. G11 is nearby, and G8 to G10 remain for
  // the system's own group.
  expect(
    [...groups.querySelectorAll('optgroup')].map((group) => `${group.getAttribute('label')} ${group.children.length}`),
  ).toEqual(['附近車站 1', '同線與機場車站 8', '台北捷運 3']);
});

test('offers only https links, and passes a click on to its owner', () => {
  withoutMotion();
  const onExternal = vi.fn();
  const dialog = createRouteInfoDialog({ onExternal });
  dialog.open({
    referenceOnly: true,
    sources: ['http://a.tw/', 'javascript:alert(1)', 'https://b.tw/'].map((url) => ({ label: '來源', url })),
  });
  // The two standard notes and the one added by `referenceOnly`.
  expect(document.querySelectorAll('dialog[open] p').length).toBe(3);
  // The http and javascript addresses produce no link at all, so there is one element to click.
  for (const link of document.querySelectorAll<HTMLElement>('dialog a')) link.click();
  expect(onExternal.mock.calls).toEqual([['https://b.tw/']]);
  dialog.dispose();
});
