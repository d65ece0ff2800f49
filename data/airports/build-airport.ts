import { type AirportCode, SCENE_CAPABILITIES } from '../../app/src/scene/capabilities';
import type { AirportSceneData, PlanPoint } from '../../app/src/scene/scene-data';
import { FRAMES } from '../frames';
import type { PlanRectangle } from '../lib/core-bounds';
import { insideRing, round2 } from '../lib/plan';
import { describeBuildings } from '../surroundings/context-buildings';
import { type AirfieldLines, type RunwayExtras, readAprons, readTaxiways, runwayFeatures } from './airfield';
import type { ParkedGate } from './gate-check';
import { readGrounds } from './grounds';
import { readBuildings } from './mapped-buildings';
import { readRoads, thinRoads } from './mapped-roads';
import { buildingFeatures, type KnownBuilding } from './named-buildings';
import { liftBridges } from './road-levels';
import { MAP_SOURCES } from './sources';
import { type GateRow, placeStands, type StandRow } from './stand-rows';
import type { TaxiLine } from './taxi-network';

/** What has to be said about an airport beside the map. */
export type AirportPlan = {
  icao: AirportCode;
  name: string;
  shortName: string;
  note: string;
  runways?: Record<string, RunwayExtras>;
  taxiways: AirfieldLines;
  buildings: readonly KnownBuilding[];
  /** Whether mapped names are shown; those of a military base are not. */
  showsName?: (center: PlanPoint) => boolean;
  stands: (taxiways: readonly TaxiLine[]) => readonly StandRow[];
  gates: readonly GateRow[];
};

/** An airport's data with what its gates have to prove. */
export type BuiltAirport = { data: AirportSceneData; parked: readonly ParkedGate[] };

const MARGIN_M = 400;

export function buildAirport(plan: AirportPlan): BuiltAirport {
  const { icao } = plan;
  const grounds = readGrounds(icao);
  const bounds = boundsAround(grounds);
  const all = readBuildings(icao);
  const onGrounds = all
    .filter(({ center }) => insideRing(center, grounds))
    .map((building) => (plan.showsName?.(building.center) === false ? { ...building, name: '' } : building));
  const near = all.filter(({ center }) => isWithin(center, bounds) && !insideRing(center, grounds));
  const taxiways = readTaxiways(icao, plan.taxiways);
  const stands = placeStands(plan.stands(taxiways), plan.gates, taxiways);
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
    features: [
      ...runwayFeatures(icao, plan.runways),
      ...buildingFeatures(onGrounds, plan.buildings),
      ...stands.features,
    ],
    taxiways,
    aprons: readAprons(icao),
    stands: stands.stands,
    bridges: stands.bridges,
    roads: liftBridges(thinRoads(readRoads(icao, bounds).filter((road) => !road.tunnel))),
    parking: [],
    landcover: [],
    context: describeBuildings(icao, near),
    sources: MAP_SOURCES,
    bridge_runtime: { cabin_shape: 'rectangular' },
  };
  return { data, parked: stands.parked };
}

function boundsAround(ring: readonly PlanPoint[]): [number, number, number, number] {
  const xs = ring.map((point) => point[0]);
  const zs = ring.map((point) => point[1]);
  return [
    round2(Math.min(...xs) - MARGIN_M),
    round2(Math.max(...xs) + MARGIN_M),
    round2(Math.min(...zs) - MARGIN_M),
    round2(Math.max(...zs) + MARGIN_M),
  ];
}

function isWithin([x, z]: PlanPoint, [minX, maxX, minZ, maxZ]: PlanRectangle): boolean {
  return x >= minX && x <= maxX && z >= minZ && z <= maxZ;
}
