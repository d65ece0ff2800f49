// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { byId, installed, MB, openPackages, textOf } from './packages.fixture';
import type { MapPackageListEntry } from './store';

// Failure paths log through `console.warn`, so it is silenced here. `void` matters: the spy is
// itself a function, and Vitest would run a function returned from `beforeEach` as a cleanup step.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

const buttons = () => [...byId('app-airport-map-detail').querySelectorAll('button')].map((one) => one.textContent);

// Each row gives the entry the device reports, the expected status text and the button labels in
// order. The catalogue offers `v2`, so the row with `v1` counts as outdated, while missing sounds
// lead to the same buttons although the version is current.
test.each<[string, Partial<MapPackageListEntry>, string, string[]]>([
  ['nothing', {}, '尚未下載 · 10.0 MB', ['下載地圖']],
  ['part of it', { partialBytes: MB, stagedBytes: MB }, '下載尚未完成 · 已佔用 1.0 MB', ['繼續下載', '移除下載']],
  [
    'a broken map',
    { status: 'corrupt', storedBytes: MB },
    '地圖需要修復 · 已佔用 1.0 MB',
    ['重新下載地圖', '移除下載'],
  ],
  ['all of it', installed(), '已下載，可離線開啟 · 已佔用 10.0 MB', ['檢查地圖與資源更新', '移除下載']],
  ['an old one', installed({ packageVersion: 'v1' }), '有地圖更新 · 已佔用 10.0 MB', ['更新地圖', '移除下載']],
  [
    'no sounds',
    installed({ audioAssets: { ready: false } }),
    '需下載音效與語音素材 · 已佔用 10.0 MB',
    ['更新地圖', '移除下載'],
  ],
])('shows the state and the matching buttons with %s on the device', async (_case, entry, text, offered) => {
  const { manager, page } = openPackages({ RCKH: entry });
  page.airport = 'RCKH';
  // Rendered before either request, so the rows are still placeholders.
  manager.renderMapPackages();
  expect(byId('app-airport-downloads').querySelectorAll('.app-skeleton-list')).toHaveLength(4);
  // Both calls are needed, because loading the catalogue does not read the installed list again.
  await manager.refreshMapPackageList();
  await manager.refreshMapCatalog();
  expect(byId('app-airport-downloads').querySelectorAll('small')[2]!.textContent).toBe(text);
  expect(buttons()).toEqual(offered);
});

// Installed and latest version are both `v2` here, so `updateAvailable` can only come from the
// vehicles. Versions are reported only when both the list and the catalogue are loaded, hence no
// call after the first refresh.
test('marks a map as outdated if vehicles are missing, but only once the catalogue is loaded', async () => {
  const { manager, reportMapVersions, vehicles } = openPackages({ RCTP: installed() });
  vehicles.compatible = false;
  await manager.refreshMapPackageList();
  const status = () => byId('app-airport-downloads').querySelector('small')!.textContent;
  expect(status()).toBe('已下載，可離線開啟 · 已佔用 10.0 MB');
  expect(reportMapVersions).not.toHaveBeenCalled();
  await manager.refreshMapCatalog();
  expect(status()).toBe('已下載 · 已佔用 10.0 MB');
  expect(reportMapVersions.mock.lastCall![0][0]).toEqual({
    airport: 'RCTP',
    name: '桃園',
    version: 'v2',
    installed: 'v2',
    updateAvailable: true,
  });
  expect(textOf('app-vehicle-download-status')).toBe('尚未下載或需要更新 · 下載大小 2.0 MB');
});

// `a` and `b` share a hash and count as 1 MB together, `c` has no hash and adds its own 1 MB, and
// `d` adds nothing because its size is not a number. That makes 2.0 MB.
test('counts sounds with the same content once', async () => {
  const files = [
    { id: 'a', sha256: '1', bytes: MB },
    { id: 'b', sha256: '1', bytes: MB },
    { id: 'c', bytes: MB },
    { id: 'd', bytes: 'much' },
  ];
  const { manager } = openPackages({ RCTP: installed({ audioAssets: { ready: true, catalog: { files } } }) });
  await manager.refreshMapPackageList();
  const [taoyuan, songshan] = byId('app-audio-download-status').children;
  expect(taoyuan!.textContent).toBe('桃園 · 已下載 · 素材大小 2.0 MB');
  expect(songshan!.textContent).toBe('松山 · 尚未就緒，隨機場地圖下載或更新');
});

test('offers to remove the shared vehicles when no airport is installed', async () => {
  const { ask, manager, page, store, vehicles } = openPackages({ RCTP: installed() });
  page.airport = 'RCSS';
  vehicles.storedBytes = 2 * MB;
  await manager.refreshMapPackageList();
  expect(buttons()).toEqual(['下載地圖']);

  page.airport = 'RCTP';
  manager.renderMapPackages();
  const remove = () => [...byId('app-airport-map-detail').querySelectorAll('button')].at(-1)!.click();
  ask.mockResolvedValueOnce(false);
  remove();
  expect(store.remove).not.toHaveBeenCalled();
  remove();
  // Both clicks get past the first lock check, as nothing is busy until the question is answered.
  // The check after the question stops the second one.
  remove(); // ignored while the first removal runs
  // The click handler does not hand out its promise, so the test has to poll for the result.
  await vi.waitFor(() => expect(buttons()).toEqual(['下載地圖', '移除交通工具下載']));
  expect(store.remove).toHaveBeenCalledTimes(1);
  expect(textOf('map-detail-feedback')).toBe('已移除桃園下載資料。');

  store.remove.mockRejectedValueOnce(new Error('檔案仍在使用中。'));
  // The last button is now the one for the vehicles, and the message of the rejected removal is
  // shown unchanged.
  remove();
  await vi.waitFor(() => expect(textOf('map-detail-feedback')).toBe('檔案仍在使用中。'));
});

test('keeps the previous catalogue after a failed request', async () => {
  const { manager, store } = openPackages();
  await manager.refreshMapPackageList();
  await manager.refreshMapCatalog(true);
  expect(textOf('catalog-feedback')).toBe('地圖清單已更新。');
  const at = manager.lastCatalogAt();
  store.catalog.mockRejectedValueOnce(new Error('no answer'));
  await manager.refreshMapCatalog(true);
  expect(textOf('catalog-feedback')).toBe('暫時無法檢查更新；已下載地圖仍可開啟。');
  // A failed request must change neither the time nor the entries.
  expect([manager.lastCatalogAt(), manager.findCatalogEntry('RCTP')?.packageVersion]).toEqual([at, 'v2']);
  expect(byId('refresh-catalog').hasAttribute('disabled')).toBe(false);
});
