/*
 * Converts tables about airports, airlines, aircraft and timetables into six records. One reader
 * per table picks and renames the columns, and `run` writes what it returns under a single source.
 * Entries that the imported files lack are constants here, and the readers for destinations,
 * airlines and runways append them to the imported rows. The readers share no state, so their
 * order doesn't matter. Most of the logic is in `readWeek`, which merges rows of the timetable,
 * and in `readRunways`, which keeps one runway per airport.
 */
import type {
  Airline,
  Destination,
  DomesticFlight,
  KnownAircraft,
  LongestRunway,
  WeeklyFlight,
} from '../lib/flight-tables';
import type { RecordSource } from '../lib/records';
import type { Subject } from './importer';
import { OGDL } from './origins';
import type { SourceFolder } from './source-folder';

const TIMETABLE: RecordSource = {
  source: 'The international timetable of the Civil Aeronautics Administration',
  date: '2023-10',
  licence: OGDL,
  credit: '民航局 國際航空定期時刻表',
  url: 'https://data.gov.tw/dataset/161167',
};
const STANDING_DATA: RecordSource = {
  source: 'vradarserver/standing-data; the Chinese names are our own',
  date: '2026',
  licence: 'CC0 1.0',
  credit: 'vradarserver/standing-data',
};
const OUR_AIRPORTS: RecordSource = {
  source: 'OurAirports',
  date: '2026',
  licence: 'Public domain',
  credit: 'OurAirports',
};

// The first complete week of the timetable, starting on a Monday.
const WEEK_DATES = ['16', '17', '18', '19', '20', '21', '22'].map((day) => `2023-10-${day}`);
/**
 * These are ICAO codes, as in the column `AirlineCode`. `readDomestic` drops the flights of other
 * airlines, even between two airports of Taiwan.
 */
const DOMESTIC_AIRLINES = new Set(['MDA', 'UIA']);

// Destinations and airlines that are missing in the imported files, because those only contain the flights of 2023.
const NEWER_DESTINATIONS = [
  ['UKB', 'RJBE', '神戶', 'Kobe Airport', 'Kobe', 'JP', 34.6328, 135.224],
  ['KOJ', 'RJFK', '鹿兒島', 'Kagoshima Airport', 'Kagoshima', 'JP', 31.8034, 130.719],
  ['FKS', 'RJSF', '福島', 'Fukushima Airport', 'Fukushima', 'JP', 37.2274, 140.431],
  ['YGJ', 'RJOH', '米子', 'Miho Yonago Airport', 'Yonago', 'JP', 35.4922, 133.236],
  ['PHX', 'KPHX', '鳳凰城', 'Phoenix Sky Harbor International Airport', 'Phoenix', 'US', 33.4343, -112.012],
  ['CTU', 'ZUUU', '成都雙流', 'Chengdu Shuangliu International Airport', 'Chengdu', 'CN', 30.5785, 103.947],
  ['KTI', 'VDTI', '金邊', 'Techo International Airport', 'Phnom Penh', 'KH', 11.3629, 104.9166],
  ['CMJ', 'RCCM', '七美', 'Qimei Airport', 'Qimei', 'TW', 23.2131, 119.4175],
] as const;
const NEWER_AIRLINES: readonly Airline[] = [
  { iata: '9G', icao: 'SPQ', name: '富國太陽航空', nameEn: 'Sun PhuQuoc Airways' },
  { iata: 'AS', icao: 'ASA', name: '阿拉斯加航空', nameEn: 'Alaska Airlines' },
  { iata: 'EY', icao: 'ETD', name: '阿提哈德航空', nameEn: 'Etihad Airways' },
  { iata: 'GJ', icao: 'CDC', name: '長龍航空', nameEn: 'Loong Air' },
  { iata: 'LO', icao: 'LOT', name: '波蘭航空', nameEn: 'LOT Polish Airlines' },
  { iata: 'ZE', icao: 'ESR', name: '易斯達航空', nameEn: 'Eastar Jet' },
];
/**
 * The runway of Qimei's airport, which the source lacks. Its position and length are known. Its direction and ends are
 * estimates.
 */
const QIMEI_RUNWAY: LongestRunway = {
  airport: 'RCCM',
  elevationM: 19,
  ends: [
    { name: '03', latitude: 23.21, longitude: 119.4156 },
    { name: '21', latitude: 23.2162, longitude: 119.4194 },
  ],
};
/**
 * English names of places for which the source has the name of the airport's municipality or island: 金門's airport is in
 * "Shang-I". Boarding calls must name the place on the ticket.
 */
