/*
 * Connects the saved-views panel in the page to the preset store. A click or submit changes the
 * store and then redraws the panel from a new read, so no list is held between events that could
 * go stale. Changes made elsewhere arrive as window events and take a gentler path, which spares a
 * name being typed. `save.disabled` is shared state: an unreadable list, an account still loading
 * or a full list sets it, and the submit handler obeys it. The panel's markup must be in the page
 * before binding.
 */
import { escapeHtml } from '../../core/text';
import { setText } from '../../runtime/page/page-utilities';
import { hidePanels, togglePanel } from '../../runtime/page/panel-registry';
import { type AirportAppRuntime, currentRuntime } from '../../runtime/runtime-object';
import {
  type CameraPreset,
  cameraPresetsKey,
  createCameraPresetStore,
  MAX_CAMERA_PRESETS,
  MAX_PRESET_NAME_LENGTH,
  type PresetView,
  UNREADABLE_PRESETS_MESSAGE,
} from '../../runtime/settings/camera-preset-store';
import type { CameraView } from './motion';
import './presets.css';

export type CameraPresetOptions = {
  airport: string;
  /** Returns the current view. */
  read(): PresetView;
  apply(view: CameraView): void;
  toast(text: string): void;
  onOpen(): void;
  /**
   * A function, because merely reading `localStorage` can throw a `SecurityError` in some browser
   * settings.
   */
  storage?: () => Storage;
  runtime?: () => Partial<AirportAppRuntime> | undefined;
};

const STORAGE_REFUSED = '此瀏覽器無法儲存視角，請檢查儲存空間或隱私設定';
const NO_ACCOUNT = '登入後以會員帳號同步；訪客儲存於此瀏覽器';
/**
 * Names of the errors with which a browser refuses storage. `showError` shows other errors with
 * their own message, such as the one for a sixth view.
 */
const STORAGE_ERRORS = ['QuotaExceededError', 'SecurityError'];

