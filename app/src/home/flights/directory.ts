import { asRecord } from '../../core/readers';
import type { AirportInfo } from '../../runtime/app-config';
import { startFeed } from '../../runtime/requests/feed';
import { readStored, writeStored } from '../../runtime/settings/storage';

const POLL = { intervalMs: 120_000, timeoutMs: 12_000 };
const MAX_NAME_LENGTH = 30;
const FIRST_CHOICE = 'RCTP';
const BOARD_AIRPORT_KEY = 'airport-app-flight-airport-v1';
const DIRECTORY_CHANGE = 'airport-flight-directory-change';

/** The only airports that the directory may open, with the names under which the app lists them. */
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

type OpenedAirport = Pick<AirportInfo, 'icao' | 'iata' | 'short_name'>;
/** The answer of /api/flight-airports. */
export type FlightAirportDirectory = { airports: (OpenedAirport & { available: boolean })[] };

export type FlightDirectoryOptions = {
  /** These three are rewritten in place: others hold them. */
  registry: Record<string, Partial<AirportInfo>>;
  codes: string[];
  airports: Partial<AirportInfo>[];
  select: HTMLSelectElement;
  fetcher: typeof fetch;
};

const optionOf = (select: HTMLSelectElement, icao: string): HTMLOptionElement | undefined =>
  [...select.options].find(({ value }) => value === icao);

function groupOf(select: HTMLSelectElement, label: string): HTMLOptGroupElement | undefined {
  return [...select.querySelectorAll('optgroup')].find((group) => group.label === label);
}

function readEntry(entry: unknown, select: HTMLSelectElement): OpenedAirport | undefined {
  const { icao, iata, short_name, available } = asRecord(entry);
  const valid =
    available === true &&
    typeof icao === 'string' &&
    regionalFlightAirports.includes(icao) &&
    typeof iata === 'string' &&
    /^[A-Z\d]{3}$/.test(iata) &&
    typeof short_name === 'string' &&
    short_name.trim() !== '' &&
    short_name.length <= MAX_NAME_LENGTH &&
    optionOf(select, icao) !== undefined;
  return valid ? { icao, iata, short_name: regionalAirportNames[icao] ?? short_name } : undefined;
}

/**
 * Asks the server which regional airports have flights to show. The first answer that names one opens them in every
 * flight list of the page, for as long as the page lives; then it asks no more.
 */
export function bindFlightAirportDirectory({
  registry,
  codes,
  airports,
  select,
  fetcher,
}: FlightDirectoryOptions): void {
  const feed = startFeed({
    ...POLL,
    url: '/api/flight-airports',
    fetcher,
    read(answer) {
      const entries: unknown = (asRecord(answer) as Partial<FlightAirportDirectory>).airports;
      if (!Array.isArray(entries)) throw new Error('no airports in the answer');
      return entries.map((entry) => readEntry(entry, select)).filter((airport) => airport !== undefined);
    },
    onChange({ response }) {
      if (response?.length) open(response);
    },
  });
  window.addEventListener('pagehide', feed.dispose, { once: true });

  function open(opened: readonly OpenedAirport[]): void {
    feed.dispose();
    for (const airport of opened) {
      registry[airport.icao] = airport;
      openOption(airport);
      const known = airports.findIndex(({ icao }) => icao === airport.icao);
      if (known < 0) airports.push(airport);
      else airports[known] = airport;
    }
    codes.splice(0, codes.length, ...airports.map(({ icao }) => icao!));
    const closed = groupOf(select, '敬請期待');
    if (closed && !closed.querySelector('option')) closed.hidden = true;
    document.dispatchEvent(new Event(DIRECTORY_CHANGE));
  }

  function openOption({ icao, iata, short_name }: OpenedAirport): void {
    const option = optionOf(select, icao)!;
    option.disabled = false;
    option.dataset['name'] = short_name;
    option.dataset['timeBasis'] = 'dated';
    option.textContent = `${short_name} · ${iata}`;
    groupOf(select, '已開放')?.append(option);
  }
}

/** Selects the airport that the board showed last, at once or when the directory opens it, and remembers each choice. */
export function restoreBoardAirport(select: HTMLSelectElement): void {
  const isSelectable = (icao: string): boolean => {
    const option = optionOf(select, icao);
    return option !== undefined && !option.disabled && !option.closest('optgroup')?.disabled;
  };

  const remembered = readStored(BOARD_AIRPORT_KEY) ?? '';
  let pending = optionOf(select, remembered) && !isSelectable(remembered) ? remembered : undefined;
  const choices = [remembered, FIRST_CHOICE, ...[...select.options].map(({ value }) => value)];
  select.value = choices.find(isSelectable) ?? '';

  const remember = () => {
    if (!isSelectable(select.value)) return;
    pending = undefined;
    writeStored(BOARD_AIRPORT_KEY, select.value);
  };
  const selectPending = () => {
    if (!pending || !isSelectable(pending)) return;
    select.value = pending;
    select.dispatchEvent(new Event('change', { bubbles: true }));
  };
  select.addEventListener('change', remember);
  document.addEventListener(DIRECTORY_CHANGE, selectPending);
  window.addEventListener(
    'pagehide',
    () => {
      select.removeEventListener('change', remember);
      document.removeEventListener(DIRECTORY_CHANGE, selectPending);
    },
    { once: true },
  );
}
