import { asRecord } from '../core/readers';
import { escapeHtml } from '../core/text';
import { ctaIcon } from '../runtime/page/page-utilities';
import { type Feed, startFeed } from '../runtime/requests/feed';
import { currentRuntime } from '../runtime/runtime-object';
import { airlineBrands } from './brand-table';

/** An airline: its codes and names, and the artwork of its badges and its aircraft's tails. */
export type AirlineBrand = {
  iata: string;
  icao?: string;
  name?: string;
  name_zh?: string;
  /** If false, the app ignores this entry, as if the airline were unknown. */
  enabled?: boolean;
  tail?: string | null;
  /** Picture for the fin of the 3D aircraft. Defaults to `tail`. */
  paint?: string | null;
  logo?: string;
  /** Whether `tail` shows the complete tail of a real aircraft. */
  actual_tail?: boolean;
  /** Whether `tail` already has the shape of a fin, and is shown unchanged. */
  tail_prepared?: boolean;
  /** With false, the right side of the 3D fin shows `tail_right`. Otherwise it mirrors the left side. */
  tail_mirror?: boolean;
  tail_right?: string;
  tail_right_prepared?: boolean;
  /** Main colour of the tail, as #rrggbb. */
  tail_colour?: string;
  colour?: string;
  /**
   * The 3D fin shows a picture only if this is "image" and `actual_tail` is true. In all other cases it is painted in
   * `tail_colour`.
   */
  livery_mode?: string;
};

// ── The list of airlines ──

/** The latest list of airlines, by their codes. Replaced as a whole, so that readers never see half of a list. */
let latestBrands = indexBrands(airlineBrands);
let latestListJson = '';

function indexBrands(list: readonly AirlineBrand[]) {
  const brandsByIata = new Map<string, AirlineBrand>();
  const brandsByIcao = new Map<string, AirlineBrand[]>(); // Several IATA codes may share one ICAO code.
  for (const brand of list) {
    if (!brand || brand.enabled === false) continue;
    brandsByIata.set(brand.iata, brand);
    if (brand.icao) brandsByIcao.set(brand.icao, [...(brandsByIcao.get(brand.icao) ?? []), brand]);
  }
  return { brandsByIata, brandsByIcao };
}

/**
 * Replaces the list of airlines and reports the change to the page, unless it is the same as before. `cache` also
 * stores the list on the device and may download its pictures.
 */
async function applyAirlineBrands(list: readonly unknown[], { cache = false } = {}): Promise<void> {
  // In the app, this checks the list and replaces the URLs of its pictures by those of the copies on the device.
  const resolveBrands = currentRuntime()?.resolveAirlineBrands;
  const brands = resolveBrands ? await resolveBrands(list, { cache }) : (list as AirlineBrand[]);
  const json = JSON.stringify(brands);
  if (json === latestListJson) return;
  latestListJson = json;
  latestBrands = indexBrands(brands);
  window.dispatchEvent(new Event('airport-brands-updated'));
}

/** Applies the list that is stored on the device. An empty one is applied, too: the app then knows no airlines. */
export async function loadCachedAirlineBrands(): Promise<void> {
  const list = currentRuntime()?.cachedAirlineBrands?.();
  if (list) await applyAirlineBrands(list);
}

const TIMEOUT_MS = 5000;
const REFRESH_MS = 60_000;
let feed: Feed<readonly unknown[]> | undefined;

/**
 * Requests the list of airlines from the server at once, and again every minute. Resolves after the first response.
 * After a failure the previous list stays.
 */
export async function refreshAirlineBrands(): Promise<void> {
  let listApplied: Promise<void> | undefined; // Set when a list arrives, which is before `feed.refresh()` resolves.
  feed?.dispose(); // An earlier feed may still wait for its response.
  feed = startBrandsFeed((list) => {
    listApplied = applyAirlineBrands(list, { cache: true }).catch((cause) =>
      console.warn('The list of airlines cannot be used', cause),
    );
  });
  await feed.refresh(); // Waits for the request that startFeed has just sent.
  await listApplied;
}

const startBrandsFeed = (onList: (list: readonly unknown[]) => void) =>
  startFeed<readonly unknown[]>({
    url: '/api/airline-brands',
    intervalMs: REFRESH_MS,
    timeoutMs: TIMEOUT_MS,
    read(payload) {
      const { airlines } = asRecord(payload);
      if (!Array.isArray(airlines)) throw new Error('No list of airlines');
      return airlines;
    },
    onChange({ response, hasFailed }) {
      if (response && !hasFailed) onList(response);
    },
  });

