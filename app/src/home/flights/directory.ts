import { asRecord } from '../../core/readers';
import type { AirportInfo } from '../../runtime/app-config';
import { startFeed } from '../../runtime/requests/feed';
import { readStored, writeStored } from '../../runtime/settings/storage';

const FEED_TIMING = { intervalMs: 120_000, timeoutMs: 12_000 };
const MAX_NAME_LENGTH = 30;
const DEFAULT_AIRPORT = 'RCTP';
const BOARD_AIRPORT_KEY = 'airport-app-flight-airport-v1';
const DIRECTORY_CHANGE = 'airport-flight-directory-change';

/**
 * Names of the regional airports that the server's directory can add to the flight lists. Other airports of the
 * directory are ignored.
 */
const regionalAirportNames: Readonly<Record<string, string>> = {
  RCCM: '七美機場',
  RCKU: '嘉義機場',
  RCGI: '綠島機場',
  RCYU: '花蓮機場',
  RCBS: '金門機場',
  RCLY: '蘭嶼機場',
  RCFG: '馬祖南竿機場',
  RCMT: '馬祖北竿機場',
  RCQC: '澎湖機場',
  RCNN: '臺南機場',
  RCFN: '臺東機場',
};
const regionalFlightAirports: readonly string[] = Object.keys(regionalAirportNames);

type AvailableAirport = Pick<AirportInfo, 'icao' | 'iata' | 'short_name'>;
/** The response of /api/flight-airports. */
export type FlightAirportDirectory = { airports: (AvailableAirport & { available: boolean })[] };

export type FlightDirectoryOptions = {
  /** New airports are added to this object and to the two lists in place, because other features use them too. */
  registry: Record<string, Partial<AirportInfo>>;
  codes: string[];
  airports: Partial<AirportInfo>[];
  select: HTMLSelectElement;
  fetcher: typeof fetch;
};

const findOption = (select: HTMLSelectElement, icao: string): HTMLOptionElement | undefined =>
  [...select.options].find(({ value }) => value === icao);

function findGroup(select: HTMLSelectElement, label: string): HTMLOptGroupElement | undefined {
  return [...select.querySelectorAll('optgroup')].find((group) => group.label === label);
}

function readAvailableAirport(entry: unknown, select: HTMLSelectElement): AvailableAirport | undefined {
  const { icao, iata, short_name, available } = asRecord(entry);
  const isValid =
    available === true &&
    typeof icao === 'string' &&
    regionalFlightAirports.includes(icao) &&
    typeof iata === 'string' &&
    /^[A-Z\d]{3}$/.test(iata) &&
    typeof short_name === 'string' &&
    short_name.trim() !== '' &&
    short_name.length <= MAX_NAME_LENGTH &&
    findOption(select, icao) !== undefined;
  return isValid ? { icao, iata, short_name: regionalAirportNames[icao] ?? short_name } : undefined;
}

/**
 * Asks the server which regional airports have a flight board. After the first response with such airports, adds them
 * to all flight lists of the page and stops asking.
 */
export function bindFlightAirportDirectory({
  registry: airportsByCode,
  codes: airportCodes,
  airports,
  select,
  fetcher,
}: FlightDirectoryOptions): void {
  const directoryFeed = startFeed({
    ...FEED_TIMING,
    url: '/api/flight-airports',
    fetcher,
    read(answer) {
      const entries: unknown = (asRecord(answer) as Partial<FlightAirportDirectory>).airports;
      if (!Array.isArray(entries)) throw new Error('The response contains no airports');
      return entries.map((entry) => readAvailableAirport(entry, select)).filter((airport) => airport !== undefined);
    },
    onChange({ response }) {
      if (!response?.length) return;
      directoryFeed.dispose(); // one response with airports is enough
      addAirports(response);
    },
  });
  window.addEventListener('pagehide', directoryFeed.dispose, { once: true });

  function addAirports(newAirports: readonly AvailableAirport[]): void {
    for (const airport of newAirports) {
      airportsByCode[airport.icao] = airport;
      enableOption(airport);
      const knownIndex = airports.findIndex(({ icao }) => icao === airport.icao);
      if (knownIndex < 0) airports.push(airport);
      else airports[knownIndex] = airport;
    }
    airportCodes.splice(0, airportCodes.length, ...airports.map(({ icao }) => icao!));
    const upcomingGroup = findGroup(select, '敬請期待');
    if (upcomingGroup && !upcomingGroup.querySelector('option')) upcomingGroup.hidden = true;
    document.dispatchEvent(new Event(DIRECTORY_CHANGE));
  }

  function enableOption({ icao, iata, short_name }: AvailableAirport): void {
    const option = findOption(select, icao)!;
    option.disabled = false;
    option.dataset['name'] = short_name;
    option.dataset['timeBasis'] = 'dated'; // its board gives dates, not only times of day
    option.textContent = `${short_name} · ${iata}`;
    findGroup(select, '已開放')?.append(option);
  }
}

/** Selects the airport that the user has chosen last, as soon as it is available, and stores each new choice. */
export function restoreBoardAirport(select: HTMLSelectElement): void {
  const isSelectable = (icao: string): boolean => {
    const option = findOption(select, icao);
    return option !== undefined && !option.disabled && !option.closest('optgroup')?.disabled;
  };

  const rememberedAirport = readStored(BOARD_AIRPORT_KEY) ?? '';
  let pendingAirport =
    findOption(select, rememberedAirport) && !isSelectable(rememberedAirport) ? rememberedAirport : undefined;
  const choices = [rememberedAirport, DEFAULT_AIRPORT, ...[...select.options].map(({ value }) => value)];
  select.value = choices.find(isSelectable) ?? '';

  const rememberChoice = () => {
    if (!isSelectable(select.value)) return;
    pendingAirport = undefined;
    writeStored(BOARD_AIRPORT_KEY, select.value);
  };
  const selectPending = () => {
    if (!pendingAirport || !isSelectable(pendingAirport)) return;
    select.value = pendingAirport;
    select.dispatchEvent(new Event('change', { bubbles: true }));
  };
  select.addEventListener('change', rememberChoice);
  document.addEventListener(DIRECTORY_CHANGE, selectPending);
  window.addEventListener(
    'pagehide',
    () => {
      select.removeEventListener('change', rememberChoice);
      document.removeEventListener(DIRECTORY_CHANGE, selectPending);
    },
    { once: true },
  );
}
