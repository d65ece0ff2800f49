import { asRecord, type FieldReaders, flag, type Reader, text } from '../../core/readers';
import { APP_ORIGINS } from '../../core/sources';
import { type AirlineBrand, loadCachedAirlineBrands, refreshAirlineBrands } from '../../flights/airline-brands';
import { airlineBrands } from '../../flights/brand-table';
import { observeTailArtwork } from '../../flights/tail-artwork';
import { isLiveAllowed } from '../requests/app-fetch';
import type { AirportAppRuntime } from '../runtime-object';
import { readStoredJson, writeStored } from '../settings/storage';
import { convertFileSrc, registerPlugin } from './native-bridge';

/** The device's cache of pictures by SHA-256. `resolve` rejects if a picture is neither cached nor downloadable. */
const BrandAssets = registerPlugin<{
  resolve(request: { hash: string; allowNetwork: boolean }): Promise<{ uri: string }>;
}>('BrandAssets');

// ── List of brands ──

const BRANDS_KEY = 'airport-app-brand-metadata-v1';
const MAX_BRANDS = 1000;
const MAX_STORED_CHARACTERS = 1_048_576;

/** Replaces an invalid URL by "#", which never loads as a picture, so that the cached or built-in one is used. */
const pictureUrl: Reader<string> = (value) => text(value) ?? (value ? '#' : undefined);
const pictureUrlOrNull: Reader<string | null> = (value) => (value === null ? null : pictureUrl(value));
const BRAND_FIELDS = {
  iata: text,
  icao: text,
  name: text,
  name_zh: text,
  enabled: flag,
  tail: pictureUrlOrNull,
  paint: pictureUrlOrNull,
  logo: text,
  actual_tail: flag,
  tail_prepared: flag,
  tail_mirror: flag,
  tail_right: pictureUrl,
  tail_right_prepared: flag,
  tail_colour: text,
  colour: text,
  livery_mode: text,
} satisfies FieldReaders<AirlineBrand>;

/** Returns the records with a valid IATA code, reduced to the known fields. Drops fields of the wrong type. */
export function sanitizeAirlineBrands(list: readonly unknown[]): AirlineBrand[] {
  const brands = list
    .slice(0, MAX_BRANDS)
    .map(asRecord)
    .filter(({ iata }) => typeof iata === 'string' && /^[A-Z\d]{2}$/.test(iata));
  const readers = Object.entries<Reader<unknown>>(BRAND_FIELDS);
  return brands.map((brand) => {
    const read = readers.map(([name, reader]) => [name, reader(brand[name])] as const);
    return Object.fromEntries(read.filter(([, value]) => value !== undefined)) as AirlineBrand;
  });
}

function cachedAirlineBrands(): AirlineBrand[] | null {
  const list = readStoredJson(BRANDS_KEY);
  return Array.isArray(list) ? sanitizeAirlineBrands(list) : null;
}

// ── Pictures ──

const MAX_URL_LENGTH = 300;
const ALLOWED_ORIGINS: readonly string[] = [APP_ORIGINS.app, APP_ORIGINS.pictures, 'https://localhost'];
const APP_PICTURE_PATH = /^\/static\/airlines\/[\w-]+\/[\w.-]+\.(?:png|webp|svg)$/;
const DOWNLOADED_PICTURE_PATH = /^\/media\/airlines\/([\da-f]{64})$/;

const pendingPictures = new Map<string, Promise<string | undefined>>();

/** Returns the local URL of a picture, or undefined if it is not on the device and is not downloaded either. */
function getPictureFile(hash: string, mayDownload: boolean): Promise<string | undefined> {
  const pendingRequest = pendingPictures.get(hash);
  if (pendingRequest) return pendingRequest;
  const request = BrandAssets.resolve({ hash, allowNetwork: mayDownload })
    .then(({ uri }) => convertFileSrc(uri))
    .catch(() => undefined)
    .finally(() => pendingPictures.delete(hash));
  pendingPictures.set(hash, request);
  return request;
}

/** Returns a picture's local URL, or undefined if the URL is not an allowed one or the picture is not available. */
export async function resolveBrandAssetUrl(url: unknown, allowNetwork = false): Promise<string | undefined> {
  if (typeof url !== 'string' || !url || url.length > MAX_URL_LENGTH) return undefined;
  if (!URL.canParse(url, APP_ORIGINS.app)) return undefined;
  const { origin, username, password, hash: fragment, pathname, search } = new URL(url, APP_ORIGINS.app);
  if (!ALLOWED_ORIGINS.includes(origin) || username || password || fragment) return undefined;
  if (APP_PICTURE_PATH.test(pathname)) return pathname;
  const digest = DOWNLOADED_PICTURE_PATH.exec(pathname)?.[1];
  return digest && !search ? getPictureFile(digest, allowNetwork && isLiveAllowed()) : undefined;
}

// ── Brands with local pictures ──

