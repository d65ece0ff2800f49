/*
 * Generates TypeScript tables for the Kaohsiung page from the planning functions of the other
 * modules. The airport's data is built once and handed to the two tables that depend on it, the
 * landside layout and the near surroundings; the others read their own records. Everything runs as
 * soon as the module is loaded, so importing it rewrites the tables.
 */
import { buildKaohsiungData } from '../airports/kaohsiung/kaohsiung';
import { planLandside } from '../airports/kaohsiung/landside-layout';
import { planNearSurroundings } from '../airports/kaohsiung/near-surroundings';
import { planCityFeatures } from './features';
import { planLandmarks, planLightWells } from './landmarks';
import { planRoadPatch } from './roads';
import { type Table, writeTable } from './table-file';
import { planTowers } from './towers';

// npx tsx data/kaohsiung-city/write-tables.ts: regenerates the tables in the code of the Kaohsiung page. Run it after
// the map's records or the rules for one of the tables have changed.
const { data: airport } = buildKaohsiungData();

/**
 * Each `content` is computed while this array is being built, before the first file is written. If
 * a planner throws, for example because a landmark's outline is gone from the records, all tables
 * on disk stay as they were. `imports` and `declaration` are pasted as plain text, so the type
 * named in one must match the other, and import paths are relative to the generated file.
 */
const tables: Table[] = [
  {
    file: 'landside/layout-table.ts',
    about: 'The roads and car parks in front of the terminals. Lines © OpenStreetMap contributors, ODbL 1.0.',
    imports: "import type { KaohsiungLandsideLayout } from './layout';",
    declaration: 'kaohsiungLandsideLayout: KaohsiungLandsideLayout',
    content: planLandside(airport),
  },
  {
    file: 'surroundings/surroundings-table.ts',
    about: 'Buildings and street lamps directly around the airport. Outlines © OpenStreetMap contributors, ODbL 1.0.',
    imports: "import type { KaohsiungSurroundingsData } from './record';",
    declaration: 'kaohsiungSurroundingsData: KaohsiungSurroundingsData',
    content: planNearSurroundings(airport),
  },
  {
    file: 'city/towers-table.ts',
    about:
      'Buildings of at least 100 m, tallest first. Most heights are estimated from floors, and most looks are random.',
    imports: "import type { SkylineTower } from './records';",
    declaration: 'kaohsiungTowers: readonly SkylineTower[]',
    content: planTowers(),
  },
  {
    file: 'city/landmarks-table.ts',
    about: 'The four landmarks with models of their own. Outlines © OpenStreetMap contributors, ODbL 1.0.',
    imports: "import type { KaohsiungLandmarkData } from './records';",
    declaration: 'kaohsiungLandmarkData: KaohsiungLandmarkData',
    content: planLandmarks(),
  },
  {
    file: 'city/light-wells-table.ts',
    about: "The openings in the canopy of Kaohsiung's station, estimated by eye.",
    imports: "import type { Polyline } from '../../../core/plan';",
    declaration: 'stationLightWells: readonly Polyline[]',
    content: planLightWells(),
  },
  {
    file: 'city/features-table.ts',
    about: 'Stadium, stations, museums and an airfield. Outlines © OpenStreetMap contributors, ODbL 1.0.',
    imports: "import type { ContextFeature } from '../../../scene/blocks/buildings/context-landmarks';",
    declaration: 'kaohsiungCityFeatures: readonly ContextFeature[]',
    content: planCityFeatures(),
  },
  {
    file: 'city/road-patch-table.ts',
    about: "Corrections to the city's roads: more bridges, viaducts that the map has as ordinary roads, and railings.",
    imports: "import type { RoadPatch } from '../../../scene/blocks/roads/surfaces';",
    declaration: 'kaohsiungRoadPatch: RoadPatch',
    content: planRoadPatch(),
  },
];
// Replaces each file completely. The folders must exist already, and if a write fails, the tables
// before it are already new while those after it are still old.
for (const table of tables) writeTable(table);
