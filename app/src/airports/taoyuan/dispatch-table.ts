/*
 * Chooses the builder for each airport building and tells which mapped buildings to leave out. A
 * table of rows is searched from top to bottom, and the first match builds into the group that the
 * caller has already made. Special cases are recognised by kind, id, name or structure, and a last
 * row that matches everything catches the rest. The caller is expected to check `BUILDING_KINDS`
 * and the replaced ids beforehand, since the table itself turns nothing away.
 */
import type { Object3D } from 'three';
import type { SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import { buildAirportHeadquarters } from './airfield/airport-headquarters';
import { buildControlTowerInSlices } from './airfield/control-tower';
import { buildGenericBuildingInSlices } from './airfield/generic-buildings';
import { buildOldControlTower, OLD_TOWER_NAME } from './airfield/old-control-tower';
import { buildTowerCompoundBuilding } from './airfield/tower-compound';
import type { TaoyuanSite } from './build-operations';
import { buildCanopy } from './terminals/canopies';
import { buildT3LinkBridge } from './terminals/link-bridges';
import { buildObservationTerrace } from './terminals/observation-terraces';
import { buildT1Link } from './terminals/t1-links';
import { buildT3WaveRoofInSlices } from './terminals/t3-terminal';
import { buildTerminalBodyInSlices } from './terminals/terminals';

/**
 * A feature of any other kind would still match the last row of the table, so this set is what
 * keeps runways, gates and stands from being built as houses.
 */
export const BUILDING_KINDS: ReadonlySet<string> = new Set([
  'terminal',
  'concourse',
  'connector',
  'building',
  'hangar',
  'tower',
]);

const towerCompoundIds: ReadonlySet<string> = new Set([
  'OSM-758856658',
  'OSM-758856660',
  'OSM-758856661',
  'OSM-758856662',
  'OSM-758856663',
]);

const terraceFeatureIds: ReadonlySet<string> = new Set([
  'OSM-256728260',
  'OSM-618029527',
  'OSM-1222881669',
  'OSM-1222882827',
  'OSM-1222882830',
  'OSM-1222882831',
  'OSM-1222882832',
  'T2-NORTH-OBSERVATION-LOWER',
]);

/**
 * Counts as a canopy by its id, whatever its `structure` says.
 */
const LONE_CANOPY_ID = 'OSM-1461638614';

/**
 * A row needs one of the two builders. If it had both, `build` would run first and `buildInSlices`
 * after it.
 */
type BuildingRow = {
  matches(feature: SceneFeature): boolean;
  build?(site: TaoyuanSite, group: Object3D, feature: SceneFeature): void;
  /** Replaces `build` for builders that take long. */
  buildInSlices?(site: TaoyuanSite, group: Object3D, feature: SceneFeature): SlicedBuild<unknown>;
};

// The first row whose `matches` returns true builds the feature.
const BUILDERS: readonly BuildingRow[] = [
  { matches: ({ id, structure }) => structure === 'driveway-canopy' || id === LONE_CANOPY_ID, build: buildCanopy },
  {
    // Stands above the rows for ids and names, so a feature of this kind always ends here, even if
    // its name is `OLD_TOWER_NAME`.
    matches: ({ kind }) => kind === 'tower',
    buildInSlices: ({ data }, group, feature) => buildControlTowerInSlices(group, feature, data.meta.bearing),
  },
  {
    matches: ({ id }) => towerCompoundIds.has(id),
    build: (_, group, feature) => buildTowerCompoundBuilding(group, feature),
  },
  {
    // Reached only by features of a kind other than 'tower', because the row for that kind comes
    // earlier.
    matches: ({ name }) => name === OLD_TOWER_NAME,
    build: (_, group, feature) => buildOldControlTower(group, feature),
  },
  { matches: ({ id }) => id === 'T3', buildInSlices: (_, group, feature) => buildT3WaveRoofInSlices(group, feature) },
  {
    matches: ({ id }) => id === 'MFB',
    build: ({ batchBox }, group, feature) => buildAirportHeadquarters(group, feature, batchBox),
  },
  { matches: ({ id }) => id.startsWith('T1-LINK'), build: (_, group, feature) => buildT1Link(group, feature) },
  { matches: ({ id }) => id.startsWith('T3-LINK'), build: (_, group, feature) => buildT3LinkBridge(group, feature) },
  {
    matches: ({ id }) => terraceFeatureIds.has(id),
    build: (_, group, feature) => buildObservationTerrace(group, feature),
  },
  {
    // Compares whole ids, so a link such as 'T1-LINK-A' is not taken for the terminal.
    matches: ({ id }) => id === 'T1' || id === 'T2',
    buildInSlices: (_, group, feature) => buildTerminalBodyInSlices(group, feature),
  },
  { matches: () => true, buildInSlices: buildGenericBuildingInSlices },
];

export function* buildBuildingInSlices(site: TaoyuanSite, group: Object3D, feature: SceneFeature): SlicedBuild<void> {
  // The `!` holds as long as the last row matches everything. The functions are taken out of their
  // row here, so they cannot use `this`.
  const { build, buildInSlices } = BUILDERS.find((row) => row.matches(feature))!;
  build?.(site, group, feature);
  if (buildInSlices) yield* buildInSlices(site, group, feature);
  // Gives the caller a pause after each building, also after those whose builder runs in one go.
  yield;
}

const ALWAYS_REPLACED_ID = 'OSM-1329835754';
const CAR_PARK_ANNEX_ID = 'OSM-1138236930';
/** The links of Terminal 1, and the plain buildings that the map also has in their places. */
const T1_LINK_DUPLICATES = [
  { linkId: 'T1-LINK-A', duplicateId: 'OSM-256728262' },
  { linkId: 'T1-LINK-B', duplicateId: 'OSM-256728261' },
];

/**
 * Returns the ids of mapped buildings that are left out, because a model of a car park or of a Terminal 1 link contains
 * them.
 */
export function findReplacedBuildings({ features, parking }: AirportSceneData): Set<string> {
  // A set, because several car parks with an annex add the same id.
  const replaced = new Set([ALWAYS_REPLACED_ID]);
  for (const { type, osm_id, annex } of parking) {
    // Feature ids carry a prefix that the parking data lacks: an `osm_id` of 123 leaves out
    // 'OSM-123'.
    if (type === 'multi-storey') replaced.add(`OSM-${osm_id}`);
    if (annex) replaced.add(CAR_PARK_ANNEX_ID);
  }
  for (const { linkId, duplicateId } of T1_LINK_DUPLICATES) {
    // The plain building gives way only if its link is among the features. Otherwise it stays, so
    // that the place is not empty.
    if (features.some(({ id }) => id === linkId)) replaced.add(duplicateId);
  }
  return replaced;
}
