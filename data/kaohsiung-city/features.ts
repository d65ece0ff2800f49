import {
  centroid,
  distance,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
  polylineLength,
  signedArea,
} from '../../app/src/core/plan';
import type { ContextFeature } from '../../app/src/scene/blocks/buildings/context-landmarks';
import { readKaohsiungRoads } from '../airports/kaohsiung/roads';
import { cityRecordPath, readCityBuildings, readCityLand, readCityTracks } from '../lib/city-map';
import { bufferLines, intersectPolygons, subtractPolygons } from '../lib/offset';
import { once } from '../lib/once';
import { round2 } from '../lib/plan';
import { lotCorners } from '../surroundings/obstacles';
import { bendStreetsAroundObstacles, type MetroStrip } from '../surroundings/street-courses';
import { fitStreetsBetweenHouses } from '../surroundings/street-room';
import { ICAO } from './extent';
import { chooseCityRoads } from './roads';
import { findLandmarkOutline, mapPageOf } from './sites';

const ACCURACY = '位置與輪廓依開放地圖；高度與外觀為估計。';

const STADIUM = {
  id: 'w199139767',
  pitchAt: [-5740, -14053] as PlanPoint,
  maxPitchDistanceM: 520,
  maxRoadDistanceM: 780,
  minRoadWidthM: 6,
  vergeM: 1,
};
const GANGSHAN = { airfield: [-9000, -22_800] as PlanPoint, reachM: 600, runwayWidthM: 45, mainRunway: 'w31963542' };
/** The halls of Zuoying station. */
const ZUOYING = {
  acrossTracksRad: 0.82, // direction across the tracks, in radians
  strips: 15, // number of roof strips, which are parallel to the tracks
  reachM: 400, // longer than the halls
  portalShares: [0.1, 0.9], // where the opening for the tracks begins and ends, as shares of the wall's length
  // A wall has an opening if it is longer than `minPortalM`, and runs across the tracks for this share of its length.
  minPortalM: 20,
  minShareAcross: 0.9,
};

// Heights in metres, estimated by eye.
// biome-ignore format: one building a line
const PLACES: readonly [mapId: string, kind: string, height: number, id: string | null, name: string][] = [
  [STADIUM.id, 'world-games-stadium', 33, 'KHH-WORLD-GAMES-STADIUM', '高雄國家體育場（世運主場館）'],
  ['w111991261', 'hsr-hall', 30, 'KHH-ZUOYING-HSR', '高鐵左營站'],
  ['w303296097', 'tra-hall', 24, 'KHH-ZUOYING-TRA', '臺鐵新左營站'],
  ['w150730925', 'gangshan-station', 12, 'KHH-GANGSHAN-STATION', '岡山車站'],
  ['w87243043', 'gallery', 20, 'KHH-FINE-ARTS', '高雄市立美術館'],
  ['w203122000', 'museum', 14, 'KHH-HISTORY-MUSEUM', '高雄市立歷史博物館'],
  ['w205750112', 'museum', 30, 'KHH-SCIENCE-MUSEUM', '國立科學工藝博物館'],
  ['w205750125', 'museum', 14, null, '國立科學工藝博物館南館'],
];

/**
 * Creates the feature of a road or runway. `ContextFeature` has no field for its width, so this is stored as `height`.
 */
const createLineFeature = ({
  kind,
  id,
  name,
  width,
  points,
}: {
  kind: 'road' | 'mapped-runway';
  id: string;
  name: string;
  width: number;
  points: Polyline;
}): ContextFeature => ({ kind, id, name, height: width, points });

export const isRoadOrRunway = ({ kind }: ContextFeature): boolean => kind === 'road' || kind === 'mapped-runway';

/**
 * Returns what has no model of its own, but is drawn in more detail than the city's plain white blocks: some buildings,
 * the sports pitches and roads around the stadium, and Gangshan's runways.
 */
export const planCityFeatures = once((): ContextFeature[] => {
  const middle = centroid(findLandmarkOutline(STADIUM.id).points);
  const pitches = readCityLand(ICAO).filter(
    ({ use, points }) => use === 'pitch' && distance(centroid(points), middle) < STADIUM.maxPitchDistanceM,
  );
  const inStadium = pitches.filter(({ points }) => pointInPolygon(points, ...STADIUM.pitchAt));
  const pitch = inStadium.toSorted((a, b) => Math.abs(signedArea(a.points)) - Math.abs(signedArea(b.points)))[0];
  if (!pitch) throw new Error(`data/records/${cityRecordPath(ICAO, 'land.pack')} has lost the stadium's pitch`);

  const places = PLACES.map(([mapId, kind, height, id, name]): ContextFeature => {
    const { points } = findLandmarkOutline(mapId);
    return {
      kind,
      id: mapId,
      name,
      height,
      ...(id && { place: { id, name, height, accuracy: ACCURACY, source_url: mapPageOf(mapId) } }),
      points,
      ...(mapId === STADIUM.id && { pitch: pitch.points }),
      ...(kind.endsWith('-hall') && describeStationHall(points)),
    };
  });
  const fields = pitches
    .filter((field) => !inStadium.includes(field))
    .map(({ name = '運動場', points }, i) => ({
      kind: 'field',
      id: `stadium-field-${i + 1}`,
      name,
      height: 0,
      surface: 'grass',
      points: subtractStreets(points),
    }));
  return [...places, ...fields, ...listGangshanRunways(), ...planStadiumRoads(middle)];
});

