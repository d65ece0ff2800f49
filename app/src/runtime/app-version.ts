import { type NativeAppInfo, nativeApp } from './native/native-bridge';

export type AppInfo = NativeAppInfo;

export type AppInfoOptions = { app?: Pick<typeof nativeApp, 'getInfo'>; fetcher?: typeof fetch };

/** Reads name and version from the native app or, if that fails, the version from /app-version.json. */
export async function readAppInfo({
  app = nativeApp,
  fetcher = (url, init) => fetch(url, init),
}: AppInfoOptions = {}): Promise<AppInfo> {
  try {
    const { name, version, build } = await app.getInfo();
    return { name, version, build };
  } catch (cause) {
    console.warn('The app does not say its version', cause);
  }
  const response = await fetcher('/app-version.json');
  const { version, build } = response.ok ? ((await response.json()) as Record<string, unknown>) : {};
  if (typeof version !== 'string') throw new Error('無法讀取 App 版本。', { cause: response.status });
  return { name: 'Quillbay', version, build: String(build) };
}

let appInfoRequest: Promise<AppInfo> | undefined;

/** Reads the version only once per page. */
const getAppInfo = (): Promise<AppInfo> => (appInfoRequest ??= readAppInfo());

/**
 * Shows the app's version in all elements with `data-app-version`. On airport pages, set `scene`: the version then
 * moves from its place beside the frame rate to the settings.
 */
export async function applyAppVersion({
  scene: isAirportPage = false,
  readInfo = getAppInfo,
}: {
  scene?: boolean;
  readInfo?: () => Promise<AppInfo>;
} = {}): Promise<AppInfo> {
  const appInfo = await readInfo();
  const fullVersion = `App v${appInfo.version}（${appInfo.build}）`;
  for (const element of document.querySelectorAll<HTMLElement>('[data-app-version]'))
    element.textContent = element.dataset['appVersion'] === 'full' ? fullVersion : `v${appInfo.version}`;
  if (isAirportPage) {
    removeVersionBesideFrameRate();
    addVersionToSettings(fullVersion);
  }
  return appInfo;
}

function removeVersionBesideFrameRate(): void {
  const frameRate = document.getElementById('fps');
  if (frameRate) document.querySelector('.scene-version')?.replaceChildren(frameRate);
}

function addVersionToSettings(version: string): void {
  const settings = document.querySelector('#display-settings .settings-scroll');
  if (!settings || settings.querySelector('.app-version-settings')) return;
  const block = document.createElement('fieldset');
  block.className = 'app-version-settings';
  block.innerHTML = '<legend>關於Quillbay</legend><p></p><p class="note">Android · 離線地圖與機場動態</p>';
  block.querySelector('p')!.textContent = version;
  settings.append(block);
}
