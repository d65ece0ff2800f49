/*
 * Builds the settings dialog as HTML strings: display modes, sound switches and an optional
 * location panel. `renderSettings` joins these sections into the scrolling body, and
 * `renderSettingsDialog` wraps that body in a dialog with a heading and a close button. Nothing
 * here reads stored settings or attaches listeners, so the markup shows fixed initial states.
 * Other code finds the elements by their ids, which therefore have to stay in step with it.
 */
import { iconButton } from '../page/markup';
import { ctaIcon } from '../page/page-utilities';

/**
 * `id` goes on the switch itself and, with `-label` added, on its title; `rowId` goes on the
 * surrounding row. `extraMarkup` is placed below the text, inside the same column.
 */
export type SoundRow = {
  id: string;
  title: string;
  text: string;
  buttonLabel: string;
  rowId?: string;
  extraMarkup?: string;
};

/**
 * The title names the switch for screen readers: `metro-station-sound` is labelled by
 * `metro-station-sound-label`. Both `aria-checked` and `aria-pressed` start as false whatever is
 * stored, so code that binds the switch must set the two together.
 */
const soundRowMarkup = ({ id, title, text, buttonLabel, rowId, extraMarkup = '' }: SoundRow): string =>
  `<div class="sound-setting-row"${rowId ? ` id="${rowId}"` : ''}><div><strong id="${id}-label">${title}</strong><p>${text}</p>${extraMarkup}</div><button type="button" id="${id}" role="switch" aria-checked="false" aria-pressed="false" aria-labelledby="${id}-label">${buttonLabel}</button></div>`;

/**
 * Kept apart from the other sounds because this row is left out when the page has no
 * announcements.
 */
const BOARDING_SOUND: SoundRow = {
  id: 'boarding-sound',
  rowId: 'operations-audio',
  title: '廣播',
  text: '有新的登機通知時，播放提示音與語音。',
  buttonLabel: '啟用廣播',
  extraMarkup: '<p id="audio-status" class="note" role="status"></p>',
};
/**
 * These rows appear on every page that renders the sound settings. Their retry buttons start
 * hidden, and their status line starts empty.
 */
const OTHER_SOUNDS: SoundRow[] = [
  {
    id: 'metro-station-sound',
    title: '捷運／APM 音效',
    text: '選取車站後，播放進站、離站與車內廣播。',
    buttonLabel: '啟用車站音效',
    extraMarkup: '<button type="button" id="metro-sound-retry" class="text-button" hidden>允許車站音效播放</button>',
  },
  {
    id: 'terminal-ambience-sound',
    title: '背景音樂',
    text: '在航廈附近播放環境音。',
    buttonLabel: '啟用背景音樂',
    extraMarkup: '<button type="button" id="ambience-sound-retry" class="text-button" hidden>允許背景音樂播放</button>',
  },
  {
    id: 'background-pov-sound',
    title: '鎖屏延續目前 POV',
    text: '螢幕鎖定後，目前的現場聲、廣播與環境音繼續播放。',
    buttonLabel: '啟用背景 POV',
    extraMarkup:
      '<p id="pov-live-status" class="note" role="status"></p><button type="button" id="pov-live-retry" class="text-button" hidden>開始收聽 POV</button>',
  },
];

/**
 * Without announcements the boarding row gives way to a note above the rows. With no extra sounds
 * that leaves three switches instead of four; extra sounds come last.
 */
function renderSoundSettings(hasAnnouncements: boolean, extraSounds: readonly SoundRow[]): string {
  const rows = [...(hasAnnouncements ? [BOARDING_SOUND] : []), ...OTHER_SOUNDS, ...extraSounds]
    .map(soundRowMarkup)
    .join('');
  const unavailableNote = hasAnnouncements
    ? ''
    : '<div id="airport-sound-availability"><p class="note">登機廣播、環境音與 ATC 暫不提供。</p></div>';
  // The storage note starts hidden and empty. `bindSettingsStorageStatus` finds it by id and
  // reveals it when sound choices cannot be stored.
  return `<fieldset class="sound-settings"><legend>音效</legend>${unavailableNote}${rows}<p id="sound-storage-status" class="note" role="status" hidden></p></fieldset>`;
}

