import { type RiverBridge, taipeiRiverBridges } from '../../app/src/airports/songshan/city/tables';
import {
  boundsOf,
  distance,
  nearestPointOnPolyline,
  offsetPolyline,
  type PlanBounds,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  pointInPolygonSet,
  polylineLength,
} from '../../app/src/core/plan';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { type CityRoad, readCityRoads } from '../lib/city-map';
import { isWithin, splitLineAtBounds } from '../lib/core-bounds';
import { coveredPieces, cutLineAt, uncoveredPieces } from '../lib/lines';
import { bufferLines, offsetPolygons } from '../lib/offset';
import { roundPoint } from '../lib/plan';
import { classifyRoad } from '../lib/road-classes';
import { indexRings } from '../surroundings/land-use';
import { createJunctionTest, simplifyBetween } from '../surroundings/roads';
import { addFlyoverRamps, lowerShortBridges } from './flyovers';
import { CITY_BOUNDS, distanceFromAirport, osmNumberOf } from './outlines';
import { streetWidth } from './street-widths';

/** Maximum distance from the airport at which a road of each class is drawn. Larger roads are drawn everywhere. */
const MAX_DISTANCE_M: Record<string, number | undefined> = {
  parking_aisle: 0,
  driveway: 900,
  alley: 1500,
  service: 1500,
  living_street: 2600,
  residential: 3300,
  unclassified: 3600,
};
/**
 * `MAX_DISTANCE_M` is multiplied by a factor that grows with a street's length: 0.7 for very short streets, 1.7 for
 * streets of this length, and at most 2. So the small streets do not all end at the same distance from the airport.
 */
const LONG_STREET_M = 700;
/** Large roads are also drawn in Nangang, where the scene has a station and a bridge. */
const NANGANG: PlanBounds = [4200, 6600, 200, 2400];
const SIMPLIFICATION = { nearM: 1500, nearToleranceM: 0.6, farToleranceM: 2 };
const MIN_REMNANT_M = 12;

/**
 * The streets of the city, cut off where they would enter `reservedAreas`. Streets that meet share exactly the same
 * point.
 */
export function taipeiStreets(reservedAreas: PolygonSet): RoadSegment[] {
  const bridgesToBuild = taipeiRiverBridges.filter(({ existing: hasMappedDeck }) => !hasMappedDeck);
  let streets = readCityRoads('RCSS').filter(shouldDraw).flatMap(toSegments);
  streets = cutAtAreas(redrawDunhua(streets).map(routeBesidePylon), reservedAreas);
  for (const deck of bridgesToBuild) streets = removeStreetsReplacedByBridge(streets, deck);
  streets = addFlyoverRamps(lowerShortBridges(streets), bridgesToBuild);
  streets.push(...bridgesToBuild.flatMap((deck) => createDeckApproaches(deck, streets)));
  const isJunction = createJunctionTest(streets);
  return streets.map((street) => {
    const tolerance =
      distanceFromAirport(street.points[0]) < SIMPLIFICATION.nearM
        ? SIMPLIFICATION.nearToleranceM
        : SIMPLIFICATION.farToleranceM;
    return {
      ...street,
      points: simplifyBetween(street.points, isJunction, street.bridge ? SIMPLIFICATION.nearToleranceM : tolerance),
    };
  });
}

function shouldDraw(road: CityRoad): boolean {
  if (road.level === 'tunnel' || !classifyRoad(road)) return false;
  const baseDistance = MAX_DISTANCE_M[road.service ?? ''] ?? MAX_DISTANCE_M[road.kind];
  if (baseDistance === undefined) return true;
  const lengthFactor = Math.min(2, 0.7 + polylineLength(road.points) / LONG_STREET_M);
  const nearest = Math.min(...road.points.map(distanceFromAirport));
  return nearest < baseDistance * lengthFactor;
}

function toSegments(road: CityRoad): RoadSegment[] {
  const { id, name, oneway, service, level, points } = road;
  const isDrawnOnlyNearAirport = road.kind in MAX_DISTANCE_M;
  const areas = isDrawnOnlyNearAirport ? [CITY_BOUNDS] : [CITY_BOUNDS, NANGANG];
  // Some viaducts are not marked as bridges in the map.
  const bridge = level === 'bridge' || (!road.ramp && /高架/.test(name ?? ''));
  return areas
    .flatMap((area) => splitLineAtBounds(points, area).inside)
    .map((piece) => ({
      id: osmNumberOf(id),
      points: piece,
      highway: classifyRoad(road)!.kind,
      width: streetWidth(road),
      ...(name && { name }),
      ...(oneway && { oneway: 'yes' }),
      ...(service && { service }),
      ...(bridge && { bridge }),
    }));
}

