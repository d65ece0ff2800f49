// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { rememberAirportReturn, rememberHomeDeparture } from '../../runtime/page/navigation-memory';
import type { AirportAppRuntime } from '../../runtime/runtime-object';
import { renderHomePage } from '../page/home-page';
import { readViewBox } from './boxes';
import { bindMapAirportTaps, bindRegionalMap } from './island-map';
import { bindUpcomingDialog } from './upcoming-dialog';

const root = document.documentElement;
const find = (selector: string) => document.querySelector<HTMLElement>(selector)!;
const picture = () => find('#island-picture');
const centreX = () => readViewBox(picture()).x + readViewBox(picture()).width / 2;
const settled = () => new Promise((done) => setTimeout(done));

let frames: FrameRequestCallback[];
const motion = {
  reducedMotion: () => false,
  requestFrame: (callback: FrameRequestCallback) => frames.push(callback),
  cancelFrame: () => {
    frames = [];
  },
};
const frame = (now: number) => {
  for (const callback of frames.splice(0)) callback(now);
};

beforeEach(() => {
  frames = [];
  sessionStorage.clear();
  for (const name of root.getAttributeNames()) root.removeAttribute(name);
  document.body.innerHTML = /<body[^>]*>([\s\S]*)<script type="module"/.exec(renderHomePage())![1]!;
  Object.defineProperties(find('#island-map'), { clientWidth: { value: 390 }, clientHeight: { value: 700 } });
  globalThis.airportAppRuntime = { native: true } as AirportAppRuntime;
});
afterEach(() => window.dispatchEvent(new Event('pagehide')));

test('zooms out from the airport that the user has left', () => {
  rememberHomeDeparture(sessionStorage, {
    airport: 'RCKH',
    box: { x: 10, y: -50, width: 700, height: 1200 },
    width: 390,
    height: 700,
  });
  rememberAirportReturn(sessionStorage, 'RCKH');
  bindRegionalMap({ transition: motion });
  expect([root.dataset['homeTransition'], readViewBox(picture()).width]).toEqual(['entering', 700 * 0.18]);
  expect(centreX()).toBeCloseTo(301.04);
  frame(1000);
  frame(1300);
  expect(readViewBox(picture()).width).toBeCloseTo((700 * 1.18) / 2);
  frame(1600);
  expect(readViewBox(picture())).toEqual({ x: 10, y: -50, width: 700, height: 1200 });
  expect([root.dataset['homeTransition'], frames.length]).toEqual(['ready', 0]);
});

test('skips the animation for reduced motion, and makes parts of a page outside the app inert during it', () => {
  globalThis.airportAppRuntime = undefined;
  bindRegionalMap({ transition: { ...motion, reducedMotion: () => true } });
  expect([root.dataset['homeTransition'], readViewBox(picture()).width]).toEqual(['ready', 720]);
  bindRegionalMap({ transition: motion });
  expect(find('.airport-carousel').hasAttribute('inert')).toBe(true);
  frame(0);
  frame(600);
  expect(document.querySelector('[inert]')).toBeNull();
});

test('zooms into an airport whose link is clicked, and opens it once, if its package is ready', async () => {
  const navigate = vi.fn();
  const answers = [false, true];
  const prepareAirport = vi.fn(async () => answers.shift()!);
  globalThis.airportAppRuntime = {
    native: true,
    prepareAirport,
    airportDestination: (icao: string) => `/airports/${icao}.html`,
  } as unknown as AirportAppRuntime;
  bindRegionalMap({ navigate, transition: motion });
  frame(0);
  frame(600);
  const card = find('[data-home-airport="RCMQ"]');
  card.click();
  await settled();
  expect([root.dataset['homeTransition'], navigate.mock.calls.length]).toEqual(['ready', 0]);
  card.click();
  card.click();
  await settled();
  expect(prepareAirport).toHaveBeenCalledTimes(2);
  expect(root.dataset['homeTransition']).toBe('leaving');
  frame(1000);
  frame(1600);
  expect([centreX().toFixed(2), picture().style.opacity]).toEqual(['338.92', '0.12']);
  expect(navigate.mock.calls).toEqual([['/airports/RCMQ.html']]);
});