const CITIES_ON_TICKETS: Partial<Record<string, string>> = {
  KNH: 'Kinmen',
  LZN: 'Nangan',
  MZG: 'Penghu',
  MFM: 'Macau',
  NGO: 'Nagoya',
  CEB: 'Cebu',
  CTS: 'Sapporo',
  AKJ: 'Asahikawa',
  OKA: 'Okinawa',
  KMQ: 'Komatsu',
  KCZ: 'Kochi',
  IBR: 'Ibaraki',
  PQC: 'Phu Quoc',
  CRK: 'Clark',
  MPH: 'Boracay',
  DPS: 'Bali',
  ROR: 'Palau',
};
const FOOT_M = 0.3048;

/** Imports the tables from which the desktop's local server (the host) creates each day's flights. */
export const flightsSubject: Subject = {
  name: 'flights',
  run(files, write) {
    // The constants that a reader appends are written under the same source as the imported rows.
    const writeTable = (name: string, about: string, source: RecordSource, rows: unknown[]) =>
      write.text(name, { about, sources: [source] }, rows);
    writeTable('destinations', 'airports with flights to Taiwan', STANDING_DATA, readDestinations(files));
    writeTable('airlines', 'airlines that serve Taiwan', STANDING_DATA, readAirlines(files));
    writeTable('aircraft', "some aircraft of Taiwan's airlines", STANDING_DATA, readAircraft(files));
    writeTable('domestic', 'flight numbers of the domestic routes', STANDING_DATA, readDomestic(files));
    writeTable(
      'international-week',
      `international flights of the week from ${WEEK_DATES[0]}`,
      TIMETABLE,
      readWeek(files),
    );
    writeTable('runways', 'the longest runway of each airport of Taiwan', OUR_AIRPORTS, readRunways(files));
  },
};

function readDestinations(files: SourceFolder): Destination[] {
  const columns = ['iata', 'icao', 'name_zh', 'name_en', 'city_en', 'country', 'lat', 'lon'] as const;
  const imported = files.readTable('aviation/destinations-zh.csv', columns).map((row) => ({
    iata: row.iata,
    icao: row.icao,
    name: row.name_zh,
    nameEn: row.name_en,
    city: CITIES_ON_TICKETS[row.iata] ?? row.city_en,
    country: row.country,
    latitude: Number(row.lat),
    longitude: Number(row.lon),
  }));
  const newer = NEWER_DESTINATIONS.map(([iata, icao, name, nameEn, city, country, latitude, longitude]) => {
    return { iata, icao, name, nameEn, city, country, latitude, longitude };
  });
  // Nothing removes duplicates here. If an imported file gains one of the newer destinations, its
  // constant must go, or the record will list it twice.
  return [...imported, ...newer];
}

function readAirlines(files: SourceFolder): Airline[] {
  const imported = files
    .readTable('aviation/airlines-taiwan.csv', ['iata', 'icao', 'name_zh', 'name_en'])
    .map(({ iata, icao, name_zh: name, name_en: nameEn }) => ({ iata, icao, name, nameEn }));
  return [...imported, ...NEWER_AIRLINES];
}

function readAircraft(files: SourceFolder): KnownAircraft[] {
  return files
    .readTable('aviation/fleet-taiwan.csv', ['ICAO', 'Registration', 'ModelICAO', 'AirlineCode'])
    .filter((row) => row.AirlineCode)
    .map((row) => ({
      address: row.ICAO.toLowerCase(),
      registration: row.Registration,
      type: row.ModelICAO,
      airline: row.AirlineCode,
    }));
}

function readDomestic(files: SourceFolder): DomesticFlight[] {
  return files.readTable('flights/routes-taiwan.csv', ['Number', 'AirlineCode', 'AirportCodes']).flatMap((row) => {
    // Matches exactly two airports whose codes begin with RC, such as "RCSS-RCQC". A route with a
    // stop on the way has three codes and is left out, as is one that leaves Taiwan.
    const route = /^(RC\w\w)-(RC\w\w)$/.exec(row.AirportCodes);
    if (!route || !DOMESTIC_AIRLINES.has(row.AirlineCode)) return [];
    return [{ airline: row.AirlineCode, number: Number(row.Number), from: route[1], to: route[2] }];
  });
}

/**
 * Reads the flights of one week from the timetable. Each of its rows is valid on certain dates. Rows that differ only
 * in these are merged to one flight.
 */
