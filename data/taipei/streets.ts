import { type RiverBridge, taipeiRiverBridges } from '../../app/src/airports/songshan/city/tables';
import {
  boundsOf,
  distance,
  nearestPointOnPolyline,
  offsetPolyline,
  type PlanBounds,
  type PlanPoint,
  type PolygonSet,
  pointInPolygonSet,
  polylineLength,
} from '../../app/src/core/plan';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { type CityRoad, readCityRoads } from '../lib/city-map';
import { isWithin, splitLineAtBounds } from '../lib/core-bounds';
import { cutLineAt, uncoveredPieces } from '../lib/lines';
import { bufferLines, offsetPolygons } from '../lib/offset';
import { roundPoint } from '../lib/plan';
import { classifyRoad } from '../lib/road-classes';
import { indexRings } from '../surroundings/land-use';
import { createJunctionTest, simplifyBetween } from '../surroundings/roads';
import { groundShortBridges, landFlyovers } from './flyovers';
import { bareNumber, CITY_BOUNDS, fromAirport } from './outlines';
import { streetWidth } from './street-widths';

/** Up to how far from the airport a class is drawn; the larger ones are drawn everywhere. */
const REACH_M: Record<string, number | undefined> = {
  parking_aisle: 0,
  driveway: 900,
  alley: 1500,
  service: 1500,
  living_street: 2600,
  residential: 3300,
  unclassified: 3600,
};
/** A street this long reaches twice as far: so the small streets end at no line. */
const LONG_STREET_M = 700;
/** The large streets go on to Nangang, whose station and bridge the scene has. */
const NANGANG: PlanBounds = [4200, 6600, 200, 2400];
const BENDS = { nearM: 1500, nearToleranceM: 0.6, farToleranceM: 2 };
const MIN_REMNANT_M = 12;

/** The streets of the city; none lies on `keptFree`. Pieces that meet share their point exactly. */
export function taipeiStreets(keptFree: PolygonSet): RoadSegment[] {
  const decks = taipeiRiverBridges.filter(({ existing }) => !existing);
  let streets = readCityRoads('RCSS').filter(isDrawn).flatMap(toSegments);
  streets = cutOut(widenDunhua(streets).map(besidePylon), keptFree);
  for (const deck of decks) streets = makeRoomForDeck(streets, deck);
  streets = landFlyovers(groundShortBridges(streets), decks);
  streets.push(...decks.flatMap((deck) => approachesOf(deck, streets)));
  const isJunction = createJunctionTest(streets);
  return streets.map((street) => {
    const tolerance = fromAirport(street.points[0]) < BENDS.nearM ? BENDS.nearToleranceM : BENDS.farToleranceM;
    return {
      ...street,
      points: simplifyBetween(street.points, isJunction, street.bridge ? BENDS.nearToleranceM : tolerance),
    };
  });
}

function isDrawn(road: CityRoad): boolean {
  if (road.level === 'tunnel' || !classifyRoad(road)) return false;
  const reach = REACH_M[road.service ?? ''] ?? REACH_M[road.kind];
  if (reach === undefined) return true;
  const nearest = Math.min(...road.points.map(fromAirport));
  return nearest < reach * Math.min(2, 0.7 + polylineLength(road.points) / LONG_STREET_M);
}

function toSegments(road: CityRoad): RoadSegment[] {
  const { id, name, oneway, service, level, points } = road;
  const areas = road.kind in REACH_M ? [CITY_BOUNDS] : [CITY_BOUNDS, NANGANG];
  // The map forgets that some viaducts are bridges.
  const bridge = level === 'bridge' || (!road.ramp && /高架/.test(name ?? ''));
  return areas
    .flatMap((area) => splitLineAtBounds(points, area).inside)
    .map((piece) => ({
      id: bareNumber(id),
      points: piece,
      highway: classifyRoad(road)!.kind,
      width: streetWidth(road),
      ...(name && { name }),
      ...(oneway && { oneway: 'yes' }),
      ...(service && { service }),
      ...(bridge && { bridge }),
    }));
}

/** The map draws the boulevard before the airport with two to four lines. It has three carriageways, by eye so far apart. */
const DUNHUA = { name: '敦化北路', fromZ: 960, toZ: 2420, stepM: 146, apartM: 22, widthM: 12 };

