/*
 * Connects the sound buttons of a settings page to the shared sound settings, and trims the same
 * part of the page for display inside the app. A click only writes to the settings. The
 * subscription then redraws the switches, retry buttons and storage note from the new state, so
 * changes made elsewhere show up the same way. The two exported functions work independently: one
 * looks elements up by id in a document, the other edits the markup inside a given container.
 */
import { currentRuntime } from '../runtime/runtime-object';
import { getSoundSettings, type SoundKey, type SoundSettings } from '../runtime/settings/sound-settings-store';

const SWITCHES = {
  boarding: { id: 'boarding-sound', on: '廣播已啟用', off: '啟用廣播' },
  metro: { id: 'metro-station-sound', on: '車站音效已啟用', off: '啟用車站音效' },
  ambience: { id: 'terminal-ambience-sound', on: '背景音樂已啟用', off: '啟用背景音樂' },
  background: { id: 'background-pov-sound', on: '背景 POV 已啟用', off: '啟用背景 POV' },
} satisfies Record<SoundKey, { id: string; on: string; off: string }>;
const STORAGE_NOTES = {
  kept: '音效選擇會儲存於本裝置，所有機場共用。',
  lost: '此瀏覽器無法儲存音效設定；本次選擇仍會套用。',
};

/** The app's style sheet hides elements with this attribute. */
const HIDDEN_IN_APP = 'data-app-scene-quiet-copy';

export type SoundSettingsControlsOptions = { document?: Document; settings?: SoundSettings };

/** Binds the sound switches of the settings. Returns undefined on a page without any. */
export function bindSoundSettingsControls({
  document: page = document,
  settings = getSoundSettings(),
}: SoundSettingsControlsOptions = {}): { dispose(): void } | undefined {
  // A page may hold only some of the switches. Missing ones drop out here, so the loops below need
  // no null checks.
  const switches = Object.entries(SWITCHES).flatMap(([key, { id, on, off }]) => {
    const control = page.getElementById(id);
    return control ? [{ key: key as SoundKey, control, on, off }] : [];
  });
  if (switches.length === 0) return undefined;
  const metroRetry = page.getElementById('metro-sound-retry');
  const ambienceRetry = page.getElementById('ambience-sound-retry');
  const storageNote = page.getElementById('sound-storage-status');
  // Only an explicit `false` forbids the music; without a runtime it stays allowed. The value is
  // read once, so the runtime must be set before binding.
  const isAmbienceForbidden = currentRuntime()?.licensedMusicEnabled === false;
  const isForbidden = (key: SoundKey) => key === 'ambience' && isAmbienceForbidden;

  for (const { key, control } of switches) {
    // A forbidden switch gets no click handler, so the stored choice stays as it is.
    if (isForbidden(key)) {
      (control as HTMLButtonElement).disabled = true;
      control.closest<HTMLElement>('.sound-setting-row')?.setAttribute('hidden', '');
    } else control.onclick = () => settings.set(key, !settings.state[key]);
  }
  // The browser calls these with the button as `this`, so the two functions must not depend on
  // their own `this`.
  if (ambienceRetry) ambienceRetry.onclick = settings.resumeAmbience;
  if (metroRetry) metroRetry.onclick = settings.resumeMetro;

  // Subscribing calls the function at once, which also draws the initial state.
  const unsubscribe = settings.subscribe((state) => {
    for (const { key, control, on, off } of switches) {
      const isOn = state[key] && !isForbidden(key);
      control.setAttribute('aria-pressed', String(isOn));
      if (isForbidden(key)) control.setAttribute('aria-checked', 'false');
      control.classList.toggle('active', isOn);
      control.textContent = state[key] ? on : off;
    }
    if (ambienceRetry) {
      // With the switch on, a pause or a block is enough to offer the button. If both are
      // reported, the text for the pause wins.
      const canResume = state.ambience && (state.ambienceBlocked || state.ambiencePaused);
      ambienceRetry.hidden = isAmbienceForbidden || !canResume;
      ambienceRetry.textContent = state.ambiencePaused ? '繼續播放背景音樂' : '允許背景音樂播放';
    }
    if (metroRetry) metroRetry.hidden = !(state.metro && state.metroBlocked);
    if (storageNote) storageNote.textContent = STORAGE_NOTES[state.persistent ? 'kept' : 'lost'];
  });
  return { dispose: unsubscribe };
}

/** Removes from the sound settings what the app does not offer. A second call changes nothing. */
export function adaptSceneSoundSettings(container: Element | null): void {
  if (!container) return;
  container.classList.add('app-scene-preferences');
  removeAtcSettingAndMentions(container);
  hideExplanations(container);
  addAppNote(container);
}

/**
 * `switchId` is a CSS selector and needs its leading `#`.
 */
const findSettingRow = (container: Element, switchId: string) =>
  container.querySelector(switchId)?.closest('.sound-setting-row');

function removeAtcSettingAndMentions(container: Element): void {
  findSettingRow(container, '#atc-preparation')?.remove();
  for (const paragraph of container.querySelectorAll('#airport-sound-availability p')) {
    // Writing `textContent` would flatten child elements, so other paragraphs are left alone.
    // After the replacement the phrase is gone, and a second call skips the paragraph.
    if (!paragraph.textContent.includes('環境音與 ATC')) continue;
    paragraph.textContent = paragraph.textContent.replace(
      '登機廣播、環境音與 ATC 暫不提供。',
      '登機廣播與環境音暫不提供。',
    );
  }
}

function hideExplanations(container: Element): void {
  const explanations = ['#boarding-sound', '#background-pov-sound'].flatMap((switchId) => [
    ...(findSettingRow(container, switchId)?.querySelectorAll('p') ?? []),
  ]);
  // The elements are marked, not removed, so code that looks up the status line by id still finds
  // it.
  for (const element of [...explanations, container.querySelector('#pov-live-status')])
    element?.setAttribute(HIDDEN_IN_APP, '');
}

function addAppNote(container: Element): void {
  const soundSettings = container.querySelector('.sound-settings');
  // `:scope >` matches direct children only, which is where the note is appended below. This check
  // keeps a second call from adding another.
  if (!soundSettings || soundSettings.querySelector(':scope > [data-app-scene-sound-note]')) return;
  const note = container.ownerDocument.createElement('p');
  note.className = 'app-setting-note';
  note.setAttribute('data-app-scene-sound-note', '');
  note.textContent = '音效在使用 App 時播放；不同機場提供的音效項目有所不同。';
  soundSettings.append(note);
}