function bindTaps(prepare = async (_icao: string) => true) {
  root.dataset['homePage'] = 'map';
  const dialog = find('#upcoming-dialog') as HTMLDialogElement;
  const opened = vi.spyOn(dialog, 'showModal').mockImplementation(() => {});
  const openScene = vi.fn();
  bindMapAirportTaps({ airports: ['RCTP', 'RCSS', 'RCKH', 'RCMQ'], prepare, openScene });
  for (const dot of document.querySelectorAll('.airport-dot, .upcoming-dot'))
    dot.getBoundingClientRect = () => new DOMRect(Number(dot.getAttribute('cx')), Number(dot.getAttribute('cy')), 0, 0);
  return { openScene, opened };
}
/** `detail` is 0 for clicks by keyboard. `below` is an element under the clicked one. */
function click(selector: string, x: number, y: number, detail = 1, below?: string): void {
  document.elementsFromPoint = () => [selector, below ?? 'svg'].map(find);
  const init = { bubbles: true, cancelable: true, clientX: x, clientY: y, detail };
  find(selector).dispatchEvent(new MouseEvent('click', init));
}

test.each([
  ['between two dots the nearer one counts', '[data-map-airport="RCTP"] .airport-tap-target', 450, 1, 'RCSS'],
  ['the keyboard means the link that has the focus', '[data-map-airport="RCTP"]', 0, 0, 'RCTP'],
  ['a name means its own airport', '[data-map-airport="RCTP"] .airport-label-bg', 240, 1, 'RCTP'],
  ['a coming dot beside an open one', '[data-upcoming-airport="RCNN"] .airport-tap-target', 424, 1, 'RCTP'],
  ['a card', '[data-home-airport="RCKH"] strong', 0, 1, 'RCKH'],
])('opens an airport after a tap: %s', async (_case, selector, x, detail, icao) => {
  const { openScene, opened } = bindTaps();
  click(selector, x, selector.includes('label') ? 60 : 214, detail);
  await settled();
  expect(openScene.mock.calls).toEqual([[icao]]);
  expect(opened).not.toHaveBeenCalled();
  expect(root.dataset['homeTransition']).toBe('leaving');
  expect(JSON.parse(sessionStorage.getItem('airport-home-departure-v1')!)).toMatchObject({ airport: icao, width: 390 });
});

test('opens the airport whose name is tapped, even below the tap target of an upcoming airport', async () => {
  const { openScene, opened } = bindTaps();
  const covering = '[data-upcoming-airport="RCNN"] .airport-tap-target';
  click(covering, 281, 532, 1, '[data-map-airport="RCKH"] .airport-label-bg');
  await settled();
  expect([openScene.mock.calls, opened.mock.calls.length]).toEqual([[['RCKH']], 0]);
});

test("handles a tap on the tag of the current card like one on the airport's name", async () => {
  document.body.insertAdjacentHTML('afterbegin', '<button data-map-airport="RCTP">of another page</button>');
  const { openScene, opened } = bindTaps();
  const front = (airport: string) => find(`.map-airports ${airport}`).classList.toggle('is-card-current');
  front('[data-map-airport="RCKH"]');
  click('#airport-map-tag strong', 0, 0);
  await settled();
  expect(openScene.mock.calls).toEqual([['RCKH']]);
  front('[data-map-airport="RCKH"]');
  front('[data-upcoming-airport="RCYU"]');
  click('#airport-map-tag strong', 0, 0);
  click('[data-upcoming-airport="RCYU"] .upcoming-dot', 478, 371);
  expect([openScene.mock.calls.length, opened.mock.calls.length]).toEqual([1, 2]);
});

test('accepts the next tap after an airport was refused, has failed or was left for another tab', async () => {
  const outcomes = [
    async () => false,
    async () => Promise.reject(new Error('no space')),
    async () => {
      root.dataset['homePage'] = 'flights';
      return true;
    },
  ];
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const prepare = vi.fn((_icao: string) => outcomes.shift()!());
  const { openScene } = bindTaps(prepare);
  for (let attempt = 1; attempt <= 3; attempt++) {
    click('[data-home-airport="RCTP"]', 0, 0);
    click('[data-home-airport="RCTP"]', 0, 0); // ignored while the first tap is handled
    await settled();
    expect(prepare).toHaveBeenCalledTimes(attempt);
  }
  expect(openScene).not.toHaveBeenCalled();
  expect([root.dataset['homeTransition'], sessionStorage.length]).toEqual([undefined, 0]);
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
});

test('opens the list of upcoming airports by tap, key, card and button', () => {
  const { opened } = bindTaps();
  bindUpcomingDialog();
  click('[data-upcoming-airport="RCYU"]', 478, 371);
  find('[data-upcoming-airport="RCYU"]').dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  find('[data-upcoming-card]').click();
  find('#open-upcoming').click();
  expect(opened).toHaveBeenCalledTimes(4);
});
