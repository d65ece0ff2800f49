/*
 * Turns the shared package state into status texts and HTML strings for the list of airports, the
 * page of one map, the vehicles and the sounds. `describeMapPackage` decides what state a package
 * is in, and the code here chooses the labels and buttons for it. Nothing here changes the page or
 * the state, so a caller must render again after a change. Buttons carry their purpose in
 * `data-package-airport` and `data-package-action` instead of handlers.
 */
import { escapeHtml } from '../../core/text';
import { type AirportInfo, type AppConfig, sceneAirports } from '../../runtime/app-config';
import { loadingPlaceholder } from '../../runtime/page/loading-placeholder';
import { ctaIcon } from '../../runtime/page/page-utilities';
import {
  describeMapPackage,
  formatSize,
  isLocked,
  isPackageListLoaded,
  mapDownloadBytes,
  needsRepair,
  type PackageDescription,
  type PackageState,
} from './state';
import type { AudioCatalog } from './store';

/**
 * Stands in for the vehicle and audio status until every airport has a list entry.
 */
const LOADING_TEXT = '正在讀取下載狀態…';

/**
 * Falls back to the airport code. The result is plain text, so it must be escaped before it goes
 * into markup.
 */
export const airportName = ({ airports }: AppConfig, icao: string): string => airports[icao]?.short_name ?? icao;

/**
 * Escaped already, so callers insert it as it is.
 */
const airportTitle = ({ short_name, iata }: Partial<AirportInfo> = {}) => escapeHtml(`${short_name} · ${iata}`);

/** One row for each airport. It opens the page of that airport's map. */
export const airportRowsMarkup = (packages: PackageState, { airports }: AppConfig): string =>
  sceneAirports
    .map((icao) => {
      const { state: listEntry, text } = describeMapPackage(packages, icao);
      // The placeholder takes the place of the description's own loading text.
      const status = listEntry ? escapeHtml(text) : loadingPlaceholder('rows', 1, '正在讀取地圖狀態');
      return `<button type="button" data-package-airport="${icao}"><span><strong>${airportTitle(airports[icao])}</strong><small>${status}</small></span>${ctaIcon('right')}</button>`;
    })
    .join('');

/**
 * With a download of 2 MB, nothing stored and 1 MB staged, the result is "尚未下載或需要更新 · 下載大小 2.0 MB
 * · 未完成下載 1.0 MB".
 */
export function vehicleStatusText(packages: PackageState, { vehicleAssets }: AppConfig): string {
  if (!isPackageListLoaded(packages)) return LOADING_TEXT;
  const { vehicleAssetsState, vehicleAssetsReady } = packages;
  const sizes = [
    ['下載大小', vehicleAssets?.bytes],
    ['已佔用', vehicleAssetsState?.storedBytes],
    ['未完成下載', vehicleAssetsState?.stagedBytes],
  ] as const;
  // Sizes that are 0 or unknown are left out.
  return [
    vehicleAssetsReady ? '已下載，所有機場共用' : '尚未下載或需要更新',
    ...sizes.flatMap(([label, bytes]) => (bytes ? [`${label} ${formatSize(bytes)}`] : [])),
  ].join(' · ');
}

/** Total size of the files. Those with the same content are counted once. */
function audioBytes(files: NonNullable<AudioCatalog['files']>): number {
  // The key is the hash, or the id if the hash is missing or empty. Files of 3 MB, 3 MB and 2 MB,
  // of which the first two share a hash, add up to 5 MB. A size that is not a number counts as 0.
  const sizes = new Map(files.map(({ sha256, id, bytes }) => [sha256 || id, typeof bytes === 'number' ? bytes : 0]));
  return [...sizes.values()].reduce((sum, bytes) => sum + bytes, 0);
}

export function audioStatusMarkup(packages: PackageState, config: AppConfig): string {
  if (!isPackageListLoaded(packages)) return LOADING_TEXT;
  return sceneAirports
    .map((icao) => {
      const { ready, catalog } = packages.packageEntries.get(icao)?.audioAssets ?? {};
      // The size appears only if the sounds are ready, see `status`.
      const size = Array.isArray(catalog?.files) ? ` · 素材大小 ${formatSize(audioBytes(catalog.files))}` : '';
      const status = ready === true ? `已下載${size}` : '尚未就緒，隨機場地圖下載或更新';
      return `<span class="app-audio-row">${escapeHtml(`${airportName(config, icao)} · ${status}`)}</span>`;
    })
    .join('');
}

export type PackageAction = 'install' | 'refresh' | 'remove';

/**
 * The order decides between states that overlap: an outdated map with an interrupted download is
 * offered as an update, and a corrupt one with an interrupted download as a continuation.
 */
function installLabel({ state: listEntry, update: hasUpdate }: PackageDescription): string {
  if (hasUpdate) return '更新地圖';
  if (listEntry?.partialBytes) return '繼續下載';
  return needsRepair(listEntry) ? '重新下載地圖' : '下載地圖';
}

function packageButtons(packages: PackageState, description: PackageDescription): string[] {
  const { state: listEntry, ready, update: hasUpdate, occupied: occupiedBytes } = description;
  const areButtonsLocked = isLocked(packages);
  // Buttons are disabled while an installation, a removal or an update of all maps runs, unless
  // the caller passes its own condition.
  const button = (action: PackageAction, label: string, { disabled = areButtonsLocked, look = 'button' } = {}) =>
    `<button type="button" class="${look}" data-package-action="${action}"${disabled ? ' disabled' : ''}>${label}</button>`;
  // Without a catalogue entry `update` is false, so an installed map then gets the button that
  // checks for updates.
  const isUpToDate = ready && !hasUpdate;
  // Until the entry is loaded, nobody knows what the device holds, so a download cannot start.
  const isListEntryLoaded = listEntry !== undefined;
  const buttons = [
    isUpToDate
      ? button('refresh', '檢查地圖與資源更新')
      : button('install', installLabel(description), {
          disabled: areButtonsLocked || !isListEntryLoaded,
          look: 'primary',
        }),
  ];
  // Vehicle models that no airport needs are offered for removal only where the airport itself
  // occupies nothing. Both buttons trigger the same action.
  if (occupiedBytes > 0) buttons.push(button('remove', '移除下載'));
  else if (packages.orphanVehicleBytes > 0) buttons.push(button('remove', '移除交通工具下載'));
  return buttons;
}

/** The page for an airport's map, with its state, its size and buttons for download and removal. */
export function mapPackageMarkup(packages: PackageState, { airports }: AppConfig, icao: string): string {
  const description = describeMapPackage(packages, icao);
  const { entry, text } = description;
  // The download size is 0.0 MB if the installed version matches the catalogue, while the
  // installed size stays the same.
  const sizes = entry
    ? `<p class="app-setting-note">地圖下載 ${formatSize(mapDownloadBytes(packages, entry))} · 地圖安裝約 ${formatSize(entry.installedBytes)}</p>`
    : '';
  const buttons = packageButtons(packages, description).join('');
  return `<h3>${airportTitle(airports[icao])}</h3><p>${escapeHtml(text)}</p>${sizes}<div class="actions">${buttons}</div>`;
}
