import { type NativeAppInfo, nativeApp } from './native/native-bridge';

export type AppInfo = NativeAppInfo;

export type AppInfoOptions = { app?: Pick<typeof nativeApp, 'getInfo'>; fetcher?: typeof fetch };

/** The native side knows best; the file that the pages ship with says the same. */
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

let first: Promise<AppInfo> | undefined;

/** Asked once; the page keeps the answer. */
const getAppInfo = (): Promise<AppInfo> => (first ??= readAppInfo());

/** Writes the version where the page has a place for it; `scene` adds what only airport pages show. */
export async function applyAppVersion({
  scene = false,
  info = getAppInfo,
}: {
  scene?: boolean;
  info?: () => Promise<AppInfo>;
} = {}): Promise<AppInfo> {
  const app = await info();
  const full = `App v${app.version}（${app.build}）`;
  for (const place of document.querySelectorAll<HTMLElement>('[data-app-version]'))
    place.textContent = place.dataset['appVersion'] === 'full' ? full : `v${app.version}`;
  if (scene) {
    const frameRate = document.getElementById('fps');
    if (frameRate) document.querySelector('.scene-version')?.replaceChildren(frameRate);
    addAboutBlock(full);
  }
  return app;
}

function addAboutBlock(version: string): void {
  const settings = document.querySelector('#display-settings .settings-scroll');
  if (!settings || settings.querySelector('.app-version-settings')) return;
  const block = document.createElement('fieldset');
  block.className = 'app-version-settings';
  block.innerHTML = '<legend>關於Quillbay</legend><p></p><p class="note">Android · 離線地圖與機場動態</p>';
  block.querySelector('p')!.textContent = version;
  settings.append(block);
}
