// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AirportAppRuntime } from '../runtime/runtime-object';
import { createSoundSettings } from '../runtime/settings/sound-settings-store';
import { adaptSceneSoundSettings, bindSoundSettingsControls } from './sound-settings-controls';

const BOARDING = 'airport-boarding-enabled-v1';
const METRO = 'airport-metro-sound-enabled-v1';

// The settings outlive a test in localStorage, so each test starts with an empty one.
beforeEach(() => localStorage.clear());
afterEach(() => {
  vi.restoreAllMocks();
  // The runtime is global. Left in place, a ban on music would carry over into the next test.
  globalThis.airportAppRuntime = undefined;
});
/**
 * Browsers send this event only to other pages of the same origin, so the tests dispatch it by
 * hand. Doing so does not change the storage itself.
 */
const storageEvent = (init: StorageEventInit) => window.dispatchEvent(new StorageEvent('storage', init));

test('only the stored text "false" means off, and set() accepts only known switches and booleans', () => {
  // The capital letter makes this differ from "false", so boarding counts as on. Ambience has no
  // stored value and is on by default.
  localStorage.setItem(BOARDING, 'False');
  localStorage.setItem(METRO, 'false');
  const settings = createSoundSettings();
  expect(settings.state).toMatchObject({ boarding: true, metro: false, ambience: true, persistent: true });
  const heard = vi.fn();
  settings.subscribe(heard);
  // Subscribing already makes one call, which the later counts include.
  expect(heard).toHaveBeenCalledTimes(1);
  // Refused are a string instead of a boolean, a name that every object inherits, and a state
  // field that is not a switch. None of them notifies the subscriber.
  const refused = [settings.set('metro', 'false'), settings.set('toString', true), settings.set('persistent', false)];
  expect([...refused, heard.mock.calls.length]).toEqual([false, false, false, 1]);
  // Boarding was on already, yet the call counts as a choice: it notifies (1 to 2 calls) and
  // replaces the stored 'False' by 'true'.
  expect(settings.set('boarding', true)).toBe(true);
  expect([heard.mock.calls.length, localStorage.getItem(BOARDING)]).toEqual([2, 'true']);
  settings.reportMetroBlocked(true);
  // Repeating the same report does not notify again, so the count rises from 2 to 3, not to 4.
  settings.reportMetroBlocked(true);
  expect(heard).toHaveBeenCalledTimes(3);
  settings.dispose();
});

test('changes of localStorage in other pages change the switches, those of sessionStorage do not', () => {
  const settings = createSoundSettings();
  settings.set('metro', false);
  storageEvent({ key: BOARDING, newValue: 'false', storageArea: sessionStorage });
  expect(settings.state.boarding).toBe(true);
  storageEvent({ key: BOARDING, newValue: 'false', storageArea: localStorage });
  expect(settings.state).toMatchObject({ boarding: false, metro: false });
  // A null key is what browsers send when the whole storage is cleared. Here the storage still
  // holds the choice for metro, so the expected `true` shows that the defaults are applied without
  // reading it again.
  storageEvent({ key: null });
  expect(settings.state).toMatchObject({ boarding: true, metro: true });
  settings.dispose();
});

test('a choice that cannot be stored still applies, and the settings say that it is not saved', () => {
  document.body.innerHTML = '<button id="boarding-sound"></button><p id="sound-storage-status"></p>';
  const full = vi.fn(() => {
    throw new Error('full');
  });
  // Reading yields null, so all switches start on and the first click turns boarding off.
  const storage = { getItem: () => null, setItem: full } as unknown as Storage;
  const settings = createSoundSettings({ storage });
  bindSoundSettingsControls({ settings });
  const control = document.querySelector('button')!;
  control.click();
  const shown = [settings.state.boarding, control.textContent, control.getAttribute('aria-pressed')];
  expect(shown).toEqual([false, '啟用廣播', 'false']);
  expect(document.querySelector('p')?.textContent).toBe('此瀏覽器無法儲存音效設定；本次選擇仍會套用。');
  // From here on writing succeeds, so the next click must bring back the normal note.
  full.mockReturnValue(undefined as never);
  control.click();
  expect(document.querySelector('p')?.textContent).toBe('音效選擇會儲存於本裝置，所有機場共用。');
  settings.dispose();
});

