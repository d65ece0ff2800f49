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
function findOrDownloadPicture(pictureHash: string, mayDownload: boolean): Promise<string | undefined> {
  const pendingRequest = pendingPictures.get(pictureHash);
  if (pendingRequest) return pendingRequest;
  const request = BrandAssets.resolve({ hash: pictureHash, allowNetwork: mayDownload })
    .then(({ uri }) => convertFileSrc(uri))
    .catch(() => undefined)
    .finally(() => pendingPictures.delete(pictureHash));
  pendingPictures.set(pictureHash, request);
  return request;
}

/** Returns a picture's local URL, or undefined if the URL is not an allowed one or the picture is not available. */
export async function resolveBrandAssetUrl(url: unknown, allowNetwork = false): Promise<string | undefined> {
  if (typeof url !== 'string' || !url || url.length > MAX_URL_LENGTH) return undefined;
  if (!URL.canParse(url, APP_ORIGINS.app)) return undefined;
  const { origin, username, password, hash: fragment, pathname, search } = new URL(url, APP_ORIGINS.app);
  if (!ALLOWED_ORIGINS.includes(origin) || username || password || fragment) return undefined;
  if (APP_PICTURE_PATH.test(pathname)) return pathname;
  const pictureHash = DOWNLOADED_PICTURE_PATH.exec(pathname)?.[1];
  return pictureHash && !search ? findOrDownloadPicture(pictureHash, allowNetwork && isLiveAllowed()) : undefined;
}

// ── Brands with local pictures ──

/** A brand, and the local URLs of its pictures `tail` and `paint`. */
type BrandWithPictures = { brand: AirlineBrand; tailUrl?: string; paintUrl?: string };

const WITHOUT_PICTURES = { tail: null, paint: null, actual_tail: false, tail_prepared: false };

/**
 * Replaces a brand whose `tail` picture cannot be loaded. Returns the cached brand if its `tail` can be loaded,
 * otherwise the one that comes with the app. Without either, returns the brand without pictures.
 */
async function replaceBrandMissingTailPicture(
  brand: AirlineBrand,
  cachedBrand: AirlineBrand | undefined,
): Promise<BrandWithPictures> {
  const cachedTailUrl = await resolveBrandAssetUrl(cachedBrand?.tail);
  const replacement = cachedTailUrl ? cachedBrand : airlineBrands.find(({ iata }) => iata === brand.iata);
  if (!replacement) return { brand: { ...brand, ...WITHOUT_PICTURES } };
  const isDisabledByServer = brand.enabled === false;
  return {
    brand: isDisabledByServer ? { ...replacement, enabled: false } : replacement,
    tailUrl: cachedTailUrl ?? (await resolveBrandAssetUrl(replacement.tail)),
    paintUrl: await resolveBrandAssetUrl(replacement.paint),
  };
}

/** Returns the brand to store on the device, and the one to show, whose pictures have local URLs. */
async function prepareBrand(receivedBrand: AirlineBrand, cachedBrand: AirlineBrand | undefined, mayDownload: boolean) {
  const [receivedTailUrl, receivedPaintUrl] = await Promise.all([
    resolveBrandAssetUrl(receivedBrand.tail, mayDownload),
    resolveBrandAssetUrl(receivedBrand.paint, mayDownload),
  ]);
  const isTailMissing = receivedBrand.tail && !receivedTailUrl;
  const { brand, tailUrl, paintUrl }: BrandWithPictures = isTailMissing
    ? await replaceBrandMissingTailPicture(receivedBrand, cachedBrand)
    : { brand: receivedBrand, tailUrl: receivedTailUrl, paintUrl: receivedPaintUrl };
  const brandToShow: AirlineBrand = {
    ...brand,
    tail: tailUrl ?? null,
    paint: paintUrl ?? tailUrl ?? null,
    ...(await findRightTailPicture(brand, cachedBrand, mayDownload)),
  };
  return { brandToStore: brand, brandToShow };
}

/** Returns the local picture for the right side of the fin. If it is not available, uses that of the cached brand. */
async function findRightTailPicture(
  brand: AirlineBrand,
  cachedBrand: AirlineBrand | undefined,
  mayDownload: boolean,
): Promise<Pick<AirlineBrand, 'tail_right' | 'tail_right_prepared'>> {
  const localUrl = await resolveBrandAssetUrl(brand.tail_right, mayDownload);
  const isMissing = brand.tail_right && !localUrl;
  const cachedUrl = isMissing ? await resolveBrandAssetUrl(cachedBrand?.tail_right) : undefined;
  if (cachedUrl) return { tail_right: cachedUrl, tail_right_prepared: cachedBrand?.tail_right_prepared };
  return { tail_right: localUrl, tail_right_prepared: brand.tail_right_prepared };
}

const WORKER_COUNT = 4;

/**
 * Returns the brands with local URLs of their pictures. Set `cache` for lists that come from the server: missing
 * pictures are then downloaded, and the list is stored on the device.
 */
async function resolveAirlineBrands(
  list: readonly unknown[],
  { cache: storesOnDevice = false } = {},
): Promise<AirlineBrand[]> {
  const brands = sanitizeAirlineBrands(list);
  const cachedBrands = new Map((cachedAirlineBrands() ?? []).map((brand) => [brand.iata, brand]));
  const results: Awaited<ReturnType<typeof prepareBrand>>[] = new Array(brands.length);
  let nextIndex = 0;
  const runWorker = async () => {
    while (nextIndex < brands.length) {
      const index = nextIndex++;
      const brand = brands[index];
      results[index] = await prepareBrand(brand, cachedBrands.get(brand.iata), storesOnDevice);
    }
  };
  await Promise.all(Array.from({ length: WORKER_COUNT }, runWorker));

  if (storesOnDevice) storeBrands(results.map(({ brandToStore }) => brandToStore));
  return results.map(({ brandToShow }) => brandToShow);
}

function storeBrands(brands: readonly AirlineBrand[]): void {
  const text = JSON.stringify(brands);
  if (text.length < MAX_STORED_CHARACTERS) writeStored(BRANDS_KEY, text);
}

/**
 * Loads the cached airlines with their logos and tail pictures, then refreshes them from the server at regular
 * intervals.
 */
export function installBrandAssets(runtime: AirportAppRuntime): void {
  runtime.cachedAirlineBrands = cachedAirlineBrands;
  runtime.resolveAirlineBrands = resolveAirlineBrands;
  runtime.brandAssetsReady = loadCachedAirlineBrands().catch((cause) =>
    console.warn('Cannot use the cached list of airlines', cause),
  );
  runtime.brandAssetsReady.then(refreshAirlineBrands);
  observeTailArtwork();
}
