/*
 * Puts a switch into the settings list and keeps it in step with the location settings: a change
 * of the switch goes to `setEnabled`, and `updateSwitch` copies the resulting state back to the
 * page.
 */
import { setText } from '../page/page-utilities';
import { getLocationSettings } from './device-location';

const ROW_MARKUP = `<div class="sound-setting-row"><div><label for="app-location-enabled"><strong>使用裝置定位</strong></label><p>啟用後切頁、鎖屏仍持續定位；可從系統通知或此處停止。</p></div><input type="checkbox" class="switch" role="switch" id="app-location-enabled" aria-describedby="app-location-status" /></div>`;
const STATUS_MARKUP =
  '<p id="app-location-status" class="app-setting-note" role="status" aria-live="polite" hidden></p>';

/** Adds the switch for the device's location to the home page's settings. */
export function mountLocationSetting(): void {
  const settings = getLocationSettings();
  const list = document.querySelector('#app-scene-settings-content .location-settings .settings-list');
  if (!list) return;
  list.innerHTML = ROW_MARKUP;
  list.insertAdjacentHTML('afterend', STATUS_MARKUP);
  const switchInput = list.querySelector('input')!;
  const status = document.getElementById('app-location-status')!;

  switchInput.addEventListener('change', () => void settings.setEnabled(switchInput.checked).then(updateSwitch));
  function updateSwitch(): void {
    const { enabled, busy, error } = settings.state;
    // Overwrites what the user just clicked, so the switch goes back if the settings did not take
    // the change.
    switchInput.checked = enabled;
    switchInput.disabled = busy;
    switchInput.setAttribute('aria-busy', String(busy));
    // An error takes precedence over the busy text; with neither, the text is empty and the note
    // is hidden.
    const text = error || (busy ? '正在確認位置權限…' : '');
    setText(status, text);
    status.hidden = text === '';
  }
  const unsubscribe = settings.subscribe(updateSwitch);
  window.addEventListener('pagehide', unsubscribe, { once: true });
}
