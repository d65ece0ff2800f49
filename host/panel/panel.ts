import type { Device, DeviceState } from '../native/device';
import { RECORDED_TRACK_KEY } from '../native/location/source';
import { REPLAY_VARIANTS, readGpx, TRACKS } from '../native/location/tracks';
import { onShowSettingRequest, sendPanelCommand } from '../native/panel-commands';

type PanelOptions = {
  document: Document;
  device: Device;
  frame: HTMLIFrameElement;
  storage: Storage;
  fetcher: typeof fetch;
};

type Choices = readonly (readonly [value: string, label: string])[];
type ClockSettings = {
  hour?: number;
  date?: string;
  weather?: string;
  sound?: string;
  speed?: number;
  marked?: boolean;
  unheard?: boolean;
};

const NARROW_PX = 900;
const HIDDEN_KEY = 'host:panel-hidden';
const MAX_TRACK_LENGTH = 2_000_000;

const LOAD_NAMES = ['0 正常', '1 偏高', '2 高', '3 過熱'];
const LOADS: Choices = [['', ''], ...LOAD_NAMES.map((name, level): [string, string] => [String(level), name])];
const PLATFORMS: Choices = [
  ['desktop', '桌面'],
  ['android', 'Android'],
];
const NETWORKS: Choices = [
  ['online', '連線'],
  ['metered', '計量連線'],
  ['offline', '離線'],
];
const PERMISSIONS: Choices = [
  ['ask', '尚未詢問'],
  ['precise', '精確位置'],
  ['approximate', '大概位置'],
  ['denied', '不允許'],
];
const NOTIFICATIONS: Choices = [
  ['ask', '尚未詢問'],
  ['granted', '允許'],
  ['denied', '不允許'],
];
const WEATHERS: Choices = [
  ['', '模擬日的天氣'],
  ['clear', '晴'],
  ['partial', '多雲時晴'],
  ['cloudy', '陰'],
  ['rain', '雨'],
  ['storm', '雷雨'],
  ['fog', '霧'],
];
const SOUNDS: Choices = [
  ['', '場景音效'],
  ['live', '直播（App）'],
  ['web', '直播（網頁）'],
];
const HOURS: Choices = [
  ['', '實際時間'],
  ...Array.from({ length: 24 }, (_, hour): [string, string] => [String(hour), `${String(hour).padStart(2, '0')}:00`]),
];
const MARKS: Choices = [
  ['', '無標記'],
  ['marked', '標記為模擬資料'],
];
const RECEIVERS: Choices = [
  ['', '正常接收'],
  ['unheard', '收不到（播放班表）'],
];
const BAR_STYLES = { DARK: '深色', LIGHT: '淺色', DEFAULT: '預設' } satisfies Record<DeviceState['statusBar'], string>;

/**
 * Creates the host's panel beside the page. It simulates what users do with a phone, such as switching off the network,
 * and shows what a phone shows outside the app, such as notifications.
 */
