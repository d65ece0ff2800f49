import { buildKaohsiungData } from '../airports/kaohsiung/kaohsiung';
import { planLandside } from '../airports/kaohsiung/landside-layout';
import { planNearSurroundings } from '../airports/kaohsiung/near-surroundings';
import { type Table, writeTable } from './table-file';

// npx tsx data/kaohsiung-city/write-tables.ts: renews the tables that the Kaohsiung page carries in its code. Needed
// when the map's records, or the rules for one of the tables, have changed.
const { data: airport } = buildKaohsiungData();

const tables: Table[] = [
  {
    file: 'landside/layout-table.ts',
    about: 'The roads and car parks before the terminals. Lines © OpenStreetMap contributors, ODbL 1.0.',
    imports: "import type { KaohsiungLandsideLayout } from './layout';",
    declaration: 'kaohsiungLandsideLayout: KaohsiungLandsideLayout',
    content: planLandside(airport),
  },
  {
    file: 'surroundings/surroundings-table.ts',
    about: 'Buildings and lamps right round the airport. Outlines © OpenStreetMap contributors, ODbL 1.0.',
    imports: "import type { KaohsiungSurroundingsData } from './record';",
    declaration: 'kaohsiungSurroundingsData: KaohsiungSurroundingsData',
    content: planNearSurroundings(airport),
  },
];
for (const table of tables) writeTable(table);
