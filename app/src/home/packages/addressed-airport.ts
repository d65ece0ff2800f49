import { openAirportScene } from '../../runtime/page/navigation-memory';
import type { AirportEntry } from './airport-entry';

type AddressedAirportOptions = {
  airports: readonly string[];
  prepare: AirportEntry | ((icao: string) => Promise<boolean>);
  open?: typeof openAirportScene;
};

/**
 * Enters the airport that the page's address names, as "/?airport=RCTP&metro=1" does: an airport page links to another
 * this way, because only the home page can download what is missing.
 */
export async function openAirportFromUrl({
  airports,
  prepare,
  open = openAirportScene,
}: AddressedAirportOptions): Promise<void> {
  const { pathname, searchParams, hash } = new URL(location.href);
  const icao = searchParams.get('airport') ?? '';
  if (!airports.includes(icao)) return;
  history.replaceState(history.state, '', pathname + hash); // who comes back stays here
  if (await prepare(icao)) open(icao, { showMetro: searchParams.get('metro') === '1' });
}