function readWeek(files: SourceFolder): WeeklyFlight[] {
  // These columns identify a flight. Rows that agree in all of them are merged, while a different
  // time, terminal or list of codeshares makes a separate entry, even under the same flight
  // number.
  const flightColumns = ['flight', 'from', 'to', 'departure', 'arrival', 'terminal', 'codeshare'] as const;
  const columns = [...flightColumns, 'days', 'valid_from', 'valid_to'] as const;
  const flights = new Map<string, WeeklyFlight>();
  for (const row of files.readTable('flights/international-schedule-2023-10.csv', columns)) {
    const key = flightColumns.map((column) => row[column]).join(' ');
    // Seven characters, one for each day from Monday to Sunday. A dot means that the flight
    // doesn't operate on that day.
    const daysOfEarlierRows = flights.get(key)?.days ?? '.......';
    // `weekday` counts from 0 for Monday, as `WEEK_DATES` does. The dates are compared as text,
    // which is correct only while the file writes them as year-month-day with leading zeros, like
    // `WEEK_DATES`.
    const isValidOn = (date: string, weekday: number) =>
      row.days[weekday] !== '.' && row.valid_from <= date && date <= row.valid_to;
    // Adds the days of this row to those of earlier ones. For example, "1.3.5.." valid until
    // 2023-10-18 gives "1.3....", because Friday the 20th is too late. A second row "....5.." that
    // is valid for the whole week then makes it "1.3.5..".
    const mergedDays = WEEK_DATES.map((date, weekday) =>
      isValidOn(date, weekday) ? weekday + 1 : daysOfEarlierRows[weekday],
    ).join('');
    // The row adds no day. A flight that has no valid day in this week therefore never enters the
    // map, so no entry has only dots.
    if (mergedDays === daysOfEarlierRows) continue;
    // Replaces the entry with one that has more days. The other fields are the same, because they
    // are part of the key, and the flight keeps its place in the order of the map.
    flights.set(key, {
      code: row.flight,
      from: row.from,
      to: row.to,
      departure: row.departure,
      arrival: row.arrival,
      days: mergedDays,
      ...(row.terminal && { terminal: `T${row.terminal}` }),
      ...(row.codeshare && { partners: row.codeshare.split(/[,|]/) }),
    });
  }
  return [...flights.values()];
}

function readRunways(files: SourceFolder): LongestRunway[] {
  const path = 'airports/runways-taiwan.csv';
  const ends = [
    'le_ident',
    'le_latitude_deg',
    'le_longitude_deg',
    'he_ident',
    'he_latitude_deg',
    'he_longitude_deg',
  ] as const;
  // Runways without the latitude of both ends are dropped before the longest is chosen. The rest
  // are sorted from short to long, which the next step relies on.
  const rows = files
    .readTable(path, ['airport_ident', 'length_ft', 'le_elevation_ft', ...ends])
    .filter((row) => row.le_latitude_deg && row.he_latitude_deg)
    .sort((left, right) => Number(left.length_ft) - Number(right.length_ft));
  // A map keeps the last value for a key, so the longest runway of each airport remains. With
  // runways of 8000 and 12000 feet, the second replaces the first. Sorting the other way would
  // keep the shortest.
  const imported = [...new Map(rows.map((row) => [row.airport_ident, row])).values()].map((row): LongestRunway => {
    /** The columns of the runway's end with the lower number start with "le", those of the other end with "he". */
    const readEnd = (columnPrefix: 'le' | 'he') => {
      // Seven decimals of a degree are about a centimetre on the ground. The outer `Number` turns
      // the text from `toFixed` back into a number, without trailing zeros.
      const toDegrees = (text: string) => Number(Number(text).toFixed(7));
      const longitude = toDegrees(row[`${columnPrefix}_longitude_deg`]);
      const latitude = toDegrees(row[`${columnPrefix}_latitude_deg`]);
      // Takes the longitude first, although the columns and the result have the latitude first.
      files.checkPosition(path, [longitude, latitude]);
      return { name: row[`${columnPrefix}_ident`], latitude, longitude };
    };
    // Converts feet to metres, rounded to centimetres: 106 feet are 32.3088 m, which becomes
    // 32.31.
    const elevationM = Math.round(Number(row.le_elevation_ft) * FOOT_M * 100) / 100;
    return { airport: row.airport_ident, elevationM, ends: [readEnd('le'), readEnd('he')] };
  });
  // Qimei's runway is added without a look at the imported rows. If the source gains a usable row
  // for RCCM, the constant must be removed, or the airport will appear twice.
  return [...imported, QIMEI_RUNWAY];
}
