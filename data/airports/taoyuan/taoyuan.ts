/*
 * Assembles the complete scene data of Taoyuan airport and returns it with the list of occupied
 * stands. Taxiways are read first, because gates and remote stands are placed against them. The
 * occupied stands then shape the apron roads, the bus lounges and the paving. Surfaces come last,
 * since they combine the grounds, aprons, roads, parking and the gaps found between them.
 */
import { SCENE_CAPABILITIES } from '../../../app/src/airports/facts';
import { sceneToTerminal } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import { midpoint, type PlanPoint, type Polyline, pointInPolygon } from '../../../app/src/core/plan';
import type { RoadSegment } from '../../../app/src/scene/blocks/roads/surfaces';
import type { AirportSceneData } from '../../../app/src/scene/contracts/scene-data';
import { FRAMES } from '../../frames';
import { TAOYUAN_CORE } from '../../lib/core-bounds';
import { fitStreetsBetweenHouses } from '../../surroundings/street-room';
import { taoyuanContext } from '../../surroundings/taoyuan-city';
import { createRunwayFeatures, readAprons } from '../airfield';
import { type BuiltAirport, createUnmappedAprons } from '../build-airport';
import { paveForCrews } from '../crew-paving';
import { readGrounds } from '../grounds';
import { readBuildings } from '../mapped-buildings';
import { endAtWalls } from '../mapped-roads';
import { createBuildingFeatures } from '../named-buildings';
import { hangarsOf, splitAtHoles } from '../pavements';
import { MAP_SOURCES, MAP_STATE, TERRAIN_SOURCE } from '../sources';
import { placeStands } from '../stand-rows';
import { splitAtReversals } from '../taxi-network';
import { createApronRoads, createBusLounges, outlineBusPavement } from './apron-roads';
import { taoyuanBuildings } from './buildings';
import { placeTaoyuanGates } from './gates';
import { createCarParks, createParkingFeatures } from './parking';
import { createInterimStands, taoyuanRemoteStands } from './remote-stands';
import { taoyuanRoads } from './roads';
import { localToScene, rectangle, taoyuanStructures } from './structures';
import { findTaoyuanPavementGaps, layTaoyuanSurfaces } from './surface-layout';
import { readTaoyuanTaxiways } from './taxiways';

const ICAO = 'RCTP';
// The site of Terminal 3 and the car park beside it. The buildings that the old map has there are gone.
const T3_SITE = { halfWidth: 420, halfDepth: 225 };
const RUNWAYS = { 'RWY-05R': { displaced: [106, 356] as [number, number] } }; // 347 and 1167 ft
const SOUTH_OF_AIRPORT_Z = 1200; // the aprons of the closed air base are farther south

/** Two parking decks beside Terminal 3, below the airport's headquarters. */
const PODIUM = rectangle(244, 410, -92, 108);
/**
 * Equals `base_height` of the headquarters `MFB` in `structures.ts`. Change both together, or the
 * building floats above the decks or sinks into them.
 */
const PODIUM_HEIGHT_M = 8.4;
const ROAD_PASSAGE = { heightM: 5, besideRoadM: 1.5 };

