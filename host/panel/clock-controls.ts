import type { SimulationSettings } from '../server/clock';
import { type Choices, createSelect } from './controls';

type ClockControlsOptions = {
  document: Document;
  fetcher: typeof fetch;
  /** Reloads the app's page, which then uses the new settings. */
  reloadApp(): void;
  showMessage(text: string): void;
};

/** The settings that the host uses if none is chosen. */
const DEFAULTS = { weather: 'day', sound: 'scene' } satisfies SimulationSettings;
const HOURS: Choices = [
  ['', '實際時間'],
  ...Array.from({ length: 24 }, (_, hour): [string, string] => [String(hour), `${String(hour).padStart(2, '0')}:00`]),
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
const POSITION_LABELS: Choices = [
  ['', '無標記'],
  ['labelled', '標記為模擬資料'],
];
const TAICHUNG_RECEIVERS: Choices = [
  ['', '正常接收'],
  ['none', '收不到（播放班表）'],
];

/** Returns the value of the `<option>` that selects a setting. The option for the default setting has the value "". */
const optionValueOf = (setting: string | undefined, defaultSetting: string): string =>
  setting === undefined || setting === defaultSetting ? '' : setting;

/** Creates the controls for the host's clock and the other settings that the host's server stores with it. */
export function createClockControls({ document, fetcher, reloadApp, showMessage }: ClockControlsOptions) {
  let settings: SimulationSettings = {};

  const hour = createSelect(document, '時間', HOURS, (value) =>
    changeSettings({ hour: value ? Number(value) : undefined }),
  );
  const weather = createSelect(document, '天氣', WEATHERS, (value) =>
    changeSettings({ weather: (value || undefined) as SimulationSettings['weather'] }),
  );
  const sound = createSelect(document, '聲音', SOUNDS, (value) =>
    changeSettings({ sound: (value || undefined) as SimulationSettings['sound'] }),
  );
  const positionLabels = createSelect(document, '航機位置', POSITION_LABELS, (value) =>
    changeSettings({ labelsPositionsAsSimulated: value === 'labelled' }),
  );
  const taichungReceivers = createSelect(document, '臺中接收站', TAICHUNG_RECEIVERS, (value) =>
    changeSettings({ hasNoTaichungReceivers: value === 'none' }),
  );

  function showSettings(next: SimulationSettings): void {
    settings = next;
    const { labelsPositionsAsSimulated, hasNoTaichungReceivers } = next;
    hour.input.value = next.hour === undefined ? '' : String(Math.floor(next.hour));
    weather.input.value = optionValueOf(next.weather, DEFAULTS.weather);
    sound.input.value = optionValueOf(next.sound, DEFAULTS.sound);
    positionLabels.input.value = labelsPositionsAsSimulated ? 'labelled' : '';
    taichungReceivers.input.value = hasNoTaichungReceivers ? 'none' : '';
  }

  /** Changes some of the settings on the server, and reloads the app. */
  async function changeSettings(change: SimulationSettings): Promise<void> {
    // start from `settings`, not from the controls: they show only full hours (21 for 21:30)
    const nextSettings = { ...settings, ...change };
    const response = await fetcher('/__host/clock', {
      method: 'PUT',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(nextSettings),
    }).catch(() => undefined);
    if (!response?.ok) {
      showMessage('無法設定時間，請確認桌面主機仍在執行。');
      showSettings(settings);
      return;
    }
    showSettings(nextSettings);
    reloadApp();
  }

  fetcher('/__host/clock')
    .then((response) => response.json())
    .then(showSettings, () => undefined); // if the host does not respond, the controls keep showing the defaults

  return [hour.label, weather.label, sound.label, positionLabels.label, taichungReceivers.label];
}