/**
 * `checked` sets both the `selected` class and the radio's state, so the two agree at first. It
 * describes only the initial markup.
 */
const displayModeMarkup = (mode: string, title: string, text: string, checked = false) =>
  `<label${checked ? ' class="selected"' : ''}><input type="radio" name="display-mode" value="${mode}"${checked ? ' checked' : ''} /><span><strong>${title}</strong><small>${text}</small></span></label>`;

/**
 * Built once when the module loads, so `auto` is preselected even if another mode is stored. The
 * radio values must be keys of `DISPLAY_MODES`, because `setMode` rejects others. The titles and
 * descriptions repeat the texts there, so a change to one belongs in both.
 */
const DISPLAY_SETTINGS = `<fieldset class="display-modes">
          <legend>畫面</legend>
          ${displayModeMarkup('auto', '自動', '依裝置狀態調整畫面品質與場景細節。', true)}
          ${displayModeMarkup('quality', '高畫質', '以高解析度呈現機場場景。')}
          <p id="display-runtime" class="note">進入機場時套用到立體場景。</p>
          <p id="display-storage-status" class="note" role="status">設定自動儲存於此裝置，所有機場共用。</p>
        </fieldset>`;

/**
 * Starts in the state before any position is known: the readings are hidden and the button that
 * moves to the position is disabled.
 */
const LOCATION_PANEL = `<section id="location-panel" class="location-panel" aria-labelledby="location-title">
          <h3 id="location-title">我的位置</h3>
          <p id="location-status" role="status">尚未啟用定位</p>
          <div class="check-row"><span id="location-retry-label">持續定位</span><button type="button" id="location-retry" role="switch" aria-checked="false" aria-pressed="false" aria-labelledby="location-retry-label">持續定位</button></div>
          <label class="check-row"><span>鏡頭跟隨目前位置</span><input type="checkbox" class="switch" id="location-follow" /></label>
          <dl id="location-fields" class="readings" hidden>
            <div><dt>緯度</dt><dd id="location-latitude"></dd></div>
            <div><dt>經度</dt><dd id="location-longitude"></dd></div>
            <div><dt>精確度</dt><dd id="location-accuracy"></dd></div>
            <div><dt>定位時間</dt><dd id="location-time"></dd></div>
          </dl>
          <p id="location-heading" class="note"></p>
          <p id="location-quality" class="note" hidden></p>
          <button type="button" id="location-focus" class="button" disabled>${ctaIcon('locate')}移至目前位置</button>
        </section>`;

type SettingsOptions = {
  hasAnnouncements?: boolean;
  hasLocation?: boolean;
  sounds?: readonly SoundRow[];
  extraMarkup?: string;
};

/**
 * Renders the scrolling part of the settings dialog. The home page sets `hasLocation` to false, because it adds a
 * location switch of its own, and passes further sound switches in `sounds`.
 */
export const renderSettings = ({
  hasAnnouncements = true,
  hasLocation = true,
  sounds = [],
  extraMarkup = '',
}: SettingsOptions): string =>
  `<div class="settings-scroll dialog-body">
        ${DISPLAY_SETTINGS}
        ${renderSoundSettings(hasAnnouncements, sounds)}
        ${hasLocation ? LOCATION_PANEL : ''}${extraMarkup}
      </div>`;

/**
 * Passes on only `hasAnnouncements`, so this dialog always contains the location panel and no
 * extra sounds. If the option is omitted, the undefined value selects the default, true.
 */
export const renderSettingsDialog = ({
  hasAnnouncements,
}: Pick<
  SettingsOptions,
  'hasAnnouncements'
>): string => `<dialog id="display-settings" class="page-dialog display-settings" aria-labelledby="display-settings-title">
      <header class="dialog-heading"><h2 id="display-settings-title">設定</h2>${iconButton('close-settings', '關閉設定', 'close')}</header>
      ${renderSettings({ hasAnnouncements })}
    </dialog>`;