test('a retry button is shown only while its switch is on, and the switch for unlicensed music is hidden', () => {
  const page = `<button id="metro-station-sound"></button><button id="metro-sound-retry"></button>
    <div class="sound-setting-row"><button id="terminal-ambience-sound"></button><button id="ambience-sound-retry"></button></div>`;
  document.body.innerHTML = page;
  const settings = createSoundSettings();
  const find = (id: string) => document.getElementById(id) as HTMLButtonElement;
  const hidden = () => [find('metro-sound-retry').hidden, find('ambience-sound-retry').hidden];
  bindSoundSettingsControls({ settings });
  expect(hidden()).toEqual([true, true]);
  settings.reportMetroBlocked(true);
  settings.reportAmbiencePaused(true);
  expect([...hidden(), find('ambience-sound-retry').textContent]).toEqual([false, false, '繼續播放背景音樂']);
  const start = vi.fn();
  settings.onMetroResume(start);
  find('metro-sound-retry').click();
  expect(start).toHaveBeenCalledTimes(1);
  // The retry button needs both the switch and the block, so turning metro off hides it. The one
  // for ambience is unaffected.
  find('metro-station-sound').click();
  expect(hidden()).toEqual([true, false]);

  // The runtime must be set before the second binding, which reads the permission only once. The
  // new markup gives that binding fresh buttons.
  globalThis.airportAppRuntime = { licensedMusicEnabled: false } as AirportAppRuntime;
  document.body.innerHTML = page;
  bindSoundSettingsControls({ settings });
  const music = find('terminal-ambience-sound');
  expect([music.disabled, music.getAttribute('aria-checked'), music.closest('div')?.hidden]).toEqual([
    true,
    'false',
    true,
  ]);
  // Ambience is still on and paused, which showed this button before. Only the missing licence
  // hides it now.
  expect(hidden()[1]).toBe(true);
  settings.dispose();
});

test('a new device starts with all sounds on, and keeps later choices', async () => {
  // Both modules are imported after the reset, so that they share one new settings store that no
  // earlier test has touched.
  vi.resetModules();
  const { applyFirstRunSoundDefaults } = await import('./sound-settings');
  const { getSoundSettings } = await import('../runtime/settings/sound-settings-store');
  localStorage.setItem('airport-app-sounds-v1', 'ready'); // an earlier version ran here
  getSoundSettings().set('boarding', false);
  getSoundSettings().set('background', false);
  applyFirstRunSoundDefaults();
  // With the earlier marker present, the choice for boarding is kept and only background is turned
  // on.
  expect(getSoundSettings().state).toMatchObject({ boarding: false, background: true });
  getSoundSettings().set('background', false);
  // The second run must respect the choice made since the first, so background stays off.
  applyFirstRunSoundDefaults();
  expect(getSoundSettings().state.background).toBe(false);
  // Clearing removes the markers along with the choices, so the device counts as new and even the
  // switches turned off above come back on.
  localStorage.clear();
  applyFirstRunSoundDefaults();
  expect(getSoundSettings().state).toMatchObject({ boarding: true, metro: true, ambience: true, background: true });
});

test('inside the app, the settings do not mention what it cannot do, and get one note', () => {
  document.body.innerHTML = `<div class="settings-scroll"><fieldset class="sound-settings">
    <div id="airport-sound-availability"><p>登機廣播、環境音與 ATC 暫不提供。</p></div>
    <div class="sound-setting-row"><p>說明</p><button id="boarding-sound"></button></div>
    <div class="sound-setting-row"><button id="atc-preparation"></button></div></fieldset></div>`;
  const block = document.querySelector('.settings-scroll')!;
  adaptSceneSoundSettings(block);
  // The repeated call must not add a second note, and null must be accepted without an error.
  adaptSceneSoundSettings(block);
  adaptSceneSoundSettings(null);
  const texts = [...block.querySelectorAll('p')].map((line) => line.textContent);
  expect(texts).toEqual([
    '登機廣播與環境音暫不提供。',
    '說明',
    '音效在使用 App 時播放；不同機場提供的音效項目有所不同。',
  ]);
  // Of the two rows, only the one for boarding is left.
  expect(block.querySelectorAll('.sound-setting-row').length).toBe(1);
  expect(block.querySelector('[data-app-scene-quiet-copy]')?.textContent).toBe('說明');
});