/** A brand's record, and the local URLs of its pictures `tail` and `paint`. */
type BrandWithPictures = { record: AirlineBrand; tailUrl?: string; paintUrl?: string };

const WITHOUT_PICTURES = { tail: null, paint: null, actual_tail: false, tail_prepared: false };

/**
 * Replaces a brand whose `tail` is not available: by the cached record if its `tail` is available, otherwise by the
 * record that comes with the app. If there is none, the brand has no pictures.
 */
async function findBrandWithAvailablePictures(
  brand: AirlineBrand,
  cachedBrand: AirlineBrand | undefined,
): Promise<BrandWithPictures> {
  const cachedTailUrl = await resolveBrandAssetUrl(cachedBrand?.tail);
  const replacement = cachedTailUrl ? cachedBrand : airlineBrands.find(({ iata }) => iata === brand.iata);
  if (!replacement) return { record: { ...brand, ...WITHOUT_PICTURES } };
  const isDisabledByServer = brand.enabled === false;
  return {
    record: isDisabledByServer ? { ...replacement, enabled: false } : replacement,
    tailUrl: cachedTailUrl ?? (await resolveBrandAssetUrl(replacement.tail)),
    paintUrl: await resolveBrandAssetUrl(replacement.paint),
  };
}

/** Returns the record to store on the device, and the one to show, which has local URLs. */
async function resolveBrand(brand: AirlineBrand, cachedBrand: AirlineBrand | undefined, allowNetwork: boolean) {
  const [tailUrl, paintUrl] = await Promise.all([
    resolveBrandAssetUrl(brand.tail, allowNetwork),
    resolveBrandAssetUrl(brand.paint, allowNetwork),
  ]);
  const isTailMissing = brand.tail && !tailUrl;
  const available: BrandWithPictures = isTailMissing
    ? await findBrandWithAvailablePictures(brand, cachedBrand)
    : { record: brand, tailUrl, paintUrl };
  const { record } = available;
  const recordToShow: AirlineBrand = {
    ...record,
    tail: available.tailUrl ?? null,
    paint: available.paintUrl ?? available.tailUrl ?? null,
    ...(await resolveRightTailPicture(record, cachedBrand, allowNetwork)),
  };
  return { recordToStore: record, recordToShow };
}

/** Returns the local picture for the right side of the fin. If it is not available, uses that of the cached record. */
async function resolveRightTailPicture(
  record: AirlineBrand,
  cachedBrand: AirlineBrand | undefined,
  allowNetwork: boolean,
): Promise<Pick<AirlineBrand, 'tail_right' | 'tail_right_prepared'>> {
  const { tail_right: url, tail_right_prepared } = record;
  const localUrl = await resolveBrandAssetUrl(url, allowNetwork);
  const isMissing = url && !localUrl;
  const cachedUrl = isMissing ? await resolveBrandAssetUrl(cachedBrand?.tail_right) : undefined;
  if (cachedUrl) return { tail_right: cachedUrl, tail_right_prepared: cachedBrand?.tail_right_prepared };
  return { tail_right: localUrl, tail_right_prepared };
}

const WORKER_COUNT = 4;

/**
 * Returns the brands with local URLs. `cache` is set for lists from the server: then missing pictures are downloaded,
 * and the list is stored on the device.
 */
async function resolveAirlineBrands(
  list: readonly unknown[],
  { cache: isFromServer = false } = {},
): Promise<AirlineBrand[]> {
  const brands = sanitizeAirlineBrands(list);
  const cachedBrands = new Map((cachedAirlineBrands() ?? []).map((brand) => [brand.iata, brand]));
  const results: Awaited<ReturnType<typeof resolveBrand>>[] = new Array(brands.length);
  let nextIndex = 0;
  const runWorker = async () => {
    while (nextIndex < brands.length) {
      const index = nextIndex++;
      const brand = brands[index];
      results[index] = await resolveBrand(brand, cachedBrands.get(brand.iata), isFromServer);
    }
  };
  await Promise.all(Array.from({ length: WORKER_COUNT }, runWorker));

  if (isFromServer) storeBrands(results.map(({ recordToStore }) => recordToStore));
  return results.map(({ recordToShow }) => recordToShow);
}

function storeBrands(brands: readonly AirlineBrand[]): void {
  const text = JSON.stringify(brands);
  if (text.length < MAX_STORED_CHARACTERS) writeStored(BRANDS_KEY, text);
}

/** Loads the cached airlines into the runtime, then refreshes them from the server at regular intervals. */
export function installBrandAssets(runtime: AirportAppRuntime): void {
  runtime.cachedAirlineBrands = cachedAirlineBrands;
  runtime.resolveAirlineBrands = resolveAirlineBrands;
  runtime.brandAssetsReady = loadCachedAirlineBrands().catch((cause) =>
    console.warn('Cannot use the cached list of airlines', cause),
  );
  runtime.brandAssetsReady.then(refreshAirlineBrands);
  observeTailArtwork();
}