/** Binds the panel in which the user saves views of the scene and returns to them. */
export function bindCameraPresets({
  airport,
  read,
  apply,
  toast,
  onOpen,
  storage = () => localStorage,
  runtime = currentRuntime,
}: CameraPresetOptions): void {
  const element = <Found extends HTMLElement>(id: string) => document.getElementById(id) as Found;
  const panel = element('camera-panel');
  const list = element('camera-presets');
  const status = element('camera-preset-status');
  const nameField = element<HTMLInputElement>('camera-preset-name');
  const save = element<HTMLButtonElement>('save-camera');
  const store = createCameraPresetStore(storage, airport);
  // Asks the runtime again at each call, because the state object may be replaced while the page
  // is open.
  const getSyncState = () => runtime()?.cameraPresetSync;
  // Without any sync state the panel counts as ready, so guests can save. Only an explicit `false`
  // blocks it.
  const isReady = () => getSyncState()?.ready !== false;

  function showStorageFailure(cause: unknown): void {
    console.warn('Saved views cannot be read or kept', cause);
    const text = (cause as Error).message === UNREADABLE_PRESETS_MESSAGE ? UNREADABLE_PRESETS_MESSAGE : STORAGE_REFUSED;
    setText(status, text);
    toast(text);
  }

  /** Returns undefined if the list cannot be read. Then saving is disabled, because it would overwrite the list. */
  function listPresets(): CameraPreset[] | undefined {
    try {
      return store.list();
    } catch (cause) {
      // Stays set until a later read succeeds and `updateControls` decides anew.
      save.disabled = true;
      showStorageFailure(cause);
      return undefined;
    }
  }

  function render(): void {
    const presets = listPresets();
    // The message from `showStorageFailure` must stay visible, so neither the status nor the rows
    // are touched.
    if (!presets) return;
    updateControls(presets);
    renderRows(presets);
  }

  function renderRows(presets: readonly CameraPreset[]): void {
    list.innerHTML =
      presets.map((preset) => rowMarkup(preset, isReady())).join('') ||
      '<p class="empty">移動到喜歡的角度，再儲存目前視角。</p>';
  }

  function updateControls(presets: readonly CameraPreset[]): void {
    const ready = isReady();
    setText(status, `${presets.length}/${MAX_CAMERA_PRESETS} 個視角 · ${getSyncState()?.status || NO_ACCOUNT}`);
    save.disabled = !ready || presets.length >= MAX_CAMERA_PRESETS;
    nameField.disabled = !ready;
    panel.setAttribute('aria-busy', String(!ready));
  }

  /**
   * Updates the panel after presets were changed elsewhere, for example in another tab. Keeps the rows while the user
   * types a name in one of them.
   */
  function refreshPanel(): void {
    // Nothing is lost by skipping this, since opening the panel renders it from the store.
    if (panel.hidden) return;
    const presets = listPresets();
    if (!presets) return;
    updateControls(presets);
    const isRenaming = list.querySelector('input') !== null;
    if (!isRenaming) renderRows(presets);
  }

  function showPreset(preset: CameraPreset): void {
    apply(preset);
    hidePanels();
    toast(`已切換至 ${preset.name}`);
  }

  // Swaps the row's load button for a text field and turns its rename button into one that
  // finishes. There is no way back by hand: `render` rebuilds the rows and so removes the field,
  // after success as well as on Escape. If the store refuses the name, nothing is rendered, and
  // the user can correct the text.
  function startRename(row: HTMLElement, { id, name }: CameraPreset): void {
    const field = document.createElement('input');
    Object.assign(field, { type: 'text', value: name, maxLength: MAX_PRESET_NAME_LENGTH, enterKeyHint: 'done' });
    field.setAttribute('aria-label', '視角名稱');
    row.querySelector('.camera-load')!.replaceWith(field);
    const button = row.querySelector<HTMLButtonElement>('.camera-rename')!;
    button.textContent = '完成';
    button.setAttribute('aria-label', '完成');
    const finish = () => {
      try {
        store.rename(id, field.value);
        render();
      } catch (cause) {
        showError(cause);
      }
    };
    button.onclick = (event) => {
      event.stopPropagation(); // otherwise the list would handle this click as well and start renaming again
      finish();
    };
    field.addEventListener('keydown', (event) => {
      if (event.isComposing) return; // Enter and Escape belong to the input method
      if (event.key === 'Enter') {
        event.preventDefault();
        finish();
      } else if (event.key === 'Escape') {
        // Keeps listeners further up the page from also acting on this Escape, which is meant to
        // cancel the renaming alone.
        event.stopPropagation();
        render();
      }
    });
    // Works only now that the field is in the document.
    field.focus();
    field.select();
  }

  function remove({ id, name }: CameraPreset): void {
    try {
      store.remove(id);
    } catch (cause) {
      showStorageFailure(cause);
      return;
    }
    render();
    toast(`已刪除 ${name}`);
  }

  function showError(cause: unknown): void {
    const { name, message } = cause as Error;
    if (STORAGE_ERRORS.includes(name)) showStorageFailure(cause);
    else toast(message);
  }

  // One listener on the list serves all rows, since rendering replaces the buttons. The preset is
  // looked up in a fresh read: if another tab has deleted it, the click does nothing.
  list.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button');
    const row = button?.closest<HTMLElement>('[data-preset]');
    const preset = row && listPresets()?.find(({ id }) => id === row.dataset['preset']);
    if (!button || !preset) return;
    if (button.matches('.camera-load')) showPreset(preset);
    else if (button.matches('.camera-rename')) startRename(row, preset);
    else remove(preset);
  });
  element('camera-preset-form').addEventListener('submit', (event) => {
    event.preventDefault();
    // A submit event can arrive without a click on the button, so the flag is checked here too.
    if (save.disabled) return;
    try {
      store.add(nameField.value, read());
    } catch (cause) {
      showError(cause);
      return;
    }
    // Cleared only after success, so a refused name or view leaves the typed text in place.
    nameField.value = '';
    render();
    toast('已儲存目前視角');
  });
  element('camera-presets-button').addEventListener('click', () => {
    if (!togglePanel('camera-panel')) return;
    onOpen();
    render();
  });
  element('close-camera').addEventListener('click', () => {
    panel.hidden = true;
  });
  window.addEventListener('storage', ({ key }) => {
    if (key === cameraPresetsKey(airport)) refreshPanel();
  });
  window.addEventListener('airport-app-camera-sync', refreshPanel);
  window.addEventListener('airport-camera-presets-changed', (event) => {
    // An event that names no airport counts for this one as well.
    const changed = (event as CustomEvent<{ airport?: string } | null>).detail?.airport;
    if (!changed || changed === airport) refreshPanel();
  });
  // Drawing waits until the panel opens. This early read is for its side effect: an unreadable
  // list disables saving and is reported at once.
  listPresets();
}

/**
 * Name and id are user or stored data that end up in `innerHTML`, in attributes as well as text,
 * hence the escaping. The browser decodes it again, so `dataset` returns the original id for the
 * lookup after a click.
 */
function rowMarkup({ id, name }: CameraPreset, ready: boolean): string {
  const text = escapeHtml(name);
  const disabled = ready ? '' : ' disabled';
  return `<div class="camera-preset" data-preset="${escapeHtml(id)}"><button type="button" class="camera-load" title="切換至 ${text}"${disabled}>${text}</button><button type="button" class="camera-rename text-button" aria-label="重新命名 ${text}"${disabled}>改名</button><button type="button" class="camera-delete text-button" aria-label="刪除 ${text}"${disabled}>刪除</button></div>`;
}