function widenDunhua(streets: readonly RoadSegment[]): RoadSegment[] {
  const isBoulevard = ({ name, bridge }: RoadSegment) => name === DUNHUA.name && !bridge;
  const mapped = streets.filter(isBoulevard);
  const middle: PlanPoint[] = [];
  for (let z = DUNHUA.fromZ; z <= DUNHUA.toZ; z += DUNHUA.stepM) {
    const xs = mapped.flatMap(({ points }) =>
      uncoveredPieces(points, (point) => Math.abs(point[1] - z) > 1).map(([[x]]) => x),
    );
    if (xs.length > 1) middle.push([(Math.min(...xs) + Math.max(...xs)) / 2, z]);
  }
  const carriageways = [-1, 0, 1].map((side) => ({
    name: DUNHUA.name,
    highway: 'secondary',
    width: DUNHUA.widthM,
    points: middle.map(([x, z]) => roundPoint([x + side * DUNHUA.apartM, z])),
  }));
  const isRedrawn = ([, z]: PlanPoint) => z > DUNHUA.fromZ && z < DUNHUA.toZ;
  // What is left of a mapped line ends where the nearest carriageway begins, so that one can drive on.
  const ends = carriageways.flatMap(({ points }) => [points[0], points.at(-1)!]);
  const joined = (point: PlanPoint): PlanPoint => {
    const [nearest] = ends.toSorted((a, b) => distance(a, point) - distance(b, point));
    return distance(nearest, point) < DUNHUA.apartM / 2 ? nearest : point;
  };
  const rest = mapped.flatMap((street) =>
    uncoveredPieces(street.points, isRedrawn).map((points) => ({
      ...street,
      points: [joined(points[0]), ...points.slice(1, -1), joined(points.at(-1)!)],
    })),
  );
  return [...streets.filter((street) => !isBoulevard(street)), ...rest, ...carriageways];
}

/** The map draws both carriageways of this bridge east of its pylon. Its stays reach down to 10 m from the middle. */
const PYLON_BRIDGE = { name: '大直橋', apartM: 12.8, widthM: 7, leadInM: 60 };
const pylonBridge = taipeiRiverBridges.find(({ name }) => name === PYLON_BRIDGE.name)!;

/** Lays a carriageway to the right of the pylon, as it drives. Its ends stay where other streets meet them. */
function besidePylon(street: RoadSegment): RoadSegment {
  const { points, name, bridge } = street;
  const length = polylineLength(pylonBridge.points);
  if (!bridge || name !== PYLON_BRIDGE.name || polylineLength(points) < length) return street;
  const isAlong = nearestPointOnPolyline(pylonBridge.points, points[0]).along < length / 2;
  const ahead = isAlong ? pylonBridge.points : pylonBridge.points.toReversed();
  const [, rest] = cutLineAt(ahead, PYLON_BRIDGE.leadInM);
  const [beside] = cutLineAt(offsetPolyline(rest, PYLON_BRIDGE.apartM / 2), length - 2 * PYLON_BRIDGE.leadInM);
  return { ...street, width: PYLON_BRIDGE.widthM, points: [points[0], ...beside.map(roundPoint), points.at(-1)!] };
}

function cutOut(streets: readonly RoadSegment[], areas: PolygonSet, isCut = (_: RoadSegment) => true): RoadSegment[] {
  const index = indexRings(areas.map(([outline]) => outline));
  return streets.flatMap((street) => {
    const [minX, maxX, minZ, maxZ] = boundsOf(street.points);
    const near = index.search(minX, minZ, maxX, maxZ).map((found) => areas[found]);
    if (near.length === 0 || !isCut(street)) return [street];
    const pieces = uncoveredPieces(street.points, (point) => pointInPolygonSet(near, ...point));
    const isWhole = pieces.length === 1 && String(pieces[0]) === String(street.points);
    return pieces
      .filter((points) => isWhole || polylineLength(points) > MIN_REMNANT_M)
      .map((points) => ({ ...street, points }));
  });
}

/** Takes away the mapped carriageways of a bridge whose deck the scene lays itself; streets that cross it stay. */
function makeRoomForDeck(streets: readonly RoadSegment[], { points, width, water }: RiverBridge): RoadSegment[] {
  const corridor = bufferLines([{ points, width: 2 * width }]);
  const area = boundsOf(offsetPolygons(corridor, 300)[0][0]);
  const runsAlong = (street: RoadSegment) => {
    if (!street.points.some((point) => isWithin(point, area)) && !street.bridge) return false;
    const inside = uncoveredPieces(street.points, (point) => !pointInPolygonSet([corridor[0]], ...point));
    const alongs = inside.flat().map((point) => nearestPointOnPolyline(points, point).along);
    const covered = Math.max(...alongs) - Math.min(...alongs);
    const length = inside.reduce((sum, piece) => sum + polylineLength(piece), 0);
    return (
      covered > 0.85 * length &&
      (street.bridge === true || water.some((bank) => nearestPointOnPolyline(street.points, bank).distance < width))
    );
  };
  return cutOut(streets, corridor, runsAlong);
}

/** Where no mapped street reaches the end of a deck, an estimated one leads there from the nearest. */
function approachesOf({ points, width }: RiverBridge, streets: readonly RoadSegment[]): RoadSegment[] {
  const ground = streets.filter(({ bridge }) => !bridge);
  return [points[0], points.at(-1)!].flatMap((end) => {
    const nearest = ground
      .map((street) => nearestPointOnPolyline(street.points, end))
      .reduce((best, found) => (found.distance < best.distance ? found : best));
    if (nearest.distance < width / 2 + 2) return [];
    return [{ points: [roundPoint(end), roundPoint(nearest.point)], highway: 'service', width: Math.min(width, 12) }];
  });
}
