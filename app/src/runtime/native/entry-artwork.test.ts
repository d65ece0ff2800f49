// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { createAirportEntryArtwork } from './entry-artwork';

test('shows one picture at a time, and closes it only with its own token', () => {
  const onBack = vi.fn();
  const artwork = createAirportEntryArtwork({ onBack, isPortrait: () => true });
  // Lists the titles of open dialogs only, so one comparison checks both which picture is shown
  // and that there is just one.
  const shown = () => [...document.querySelectorAll('dialog[open] .loading-title')].map((title) => title.textContent);

  artwork.show('RCSS', 'first');
  expect(shown()).toEqual(['正在建立臺北松山機場']);
  expect(document.getElementById('loading-message')!.textContent).toBe('正在準備機場地圖與資源…');
  // The airport is looked up before the current picture is closed, so a failed `show` leaves the
  // first one open.
  expect(() => artwork.show('KLAX', 'unknown')).toThrow('不支援的機場。');
  expect(shown()).toHaveLength(1);

  artwork.show('RCKH', 'second');
  // A late `hide` from the replaced attempt: 'first' no longer matches 'second', so nothing
  // closes.
  artwork.hide('first');
  expect(shown()).toEqual(['正在建立高雄國際機場']);
  const cancel = new Event('cancel', { cancelable: true });
  document.querySelector('dialog')!.dispatchEvent(cancel);
  expect(cancel.defaultPrevented).toBe(true);
  expect(onBack).toHaveBeenCalledWith('second');
  artwork.hide();
  expect(document.querySelector('dialog')).toBeNull();
  artwork.dispose();
});
