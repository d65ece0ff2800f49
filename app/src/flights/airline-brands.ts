// Not built yet: the registry of airlines with their tail artwork. No airline is known.

export type AirlineBrand = {
  iata: string;
  icao?: string;
  name?: string;
  name_zh?: string;
  enabled?: boolean;
  tail?: string | null;
  paint?: string | null;
  logo?: string;
  actual_tail?: boolean;
  tail_prepared?: boolean;
  tail_mirror?: boolean;
  tail_right?: string;
  tail_right_prepared?: boolean;
  tail_colour?: string;
  colour?: string;
  livery_mode?: string;
};

/** `operator` asks for the resolved operator alone, as for observed aircraft. */
export function airlineBrandFor(
  _record: object | null | undefined,
  _options: { operator?: boolean } = {},
): AirlineBrand | null {
  return null;
}

export function tailBadgeMarkup(
  _record: object | null | undefined,
  _options: { operator?: boolean; className?: string } = {},
): string {
  return '';
}

export async function loadCachedAirlineBrands(): Promise<void> {}

export async function refreshAirlineBrands(): Promise<void> {}
