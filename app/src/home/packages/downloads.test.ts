// @vitest-environment happy-dom
import { beforeEach, expect, type Mock, test, vi } from 'vitest';
import { byId, installed, openPackages, textOf } from './packages.fixture';

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

const dialog = () => byId('app-map-download') as HTMLDialogElement;
const offers = (id: string) => !byId(id).hidden;

/**
 * Loads the package list before a test acts. The returned enter asks for RCTP as if the user were
 * entering the airport, and looks up its catalogue entry anew at each call.
 */
async function open(...device: Parameters<typeof openPackages>) {
  const packages = openPackages(...device);
  await packages.manager.refreshMapPackageList();
  const enter = (options = {}) =>
    packages.downloads.ensureAirportPackage('RCTP', packages.manager.findCatalogEntry('RCTP'), false, true, options);
  return { ...packages, enter };
}

test('opens an outdated map without a dialog if it fits the scene', async () => {
  // The catalogue offers v2, so v1 is outdated but still usable.
  const { enter, store } = await open({ RCTP: installed({ packageVersion: 'v1' }) });
  const showModal = vi.spyOn(HTMLDialogElement.prototype, 'showModal');
  expect(await enter()).toBe(true);
  expect([showModal.mock.calls.length, store.install.mock.calls.length]).toEqual([0, 0]);
  showModal.mockRestore();
});

test('updates a map that does not fit the scene before opening it', async () => {
  const { contracts, enter, store } = await open({ RCTP: installed() });
  // The required contract now differs from that of the installed map, so the map can no longer be
  // opened as it is.
  contracts['RCTP'] = 'scene-v2';
  // The texts are checked inside the installation, because the dialog is closed again by the time
  // enter resolves.
  store.install.mockImplementationOnce(async () => {
    expect(textOf('app-download-title')).toBe('更新機場地圖');
    expect(textOf('download-description')).toBe('此版場景需要更新地圖資料；原下載會保留到新資料安裝完成。');
    expect(dialog().open).toBe(true);
  });
  expect(await enter()).toBe(true);
  expect(store.install).toHaveBeenCalledWith({ airport: 'RCTP', packageVersion: 'v2', allowMetered: false });
  expect(dialog().open).toBe(false);
});

type Packages = Awaited<ReturnType<typeof open>>;
// Each row names a reason, makes one native call or question fail, and gives the sentence expected
// in the dialog. The failures apply once, so the retry meets a working device.
test.each<[string, (packages: Packages) => unknown, string]>([
  [
    'the server offers no map',
    ({ store }) => store.catalog.mockResolvedValueOnce({ entries: [] }),
    '目前沒有這座機場的下載資料，請稍後重試。',
  ],
  [
    'the device is offline',
    ({ store }) => store.connectionInfo.mockResolvedValueOnce({ online: false, metered: false }),
    '目前沒有可用網路，請連網後下載地圖。',
  ],
  [
    'the user refuses a metered line',
    ({ ask, store }) => {
      // Two answers are needed: the metered connection causes the question, and the refusal stops
      // the download.
      store.connectionInfo.mockResolvedValueOnce({ online: true, metered: true });
      ask.mockResolvedValueOnce(false);
    },
    '已暫停下載，切換 Wi-Fi 後可再試。',
  ],
  ['the installation fails', ({ store }) => store.install.mockRejectedValueOnce(new Error('空間不足。')), '空間不足。'],
  [
    'the installation fails without a message',
    ({ store }) => store.install.mockRejectedValueOnce(undefined),
    '下載失敗，請檢查網路或可用空間後重試。',
  ],
])('explains in the dialog when %s, and opens the airport after a retry', async (_case, fail, sentence) => {
  const packages = await open();
  // Called after open, so that the single-use answers are left for the attempt to enter.
  fail(packages);
  expect(await packages.enter()).toBe(false);
  // A failure leaves the dialog open with its reason and the retry button, unlike a cancellation,
  // which closes it.
  expect([textOf('notice'), dialog().open, offers('retry-download')]).toEqual([sentence, true, true]);
  await packages.downloads.retryDownload();
  // The first call has already resolved with false, so a successful retry has to report the
  // airport through this callback.
  expect(packages.enterAirport).toHaveBeenCalledExactlyOnceWith('RCTP');
  expect(dialog().open).toBe(false);
});

test('a retry installs the version that was published since the first attempt', async () => {
  const packages = await open();
  packages.store.install.mockRejectedValueOnce(new Error('地圖版本已更新，請重新檢查更新後再下載。'));
  await packages.enter();
  // The first attempt was given an entry with v2. The retry must fetch the catalogue again, or it
  // would ask for v2 once more.
  const catalog = await packages.store.catalog();
  const entries = catalog.entries.map((entry) => ({ ...entry, packageVersion: 'v3' }));
  packages.store.catalog.mockResolvedValue({ entries });
  await packages.downloads.retryDownload();
  expect(packages.store.install).toHaveBeenLastCalledWith(expect.objectContaining({ packageVersion: 'v3' }));
});

test('shows the size of the download on a metered connection', async () => {
  const { ask, enter, store, vehicles } = await open();
  vehicles.compatible = false;
  store.connectionInfo.mockResolvedValueOnce({ online: true, metered: true });
  await enter();
  expect(ask).toHaveBeenCalledWith(
    '目前使用行動網路或計量連線，下載約 12.0 MB（地圖及交通工具估計值；另需下載音效與廣播素材）。要繼續嗎？',
  );
  // The user's consent is passed on as allowMetered. On an unmetered connection the value is false
  // and no consent is needed.
  expect(store.install).toHaveBeenCalledWith({ airport: 'RCTP', packageVersion: 'v2', allowMetered: true });
});

