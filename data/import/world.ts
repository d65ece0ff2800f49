/*
 * Picks a fixed list of airports from a world table and writes them keyed by IATA code. The first
 * row with a code is used. A code without a row or with impossible coordinates stops the import
 * before the record is written, so the record holds either all listed airports or is not written.
 */
import type { WorldAirport } from '../../app/src/journeys/route-card/world';
import type { Subject } from './importer';

const TABLE = 'aviation/airports-world.csv';
const COLUMNS = ['Name', 'ICAO', 'IATA', 'CountryISO2', 'Latitude', 'Longitude'] as const;
/** IATA codes of airports that the route map needs and that its main source, an npm package, lacks. */
const AIRPORT_CODES = ['ASY', 'GGE', 'KTI', 'MHV', 'GNI', 'WOT', 'KOS', 'PPL', 'DYG', 'MXZ', 'KOW'];

export const worldSubject: Subject = {
  name: 'world',
  run(files, write) {
    const rows = files.readTable(TABLE, COLUMNS);
    const airports: Record<string, WorldAirport> = {};
    for (const code of AIRPORT_CODES) {
      const row = rows.find(({ IATA }) => IATA === code);
      const [lat, lon] = [Number(row?.Latitude), Number(row?.Longitude)];
      // The range test is negated as a whole because a coordinate that is not a number fails every
      // comparison.
      if (!row || !(Math.abs(lat) <= 90 && Math.abs(lon) <= 180))
        throw files.createFileError(TABLE, `does not place ${code}`);
      airports[code] = { lat, lon, country: row.CountryISO2, icao: row.ICAO, name: row.Name };
    }
    const source = {
      source: 'Virtual Radar Server standing data',
      date: '2026',
      licence: 'CC0',
      credit: 'Virtual Radar Server standing data',
      url: 'https://github.com/vradarserver/standing-data',
    };
    write.text(
      'more-airports',
      { about: 'Airports of the route map that its main table lacks.', sources: [source] },
      airports,
    );
  },
};
