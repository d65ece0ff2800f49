// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { bindSmallScreenPanelInsets } from './panel-insets';

test('writes the heights of open panels into CSS variables on small screens', () => {
  document.body.innerHTML =
    '<section class="app-map-detail-shell"><section id="detail"></section></section><section id="boarding-announcement" hidden></section>';
  const shell = document.querySelector<HTMLElement>('.app-map-detail-shell')!;
  // happy-dom calculates no layout, so the test supplies the height. The fraction matters: 181px
  // is expected, where rounding to the nearest pixel would give 180px.
  shell.getBoundingClientRect = () => ({ height: 180.2 }) as DOMRect;
  let resized = () => {};
  const width = Object.assign(new EventTarget(), { matches: false });
  const insets = bindSmallScreenPanelInsets({
    ResizeObserver: class extends ResizeObserver {
      /**
       * Keeps the callback, so that the test can trigger a resize by hand with `resized`.
       */
      constructor(callback: ResizeObserverCallback) {
        super(callback);
        resized = () => callback([], this);
      }
    },
    matchMedia: () => width as unknown as MediaQueryList,
  });
  const read = () =>
    ['detail', 'announcement'].map((panel) =>
      document.documentElement.style.getPropertyValue(`--small-${panel}-occupied`),
    );
  // An unset CSS variable reads as an empty string, which differs from a panel that occupies
  // "0px".
  expect(read()).toEqual(['', '']);
  // Set before the event, so that a listener reads the new value.
  width.matches = true;
  width.dispatchEvent(new Event('change'));
  expect(read()).toEqual(['181px', '0px']);
  shell.hidden = true;
  resized();
  expect(read()).toEqual(['0px', '0px']);
  insets.dispose();
  expect(read()).toEqual(['', '']);
});
