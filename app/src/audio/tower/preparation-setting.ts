/*
 * Keeps the on/off setting and the phase of the player in one state object and shows both in the
 * page. Changes arrive from the switch, from report and from storage events of other tabs, and all
 * of them pass through updateState, which tells the listeners. The binding of the switch is such a
 * listener: a click only changes the setting, and the attributes and status text follow from the
 * notification.
 */
import { isStorageReadable, localStorageIfAvailable, readStored, writeStored } from '../../runtime/settings/storage';

const STORAGE_KEY = 'airport-atc-preparation-enabled-v1';
const PHASE_TEXTS = {
  idle: '預先準備播放器，點塔台收聽。播放失敗時，關閉再開啟。',
  loading: '正在準備播放器…',
  ready: '已就緒，點塔台收聽。播放失敗時，關閉再開啟。',
  failed: '準備失敗，請先關閉再開啟。',
  off: '已關閉 ATC。開啟後會重新準備播放器。',
};
const NOT_SAVED = ' 本次設定無法儲存。';

export type ATCPreparationState = { enabled: boolean; phase: keyof typeof PHASE_TEXTS; persistent: boolean };
export type ATCPreparationSettings = ReturnType<typeof createATCPreparationSettings>;

/** Stores whether the tower's radio is switched on, and whether its player is loading, is ready or has failed. */
export function createATCPreparationSettings({
  storage = localStorageIfAvailable(),
  events = window,
}: {
  storage?: Storage | undefined;
  events?: EventTarget;
} = {}) {
  // Only the stored text 'false' means off; other values, or having no storage, mean on.
  const current: ATCPreparationState = {
    enabled: !storage || readStored(STORAGE_KEY, storage) !== 'false',
    phase: 'idle',
    persistent: storage !== undefined && isStorageReadable(storage),
  };
  const listeners = new Set<(state: ATCPreparationState) => void>();

  function updateState(changes: Partial<ATCPreparationState>): void {
    // Each listener gets a copy made just before its call. A listener may call report itself,
    // which notifies all listeners in the middle of this loop; those still to come then see the
    // newer state, such as 'loading' instead of 'idle'.
    Object.assign(current, changes);
    for (const listener of listeners) listener({ ...current });
  }
  const stateAfterSwitch = (enabled: boolean) => ({ enabled, phase: enabled ? 'idle' : 'off' }) as const;

  function onStorage(event: Event): void {
    const { storageArea, key, newValue } = event as StorageEvent;
    const isOtherStorage = storageArea && storageArea !== storage;
    const isOtherSetting = key && key !== STORAGE_KEY; // without a key, all settings were deleted
    // Deleting all settings sends null as newValue too, so the event passes this check and the
    // setting falls back to on.
    if (isOtherStorage || isOtherSetting) return;
    updateState(stateAfterSwitch(newValue !== 'false'));
  }
  events.addEventListener('storage', onStorage);

  return {
    get state(): ATCPreparationState {
      return { ...current };
    },
    setEnabled(enabled: boolean): void {
      if (typeof enabled !== 'boolean' || enabled === current.enabled) return;
      const persistent = storage !== undefined && writeStored(STORAGE_KEY, String(enabled), storage);
      // The change applies even if persistent is false; the page then shows that it was not saved.
      updateState({ ...stateAfterSwitch(enabled), persistent });
    },
    report(phase: ATCPreparationState['phase']): void {
      // Repeating the current phase notifies nobody: after switching off, phase is already 'off',
      // so a later report('off') does nothing.
      if (Object.hasOwn(PHASE_TEXTS, phase) && phase !== current.phase) updateState({ phase });
    },
    subscribe(listener: (state: ATCPreparationState) => void): () => void {
      listeners.add(listener);
      // Runs before subscribe returns, so the listener cannot use the unsubscribe function during
      // this first call.
      listener({ ...current });
      return () => listeners.delete(listener);
    },
    dispose(): void {
      events.removeEventListener('storage', onStorage);
      listeners.clear();
    },
  };
}

let pageSettings: ATCPreparationSettings | undefined;

/** The settings that the whole page shares. */
export function getATCPreparationSettings(): ATCPreparationSettings {
  pageSettings ??= createATCPreparationSettings();
  return pageSettings;
}

/**
 * Binds the switch that lets the page load the player for the tower's radio in advance, so that the radio is heard as
 * soon as the user selects the tower. Returns undefined on a page without the switch.
 */
export function bindATCPreparationSwitch({
  document: page = document,
  settings,
}: {
  document?: Document;
  settings?: ATCPreparationSettings;
} = {}): { dispose(): void } | undefined {
  const preparationSwitch = page.getElementById('atc-preparation');
  if (!preparationSwitch) return undefined;
  const playerPreparation = settings ?? getATCPreparationSettings();
  const statusLine = page.getElementById('atc-preparation-status');
  const togglePlayerPreparation = () => playerPreparation.setEnabled(!playerPreparation.state.enabled);
  preparationSwitch.addEventListener('click', togglePlayerPreparation);
  const unsubscribe = playerPreparation.subscribe(({ enabled, phase, persistent }) => {
    for (const name of ['aria-checked', 'aria-pressed']) preparationSwitch.setAttribute(name, String(enabled));
    if (!statusLine) return;
    // While the setting is off, the text stays that of 'off', even if another phase is reported.
    statusLine.textContent = PHASE_TEXTS[enabled ? phase : 'off'] + (persistent ? '' : NOT_SAVED);
  });
  return {
    dispose() {
      unsubscribe();
      preparationSwitch.removeEventListener('click', togglePlayerPreparation);
    },
  };
}
