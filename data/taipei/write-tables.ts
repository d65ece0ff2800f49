import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { REPOSITORY } from '../lib/sources';
import { civicSquareTable } from './civic-squares';
import { osmNumberOf, outlinesOf, tidyRing } from './outlines';
import { riverBridgeTable } from './river-bridges';
import { eastRiverOutline } from './rivers';
import { shinkongSlabTable } from './skyline';
import { stationPlazaTable } from './station-plazas';

// Updates the tables of Taipei's map in the Songshan scene: npx tsx data/taipei/write-tables.ts. Run it when the city's
// records change. Then run `npm run data`, because it cuts the streets to fit the bridges in these tables.
const FOLDER = 'app/src/airports/songshan/city/tables';

const NANGANG = [
  { name: '南港車站', height: 26.6 },
  { name: 'CityLink南港店C棟', height: 70 },
  { name: '環球購物中心 南港車站', height: 11.4 },
];

const tables = {
  'river-bridges': riverBridgeTable(),
  'east-river-reach': eastRiverOutline(),
  'nangang-station': outlinesOf('nangang-station').map(({ id, points }, index) => ({
    kind: 'station',
    ...NANGANG[index],
    id: osmNumberOf(id),
    points: tidyRing(points).toReversed(),
  })),
  'civic-squares': civicSquareTable(),
  'shinkong-slabs': shinkongSlabTable(),
  'station-plazas': stationPlazaTable(),
};

for (const [name, table] of Object.entries(tables)) {
  // One line for each row or field, so that diffs are readable.
  const text = Array.isArray(table)
    ? `[\n${table.map((row) => JSON.stringify(row)).join(',\n')}\n]\n`
    : `{\n${Object.entries(table)
        .map(([key, value]) => `"${key}":${JSON.stringify(value)}`)
        .join(',\n')}\n}\n`;
  writeFileSync(join(REPOSITORY, FOLDER, `${name}.json`), text);
}
