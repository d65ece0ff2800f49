import { SCENE_CAPABILITIES } from '../../app/src/airports/facts';
import type { AirportCode } from '../../app/src/core/capabilities';
import { boundsOf, type PlanBounds, type PlanPoint, type Polyline, pointInPolygon } from '../../app/src/core/plan';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import type { AirportSceneData, ApronArea, SceneFeature } from '../../app/src/scene/contracts/scene-data';
import { FRAMES } from '../frames';
import { isWithin } from '../lib/core-bounds';
import { round2 } from '../lib/plan';
import { describeBuildings } from '../surroundings/context-buildings';
import { type AirfieldLines, createRunwayFeatures, type RunwayExtras, readAprons, readTaxiways } from './airfield';
import { paveForCrews } from './crew-paving';
import type { OccupiedStand, Structure } from './gate-check';
import { readGrounds } from './grounds';
import { type MappedBuilding, readBuildings } from './mapped-buildings';
import { readRoads, simplifyRoads } from './mapped-roads';
import { createBuildingFeatures, type KnownBuilding } from './named-buildings';
import { FILLED_GAP, findGaps, hangarsOf, splitAtHoles } from './pavements';
import {
  alignWithReferencedTaxiways,
  splitOffReferencedTaxiways,
  type TaxiwayReferencedByApp,
} from './referenced-taxiways';
import { raiseViaducts } from './road-levels';
import { MAP_SOURCES } from './sources';
import { type GateRow, placeStands, type StandRow } from './stand-rows';
import { splitAtReversals, type TaxiLine } from './taxi-network';

/** What an airport's data needs besides the map. */
export type AirportPlan = {
  icao: AirportCode;
  name: string;
  shortName: string;
  note: string;
  runways?: Record<string, RunwayExtras>;
  taxiways: AirfieldLines;
  /** Taxiways that the app looks up by their ids. */
  referencedTaxiways?: readonly TaxiwayReferencedByApp[];
  /** Outlines of aprons that the map lacks. */
  aprons?: readonly Polyline[];
  buildings: readonly KnownBuilding[];
  /** Adds to a building the fields that only this airport's page uses. */
  addDetails?: (building: SceneFeature) => SceneFeature;
  /**
   * Returns the airport's other features, such as car parks. The mapped buildings on its grounds are added without this
   * function. `buildings` also contains those outside the grounds.
   */
  listFurtherFeatures?: (map: {
    buildings: readonly MappedBuilding[];
    roads: readonly RoadSegment[];
  }) => readonly SceneFeature[];
  /** Whether a building at this point shows its mapped name. Buildings on a military base do not. */
  showsName?: (center: PlanPoint) => boolean;
  stands: (taxiways: readonly TaxiLine[]) => readonly StandRow[];
  gates: readonly GateRow[];
};

/** An airport's data, with what the checks of its stands need. */
export type BuiltAirport = {
  data: AirportSceneData;
  occupiedStands: readonly OccupiedStand[];
  /** Obstacles that `data` lacks, because the app's own code places them. Aircraft must keep clear of them, too. */
  structures?: readonly Structure[];
};

const MARGIN_M = 400;

export function buildAirport(plan: AirportPlan): BuiltAirport {
  const { icao } = plan;
  const grounds = readGrounds(icao);
  const [minX, maxX, minZ, maxZ] = boundsOf(grounds, MARGIN_M).map(round2);
  const bounds: PlanBounds = [minX, maxX, minZ, maxZ];
  const all = readBuildings(icao);
  const buildingsOnGrounds = all
    .filter(({ center }) => pointInPolygon(grounds, ...center))
    .map((building) => (plan.showsName?.(building.center) === false ? { ...building, name: '' } : building));
  const nearbyBuildings = all.filter(({ center }) => isWithin(center, bounds) && !pointInPolygon(grounds, ...center));
  const taxiways = readTaxiways(icao, plan.taxiways);
  alignWithReferencedTaxiways(taxiways, plan.referencedTaxiways ?? []);
  const inUse = taxiways.filter(({ current_status }) => !current_status);
  const stands = placeStands(plan.stands(inUse), plan.gates, inUse);
  const runways = createRunwayFeatures(icao, plan.runways);
  const mapped = [...readAprons(icao), ...createUnmappedAprons('ADDED', plan.aprons ?? [])];
  const buildings = createBuildingFeatures(buildingsOnGrounds, plan.buildings);
  const gaps = findGaps({
    hangars: hangarsOf(buildings),
    aprons: mapped.map(({ points }) => [points]),
    lines: [...inUse, ...runways.map(({ points, width }) => ({ points: points!, width: width! }))],
    leadIns: stands.stands,
    occupiedStands: stands.occupiedStands,
  });
  const roads = raiseViaducts(simplifyRoads(readRoads(icao, bounds).filter((road) => !road.tunnel)));
  const features = [
    ...runways,
    ...buildings.map((building) => plan.addDetails?.(building) ?? building),
    ...(plan.listFurtherFeatures?.({ buildings: all, roads }) ?? []),
    ...stands.features,
  ];
  const aprons = [
    ...mapped,
    ...createUnmappedAprons('GAP', splitAtHoles(gaps.aprons)),
    ...createUnmappedAprons('ISLAND', splitAtHoles(gaps.taxiways)).map((area) => ({
      ...area,
      amongTaxiways: true as const,
    })),
  ];
  if (SCENE_CAPABILITIES[icao].ready.includes('ground')) {
    const paved = aprons.map(({ points }) => [points]);
    const crewPaving = paveForCrews({
      aprons: paved,
      taxiways: inUse,
      leadIns: stands.stands,
      occupiedStands: stands.occupiedStands,
      features,
    });
    aprons.push(...createUnmappedAprons('CREW', splitAtHoles(crewPaving)));
  }
  const data: AirportSceneData = {
    meta: {
      icao,
      name: plan.name,
      short_name: plan.shortName,
      note: plan.note,
      ...FRAMES[icao],
      bounds,
      airport_boundary: { points: grounds },
    },
    capabilities: SCENE_CAPABILITIES[icao],
    features,
    taxiways: splitAtReversals(splitOffReferencedTaxiways(taxiways, plan.referencedTaxiways ?? [])),
    aprons,
    stands: stands.stands,
    bridges: stands.bridges,
    roads,
    parking: [],
    landcover: [],
    context: describeBuildings(icao, nearbyBuildings),
    sources: MAP_SOURCES,
    bridge_runtime: { cabin_shape: 'rectangular' },
  };
  return { data, occupiedStands: stands.occupiedStands };
}

/** Status of each kind of apron that the map lacks. The kind is part of the apron's id. */
const UNMAPPED_APRON_STATUS = {
  ADDED: 'estimate', // outlined by hand in `AirportPlan`
  CREW: 'estimate', // where ground crews work
  PASSAGE: 'estimate', // where a service road leads through the ground floor of a terminal
  GAP: FILLED_GAP, // between mapped aprons
  ISLAND: FILLED_GAP, // among taxiways
};

/** Creates aprons that the map lacks. */
export function createUnmappedAprons(
  kind: keyof typeof UNMAPPED_APRON_STATUS,
  outlines: readonly Polyline[],
): ApronArea[] {
  return outlines.map((points, index) => ({
    id: `APRON-${kind}-${index + 1}`,
    points,
    status: UNMAPPED_APRON_STATUS[kind],
  }));
}
