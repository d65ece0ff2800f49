import type { RecordedFlight } from '../lib/flight-tables';
import type { RecordSource } from '../lib/records';
import type { Subject } from './importer';
import { OGDL } from './origins';
import type { SourceFolder } from './source-folder';

const BOARDS: RecordSource = {
  source: 'The flight boards of the four airports, by way of TDX',
  date: '2026-11',
  licence: OGDL,
  credit: 'Data: TDX 運輸資料流通服務 (Ministry of Transportation and Communications)',
  url: 'https://tdx.transportdata.tw/',
};

const AIRPORTS = { RCTP: 'TPE', RCSS: 'TSA', RCKH: 'KHH', RCMQ: 'RMQ' };
type RecordedAirport = keyof typeof AIRPORTS;

/** The recorded days. Monday lacks Taoyuan's board, because only some hours of it were recorded. */
const DAYS: readonly { name: string; date: string; folder: string; airports: readonly RecordedAirport[] }[] = [
  { name: 'Tuesday', date: '2026-11-10', folder: 'boards', airports: ['RCTP', 'RCSS', 'RCKH', 'RCMQ'] },
  { name: 'Monday', date: '2026-11-16', folder: 'boards/2026-11-16', airports: ['RCSS', 'RCKH', 'RCMQ'] },
];

/**
 * Aircraft types as Taoyuan's board writes them, with their ICAO designators. An A320 or A321 with 25 or 27 after the
 * hyphen has newer engines, and therefore another designator.
 */
const DESIGNATORS: readonly (readonly [RegExp, string])[] = [
  [/^A320-2[57]/, 'A20N'],
  [/^A320/, 'A320'],
  [/^A321-2[57]/, 'A21N'],
  [/^A321/, 'A321'],
  [/^A330-2/, 'A332'],
  [/^A330-3/, 'A333'],
  [/^A330-9/, 'A339'],
  [/^A350-9/, 'A359'],
  [/^A350-10/, 'A35K'],
  [/^B737-8/, 'B738'],
  [/^B737-9/, 'B739'],
  [/^B777-2/, 'B772'],
  [/^B777-3/, 'B77W'],
  [/^B787-8/, 'B788'],
  [/^B787-9/, 'B789'],
  [/^B787-10/, 'B78X'],
];

/**
 * Imports the passenger flights of two days, which were copied by hand from the airports' boards: route, time and
 * aircraft type. Leaves out delays and other events of the day.
 */
export const boardsSubject: Subject = {
  name: 'boards',
  run(files, write) {
    for (const { name, date, folder, airports } of DAYS) {
      const head = { about: `passenger flights of ${name}, ${date}, as the boards had them`, sources: [BOARDS] };
      for (const icao of airports)
        write.text(`${name}-${icao}`.toLowerCase(), head, readBoard(files, `${folder}/${icao}.txt`, AIRPORTS[icao]));
    }
  },
};

const HEADING_MARK = '#';
const ARRIVALS_MARK = 'A'; // only in the heading above the arrivals, not in that above the departures

function readBoard(files: SourceFolder, path: string, airport: string): RecordedFlight[] {
  const flights: RecordedFlight[] = [];
  let areArrivals = false;
  for (const line of files.readBytes(path).toString('utf8').split('\n')) {
    const isHeading = line.startsWith(HEADING_MARK);
    if (isHeading) areArrivals = line.includes(ARRIVALS_MARK);
    if (!line || isHeading) continue;
    const { code, otherAirport, clock, model, terminal, partners } = splitBoardLine(line);
    if (!/^\d{4}$/.test(clock)) throw files.createFileError(path, `has no time in "${line}"`);
    const type = model && DESIGNATORS.find(([pattern]) => pattern.test(model))?.[1];
    if (model && !type) throw files.createFileError(path, `names an unknown type, ${model}`);
    const time = `${clock.slice(0, 2)}:${clock.slice(2)}`;
    flights.push({
      code,
      ...(areArrivals
        ? { from: otherAirport, to: airport, arrival: time }
        : { from: airport, to: otherAirport, departure: time }),
      ...(type && { type }),
      ...(terminal && { terminal: `T${terminal}` }),
      ...(partners.length && { partners }),
    });
  }
  return flights;
}

/**
 * Splits a line of a board into its words: flight, other airport, scheduled time, state, gate, aircraft type and
 * terminal. Between these are the codes of codeshare partners, which begin with "+", and actual or estimated times,
 * which begin with "a" or "e".
 */
function splitBoardLine(line: string) {
  const isCodeshare = (word: string) => word.startsWith('+');
  const isActualOrEstimatedTime = (word: string) => /^[ae]\d{4}$/.test(word);
  const words = line.split(' ');
  const codeshareFlights = words.filter(isCodeshare).map((word) => word.slice(1));
  const [code, otherAirport, clock, _state, _gate, model, terminal] = words.filter(
    (word) => !isCodeshare(word) && !isActualOrEstimatedTime(word),
  );
  return { code, otherAirport, clock, model, terminal, partners: codeshareFlights };
}
