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

/** Replaces an invalid URL by "#", which never resolves, so that the cached or built-in picture is used. */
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
const DEVICE_PICTURE_PATH = /^\/media\/airlines\/([\da-f]{64})$/;

const pendingPictures = new Map<string, Promise<string | undefined>>();

function findPictureOnDevice(hash: string, allowNetwork: boolean): Promise<string | undefined> {
  const pendingLookup = pendingPictures.get(hash);
  if (pendingLookup) return pendingLookup;
  const lookup = BrandAssets.resolve({ hash, allowNetwork })
    .then(({ uri }) => convertFileSrc(uri))
    .catch(() => undefined) // not on the device
    .finally(() => pendingPictures.delete(hash));
  pendingPictures.set(hash, lookup);
  return lookup;
}

/** Returns a picture's local URL, or undefined if the URL is not an allowed one or the picture is not available. */
export async function resolveBrandAssetUrl(url: unknown, allowNetwork = false): Promise<string | undefined> {
  if (typeof url !== 'string' || !url || url.length > MAX_URL_LENGTH) return undefined;
  if (!URL.canParse(url, APP_ORIGINS.app)) return undefined;
  const { origin, username, password, hash, pathname, search } = new URL(url, APP_ORIGINS.app);
  if (!ALLOWED_ORIGINS.includes(origin) || username || password || hash) return undefined;
  if (APP_PICTURE_PATH.test(pathname)) return pathname;
  const digest = DEVICE_PICTURE_PATH.exec(pathname)?.[1];
  return digest && !search ? findPictureOnDevice(digest, allowNetwork && isLiveAllowed()) : undefined;
}

// ── Brands with local pictures ──

/** The record of a brand, and the local URLs of its pictures. */
type BrandPictures = { record: AirlineBrand; tail?: string; paint?: string };

const findBuiltInBrand = (iata: string): AirlineBrand | undefined => airlineBrands.find((brand) => brand.iata === iata);

/**
 * Finds pictures for a brand whose own tail picture is not available: those of the cached record, then those that come
 * with the app. If there are none, the brand has no tail.
 */
async function findFallbackPictures(
  brand: AirlineBrand,
  cachedBrand: AirlineBrand | undefined,
): Promise<BrandPictures> {
  const cachedTail = await resolveBrandAssetUrl(cachedBrand?.tail);
  const brandWithoutTail = { ...brand, tail: null, paint: null, actual_tail: false, tail_prepared: false };
  const usableCachedBrand = cachedTail ? cachedBrand : undefined;
  const fallback = usableCachedBrand ?? findBuiltInBrand(brand.iata) ?? brandWithoutTail;
  // An airline that the server has disabled stays disabled, whatever the older record says.
  const record = brand.enabled === false ? { ...fallback, enabled: false } : fallback;
  const tail = cachedTail ?? (await resolveBrandAssetUrl(record.tail));
  return { record, tail, paint: await resolveBrandAssetUrl(record.paint) };
}

async function resolveBrand(brand: AirlineBrand, cachedBrand: AirlineBrand | undefined, allowNetwork: boolean) {
  const [tail, paint] = await Promise.all([
    resolveBrandAssetUrl(brand.tail, allowNetwork),
    resolveBrandAssetUrl(brand.paint, allowNetwork),
  ]);
  const isTailMissing = brand.tail && !tail;
  const pictures: BrandPictures = isTailMissing
    ? await findFallbackPictures(brand, cachedBrand)
    : { record: brand, tail, paint };
  const { record } = pictures;
  let rightTail = await resolveBrandAssetUrl(record.tail_right, allowNetwork);
  let isRightTailPrepared = record.tail_right_prepared;
  if (record.tail_right && !rightTail) {
    rightTail = await resolveBrandAssetUrl(cachedBrand?.tail_right);
    if (rightTail) isRightTailPrepared = cachedBrand?.tail_right_prepared;
  }
  const withLocalPictures: AirlineBrand = {
    ...record,
    tail: pictures.tail ?? null,
    paint: pictures.paint ?? pictures.tail ?? null,
    tail_right: rightTail,
    tail_right_prepared: isRightTailPrepared,
  };
  return { record, withLocalPictures };
}

const WORKER_COUNT = 4;

async function resolveAirlineBrands(list: readonly unknown[], { cache = false } = {}): Promise<AirlineBrand[]> {
  const brands = sanitizeAirlineBrands(list);
  const cachedBrands = new Map((cachedAirlineBrands() ?? []).map((brand) => [brand.iata, brand]));
  const results: Awaited<ReturnType<typeof resolveBrand>>[] = new Array(brands.length);
  let nextIndex = 0;
  const runWorker = async () => {
    while (nextIndex < brands.length) {
      const index = nextIndex++;
      const brand = brands[index];
      results[index] = await resolveBrand(brand, cachedBrands.get(brand.iata), cache);
    }
  };
  await Promise.all(Array.from({ length: WORKER_COUNT }, runWorker));

  if (cache) {
    const text = JSON.stringify(results.map(({ record }) => record));
    if (text.length < MAX_STORED_CHARACTERS) writeStored(BRANDS_KEY, text);
  }
  return results.map(({ withLocalPictures }) => withLocalPictures);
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