export function createPanel({ document, device, frame, storage, fetcher }: PanelOptions): HTMLElement {
  const strip = document.createElement('aside');
  strip.className = 'host-strip';
  strip.setAttribute('aria-label', '桌面主機');

  const button = (text: string, press: () => void) => {
    const made = document.createElement('button');
    made.type = 'button';
    made.textContent = text;
    made.addEventListener('click', press);
    return made;
  };

  const select = (text: string, choices: Choices, change: (value: string) => void) => {
    const label = document.createElement('label');
    const input = document.createElement('select');
    input.append(...choices.map(([value, name]) => new Option(name, value)));
    input.addEventListener('change', () => change(input.value));
    label.append(text, input);
    return { label, input };
  };

  const checkbox = (text: string, change: (checked: boolean) => void) => {
    const label = document.createElement('label');
    const input = document.createElement('input');
    input.type = 'checkbox';
    input.addEventListener('change', () => change(input.checked));
    label.append(input, ` ${text}`);
    return { label, input };
  };

  const notice = document.createElement('p');
  notice.className = 'host-notice';
  notice.textContent = '航班、飛機、列車與客運均為模擬';

  const toggle = button('', () => setStripHidden(!strip.classList.contains('is-hidden')));
  toggle.className = 'host-toggle';
  function setStripHidden(isHidden: boolean): void {
    strip.classList.toggle('is-hidden', isHidden);
    toggle.textContent = isHidden ? '‹' : '隱藏控制列 ›';
    toggle.setAttribute('aria-label', isHidden ? '顯示控制列' : '隱藏控制列');
    if (!narrow.matches) storage.setItem(HIDDEN_KEY, String(isHidden));
  }
  // In a narrow window, the open panel would cover the page, so the panel is closed whenever the window becomes narrow.
  // In a wide one, it is as the user last left it.
  const narrow = document.defaultView!.matchMedia(`(width < ${NARROW_PX}px)`);
  const updateStripVisibility = () => setStripHidden(narrow.matches || storage.getItem(HIDDEN_KEY) === 'true');
  narrow.addEventListener('change', updateStripVisibility);
  updateStripVisibility();

  const sendOnPress = (command: Parameters<typeof sendPanelCommand>[1]) => () => {
    if (frame.contentWindow) sendPanelCommand(frame.contentWindow, command);
  };

  const platform = select('平台', PLATFORMS, (value) => {
    device.set({ platform: value as DeviceState['platform'] });
    frame.contentWindow?.location.reload();
  });
  const load = select('裝置負載', LOADS, (value) => device.set({ chosenLoad: value ? Number(value) : null }));
  const lowPower = checkbox('省電模式', (checked) => device.set({ lowPower: checked }));
  const background = checkbox('App 在背景', (checked) => device.set({ background: checked }));
  const network = select('網路', NETWORKS, (value) => device.set({ network: value as DeviceState['network'] }));

  const sources: Choices = [
    ['browser', '瀏覽器定位'],
    ...[...REPLAY_VARIANTS, ...TRACKS].map(({ id, label }): [string, string] => [id, label]),
    ['recorded', '載入 GPX 軌跡…'],
    ['off', '關閉定位服務'],
  ];
  const file = document.createElement('input');
  file.type = 'file';
  file.accept = '.gpx';
  file.setAttribute('aria-label', 'GPX 軌跡');
  const location = select('位置來源', sources, (value) => device.set({ locationSource: value }));
  const permission = select('位置權限', PERMISSIONS, (value) =>
    device.set({ locationPermission: value as DeviceState['locationPermission'] }),
  );
  const endSession = button('停止定位（系統通知）', () =>
    device.set({ locationSession: { ...device.state.locationSession, enabled: false } }),
  );

  const notifications = select('通知權限', NOTIFICATIONS, (value) =>
    device.set({ notificationPermission: value as DeviceState['notificationPermission'] }),
  );
  const tapNotification = button('點按行程通知', sendOnPress('journey'));
  onShowSettingRequest(document.defaultView!, frame, {
    notifications() {
      setStripHidden(false);
      notifications.input.focus();
    },
  });

  const message = document.createElement('output');
  file.addEventListener('change', async () => {
    const chosen = file.files?.[0];
    if (!chosen) return;
    try {
      const track = JSON.stringify(readGpx(await chosen.text(), chosen.name));
      if (track.length > MAX_TRACK_LENGTH) throw new Error('這段軌跡太長，請先縮短。');
      storage.setItem(RECORDED_TRACK_KEY, track);
      const { locationSession } = device.state;
      // restart the simulated track from its first point
      device.set({ locationSession: { ...locationSession, startedAt: Date.now() } });
      message.textContent = `已載入 ${chosen.name}`;
    } catch (error) {
      message.textContent = (error as Error).message;
    }
  });

  const hour = select('時間', HOURS, (value) => setClock({ hour: value ? Number(value) : undefined }));
  const sound = select('聲音', SOUNDS, (value) => setClock({ sound: value || undefined }));
  const weather = select('天氣', WEATHERS, (value) => setClock({ weather: value || undefined }));
  const mark = select('航機位置', MARKS, (value) => setClock({ marked: Boolean(value) }));
  const receivers = select('臺中接收站', RECEIVERS, (value) => setClock({ unheard: Boolean(value) }));
  let clock: ClockSettings = {};
  function showClock(next: ClockSettings): void {
    clock = next;
    const { marked: marksSimulated, unheard: hasNoTaichungReports } = next;
    hour.input.value = next.hour === undefined ? '' : String(Math.floor(next.hour));
    sound.input.value = next.sound && next.sound !== 'scene' ? next.sound : '';
    weather.input.value = next.weather && next.weather !== 'day' ? next.weather : '';
    mark.input.value = marksSimulated ? 'marked' : '';
    receivers.input.value = hasNoTaichungReports ? 'unheard' : '';
  }
  /** Changes the host's clock on the server. Pages that are open use the new time after a reload. */
  async function setClock(change: ClockSettings): Promise<void> {
    // start from `clock`, not from the panel's fields: they show only full hours (21 for 21:30)
    const nextClock = { ...clock, ...change };
    const response = await fetcher('/__host/clock', {
      method: 'PUT',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(nextClock),
    }).catch(() => undefined);
    if (!response?.ok) {
      message.textContent = '無法設定時間，請確認桌面主機仍在執行。';
      showClock(clock);
      return;
    }
    showClock(nextClock);
    frame.contentWindow?.location.reload();
  }
  fetcher('/__host/clock')
    .then((response) => response.json())
    .then(showClock, () => undefined); // if the host does not respond, show the real time, which is the default

  const report = document.createElement('output');
  function showState(state: Readonly<DeviceState>): void {
    platform.input.value = state.platform;
    load.input.options[0]!.text = `自動（${LOAD_NAMES[state.ownLoad]}）`;
    load.input.value = String(state.chosenLoad ?? '');
    lowPower.input.checked = state.lowPower;
    background.input.checked = state.background;
    network.input.value = state.network;
    location.input.value = state.locationSource;
    permission.input.value = state.locationPermission;
    file.hidden = state.locationSource !== 'recorded';
    notifications.input.value = state.notificationPermission;
    tapNotification.disabled = !state.notification;
    tapNotification.title = state.notification?.title ?? '';
    endSession.disabled = !state.locationSession.enabled;
    const bars = `狀態列 ${BAR_STYLES[state.statusBar]} · 導覽列 ${BAR_STYLES[state.navigationBar]}`;
    report.textContent = `${bars}\n震動 ${state.haptics} 次`;
  }
  device.subscribe(showState);
  showState(device.state);

  strip.append(
    toggle,
    notice,
    button('‹ 返回鍵', sendOnPress('back')),
    hour.label,
    weather.label,
    sound.label,
    mark.label,
    receivers.label,
    platform.label,
    load.label,
    lowPower.label,
    background.label,
    network.label,
    location.label,
    file,
    permission.label,
    endSession,
    notifications.label,
    tapNotification,
    message,
    report,
  );
  return strip;
}