/**
 * The boulevard in front of the airport has three carriageways. The map shows between two and four lines there, so all
 * are redrawn, with estimated distances between them.
 */
const DUNHUA = { name: '敦化北路', fromZ: 960, toZ: 2420, stepM: 146, spacingM: 22, widthM: 12 };

function redrawDunhua(streets: readonly RoadSegment[]): RoadSegment[] {
  const isBoulevard = ({ name, bridge }: RoadSegment) => name === DUNHUA.name && !bridge;
  const mapped = streets.filter(isBoulevard);
  const centreLine: PlanPoint[] = [];
  for (let z = DUNHUA.fromZ; z <= DUNHUA.toZ; z += DUNHUA.stepM) {
    const carriagewaysX = mapped.flatMap(({ points }) => findCrossingsX(points, z));
    if (carriagewaysX.length < 2) continue;
    const middleX = (Math.min(...carriagewaysX) + Math.max(...carriagewaysX)) / 2;
    centreLine.push([middleX, z]);
  }
  const carriageways = [-1, 0, 1].map((side) => ({
    name: DUNHUA.name,
    highway: 'secondary',
    width: DUNHUA.widthM,
    points: centreLine.map(([x, z]) => roundPoint([x + side * DUNHUA.spacingM, z])),
  }));
  const isInRedrawnStretch = ([, z]: PlanPoint) => z > DUNHUA.fromZ && z < DUNHUA.toZ;
  // Where a mapped line is cut off, it must meet the nearest of the new carriageways, so that cars can continue.
  const carriagewayEnds = carriageways.flatMap(({ points }) => [points[0], points.at(-1)!]);
  const snapToCarriageway = (point: PlanPoint): PlanPoint => {
    const [nearest] = carriagewayEnds.toSorted((a, b) => distance(a, point) - distance(b, point));
    return distance(nearest, point) < DUNHUA.spacingM / 2 ? nearest : point;
  };
  const remaining = mapped.flatMap((street) =>
    uncoveredPieces(street.points, isInRedrawnStretch).map((points) => ({
      ...street,
      points: [snapToCarriageway(points[0]), ...points.slice(1, -1), snapToCarriageway(points.at(-1)!)],
    })),
  );
  return [...streets.filter((street) => !isBoulevard(street)), ...remaining, ...carriageways];
}

/** Returns x of each place where a street passes `crossedZ`, exact to 1 m. */
function findCrossingsX(street: Polyline, crossedZ: number): number[] {
  const piecesAtCrossings = coveredPieces(street, ([, z]) => Math.abs(z - crossedZ) <= 1);
  return piecesAtCrossings.map(([firstPoint]) => firstPoint[0]);
}

/**
 * The map shows both carriageways of this bridge east of its pylon. They belong on both sides of the pylon, but within
 * the stay cables, which end 10 m from the centre line.
 */
const PYLON_BRIDGE = { name: '大直橋', spacingM: 12.8, widthM: 7, leadInM: 60 };
const PYLON_BRIDGE_LINE = taipeiRiverBridges.find(({ name }) => name === PYLON_BRIDGE.name)!.points;

/**
 * Moves a carriageway of this bridge to the right of the pylon, as seen in its driving direction. Its ends stay
 * connected to the streets.
 */
function routeBesidePylon(street: RoadSegment): RoadSegment {
  const { points, name, bridge } = street;
  const length = polylineLength(PYLON_BRIDGE_LINE);
  if (!bridge || name !== PYLON_BRIDGE.name || polylineLength(points) < length) return street;
  const startsAtBridgeStart = nearestPointOnPolyline(PYLON_BRIDGE_LINE, points[0]).along < length / 2;
  const centreLine = startsAtBridgeStart ? PYLON_BRIDGE_LINE : PYLON_BRIDGE_LINE.toReversed();
  // The carriageway is parallel to the centre line, except on the first and the last `leadInM` metres of the bridge,
  // which connect it with the streets.
  const lengthBesidePylon = length - 2 * PYLON_BRIDGE.leadInM;
  const [, centreLineAfterLeadIn] = cutLineAt(centreLine, PYLON_BRIDGE.leadInM);
  const rightOfPylon = offsetPolyline(centreLineAfterLeadIn, PYLON_BRIDGE.spacingM / 2);
  const [carriageway] = cutLineAt(rightOfPylon, lengthBesidePylon);
  return { ...street, width: PYLON_BRIDGE.widthM, points: [points[0], ...carriageway.map(roundPoint), points.at(-1)!] };
}

