import { type Airline, readAirlines, readDestinations } from '../../data/lib/flight-tables';
import { memoize } from '../../data/lib/once';
import { toRadians } from './region';
import { DAY, HOUR, MINUTE } from './taipei';

export type Place = {
  iata: string;
  icao: string;
  /** Chinese name, as airports show it on their boards. */
  name: string;
  nameEn: string;
  city: string;
  latitude: number;
  longitude: number;
  zone: string;
};

// Time zones by country. Countries with more than one time zone are not listed: `AIRPORT_ZONES` contains their airports
// instead.
const COUNTRY_ZONES: Record<string, string> = {
  AE: 'Asia/Dubai',
  AT: 'Europe/Vienna',
  BN: 'Asia/Brunei',
  CN: 'Asia/Shanghai',
  CZ: 'Europe/Prague',
  DE: 'Europe/Berlin',
  FR: 'Europe/Paris',
  GB: 'Europe/London',
  HK: 'Asia/Hong_Kong',
  IT: 'Europe/Rome',
  JP: 'Asia/Tokyo',
  KH: 'Asia/Phnom_Penh',
  KR: 'Asia/Seoul',
  MM: 'Asia/Yangon',
  MO: 'Asia/Macau',
  MY: 'Asia/Kuala_Lumpur',
  NL: 'Europe/Amsterdam',
  NZ: 'Pacific/Auckland',
  PH: 'Asia/Manila',
  PW: 'Pacific/Palau',
  SG: 'Asia/Singapore',
  TH: 'Asia/Bangkok',
  TR: 'Europe/Istanbul',
  TW: 'Asia/Taipei',
  VN: 'Asia/Ho_Chi_Minh',
};
const AIRPORT_ZONES: Record<string, string> = {
  BNE: 'Australia/Brisbane',
  CGK: 'Asia/Jakarta',
  DPS: 'Asia/Makassar',
  IAH: 'America/Chicago',
  JFK: 'America/New_York',
  LAX: 'America/Los_Angeles',
  MEL: 'Australia/Melbourne',
  ONT: 'America/Los_Angeles',
  ORD: 'America/Chicago',
  PHX: 'America/Phoenix',
  SEA: 'America/Los_Angeles',
  SFO: 'America/Los_Angeles',
  SYD: 'Australia/Sydney',
  YVR: 'America/Vancouver',
  YYZ: 'America/Toronto',
};

export const PLACES: ReadonlyMap<string, Place> = new Map(
  readDestinations().map(({ country, ...place }) => {
    const zone = AIRPORT_ZONES[place.iata] ?? COUNTRY_ZONES[country];
    if (!zone) throw new Error(`${place.iata} has no time zone`);
    return [place.iata, { ...place, zone }];
  }),
);

export const placeByIcao: ReadonlyMap<string, Place> = new Map(
  [...PLACES.values()].map((place) => [place.icao, place]),
);

/** Returns the time zone of each destination by its IATA code. The app requests this table from the server. */
export const timeZonesByAirport = (): Record<string, string> =>
  Object.fromEntries([...PLACES.values()].map(({ iata, zone }) => [iata, zone]));

// Airlines that only carry cargo. They are added here, because the passenger timetable does not contain them.
const FREIGHT_AIRLINES: readonly Airline[] = [
  { iata: '5X', icao: 'UPS', name: '優比速航空', nameEn: 'UPS Airlines' },
  { iata: 'CV', icao: 'CLX', name: '盧森堡貨運航空', nameEn: 'Cargolux' },
  { iata: 'FX', icao: 'FDX', name: '聯邦快遞', nameEn: 'FedEx Express' },
  { iata: 'KZ', icao: 'NCA', name: '日本貨物航空', nameEn: 'Nippon Cargo Airlines' },
  { iata: 'LD', icao: 'AHK', name: '香港華民航空', nameEn: 'Air Hong Kong' },
  { iata: 'PO', icao: 'PAC', name: '博立貨運航空', nameEn: 'Polar Air Cargo' },
];

export const AIRLINES: ReadonlyMap<string, Airline> = new Map(
  [...readAirlines(), ...FREIGHT_AIRLINES].map((airline) => [airline.iata, airline]),
);

const EARTH_RADIUS_KM = 6371;

/** Returns the length of the shortest way over the globe between two airports (haversine formula). */
export function kilometresBetween(from: Place, to: Place): number {
  const fromLatitude = toRadians(from.latitude);
  const toLatitude = toRadians(to.latitude);
  const latitudeDifference = toRadians(to.latitude - from.latitude);
  const longitudeDifference = toRadians(to.longitude - from.longitude);
  const haversine =
    Math.sin(latitudeDifference / 2) ** 2 +
    Math.cos(fromLatitude) * Math.cos(toLatitude) * Math.sin(longitudeDifference / 2) ** 2;
  return 2 * EARTH_RADIUS_KM * Math.asin(Math.sqrt(haversine));
}

/** Converts a local time to Unix seconds. The local time is given as a date and the seconds after midnight. */
export function instantIn(zone: string, date: string, seconds: number): number {
  const asUtc = Date.parse(`${date}T00:00:00Z`) / 1000 + seconds;
  return asUtc - zoneOffsetOn({ zone, day: Math.floor(asUtc / DAY) });
}

/** Returns how many seconds a time zone is ahead of UTC at noon of a day. `day` counts the days since 1970. */
const zoneOffsetOn = memoize(
  ({ zone, day }: { zone: string; day: number }): number => {
    const noon = new Date((day + 0.5) * DAY * 1000);
    const parts = new Intl.DateTimeFormat('en-US', { timeZone: zone, timeZoneName: 'longOffset' }).formatToParts(noon);
    const text = parts.find(({ type }) => type === 'timeZoneName')?.value ?? ''; // such as "GMT-03:30", or only "GMT"
    const match = /GMT([+-])(\d+):(\d+)/.exec(text);
    if (!match) return 0;
    const [, sign, hours, minutes] = match;
    const offsetS = Number(hours) * HOUR + Number(minutes) * MINUTE;
    return sign === '-' ? -offsetS : offsetS;
  },
  ({ zone, day }) => `${zone} ${day}`,
);
