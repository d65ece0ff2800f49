import { asRecord, type FieldReaders, flag, type Reader, text } from '../../core/readers';
import { WEB_ORIGINS } from '../../core/sources';
import { type AirlineBrand, loadCachedAirlineBrands, refreshAirlineBrands } from '../../flights/airline-brands';
import { airlineBrands } from '../../flights/brand-table';
import { observeTailArtwork } from '../../flights/tail-artwork';
import { isLiveAllowed } from '../requests/app-fetch';
import type { AirportAppRuntime } from '../runtime-object';
import { readStoredJson, writeStored } from '../settings/storage';
import { convertFileSrc, registerPlugin } from './native-bridge';

/** Pictures that the device keeps, named by their SHA-256. Rejects when one is neither there nor to be had. */
const BrandAssets = registerPlugin<{
  resolve(request: { hash: string; allowNetwork: boolean }): Promise<{ uri: string }>;
}>('BrandAssets');

// ── The brand list ──

const STORED_LIST = 'airport-app-brand-metadata-v1';
const MAX_BRANDS = 1000;
const MAX_LIST_LENGTH = 1_048_576;

/** A broken address leads nowhere, so that the kept or built-in picture takes its place. */
const picture: Reader<string> = (value) => text(value) ?? (value ? '#' : undefined);
const pictureOrNone: Reader<string | null> = (value) => (value === null ? null : picture(value));
const BRAND_FIELDS = {
  iata: text,
  icao: text,
  name: text,
  name_zh: text,
  enabled: flag,
  tail: pictureOrNone,
  paint: pictureOrNone,
  logo: text,
  actual_tail: flag,
  tail_prepared: flag,
  tail_mirror: flag,
  tail_right: picture,
  tail_right_prepared: flag,
  tail_colour: text,
  colour: text,
  livery_mode: text,
} satisfies FieldReaders<AirlineBrand>;

/** The records of a list that name an airline, each with the known fields alone; one of the wrong type is left out. */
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
  const list = readStoredJson(STORED_LIST);
  return Array.isArray(list) ? sanitizeAirlineBrands(list) : null;
}

// ── The pictures ──

const MAX_ADDRESS_LENGTH = 300;
const ALLOWED_ORIGINS: readonly string[] = [WEB_ORIGINS.app, WEB_ORIGINS.pictures, 'https://localhost'];
const APP_PICTURE = /^\/static\/airlines\/[\w-]+\/[\w.-]+\.(?:png|webp|svg)$/;
const DEVICE_PICTURE = /^\/media\/airlines\/([\da-f]{64})$/;

const lookups = new Map<string, Promise<string | undefined>>();

function askDevice(hash: string, allowNetwork: boolean): Promise<string | undefined> {
  const running = lookups.get(hash);
  if (running) return running;
  const lookup = BrandAssets.resolve({ hash, allowNetwork })
    .then(({ uri }) => convertFileSrc(uri))
    .catch(() => undefined) // not on the device
    .finally(() => lookups.delete(hash));
  lookups.set(hash, lookup);
  return lookup;
}

/** The local address of a brand's picture; none for anything that is not one of ours, or not to be had. */
export async function resolveBrandAssetUrl(url: unknown, allowNetwork = false): Promise<string | undefined> {
  if (typeof url !== 'string' || !url || url.length > MAX_ADDRESS_LENGTH) return undefined;
  if (!URL.canParse(url, WEB_ORIGINS.app)) return undefined;
  const { origin, username, password, hash, pathname, search } = new URL(url, WEB_ORIGINS.app);
  if (!ALLOWED_ORIGINS.includes(origin) || username || password || hash) return undefined;
  if (APP_PICTURE.test(pathname)) return pathname;
  const digest = DEVICE_PICTURE.exec(pathname)?.[1];
  return digest && !search ? askDevice(digest, allowNetwork && isLiveAllowed()) : undefined;
}

// ── Lists with local pictures ──

type Resolved = { source: AirlineBrand; tail?: string; paint?: string };

const builtIn = (iata: string): AirlineBrand | undefined => airlineBrands.find((brand) => brand.iata === iata);

/** For a record whose tail is missing: the record kept on the device, else the app's own, else no tail. */
async function fallBack(brand: AirlineBrand, kept: AirlineBrand | undefined): Promise<Resolved> {
  const keptTail = await resolveBrandAssetUrl(kept?.tail);
  const stand =
    keptTail && kept
      ? kept
      : (builtIn(brand.iata) ?? { ...brand, tail: null, paint: null, actual_tail: false, tail_prepared: false });
  // an airline that the server has switched off does not come back with an older record
  const source = brand.enabled === false ? { ...stand, enabled: false } : stand;
  const tail = keptTail ?? (await resolveBrandAssetUrl(source.tail));
  return { source, tail, paint: await resolveBrandAssetUrl(source.paint) };
}

async function resolveBrand(brand: AirlineBrand, kept: AirlineBrand | undefined, allowNetwork: boolean) {
  const [tail, paint] = await Promise.all([
    resolveBrandAssetUrl(brand.tail, allowNetwork),
    resolveBrandAssetUrl(brand.paint, allowNetwork),
  ]);
  const found: Resolved = brand.tail && !tail ? await fallBack(brand, kept) : { source: brand, tail, paint };

  const { source } = found;
  let right = await resolveBrandAssetUrl(source.tail_right, allowNetwork);
  let isRightPrepared = source.tail_right_prepared;
  if (source.tail_right && !right) {
    right = await resolveBrandAssetUrl(kept?.tail_right);
    if (right) isRightPrepared = kept?.tail_right_prepared;
  }
  const resolved: AirlineBrand = {
    ...source,
    tail: found.tail ?? null,
    paint: found.paint ?? found.tail ?? null,
    tail_right: right,
    tail_right_prepared: isRightPrepared,
  };
  return { source, resolved };
}

const WORKERS = 4;

async function resolveAirlineBrands(list: readonly unknown[], { cache = false } = {}): Promise<AirlineBrand[]> {
  const brands = sanitizeAirlineBrands(list);
  const kept = new Map((cachedAirlineBrands() ?? []).map((brand) => [brand.iata, brand]));
  const results: Awaited<ReturnType<typeof resolveBrand>>[] = new Array(brands.length);
  let next = 0;
  const work = async () => {
    while (next < brands.length) {
      const index = next++;
      const brand = brands[index];
      results[index] = await resolveBrand(brand, kept.get(brand.iata), cache);
    }
  };
  await Promise.all(Array.from({ length: WORKERS }, work));

  if (cache) {
    const text = JSON.stringify(results.map(({ source }) => source));
    if (text.length < MAX_LIST_LENGTH) writeStored(STORED_LIST, text);
  }
  return results.map(({ resolved }) => resolved);
}

/** Gives the runtime its airlines: first those that the device keeps, then those of the server, again and again. */
export function installBrandAssets(runtime: AirportAppRuntime): void {
  runtime.cachedAirlineBrands = cachedAirlineBrands;
  runtime.resolveAirlineBrands = resolveAirlineBrands;
  runtime.brandAssetsReady = loadCachedAirlineBrands().catch((cause) =>
    console.warn('The airlines kept on the device cannot be used', cause),
  );
  runtime.brandAssetsReady.then(refreshAirlineBrands);
  observeTailArtwork();
}