/** Removes the parts of streets that lie in these areas, and short remnants beside them. */
function cutAtAreas(
  streets: readonly RoadSegment[],
  areas: PolygonSet,
  shouldCut = (_: RoadSegment) => true,
): RoadSegment[] {
  const areaSearch = indexRings(areas.map(([outline]) => outline));
  return streets.flatMap((street) => {
    const [minX, maxX, minZ, maxZ] = boundsOf(street.points);
    const nearbyAreas = areaSearch.search(minX, minZ, maxX, maxZ).map((index) => areas[index]);
    if (nearbyAreas.length === 0 || !shouldCut(street)) return [street];
    const remainingPieces = uncoveredPieces(street.points, (point) => pointInPolygonSet(nearbyAreas, ...point));
    const isUncut = remainingPieces.length === 1 && String(remainingPieces[0]) === String(street.points);
    return remainingPieces
      .filter((points) => isUncut || polylineLength(points) > MIN_REMNANT_M)
      .map((points) => ({ ...street, points }));
  });
}

const DECK_SURROUNDINGS_M = 300;
// Streets that only cross a deck advance along it by less than this share of their length on it.
const MIN_PROGRESS_SHARE = 0.85;

/** Removes the mapped carriageways of a bridge whose deck the scene builds itself. Streets that cross below it stay. */
function removeStreetsReplacedByBridge(
  streets: readonly RoadSegment[],
  { points: bridgeLine, width: bridgeWidth, water: banks }: RiverBridge,
): RoadSegment[] {
  const deckArea = bufferLines([{ points: bridgeLine, width: 2 * bridgeWidth }]);
  const surroundings = boundsOf(offsetPolygons(deckArea, DECK_SURROUNDINGS_M)[0][0]);
  const isNearDeck = (street: RoadSegment) => street.points.some((point) => isWithin(point, surroundings));
  const reachesRiver = (street: RoadSegment) =>
    banks.some((bank) => nearestPointOnPolyline(street.points, bank).distance < bridgeWidth);
  function runsAlongDeck(street: RoadSegment): boolean {
    const piecesOnDeck = coveredPieces(street.points, (point) => pointInPolygonSet([deckArea[0]], ...point));
    const lengthOnDeck = piecesOnDeck.reduce((sum, piece) => sum + polylineLength(piece), 0);
    const positionsAlongDeck = piecesOnDeck.flat().map((point) => nearestPointOnPolyline(bridgeLine, point).along);
    const progressAlongDeck = Math.max(...positionsAlongDeck) - Math.min(...positionsAlongDeck);
    return progressAlongDeck > MIN_PROGRESS_SHARE * lengthOnDeck;
  }
  function isCarriagewayOfBridge(street: RoadSegment): boolean {
    if (street.bridge) return runsAlongDeck(street);
    // Some carriageways of the bridge are not marked as bridges in the map, but they reach the river.
    return isNearDeck(street) && reachesRiver(street) && runsAlongDeck(street);
  }
  return cutAtAreas(streets, deckArea, isCarriagewayOfBridge);
}

/** Adds an estimated street from the end of a deck to the nearest mapped street, if none reaches the deck. */
function createDeckApproaches({ points, width }: RiverBridge, streets: readonly RoadSegment[]): RoadSegment[] {
  const groundStreets = streets.filter(({ bridge }) => !bridge);
  return [points[0], points.at(-1)!].flatMap((deckEnd) => {
    const nearest = groundStreets
      .map((street) => nearestPointOnPolyline(street.points, deckEnd))
      .reduce((best, candidate) => (candidate.distance < best.distance ? candidate : best));
    const isConnected = nearest.distance < width / 2 + 2;
    if (isConnected) return [];
    const approach = [roundPoint(deckEnd), roundPoint(nearest.point)];
    return [{ points: approach, highway: 'service', width: Math.min(width, 12) }];
  });
}
