/*
 * Connects the settings dialog to the stores that hold the display mode and the sound settings. A
 * choice on the page goes to the display settings, and their subscription then updates the radios,
 * the highlighted label and the storage note, so changes from elsewhere take the same path. Events
 * about the current quality are turned into a line of text separately. The runtime object decides
 * between the wording for the native app and for the browser.
 */
import { bindSoundSettingsControls } from '../../audio/sound-settings-controls';
import { bindATCPreparationSwitch } from '../../audio/tower/preparation-setting';
import { currentRuntime } from '../../runtime/runtime-object';
import {
  DISPLAY_MODES,
  type DisplayMode,
  type DisplaySettings,
  getDisplaySettings,
} from '../../runtime/settings/display-settings';
import { getSoundSettings, type SoundKey } from '../../runtime/settings/sound-settings-store';
import type { QualityStatus } from '../frame/quality-governor';
import { closeOnBackdropClick } from './backdrop';

/**
 * Maps the id of each switch element to its key in the state of the sound settings.
 */
const SOUND_SWITCHES: Record<string, SoundKey> = {
  'boarding-sound': 'boarding',
  'metro-station-sound': 'metro',
  'terminal-ambience-sound': 'ambience',
  'background-pov-sound': 'background',
};

/**
 * The outer key depends on whether the page runs in the native app, the inner one on whether the
 * settings can be stored persistently.
 */
const STORAGE_NOTES = {
  app: {
    kept: '設定自動儲存於此裝置，所有機場共用。',
    lost: '此裝置無法儲存設定；目前頁面已套用，重新開啟後需再選擇。',
  },
  browser: {
    kept: '設定自動儲存於本裝置的此瀏覽器，所有機場共用。',
    lost: '此瀏覽器無法儲存設定；目前頁面已套用，重新開啟後需再選擇。',
  },
};

export type DisplaySettingsDialogOptions = {
  document?: Document;
  events?: EventTarget;
  settings?: DisplaySettings;
};

/**
 * Binds the display modes, the sound switches and the button that opens the settings. Returns undefined on pages
 * without settings.
 */
export function bindDisplaySettings({
  document = globalThis.document,
  events = window,
  settings = getDisplaySettings(),
}: DisplaySettingsDialogOptions = {}): { dispose(): void } | undefined {
  const dialog = document.getElementById('display-settings');
  const opener = document.getElementById('open-settings');
  // An inline dialog is already visible and needs no opener. Any other dialog without an opener
  // counts as absent.
  if (!dialog || !(opener || dialog.hasAttribute('data-inline'))) return undefined;
  const runtime = currentRuntime();
  const isNativeApp = runtime?.native === true;
  const radios = [...dialog.querySelectorAll<HTMLInputElement>('input[type="radio"][name="display-mode"]')];

  for (const radio of radios) {
    const label = radio.closest('label');
    // Removes the choice from the page, but its radio stays in `radios`, so the loop in the
    // subscription still updates it without visible effect.
    if (radio.value === 'saver') label?.remove();
    const description = label?.querySelector('small');
    // Only the native app replaces the descriptions in the HTML. The check of the value keeps an
    // unknown radio from causing a lookup that yields undefined.
    if (isNativeApp && description && isMode(radio.value))
      description.textContent = DISPLAY_MODES[radio.value].description;
    radio.addEventListener('change', () => {
      if (radio.checked) settings.setMode(radio.value);
    });
  }
  if (isNativeApp) for (const note of dialog.querySelectorAll('.display-power-note')) note.remove();

  const sounds = bindSoundSettingsControls({ document });
  const towerSound = bindATCPreparationSwitch({ document });
  const unsubscribeSound = getSoundSettings().subscribe((state) => {
    for (const [id, key] of Object.entries(SOUND_SWITCHES)) {
      const control = document.getElementById(id);
      // Also skips ids that the page lacks, since a missing element yields undefined instead of a
      // role.
      if (control?.getAttribute('role') !== 'switch') continue;
      // Only an explicit `false` silences the ambience. Without a runtime or without this
      // property, the switch shows the stored state.
      const isSilenced = key === 'ambience' && runtime?.licensedMusicEnabled === false;
      control.setAttribute('aria-checked', String(state[key] && !isSilenced));
    }
  });

  const unsubscribeDisplay = settings.subscribe(({ mode, persistent }) => {
    for (const radio of radios) {
      // Setting `checked` from code fires no `change` event, so this does not call `setMode`
      // again.
      radio.checked = radio.value === mode;
      radio.closest('label')?.classList.toggle('selected', radio.checked);
    }
    const noteElement = document.getElementById('display-storage-status');
    if (noteElement)
      noteElement.textContent = STORAGE_NOTES[isNativeApp ? 'app' : 'browser'][persistent ? 'kept' : 'lost'];
  });

  // Kept in a constant because `dispose` must pass the same function to remove the listener.
  const updateQualityText = (event: Event) => {
    const qualityElement = document.getElementById('display-runtime');
    if (qualityElement)
      qualityElement.textContent = qualityText((event as CustomEvent<QualityStatus>).detail, isNativeApp);
  };
  events.addEventListener('airport-quality-status', updateQualityText);

  // An inline container may be another kind of element, which has no `showModal` or `close`. The
  // handlers below then do nothing.
  const modalDialog = dialog instanceof HTMLDialogElement ? dialog : undefined;
  opener?.addEventListener('click', () => {
    // `showModal` can throw if the dialog is already open in a non-modal way.
    if (modalDialog && !modalDialog.open) modalDialog.showModal();
  });
  document.getElementById('close-settings')?.addEventListener('click', () => modalDialog?.close());
  if (modalDialog) closeOnBackdropClick(modalDialog);

  return {
    dispose() {
      sounds?.dispose();
      towerSound?.dispose();
      unsubscribeSound();
      unsubscribeDisplay();
      events.removeEventListener('airport-quality-status', updateQualityText);
    },
  };
}

/**
 * Tests own properties only, so a value such as "toString", which objects inherit, is not taken
 * for a mode.
 */
const isMode = (value: string): value is DisplayMode => Object.hasOwn(DISPLAY_MODES, value);

function qualityText(quality: QualityStatus, isNativeApp: boolean): string {
  const { mode, fps: maxFps, targetFPS, pixelRatio, powerProtection: powerProtectionText } = quality;
  const { label } = DISPLAY_MODES[mode];
  // Drops one trailing zero, which leaves one or two decimals: 0.75 stays "0.75", 1.5 becomes
  // "1.5" and 2 becomes "2.0".
  const resolutionText = `解析度倍率 ${pixelRatio.toFixed(2).replace(/0$/, '')}`;
  if (isNativeApp) return `${label} · ${resolutionText}`;
  const uncappedText = mode === 'auto' ? `目標 ${targetFPS} FPS · 不限制幀率` : '最高畫質 · 不限制幀率';
  // `null` means that the frame rate has no cap. A cap of 30 replaces the whole uncapped text with
  // "最高 30 FPS", in either mode.
  const frameRateText = maxFps === null ? uncappedText : `最高 ${maxFps} FPS`;
  // The filter drops a missing or empty power protection text, so no separator is left at the end.
  return [label, frameRateText, resolutionText, powerProtectionText].filter(Boolean).join(' · ');
}

bindDisplaySettings(); // can run on import, because the page already contains the HTML of the settings dialog
