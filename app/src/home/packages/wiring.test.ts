// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { renderDownloadDialog, renderPackageSettings } from '../page/package-markup';
import type { PackageDownloads } from './downloads';
import type { PackageManager } from './manager';
import { bindPackageControls, refreshPackages } from './wiring';

/**
 * `satisfies` checks the fakes against the real manager but keeps their mock types, so tests can
 * still call `mockReturnValue`.
 */
const packages = {
  isBusy: vi.fn(() => false),
  // The age of the catalogue in each case below is `at` minus this value.
  lastCatalogAt: () => 100_000,
  renderMapPackages: vi.fn(),
  refreshMapPackageList: vi.fn(async () => {}),
  refreshMapCatalog: vi.fn(async () => {}),
} satisfies Partial<PackageManager>;
const manager = packages as unknown as PackageManager;

// Clearing removes recorded calls but keeps return values, so a test that depends on `isBusy` must
// set it.
beforeEach(() => {
  vi.clearAllMocks();
  document.body.innerHTML = renderDownloadDialog() + renderPackageSettings();
});

// The catalogue may be 30 s old on a return to the page and 10 s when the device comes online.
// Ages of 20 s and 9 s therefore load nothing, while 31 s and 11 s do. A busy manager blocks both
// refreshes on a return.
test.each([
  { event: 'a return to the page', at: 120_000, list: 1, catalog: 0 },
  { event: 'a return to the page', at: 131_000, list: 1, catalog: 1 },
  { event: 'a return to the page', at: 131_000, busy: true, list: 0, catalog: 0 },
  { event: 'online', at: 109_000, list: 0, catalog: 0 },
  { event: 'online', at: 111_000, list: 0, catalog: 1 },
])(
  'refreshes the list $list times and the catalogue $catalog times after $event at $at ms',
  ({ event, at, busy = false, list, catalog }) => {
    const events = new EventTarget();
    // A separate event target keeps these listeners off the real document. The lookup finds no
    // elements, so no buttons are bound.
    const page = Object.assign(new EventTarget(), { hidden: false, getElementById: () => null }) as unknown as Document;
    packages.isBusy.mockReturnValue(busy);
    bindPackageControls({
      packages: manager,
      downloads: {} as PackageDownloads,
      document: page,
      events,
      now: () => at,
    }).bindRefreshTriggers();
    // Hiding the page must refresh nothing, so the expected counts cover both events together.
    if (event === 'online') events.dispatchEvent(new Event(event));
    else
      for (const hidden of [true, false]) Object.assign(page, { hidden }).dispatchEvent(new Event('visibilitychange'));
    expect(packages.refreshMapPackageList).toHaveBeenCalledTimes(list);
    expect(packages.refreshMapCatalog).toHaveBeenCalledTimes(catalog);
  },
);

test('shows an error if the packages cannot be read', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const feedback = document.getElementById('catalog-feedback')!;
  packages.refreshMapPackageList.mockRejectedValueOnce(new Error('儲存空間無法讀取。'));
  await refreshPackages(manager);
  expect(feedback.textContent).toBe('儲存空間無法讀取。');
  // A rejection without an error object has no message, so the general text appears.
  packages.refreshMapPackageList.mockRejectedValueOnce(undefined);
  await refreshPackages(manager);
  expect(feedback.textContent).toBe('本機地圖暫時無法讀取，請重新開啟 App。');
  error.mockRestore();
});

test('keeps the download dialog open during a download', () => {
  bindPackageControls({ packages: manager, downloads: {} as PackageDownloads });
  // `dispatchEvent` returns false if a listener prevented the default action, which works only for
  // cancelable events.
  const refused = () =>
    !document.getElementById('app-map-download')!.dispatchEvent(new Event('cancel', { cancelable: true }));
  packages.isBusy.mockReturnValue(true);
  expect(refused()).toBe(true);
  packages.isBusy.mockReturnValue(false);
  expect(refused()).toBe(false);
});
