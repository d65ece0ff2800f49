// The controls for the simulated phone. Each function returns the elements of one group, and `showState`, which has to
// be called whenever the state of the device changes.

import type { Device, DeviceState } from '../native/device';
import { RECORDED_TRACK_KEY } from '../native/location/source';
import { REPLAY_VARIANTS, readGpx, TRACKS } from '../native/location/tracks';
import { type Choices, createButton, createCheckbox, createSelect } from './controls';

/**
 * Data runs in a circle: an input passes its new value to `device.set`, and `showState` writes the
 * device's state back into the inputs. Assigning `value` or `checked` from a script fires no
 * `change` event, so `showState` does not set the device again.
 */
type ControlGroup = { elements: HTMLElement[]; showState(state: Readonly<DeviceState>): void };

/**
 * Counted in characters of the JSON text that is stored, not in bytes of the GPX file.
 */
const MAX_TRACK_LENGTH = 2_000_000;

const LOAD_NAMES = ['0 正常', '1 偏高', '2 高', '3 過熱'];
/**
 * The empty first entry means that no load is chosen. `showState` fills in its text. The other
 * values are the indexes in `LOAD_NAMES`, so the order of the names matters.
 */
const LOADS: Choices = [['', ''], ...LOAD_NAMES.map((name, level): [string, string] => [String(level), name])];
/**
 * The controls cast the chosen values to the types of `DeviceState`, which hides a misspelt value
 * from the compiler. This also holds for the networks and the permissions below.
 */
const PLATFORMS: Choices = [
  ['desktop', '桌面'],
  ['android', 'Android'],
];
const NETWORKS: Choices = [
  ['online', '連線'],
  ['metered', '計量連線'],
  ['offline', '離線'],
];
/**
 * The ids of the tracks share one list of values with `browser`, `recorded` and `off`, so no track
 * may use one of these as its id.
 */
const LOCATION_SOURCES: Choices = [
  ['browser', '瀏覽器定位'],
  ...[...REPLAY_VARIANTS, ...TRACKS].map(({ id, label }): [string, string] => [id, label]),
  ['recorded', '載入 GPX 軌跡…'],
  ['off', '關閉定位服務'],
];
const LOCATION_PERMISSIONS: Choices = [
  ['ask', '尚未詢問'],
  ['precise', '精確位置'],
  ['approximate', '大概位置'],
  ['denied', '不允許'],
];
const NOTIFICATION_PERMISSIONS: Choices = [
  ['ask', '尚未詢問'],
  ['granted', '允許'],
  ['denied', '不允許'],
];

/** Creates the controls for the phone itself: platform, load, power, background and network. */
export function createPhoneControls(document: Document, device: Device, reloadApp: () => void): ControlGroup {
  const platform = createSelect(document, '平台', PLATFORMS, (value) => {
    device.set({ platform: value as DeviceState['platform'] });
    reloadApp();
  });
  // The value "0" is a non-empty string and therefore true, so level 0 is stored as 0. Only the
  // empty value becomes null.
  const load = createSelect(document, '裝置負載', LOADS, (value) =>
    device.set({ chosenLoad: value ? Number(value) : null }),
  );
  const lowPower = createCheckbox(document, '省電模式', (isChecked) => device.set({ lowPower: isChecked }));
  const background = createCheckbox(document, 'App 在背景', (isChecked) => device.set({ background: isChecked }));
  const network = createSelect(document, '網路', NETWORKS, (value) =>
    device.set({ network: value as DeviceState['network'] }),
  );

  return {
    elements: [platform.label, load.label, lowPower.label, background.label, network.label],
    showState(state) {
      const measuredLoad = LOAD_NAMES[state.ownLoad];
      // Only the text changes, while the option's value stays "". With an `ownLoad` of 2, it reads
      // 自動（2 高）.
      const automaticChoice = load.input.options[0]!;
      automaticChoice.text = `自動（${measuredLoad}）`;
      // `??` keeps a chosen level 0 as "0"; `||` would turn it into the automatic choice.
      load.input.value = String(state.chosenLoad ?? '');
      platform.input.value = state.platform;
      lowPower.input.checked = state.lowPower;
      background.input.checked = state.background;
      network.input.value = state.network;
    },
  };
}