/** Returns the part of a field that is free of streets, which are drawn wider than they are mapped. */
function subtractStreets(field: Polyline): Polyline {
  const nearbyStreets = readKaohsiungRoads().filter(
    ({ points, level }) => !level && points.some((point) => distance(point, field[0]) < STADIUM.maxRoadDistanceM),
  );
  const streets = bufferLines(
    nearbyStreets.map(({ points, width }) => ({
      points,
      width: Math.max(width, STADIUM.minRoadWidthM) + STADIUM.vergeM,
    })),
  );
  const remaining = subtractPolygons([[field]], streets).map(([outline]) => outline);
  return remaining.sort((a, b) => Math.abs(signedArea(b)) - Math.abs(signedArea(a)))[0];
}

/** Describes a station hall with openings where the tracks pass through, and a roof in strips parallel to them. */
function describeStationHall(outline: Polyline): Pick<ContextFeature, 'crossAxis' | 'portals' | 'strips'> {
  const { acrossTracksRad } = ZUOYING;
  const acrossTracks: PlanPoint = [Math.cos(acrossTracksRad), Math.sin(acrossTracksRad)];
  const middle = centroid(outline);
  const offsetsAcrossTracks = outline.map(
    ([x, z]) => (x - middle[0]) * acrossTracks[0] + (z - middle[1]) * acrossTracks[1],
  );
  return {
    crossAxis: acrossTracksRad,
    portals: findPortals(outline, offsetsAcrossTracks),
    strips: splitIntoRoofStrips(outline, middle, acrossTracks, offsetsAcrossTracks),
  };
}

/**
 * Returns the openings for the tracks, one in each end wall. End walls are the long ones at right angles to the tracks.
 * `offsetsAcrossTracks` are the corners' distances from the hall's middle, measured across the tracks.
 */
function findPortals(outline: Polyline, offsetsAcrossTracks: readonly number[]): ContextFeature['portals'] {
  const [fromShare, toShare] = ZUOYING.portalShares;
  return outline.flatMap((corner, wallIndex) => {
    const nextCorner = (wallIndex + 1) % outline.length;
    const length = distance(corner, outline[nextCorner]);
    const widthAcrossTracks = Math.abs(offsetsAcrossTracks[nextCorner] - offsetsAcrossTracks[wallIndex]);
    const isEndWall = length > ZUOYING.minPortalM && widthAcrossTracks > ZUOYING.minShareAcross * length;
    return isEndWall ? [[wallIndex, fromShare, toShare] as const] : [];
  });
}

/** Cuts the outline of a hall into strips of equal width that run along the tracks. */
function splitIntoRoofStrips(
  outline: Polyline,
  middle: PlanPoint,
  acrossTracks: PlanPoint,
  offsetsAcrossTracks: readonly number[],
): Polyline[] {
  const firstOffset = Math.min(...offsetsAcrossTracks);
  const stripWidth = (Math.max(...offsetsAcrossTracks) - firstOffset) / ZUOYING.strips;
  return Array.from({ length: ZUOYING.strips }, (_, strip) => {
    const offset = firstOffset + (strip + 0.5) * stripWidth;
    const center: PlanPoint = [middle[0] + acrossTracks[0] * offset, middle[1] + acrossTracks[1] * offset];
    const band = lotCorners({ center, along: acrossTracks, width: stripWidth, depth: ZUOYING.reachM });
    return intersectPolygons([[outline]], [[band]]).map(([piece]) => piece);
  }).flat();
}

/**
 * Returns the runways of Gangshan's airfield. The map records have no ids for runways, so the longer one gets its known
 * OpenStreetMap id from `GANGSHAN`, and the others are numbered.
 */
function listGangshanRunways(): ContextFeature[] {
  return readCityTracks(ICAO)
    .filter(
      ({ kind, points }) =>
        kind === 'runway' && distance(centroid([points[0], points.at(-1)!]), GANGSHAN.airfield) < GANGSHAN.reachM,
    )
    .sort((a, b) => polylineLength(b.points) - polylineLength(a.points))
    .map(({ points }, i) =>
      createLineFeature({
        kind: 'mapped-runway',
        id: i === 0 ? GANGSHAN.mainRunway : `gangshan-runway-${i + 1}`,
        name: '岡山機場跑道',
        width: GANGSHAN.runwayWidthM,
        points: [points[0], points.at(-1)!],
      }),
    );
}

/** Returns the small roads around the stadium. `chooseCityRoads` leaves them out at this distance from the airport. */
function planStadiumRoads(middle: PlanPoint): ContextFeature[] {
  const { roads, smallBridges } = chooseCityRoads();
  const cityRoads = [...roads, ...smallBridges];
  const cityWays = new Set(cityRoads.map(({ way }) => way));
  const isNearStadium = ({ points }: { points: Polyline }) =>
    points.every((point) => distance(point, middle) < STADIUM.maxRoadDistanceM);
  const streets = readKaohsiungRoads()
    .filter((road) => !cityWays.has(road.way) && !road.service && !road.level && isNearStadium(road))
    .map(({ way, name = '', width, points }) => ({
      id: `w${way}`,
      name,
      width: Math.max(width, STADIUM.minRoadWidthM),
      points,
    }));

  const houses = readCityBuildings(ICAO).filter(isNearStadium);
  const cityRoadPoints = new Set(cityRoads.flatMap(({ points }) => points.map(String)));
  const isOnCityRoad = (point: PlanPoint) => cityRoadPoints.has(String(point));
  const noMetro: MetroStrip[] = [];
  const bentStreets = bendStreetsAroundObstacles(streets, houses, noMetro, isOnCityRoad);
  return fitStreetsBetweenHouses(bentStreets, houses).map(({ id, name = '', width = 0, points }) =>
    createLineFeature({ kind: 'road', id: String(id), name, width: round2(width), points }),
  );
}
