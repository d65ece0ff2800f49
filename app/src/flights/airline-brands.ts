import { asRecord } from '../core/readers';
import { escapeHtml } from '../core/text';
import { ctaIcon } from '../runtime/page/page-utilities';
import { type Feed, startFeed } from '../runtime/requests/feed';
import { currentRuntime } from '../runtime/runtime-object';
import { airlineBrands } from './brand-table';

/** One airline: its identity, and what the badges and the tails of the aircraft models show of it. */
export type AirlineBrand = {
  iata: string;
  icao?: string;
  name?: string;
  name_zh?: string;
  /** False keeps the record out of the registry. */
  enabled?: boolean;
  tail?: string | null;
  /** Painted on the 3D fin; `tail` when it is empty. */
  paint?: string | null;
  logo?: string;
  /** `tail` is a complete picture of the real tail. */
  actual_tail?: boolean;
  /** The picture already is a finished fin and is shown as it is. */
  tail_prepared?: boolean;
  /** False lets the right side of the 3D fin show `tail_right`. */
  tail_mirror?: boolean;
  tail_right?: string;
  tail_right_prepared?: boolean;
  /** #rrggbb: the tail's main colour. */
  tail_colour?: string;
  colour?: string;
  /** "image" lets the 3D fin carry pictures. */
  livery_mode?: string;
};

// ── The registry ──

/** Exactly the last list applied. Readers never see a half-built one. */
let registry = indexBrands(airlineBrands);
let applied = '';

function indexBrands(list: readonly AirlineBrand[]) {
  const brandsByIata = new Map<string, AirlineBrand>();
  const brandsByIcao = new Map<string, AirlineBrand[]>(); // several IATA codes may share one designator
  for (const brand of list) {
    if (!brand || brand.enabled === false) continue;
    brandsByIata.set(brand.iata, brand);
    if (brand.icao) brandsByIcao.set(brand.icao, [...(brandsByIcao.get(brand.icao) ?? []), brand]);
  }
  return { brandsByIata, brandsByIcao };
}

/** `cache` keeps the list on the device and may fetch its pictures. The page is told only of what differs. */
async function applyAirlineBrands(list: readonly unknown[], { cache = false } = {}): Promise<void> {
  const resolve = currentRuntime()?.resolveAirlineBrands;
  const brands = resolve ? await resolve(list, { cache }) : (list as AirlineBrand[]);
  const text = JSON.stringify(brands);
  if (text === applied) return;
  applied = text;
  registry = indexBrands(brands);
  window.dispatchEvent(new Event('airport-brands-updated'));
}

/** Applies the list that the device keeps, if it keeps one; an empty list counts. */
export async function loadCachedAirlineBrands(): Promise<void> {
  const list = currentRuntime()?.cachedAirlineBrands?.();
  if (list) await applyAirlineBrands(list);
}

const ANSWER_WITHIN_MS = 5000;
const REFRESH_MS = 60_000;
let feed: Feed<readonly unknown[]> | undefined;

/** Asks the server for the airlines, now and every minute from now on. Whatever goes wrong leaves the registry as it was. */
export async function refreshAirlineBrands(): Promise<void> {
  let application: Promise<void> | undefined;
  feed?.dispose(); // what an earlier runtime still waits for holds up nobody
  feed = startFeed({
    url: '/api/airline-brands',
    intervalMs: REFRESH_MS,
    timeoutMs: ANSWER_WITHIN_MS,
    read(payload) {
      const { airlines } = asRecord(payload);
      if (!Array.isArray(airlines)) throw new Error('No list of airlines');
      return airlines;
    },
    onChange({ response, hasFailed }) {
      if (response && !hasFailed)
        application = applyAirlineBrands(response, { cache: true }).catch((cause) =>
          console.warn('The list of airlines cannot be used', cause),
        );
    },
  });
  await feed.refresh(); // the one that has just gone out
  await application;
}

// ── Whose flight it is ──

/** The fields of schedule rows and observed aircraft that tell the airline. */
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

function brandByIcao(icao: string, iata: string | undefined): AirlineBrand | null {
  if (iata) {
    const brand = registry.brandsByIata.get(iata);
    return brand?.icao === icao ? brand : null;
  }
  const brands = registry.brandsByIcao.get(icao) ?? [];
  return new Set(brands.map((brand) => brand.iata)).size === 1 ? brands[0] : null;
}

/** The airline of a row or an aircraft. `operator` asks for the resolved operator alone, as for observed aircraft. */
export function airlineBrandFor(
  record: object | null | undefined,
  { operator = false }: { operator?: boolean } = {},
): AirlineBrand | null {
  const clues = record as AirlineClues | null | undefined;
  if (!clues || clues.operator_status === 'unresolved' || (operator && !clues.operator_iata)) return null;

  const icao = clues.operator_icao || /^([A-Z]{3})\d/.exec(clues.callsign?.trim().toUpperCase() ?? '')?.[1];
  if (icao) return brandByIcao(icao, clues.operator_iata);

  const flight = clues.flight_code || clues.candidate_code || clues.code || '';
  const iata = clues.operator_iata || clues.airline_code || /^([A-Z\d]{2})\d/.exec(flight)?.[1];
  return (iata && registry.brandsByIata.get(iata)) || null;
}

// ── The tail badge ──

const HEX_COLOUR = /^#[\da-f]{6}$/i;

/** The fin in the airline's colour; its picture lies on top as soon as it is there. */
function finMarkup({ name, tail, tail_prepared, tail_colour = '' }: AirlineBrand, alternative?: string): string {
  const colour = HEX_COLOUR.test(tail_colour) ? ` style="--tail-colour:${tail_colour}"` : '';
  const text = escapeHtml(alternative ?? `${name ?? ''} 機尾標誌`);
  return `<span class="tail-artwork-frame"${colour}><img class="tail-artwork" data-tail-prepared="${tail_prepared === true}" src="${escapeHtml(tail)}" alt="${text}" width="44" height="44"></span>`;
}

type TailBadgeOptions = {
  operator?: boolean;
  className?: string;
  /** Says in one text, as title and for screen readers, whose tail it is. */
  label?: string;
};

/** The small fin beside a flight code; a neutral plane when the airline or its artwork is not known. */
export function tailBadgeMarkup(
  record: object | null | undefined,
  { operator, className = '', label }: TailBadgeOptions = {},
): string {
  const brand = airlineBrandFor(record, { operator });
  const classes = (...names: string[]) =>
    escapeHtml(['airline-tail-badge', ...names, className].filter(Boolean).join(' '));
  if (!brand?.tail) return `<span class="${classes('neutral')}" aria-hidden="true">${ctaIcon('plane')}</span>`;
  const title = escapeHtml(label ?? `${brand.name ?? ''} · 機尾標誌`);
  return `<span class="${classes()}" title="${title}">${finMarkup(brand, label)}</span>`;
}