type LocationControlsOptions = {
  document: Document;
  device: Device;
  storage: Storage;
  showMessage(text: string): void;
};

/** Creates the controls for the phone's position, which can also come from a recorded track. */
export function createLocationControls({
  document,
  device,
  storage,
  showMessage,
}: LocationControlsOptions): ControlGroup {
  const source = createSelect(document, '位置來源', LOCATION_SOURCES, (value) => device.set({ locationSource: value }));
  const permission = createSelect(document, '位置權限', LOCATION_PERMISSIONS, (value) =>
    device.set({ locationPermission: value as DeviceState['locationPermission'] }),
  );
  // Merges the change into the session as it is at the time of the call, so that stopping keeps
  // `startedAt`, and a new start time leaves `enabled` as it was.
  const changeSession = (change: Partial<DeviceState['locationSession']>) =>
    device.set({ locationSession: { ...device.state.locationSession, ...change } });
  const stopButton = createButton(document, '停止定位（系統通知）', () => changeSession({ enabled: false }));

  const trackFile = document.createElement('input');
  trackFile.type = 'file';
  trackFile.accept = '.gpx';
  trackFile.setAttribute('aria-label', 'GPX 軌跡');
  trackFile.addEventListener('change', async () => {
    const file = trackFile.files?.[0];
    // Without a chosen file, the track stored before stays in use.
    if (!file) return;
    try {
      // If reading, checking or storing fails, the lines below are skipped: the replay does not
      // restart, and the user sees the error's message instead.
      storeTrack(await file.text(), file.name);
      changeSession({ startedAt: Date.now() }); // replays the new track from its first point
      showMessage(`已載入 ${file.name}`);
    } catch (error) {
      showMessage((error as Error).message);
    }
  });

  function storeTrack(gpx: string, name: string): void {
    const track = JSON.stringify(readGpx(gpx, name));
    // Checked before storing, so a track that is too long does not overwrite the earlier one.
    // Exactly 2,000,000 characters are still accepted.
    if (track.length > MAX_TRACK_LENGTH) throw new Error('這段軌跡太長，請先縮短。');
    storage.setItem(RECORDED_TRACK_KEY, track);
  }

  return {
    elements: [source.label, trackFile, permission.label, stopButton],
    showState(state) {
      source.input.value = state.locationSource;
      // The file input appears only once the source for recorded tracks is selected.
      trackFile.hidden = state.locationSource !== 'recorded';
      permission.input.value = state.locationPermission;
      stopButton.disabled = !state.locationSession.enabled;
    },
  };
}

/**
 * Creates the controls for notifications. `tapNotification` does what the app does when the user taps its notification.
 * `focus` moves the keyboard focus to the permission.
 */
export function createNotificationControls(
  document: Document,
  device: Device,
  tapNotification: () => void,
): ControlGroup & { focus(): void } {
  const permission = createSelect(document, '通知權限', NOTIFICATION_PERMISSIONS, (value) =>
    device.set({ notificationPermission: value as DeviceState['notificationPermission'] }),
  );
  const tapButton = createButton(document, '點按行程通知', tapNotification);
  return {
    elements: [permission.label, tapButton],
    showState(state) {
      permission.input.value = state.notificationPermission;
      // Without a notification there is nothing to tap, and a disabled button does not call
      // `tapNotification`.
      tapButton.disabled = !state.notification;
      tapButton.title = state.notification?.title ?? '';
    },
    // The panel must be visible before this call, because browsers do not focus an element that is
    // not rendered.
    focus: () => permission.input.focus(),
  };
}
