import { airlineBrandFor, tailBadgeMarkup } from './airline-brands';
import { airlineNameDataset, airlineNameOverrides } from './airline-name-tables';
import { UNKNOWN_AIRLINE } from './schedule-payload';

/** Fields of schedule rows and observed aircraft that hold the airline's name or code. */
type NamedFlight = Partial<
  Record<
    | 'operator_status'
    | 'operator_iata'
    | 'airline_code'
    | 'operating_code'
    | 'flight_code'
    | 'code'
    | 'operating_airline_zh'
    | 'airline_zh'
    | 'operating_airline'
    | 'airline'
    | 'airline_display',
    string
  >
>;

/** Returns the trimmed text if it contains a Chinese character. Japanese kana and Korean Hangul alone do not count. */
const cjkText = (value: unknown): string | null =>
  typeof value === 'string' && /[\u3400-\u9fff]/.test(value) ? value.trim() : null;

const lookUp = <Entry>(table: Readonly<Record<string, Entry>>, code: string): Entry | undefined =>
  Object.hasOwn(table, code) ? table[code] : undefined;

/** Returns the Chinese name of a flight's airline, from the most reliable source that has one. */
export function chineseAirlineName(record: object | null | undefined): string {
  const flight: NamedFlight = record ?? {};
  if (flight.operator_status === 'unresolved') return UNKNOWN_AIRLINE;

  const brand = airlineBrandFor(flight);
  const flightCode = flight.operating_code || flight.flight_code || flight.code || '';
  const flightCodePrefix = /^([A-Z\d]{2})\s*\d/.exec(flightCode)?.[1]; // BR857 starts with the airline's code.
  const airlineCode = brand?.iata || flight.operator_iata || flight.airline_code || flightCodePrefix || '';
  const datasetEntry = lookUp(airlineNameDataset, airlineCode);
  // For some IATA codes the dataset names another airline. Its ICAO code then differs from the brand's.
  const isSameAirlineInDataset = !brand?.icao || brand.icao === datasetEntry?.icao;

  const namesMostReliableFirst = [
    brand?.name_zh,
    flight.operating_airline_zh,
    flight.airline_zh,
    lookUp(airlineNameOverrides, airlineCode),
    // These can be in any language. `cjkText` accepts only Chinese ones.
    flight.operating_airline,
    flight.airline,
    flight.airline_display,
    isSameAirlineInDataset ? datasetEntry?.name : undefined,
    brand?.name,
  ];
  return namesMostReliableFirst.map(cjkText).find(Boolean) ?? UNKNOWN_AIRLINE;
}

/** The airline's tail badge with a Chinese label. */
export const airlineTailBadge = (record: object | null | undefined): string =>
  tailBadgeMarkup(record, { className: 'app-airline-tail', label: `${chineseAirlineName(record)} 機尾標誌` });