export function buildTaoyuanData(): BuiltAirport {
  const grounds = readGrounds(ICAO);
  // A building counts by its centre alone, so one that straddles the boundary is kept or dropped
  // whole. `taoyuanStructures` looks up the outlines of concourses B, C and D in this list and
  // throws if one is absent, so a stricter filter can stop the build.
  const mapped = readBuildings(ICAO).filter(({ center }) => pointInPolygon(grounds, ...center) && !isOnT3Site(center));
  const taxiways = readTaoyuanTaxiways();
  const gates = placeTaoyuanGates(taxiways);
  // The interim stands are derived from the occupied gates, so the gates must be placed before
  // this.
  const remote = placeStands([...taoyuanRemoteStands, ...createInterimStands(gates.occupiedStands)], [], taxiways);
  // Only the first corner of each ring is tested.
  const aprons = readAprons(ICAO, (ring) => ring[0][1] < SOUTH_OF_AIRPORT_Z);
  const parking = createCarParks(mapped);
  const occupiedStands = [...gates.occupiedStands, ...remote.occupiedStands];
  const buildings = createBuildingFeatures(mapped, taoyuanBuildings);
  const solidBuildings = buildings.flatMap(({ kind, points }) => (kind === 'building' && points ? [[points]] : []));
  const context = taoyuanContext();
  // Only the public roads are fitted between houses and cut at walls. The apron roads are added
  // afterwards and keep their full course.
  const roads = [
    ...endAtWalls(fitStreetsBetweenHouses(taoyuanRoads(), context), solidBuildings),
    ...createApronRoads(occupiedStands),
  ];
  const stands = [...gates.stands, ...remote.stands];
  const ground = { grounds, aprons, taxiways, roads, parking, gates: { stands, occupiedStands } };
  const gaps = findTaoyuanPavementGaps(ground, hangarsOf(buildings));
  // This list must be complete before the crew paving is computed, which takes it as input.
  const features = [
    ...createRunwayFeatures(ICAO, RUNWAYS),
    ...taoyuanStructures(mapped),
    ...buildings,
    ...createParkingFeatures(parking),
    ...gates.features,
    ...createBusLounges(occupiedStands),
    ...remote.features,
  ];
  const paved = [...aprons.map(({ points }) => [points]), ...gaps.aprons];
  const crewPaving = paveForCrews({
    aprons: paved,
    taxiways,
    leadIns: stands,
    occupiedStands,
    features,
    busPavement: outlineBusPavement(occupiedStands),
  });
  // Taxiways are split at reversals only for this output, while gates, gaps and surfaces use the
  // unsplit lines. The crew paving goes into both `aprons` and the surface layout. `landcover`
  // stays empty here because the surface layout carries it.
  const data: AirportSceneData = {
    meta: {
      icao: ICAO,
      name: '桃園國際機場',
      short_name: '桃園機場',
      note: `機場平面依 ${MAP_STATE} OpenStreetMap；停機位、空橋、停車格與多數建築高度為估計，第三航廈依公開規劃推估。`,
      ...FRAMES[ICAO],
      bounds: [...TAOYUAN_CORE],
      airport_boundary: { points: grounds },
    },
    capabilities: SCENE_CAPABILITIES[ICAO],
    features,
    taxiways: splitAtReversals(taxiways),
    aprons: [
      ...aprons,
      ...createUnmappedAprons('GAP', splitAtHoles(gaps.aprons)),
      ...createUnmappedAprons('CREW', splitAtHoles(crewPaving)),
    ],
    stands,
    bridges: gates.bridges,
    roads,
    parking,
    landcover: [],
    context,
    sources: [...MAP_SOURCES, TERRAIN_SOURCE],
    bridge_runtime: { cabin_shape: 'round' },
    surfaceLayout: layTaoyuanSurfaces(ground, { ...gaps, aprons: [...gaps.aprons, ...crewPaving] }),
    parkingPodium: {
      points: localToScene('T3', PODIUM),
      height: PODIUM_HEIGHT_M,
      clearanceCorridors: findRoadPassages(localToScene('T3', PODIUM), roads),
    },
  };
  return { data, occupiedStands };
}

/**
 * In the terminal's own frame the site is an upright box of 840 by 450 m around the origin, so two
 * comparisons are enough. A point exactly on the edge is outside.
 */
function isOnT3Site([x, z]: PlanPoint): boolean {
  const [localX, localZ] = sceneToTerminal('T3', x, z);
  return Math.abs(localX) < T3_SITE.halfWidth && Math.abs(localZ) < T3_SITE.halfDepth;
}

/** Returns the space below the decks that must stay free of columns, because roads run there. */
function findRoadPassages(podium: Polyline, roads: readonly RoadSegment[]) {
  return roads.flatMap(({ points, width = 8 }) =>
    points.slice(1).flatMap((b, index) => {
      // `slice(1)` shifts the index by one, so this is the point before `b`.
      const a = points[index];
      // The midpoint catches a segment that spans the podium with both ends outside.
      const isUnderPodium = [a, midpoint(a, b), b].some((point) => pointInPolygon(podium, ...point));
      if (!isUnderPodium) return [];
      // The whole segment is kept free, including any part beyond the podium. A road without a
      // width counts as 8 m wide, which gives a radius of 4 + 1.5 = 5.5 m.
      return [{ a, b, low: 0, high: ROAD_PASSAGE.heightM, radius: width / 2 + ROAD_PASSAGE.besideRoadM }];
    }),
  );
}
