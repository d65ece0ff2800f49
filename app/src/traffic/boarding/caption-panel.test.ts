// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { renderBoardingAnnouncement } from '../../scene/page/operations-bar-markup';
import { bindPovCaptionPanel } from './caption-panel';

const SPEC = {
  airport: 'RCTP',
  code: 'BR198',
  airline: '長榮航空',
  destination: '東京<成田>',
  gate: 'C5',
  stage: 'final',
  scheduled_time: '09:10',
};
const element = (id: string) => document.getElementById(id)!;
const panel = () => element('boarding-announcement');
const announce = (spec: object = {}, more: object = {}) => {
  const detail = { id: '1', key: 'BR198-key', spec: { ...SPEC, ...spec }, ...more };
  document.dispatchEvent(new CustomEvent('airport:pov-caption', { detail }));
};
const closeNotice = vi.fn();

beforeEach(() => {
  document.body.dataset['airport'] = 'RCTP';
  document.body.innerHTML = `${renderBoardingAnnouncement({ icao: 'RCTP' })}<button data-operation-boarding="BR198-key"></button>`;
  element('close-announcement').onclick = closeNotice;
  closeNotice.mockClear();
});

test('a caption uses the panel of the boarding calls, leads to its flight, and then restores the panel', () => {
  const captions = bindPovCaptionPanel();
  const entry = document.querySelector<HTMLElement>('[data-operation-boarding]')!;
  entry.onclick = vi.fn();
  announce();
  expect(panel().hidden || panel().inert || panel().hasAttribute('aria-hidden')).toBe(false);
  expect(element('announcement-title').textContent).toBe('正在廣播 · 最後登機 · POV 直播');
  expect(element('announcement-flight').textContent).toBe('長榮航空BR198前往東京<成田>表訂 09:10登機門C5');
  element('announcement-flight').click();
  expect(entry.onclick).toHaveBeenCalledOnce();

  const close = element('close-announcement');
  expect(close.title).toBe('關閉直播廣播資訊，語音繼續');
  close.click();
  expect([panel().hidden, close.title, close.onclick]).toEqual([true, '關閉登機廣播資訊', closeNotice]);
  announce();
  expect(panel().hidden).toBe(true);
  announce({}, { id: '2', key: 'gone' });
  expect([panel().hidden, (element('announcement-flight') as HTMLButtonElement).disabled]).toEqual([false, true]);
  captions.dispose();
  expect(panel().hidden).toBe(true);
  expect(closeNotice).not.toHaveBeenCalled();
});

test.each([
  ['a time without a zone', {}, { row: { scheduled: '2026-12-26T08:05:00' } }, '表訂 08:05'],
  ['a time in another zone', {}, { row: { scheduled: '2026-12-26T00:05:00Z' } }, '表訂 08:05'],
  ['no readable time', { scheduled_time: '9:10' }, { row: { scheduled: 'soon' } }, '表訂時間未提供'],
  ['a lounge', { boarding_location_type: 'lounge', lounge: '內候機室' }, {}, '候機室內候機室'],
  ['a city without end', {}, { row: { route_place: { city: '長'.repeat(5000) } } }, '前往東京<成田>'],
  ['another airport', { airport: 'RCSS' }, {}, undefined],
  ['a destination without end', { destination: '長'.repeat(241) }, {}, undefined],
  ['no gate', { gate: '' }, {}, undefined],
])('caption with %s', (_name, spec, more, expected) => {
  const captions = bindPovCaptionPanel();
  announce(); // must disappear if the next caption is invalid
  announce(spec, { id: '2', ...more });
  expect(panel().hidden).toBe(expected === undefined);
  if (expected) expect(element('announcement-flight').textContent).toContain(expected);
  captions.dispose();
});
