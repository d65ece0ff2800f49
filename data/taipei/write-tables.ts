import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { REPOSITORY } from '../lib/sources';
import { civicSquareTable } from './civic-squares';
import { bareNumber, outlinesOf, tidyRing } from './outlines';
import { riverBridgeTable } from './river-bridges';
import { eastRiverReach } from './rivers';
import { shinkongSlabTable } from './skyline';
import { stationPlazaTable } from './station-plazas';

// npx tsx data/taipei/write-tables.ts: renews what the Songshan scene carries of Taipei's map in its own code. Needed
// when the city's records change; run `npm run data` afterwards, as the streets are cut to fit the bridges.
const FOLDER = 'app/src/airports/songshan/city/tables';

const NANGANG = [
  { name: '南港車站', height: 26.6 },
  { name: 'CityLink南港店C棟', height: 70 },
  { name: '環球購物中心 南港車站', height: 11.4 },
];

const tables = {
  'river-bridges': riverBridgeTable(),
  'east-river-reach': eastRiverReach(),
  'nangang-station': outlinesOf('nangang-station').map(({ id, points }, index) => ({
    kind: 'station',
    ...NANGANG[index],
    id: bareNumber(id),
    points: tidyRing(points).toReversed(),
  })),
  'civic-squares': civicSquareTable(),
  'shinkong-slabs': shinkongSlabTable(),
  'station-plazas': stationPlazaTable(),
};

for (const [name, table] of Object.entries(tables)) {
  // One line for each row or field, so that a change shows what it changes.
  const text = Array.isArray(table)
    ? `[\n${table.map((row) => JSON.stringify(row)).join(',\n')}\n]\n`
    : `{\n${Object.entries(table)
        .map(([key, value]) => `"${key}":${JSON.stringify(value)}`)
        .join(',\n')}\n}\n`;
  writeFileSync(join(REPOSITORY, FOLDER, `${name}.json`), text);
}