// ── The airline of a flight ──

/** Fields of schedule rows and observed aircraft that identify the airline. */
type AirlineClues = Partial<
  Record<
    | 'operator_status'
    | 'operator_icao'
    | 'operator_iata'
    | 'callsign'
    | 'airline_code'
    | 'flight_code'
    | 'candidate_code'
    | 'code',
    string
  >
>;

/**
 * Finds an airline by its ICAO code. If several airlines share the code, `iata` selects one of them, and without `iata`
 * the result is null. It is also null if `iata` belongs to an airline with another ICAO code.
 */
function findBrandByIcao(icao: string, iata: string | undefined): AirlineBrand | null {
  if (iata) {
    const brand = latestBrands.brandsByIata.get(iata);
    return brand?.icao === icao ? brand : null;
  }
  const brands = latestBrands.brandsByIcao.get(icao) ?? [];
  const iataCodes = new Set(brands.map((brand) => brand.iata));
  return iataCodes.size === 1 ? brands[0] : null;
}

/** Returns the airline's ICAO code. A callsign such as EVA857 starts with it. */
const icaoCodeOf = ({ operator_icao, callsign }: AirlineClues): string | undefined =>
  operator_icao || /^([A-Z]{3})\d/.exec(callsign?.trim().toUpperCase() ?? '')?.[1];

/** Returns the airline's IATA code. A flight code such as BR857 starts with it. */
function iataCodeOf(clues: AirlineClues): string | undefined {
  const flightCode = clues.flight_code || clues.candidate_code || clues.code || '';
  return clues.operator_iata || clues.airline_code || /^([A-Z\d]{2})\d/.exec(flightCode)?.[1];
}

/**
 * Returns the airline of a schedule row or an aircraft. If there is an ICAO code, it decides, because it is always that
 * of the operating airline. A flight code can be a codeshare's. With `operator`, returns null unless the record names
 * the operating airline (`operator_iata`).
 */
export function airlineBrandFor(
  record: object | null | undefined,
  { operator: requiresOperator = false }: { operator?: boolean } = {},
): AirlineBrand | null {
  const clues = record as AirlineClues | null | undefined;
  if (!clues || clues.operator_status === 'unresolved') return null;
  if (requiresOperator && !clues.operator_iata) return null;

  const icaoCode = icaoCodeOf(clues);
  if (icaoCode) return findBrandByIcao(icaoCode, clues.operator_iata);
  const iataCode = iataCodeOf(clues);
  return iataCode ? (latestBrands.brandsByIata.get(iataCode) ?? null) : null;
}

// ── The tail badge ──

const HEX_COLOUR = /^#[\da-f]{6}$/i;

/** The shape of a fin in the airline's colour. Once the picture of the tail has loaded, it covers the colour. */
function tailPictureMarkup(brand: AirlineBrand, altText = `${brand.name ?? ''} 機尾標誌`): string {
  const { tail: pictureUrl, tail_prepared: isCutToFinShape, tail_colour: colour = '' } = brand;
  const colourStyle = HEX_COLOUR.test(colour) ? ` style="--tail-colour:${colour}"` : '';
  return `<span class="tail-artwork-frame"${colourStyle}><img class="tail-artwork" data-tail-prepared="${isCutToFinShape === true}" src="${escapeHtml(pictureUrl)}" alt="${escapeHtml(altText)}" width="44" height="44"></span>`;
}

type TailBadgeOptions = {
  /** If true, a neutral aircraft icon is shown unless the record names the operating airline. */
  operator?: boolean;
  className?: string;
  /** Replaces both the tooltip and the text for screen readers. */
  label?: string;
};

/**
 * Returns the HTML of the small picture of the airline's tail fin that is shown beside a flight code. If the airline or
 * its picture is unknown, returns a neutral aircraft icon.
 */
export function tailBadgeMarkup(
  record: object | null | undefined,
  { operator: requiresOperator, className = '', label }: TailBadgeOptions = {},
): string {
  const brand = airlineBrandFor(record, { operator: requiresOperator });
  const classNames = (...names: string[]) =>
    escapeHtml(['airline-tail-badge', ...names, className].filter(Boolean).join(' '));
  if (!brand?.tail) {
    const aircraftIcon = ctaIcon('plane');
    return `<span class="${classNames('neutral')}" aria-hidden="true">${aircraftIcon}</span>`;
  }
  const title = escapeHtml(label ?? `${brand.name ?? ''} · 機尾標誌`);
  return `<span class="${classNames()}" title="${title}">${tailPictureMarkup(brand, label)}</span>`;
}
