// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { findBarBackgrounds, keepSystemBarsReadable } from './system-bars';

const root = document.documentElement;
beforeEach(() => {
  // Copied into an array first, because `attributes` is a live list that shrinks while names are
  // removed.
  for (const { name } of [...root.attributes]) root.removeAttribute(name);
  document.body.innerHTML = '';
  // Clearing `innerHTML` removes only the children, so the body's own attribute has to be deleted
  // separately.
  delete document.body.dataset['airport'];
});

// Each row holds a name, the page state and the two expected backgrounds. `airport` goes to the
// body's dataset, and the other keys become attributes of the root element.
test.each([
  ['a plain page by day', {}, 'light light'],
  ['a plain page at night', { class: 'night' }, 'dark dark'],
  ['the map at dusk', { 'data-home-page': 'map', 'data-map-phase': 'twilight' }, 'dark light'],
  [
    'the map by day with the dark appearance',
    { class: 'night', 'data-home-page': 'map', 'data-map-phase': 'day' },
    'light dark',
  ],
  [
    'the map behind another page',
    { 'data-home-page': 'map', 'data-map-phase': 'night', 'data-context-page': '' },
    'light light',
  ],
  ['an airport at night', { airport: 'RCTP', 'data-scene-lighting-phase': 'night' }, 'dark light'],
  [
    'an airport whose scene failed',
    { airport: 'RCTP', 'data-scene-lighting-phase': 'night', 'data-scene-ready': 'error' },
    'light light',
  ],
])('chooses the bar styles for %s', (_place, { airport, ...state }: Record<string, string>, styles) => {
  for (const [name, value] of Object.entries(state)) root.setAttribute(name, value);
  if (airport) document.body.dataset['airport'] = airport;
  expect(Object.values(findBarBackgrounds(document)).join(' ')).toBe(styles);
  // The loading screen takes precedence: each row must give dark for both bars once it is present,
  // whatever the state below it.
  document.body.innerHTML = '<div id="loading"></div>';
  expect(Object.values(findBarBackgrounds(document)).join(' ')).toBe('dark dark');
});

test('sends styles in order, and again when the app returns or after a failure', async () => {
  document.body.innerHTML = '<div id="loading"></div>';
  const calls: string[] = [];
  // Holds the resolver of the latest `setStyle` call, so the test decides when a style counts as
  // set.
  let release = () => {};
  const setStyle = vi.fn((bar: string, style: string) => {
    calls.push(`${bar} ${style}`);
    return new Promise<void>((resolve) => {
      release = resolve;
    });
  });
  let onAppState = (_state: { isActive: boolean }) => {};
  const addListener = async (_name: string, listener: typeof onAppState) => {
    onAppState = listener;
    return { remove: async () => {} };
  };
  // A timer turn lets pending promises and mutation observers run before the next check.
  const settled = () => new Promise((resolve) => setTimeout(resolve));
  // Releases one call at a time, because the following call replaces `release` only after the
  // previous one has resolved. It then empties `calls`, so the next check sees only new entries.
  const finish = async (count: number) => {
    for (let index = 0; index < count; index++) {
      release();
      await settled();
    }
    return calls.splice(0);
  };
  keepSystemBarsReadable({ app: { addListener: addListener as never }, setStyle });
  await settled();
  // The page turns light while the first dark call is still pending. The four releases below then
  // complete both dark styles before both light ones.
  document.getElementById('loading')!.remove();
  await settled();
  expect(calls).toEqual(['status dark']); // the light style waits until the dark one is set
  expect(await finish(4)).toEqual(['status dark', 'navigation dark', 'status light', 'navigation light']);

  root.dataset['mapPhase'] = 'night'; // has no effect outside the home page's map
  await settled();
  expect(calls).toEqual([]);
  // Nothing on the page has changed, yet both styles are expected again after a return to the app.
  onAppState({ isActive: true });
  await settled();
  expect(await finish(2)).toEqual(['status light', 'navigation light']);

  // The rejection replaces the recording implementation for one call, so the failed attempt leaves
  // no entry in `calls`. The next event must send both styles again although the page still needs
  // the same ones.
  setStyle.mockRejectedValueOnce(new Error('no bars'));
  onAppState({ isActive: true });
  await settled();
  window.dispatchEvent(new Event('airport-scene-ready'));
  await settled();
  expect(await finish(2)).toEqual(['status light', 'navigation light']);

  window.dispatchEvent(new Event('pagehide'));
  // The night class would normally turn both bars dark, so an empty list shows that updates ended
  // with `pagehide`.
  root.className = 'night';
  await settled();
  expect(calls).toEqual([]);
});