// Cancels during each native call in turn, since the download has to check current again after
// every wait.
test.each(['inspect', 'catalog', 'connectionInfo', 'install'] as const)(
  'stops without a message when cancelled during "%s"',
  async (call) => {
    const { enter, store } = await open();
    let current = true;
    const native = store[call] as Mock<(options?: unknown) => Promise<unknown>>;
    // The normal answer is kept, so that in the first three cases only the cancellation can stop
    // the download.
    const answer = native.getMockImplementation()!;
    native.mockImplementationOnce(async (options) => {
      current = false;
      // A cancelled installation ends with an error. Since current is already false, its message
      // must not appear as a failure with a retry.
      if (call === 'install') throw new Error('已取消下載。');
      return answer(options);
    });
    expect(await enter({ current: () => current })).toBe(false);
    expect([dialog().open, offers('retry-download')]).toEqual([false, false]);
    // A cancellation before the installation must prevent it; one during the installation has let
    // it start once.
    expect(store.install).toHaveBeenCalledTimes(call === 'install' ? 1 : 0);
  },
);

test('updates all airports after one question, and blocks other downloads meanwhile', async () => {
  const { ask, downloads, enter, store } = await open({ RCSS: installed() });
  // Applies to every query, so a question for each airport would show up as more than one call of
  // ask.
  store.connectionInfo.mockResolvedValue({ online: true, metered: true });
  // Not awaited yet, so the next lines run while the update is in progress.
  const update = downloads.updateAllMapPackages();
  expect(await enter()).toBe(false);
  // Closing is refused during the update, as the dialog shows its progress and holds the cancel
  // button.
  downloads.closeDownloadDialog();
  expect(dialog().open).toBe(true);
  await update;
  expect(ask).toHaveBeenCalledExactlyOnceWith(
    '目前使用行動網路或計量連線，4 座機場地圖及交通工具估計 30.0 MB，另需下載音效與廣播素材。要全部下載／更新嗎？',
  );
  // The airports are installed one after another in this order, and RCSS is included although it
  // has a map.
  expect(store.install.mock.calls.map(([{ airport }]) => airport)).toEqual(['RCTP', 'RCSS', 'RCKH', 'RCMQ']);
  expect(textOf('catalog-feedback')).toBe('已完成 4 座機場及相關資源下載／更新。');
  expect(dialog().open).toBe(false);
});

// Both rows fail at the second of four airports, so one is finished. Only the user's cancellation
// separates the two sentences.
test.each<[string, boolean, string]>([
  ['stopped', true, '已停止全部下載／更新，已完成 1／4 座；可稍後再次更新。'],
  ['interrupted', false, '已完成 1／4 座。連線中斷。 可稍後再次按「全部下載／更新」。'],
])('shows how many airports are finished when an update of all is %s', async (_case, stop, sentence) => {
  const { downloads, manager, store } = await open();
  store.install.mockResolvedValueOnce(undefined).mockImplementationOnce(async () => {
    expect(textOf('download-description')).toBe('第 2／4 座 · 松山');
    // Cancels before the error is thrown, so the same error counts as a stop and its text is left
    // out of the sentence.
    if (stop) await downloads.cancelMapDownload();
    throw new Error('連線中斷。');
  });
  await downloads.updateAllMapPackages();
  // The result appears both in the dialog and beside the catalogue, and the line about the second
  // airport is cleared.
  expect(['notice', 'catalog-feedback', 'download-description'].map(textOf)).toEqual([sentence, sentence, '']);
  // The remaining two airports are not tried after the failure.
  expect(store.install).toHaveBeenCalledTimes(2);
  // The dialog stays open so that the result can be read, but there is nothing left to cancel and
  // other downloads are possible again.
  expect([dialog().open, manager.isBusy(), offers('cancel')]).toEqual([true, false, false]);
});

// With 999 of 1000 bytes the bar stands at 99.9 while the text is rounded down to 99%, so it does
// not claim to be complete. With 9 of 8 bytes, 112.5% is limited to 100. Without byte counts there
// is no percentage, and an unknown airport or phase gets a general name. Cancelling is offered
// only in the row that is downloading.
test.each([
  [{ airport: 'RCTP', phase: 'downloading', receivedBytes: 999, totalBytes: 1000 }, '桃園 · 下載中 99%', 99.9, true],
  [
    { airport: 'VEHICLES', phase: 'verifying', receivedBytes: 9, totalBytes: 8 },
    '共用交通工具資源 · 檢查檔案 100%',
    100,
    false,
  ],
  [{ airport: 'EDDF', phase: 'unpacking' }, '機場地圖 · 處理中', null, false],
])('shows the progress %o as "%s"', async (progress, notice, value, stoppable) => {
  const { downloads } = await open();
  downloads.showPackageProgress(progress);
  const bar = byId('download-progress') as HTMLProgressElement;
  // A hidden bar is written as null, to tell it from a visible bar at 0.
  expect([textOf('notice'), bar.hidden ? null : bar.value, offers('cancel')]).toEqual([notice, value, stoppable]);
});
