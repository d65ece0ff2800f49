import { CIVIC_SQUARE_PARK_ID, civicSquares } from '../../../app/src/airports/songshan/city/tables';
import type { SongshanData } from '../../../app/src/airports/songshan/scene-data';
import {
  type PolygonSet,
  type Polyline,
  pointInPolygon,
  signedArea,
  withoutClosingPoint,
} from '../../../app/src/core/plan';
import type { AirportSceneData } from '../../../app/src/scene/contracts/scene-data';
import { projectorOf } from '../../frames';
import { cityRecordPath } from '../../lib/city-map';
import { sourceLinks } from '../../lib/credits';
import { idFromCentre } from '../../lib/map-ids';
import { bufferLines, intersectPolygons, offsetPolygons, subtractPolygons } from '../../lib/offset';
import { roundPoint, simplifyRing } from '../../lib/plan';
import { createHeightLookup } from '../../lib/terrain';
import { readLand } from '../../surroundings/land-use';
import { bendStreetsAroundObstacles } from '../../surroundings/street-courses';
import { fitStreetsBetweenHouses } from '../../surroundings/street-room';
import { ALLEY_TOWER_SITE, CITY_CONTEXT_NOTE, OFFICE_TOWER_SITES, taipeiBuildings } from '../../taipei/buildings';
import { lowerHousesUnderFlyovers } from '../../taipei/flyovers';
import { findMetroObstacles, metroStreetLevelOutlines } from '../../taipei/metro-feet';
import { CITY_BOUNDS } from '../../taipei/outlines';
import { cityRivers, dadaochengPaths } from '../../taipei/rivers';
import { taipeiSkylineRecords } from '../../taipei/skyline';
import { taipeiStreets } from '../../taipei/streets';
import { sampleMetroViaducts, taipeiTerrain } from '../../taipei/terrain';
import { selectBuildingsBlockingRoads } from '../named-buildings';
import { splitAtHoles } from '../pavements';
import { subtractWater } from '../rivers';
import { TERRAIN_SOURCE } from '../sources';
import { forecourtSurfaces } from './landside';

const ROAD_MARGIN_M = 2; // streets end this far before an area that is closed to cars, because their ends are rounded

/** Adds Taipei to the airport's data. */
export function addTaipei(airport: AirportSceneData): SongshanData {
  const { meta, features, taxiways, sources } = airport;
  const water = cityRivers();
  const runways = features.flatMap(({ kind, points = [], width = 0 }) =>
    kind === 'runway' ? [{ points, width }] : [],
  );
  const closedToCars: PolygonSet = offsetPolygons(
    [...bufferLines([...taxiways, ...runways, ALLEY_TOWER_SITE]), ...forecourtSurfaces()],
    ROAD_MARGIN_M,
  );
  const citySources = sourceLinks(
    ...['buildings.pack', 'surveyed-buildings.pack'].map((layer) => cityRecordPath('RCSS', layer)),
  );
  const streets = taipeiStreets(closedToCars);
  // Buildings on the airport's grounds are left out here, because they are already among the airport's features.
  const context = lowerHousesUnderFlyovers(
    taipeiBuildings([...water, [meta.airport_boundary.points], ...forecourtSurfaces()], streets),
    streets,
  );
  return {
    ...airport,
    meta: { ...meta, bounds: CITY_BOUNDS },
    sources: [...new Map([...sources, ...citySources, TERRAIN_SOURCE].map((link) => [link.title, link])).values()],
    roads: fitStreetsBetweenHouses(
      bendStreetsAroundObstacles(streets, context, findMetroObstacles()),
      [...context, ...selectBuildingsBlockingRoads(features)],
      metroStreetLevelOutlines(),
    ),
    context,
    city_context_note: CITY_CONTEXT_NOTE,
    city_parks: findParkLawns(),
    city_landmarks: taipeiSkylineRecords(),
    terrainElevation: taipeiTerrain(),
    waterSurface: water,
    terrainSurface: subtractWater(water, CITY_BOUNDS),
    waterfront_paths: dadaochengPaths(),
    roadLightingTracks: sampleMetroViaducts(),
  };
}

const MIN_PARK_M2 = 1500;
const MIN_LAWN_M2 = 300; // smaller pieces, which remain beside paving or a tower, are left out
const PARK_TOLERANCE_M = 2;
const HIGHEST_PARK_M = 35; // above sea level
/** The square in front of the city hall. Its lawns have a fixed id, because the app can replace them by a 3D model. */
const CIVIC_SQUARE = { id: CIVIC_SQUARE_PARK_ID, place: projectorOf('RCSS')([121.5628, 25.0374]) };

/**
 * Returns the lawns of all parks on flat ground, with the id of their park. A lawn is flat between its corners, so it
 * would float above a hill.
 */
function findParkLawns(): { id: string; points: Polyline }[] {
  const heightAt = createHeightLookup('RCSS');
  const occupied: PolygonSet = [
    ...civicSquares.flatMap((square) => square.paving),
    ...OFFICE_TOWER_SITES.map((plot) => [plot]),
  ];
  const lawns = readLand('RCSS')
    .filter(({ detail, area }) => detail === 'park' && area > MIN_PARK_M2)
    .flatMap(({ rings: [outline] }) => {
      const points = simplifyRing(withoutClosingPoint(outline), PARK_TOLERANCE_M)?.map(roundPoint);
      if (!points || points.some((point) => heightAt(point) > HIGHEST_PARK_M)) return [];
      const id = pointInPolygon(points, ...CIVIC_SQUARE.place) ? CIVIC_SQUARE.id : idFromCentre(outline);
      return cutLawns(points, occupied).map((lawn) => ({ id, points: lawn }));
    });
  if (!lawns.some(({ id }) => id === CIVIC_SQUARE.id)) throw new Error('The map has lost the civic square of Taipei');
  return lawns;
}

/** Cuts paving and the sites of new towers out of a park. Returns the remaining lawns. */
function cutLawns(park: Polyline, occupied: PolygonSet): Polyline[] {
  const isPartlyOccupied = intersectPolygons([[park]], occupied).length > 0;
  const lawns = isPartlyOccupied ? splitAtHoles(subtractPolygons([[park]], occupied)) : [park];
  return lawns.filter((lawn) => Math.abs(signedArea(lawn)) > MIN_LAWN_M2);
}
