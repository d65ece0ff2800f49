import { openAirportScene } from '../../runtime/page/navigation-memory';
import type { AirportEntry } from './airport-entry';

type AddressedAirportOptions = {
  airports: readonly string[];
  prepare: AirportEntry | ((icao: string) => Promise<boolean>);
  open?: typeof openAirportScene;
};

/**
 * Opens the airport in the page's URL, such as "/?airport=RCTP&metro=1". Airport pages link to each other in this way,
 * because only the home page can download missing packages.
 */
export async function openAirportFromUrl({
  airports,
  prepare,
  open = openAirportScene,
}: AddressedAirportOptions): Promise<void> {
  const { pathname, searchParams, hash } = new URL(location.href);
  const icao = searchParams.get('airport') ?? '';
  if (!airports.includes(icao)) return;
  history.replaceState(history.state, '', pathname + hash); // otherwise, the airport would open again when the user returns
  if (await prepare(icao)) open(icao, { showMetro: searchParams.get('metro') === '1' });
}
