import { planExitRoad, planUphillRoad } from '../../../app/src/airports/taichung/forecourt/elevated-course';
import { layoutForecourt } from '../../../app/src/airports/taichung/forecourt/outlines';
import { planEntrancePlatform } from '../../../app/src/airports/taichung/forecourt/platform';
import { planParkingLane } from '../../../app/src/airports/taichung/forecourt/ramps';
import { CONNECTION, findNearestRoad } from '../../../app/src/airports/taichung/frontage/contacts';
import { createStreetLine, type FrontageGeometry } from '../../../app/src/airports/taichung/frontage/street';
import { toPlanPoint } from '../../../app/src/airports/taichung/sheets';
import type { TaichungLandsideRecord } from '../../../app/src/airports/taichung/surroundings/data';
import {
  boundsOf,
  evenlySpaced,
  meanPoint,
  nearestPointOnPolyline,
  type PlanBounds,
  type PolygonSet,
  type Polyline,
  polylineLength,
  signedArea,
} from '../../../app/src/core/plan';
import { TERMINAL_APPEARANCE, terminalsToScene } from '../../airports/taichung/terminal-appearance';
import { isWithin } from '../../lib/core-bounds';
import { digestOf } from '../../lib/digest';
import {
  bufferLines,
  closeGaps,
  intersectPolygons,
  offsetPolygons,
  subtractPolygons,
  unionPolygons,
} from '../../lib/offset';
import { closeRings, round2, roundPoint, simplifyPolygons } from '../../lib/plan';
import { rectangle } from '../land-and-water';
import { CORE_BOUNDS } from './extent';
import { fitRectangle } from './facilities';
import { cutAlongTerrainTriangles } from './lattice';
import type { MappedRoad } from './roads';
import { carriagewayShiftAt, isAisle, isTerminalStreet, type StreetRoads } from './street-roads';

// In metres, all estimated, because the map has only centre lines.
const SMOOTHING = { stepM: 4, reachM: 3, maxM: 1.5 };
const SIDEWALK_M = 2.5;
const KERB_RADIUS_M = 2;
const MEDIAN = { maxWidthM: 12, narrowestM: 0.8 };
const LOTS = { joinWithinM: 18, besideAisleM: 8, smallestM2: 60 };
const TOLERANCE_M = 0.03;
/**
 * Paved areas below the elevated road and around the annex, in the terminals' own coordinates: metres along and across
 * the building.
 */
const PLAZA: PlanBounds[] = [
  [-305, 231, 26, 42],
  [120, 174, -30, 42],
];
const ON_GROUND_M = 0.3;

/**
 * Plans the street in front of the terminals. `geometry` contains its surfaces, which write-tables.ts writes into the
 * scene's code. `landside` goes into the surroundings file.
 */
export function planFrontage(roads: StreetRoads) {
  const { detailedRoads } = roads;
  const street = detailedRoads.filter(isTerminalStreet);
  const smoothStreet = street.map((road) => ({ ...road, points: smoothRoad(road) }));
  const terminal = outlineTerminalRoads(street);
  const { pavement, median, sidewalks, forecourtPaving, parking } = outlineSurfaces(roads, smoothStreet, terminal);

  const geometry: FrontageGeometry = {
    source_sha256: digestOf(detailedRoads),
    status: 'bounded-source-rounding-and-shared-frontage',
    max_centerline_deviation_m: SMOOTHING.maxM,
    render_roads: smoothStreet.map(({ id, points }) => ({ id, points })),
    pavement: simplifyAndClose(cutAlongTerrainOutsideCore(pavement)),
    pavement_union: simplifyAndClose(pavement),
    sidewalks: simplifyAndClose(cutAlongTerrainOutsideCore(sidewalks)),
    median: simplifyAndClose(median),
    forecourt_paving: simplifyAndClose(forecourtPaving),
    parking: simplifyAndClose(parking),
  };
  const landside: TaichungLandsideRecord = {
    version: 2,
    detail_road_ids: detailedRoads.map(({ id }) => id),
    parking_areas: geometry.parking.map((rings) => {
      const openRings = rings.map((ring) => ring.slice(0, -1));
      return { rectangle: fitRectangle(openRings[0]), polygons: [openRings] };
    }),
    main_way_ids: [...new Set(street.map((road) => road.source_way!))],
    main_length_m: round2(street.reduce((sum, { points }) => sum + polylineLength(points), 0)),
  };
  return {
    geometry,
    landside,
    /** Paved areas. Houses that the map lacks must not be added there. */
    occupiedAreas: unionPolygons(parking, sidewalks, terminal.paved, terminal.lanes),
  };
}

/**
 * Returns the paved surfaces of the street in front of the terminals. They do not overlap each other, the terminals'
 * roads or the houses.
 */
function outlineSurfaces(
  { detailedRoads, simpleRoads, junctionPieces, houses: allHouses }: StreetRoads,
  smoothStreet: readonly MappedRoad[],
  terminal: ReturnType<typeof outlineTerminalRoads>,
) {
  const [minX, maxX, minZ, maxZ] = boundsOf(detailedRoads.flatMap(({ points }) => points));
  const isNear = ({ points }: { points: Polyline }) =>
    points.some((point) => isWithin(point, [minX - 50, maxX + 50, minZ - 50, maxZ + 50]));
  const houses = unionPolygons(allHouses.filter(isNear).map(({ points }) => [points]));

  // An offset outwards and back closes the wedges between pieces that meet at an angle.
  const carriageways = closeGaps(bufferLines(smoothStreet), 0.3);
  const joiningRoads = [
    ...detailedRoads.filter((road) => !isTerminalStreet(road)),
    ...junctionPieces,
    terminal.parkingEntrance,
  ];
  const pavement = unionPolygons(carriageways, subtractPolygons(bufferLines(joiningRoads), terminal.lanes));
  const sideRoads = bufferLines(simpleRoads.filter(isNear));
  const allRoads = unionPolygons(pavement, terminal.lanes, terminal.connectionsToStreet, sideRoads);

  const betweenCarriageways = subtractPolygons(closeGaps(carriageways, MEDIAN.maxWidthM / 2), carriageways);
  const median = dropSlivers(subtractPolygons(betweenCarriageways, allRoads), MEDIAN.narrowestM);

  const besideCarriageways = offsetPolygons(carriageways, SIDEWALK_M);
  const sidewalks = dropSlivers(
    subtractPolygons(besideCarriageways, allRoads, offsetPolygons(betweenCarriageways, 0.05), houses),
    KERB_RADIUS_M / 2,
  );
  const forecourtPaving = dropSlivers(subtractPolygons(terminal.paved, allRoads, sidewalks, terminal.planted), 0.2);
  const parking = subtractPolygons(
    outlineParkingLots(detailedRoads.filter(isAisle)),
    allRoads,
    besideCarriageways,
    betweenCarriageways,
    houses,
    terminal.paved,
  ).filter(([outline]) => Math.abs(signedArea(outline)) >= LOTS.smallestM2);
  return { pavement, median, sidewalks, forecourtPaving, parking };
}

/** Returns the areas around parking aisles. Aisles that are close together share one area. */
function outlineParkingLots(aisles: readonly MappedRoad[]): PolygonSet {
  const joinedAreas = offsetPolygons(bufferLines(aisles), LOTS.joinWithinM);
  const lots = offsetPolygons(joinedAreas, LOTS.besideAisleM - LOTS.joinWithinM);
  return intersectPolygons(lots, rectangle(CORE_BOUNDS));
}

/** Returns the areas of the terminals' own roads, and the connections from their ends to the street. */
function outlineTerminalRoads(street: readonly MappedRoad[]) {
  const parameters = TERMINAL_APPEARANCE.international.estimated_parameters;
  const forecourt = layoutForecourt(parameters);
  const platform = planEntrancePlatform(parameters);
  const uphillRoad = planUphillRoad(parameters, forecourt, platform);
  const exitRoad = planExitRoad(parameters, platform);
  const parkingLane = planParkingLane(parameters, forecourt);
  const outlinesToScene = (outlines: PolygonSet): PolygonSet =>
    unionPolygons(outlines.map((rings) => rings.map((ring) => ring.map(terminalsToScene))));
  const connectToStreet = (laneStart: readonly number[], width: number) => {
    const from = terminalsToScene(laneStart);
    return { points: [from, roundPoint(findNearestRoad(street, from)!.position)], width };
  };
  const lanesOnGround = [uphillRoad, exitRoad, parkingLane].map((lane) => ({
    points: lane.filter(({ point }) => point[1] < ON_GROUND_M).map(({ point }) => terminalsToScene(toPlanPoint(point))),
    width: parameters.forecourt_lane_width_m,
  }));
  const laneStarts = [toPlanPoint(uphillRoad[0].point), [forecourt.feederStartX, forecourt.feederZ]];
  return {
    lanes: unionPolygons(outlinesToScene([[forecourt.outer, ...forecourt.holes]]), bufferLines(lanesOnGround)),
    connectionsToStreet: bufferLines(laneStarts.map((start) => connectToStreet(start, CONNECTION.width))),
    parkingEntrance: connectToStreet(toPlanPoint(parkingLane[0].point), parameters.forecourt_lane_width_m),
    paved: unionPolygons(outlinesToScene(forecourt.paving), outlinesToScene(PLAZA.flatMap(rectangle))),
    planted: outlinesToScene(forecourt.planted.map((outline) => [outline])),
  };
}

/** Rounds the bends of a road, and moves a one-way carriageway away from the opposite one. */
function smoothRoad({ points, oneway }: MappedRoad): Polyline {
  const { length, pointAt } = createStreetLine(points);
  function carriagewayPointAt(along: number) {
    const mappedPoint = pointAt(along).position;
    const shift = oneway ? carriagewayShiftAt([...mappedPoint]) : 0;
    return pointAt(along, shift).position;
  }
  return evenlySpaced(0, length, Math.ceil(length / SMOOTHING.stepM)).map((along) => {
    const reach = Math.min(SMOOTHING.reachM, along, length - along);
    const pointsAround = [-1, -0.5, 0, 0.5, 1].map((step) => carriagewayPointAt(along + step * reach));
    const smoothed = roundPoint(meanPoint(pointsAround));
    const isNearMappedLine = nearestPointOnPolyline(points, smoothed).distance <= SMOOTHING.maxM;
    return isNearMappedLine ? smoothed : roundPoint(carriagewayPointAt(along));
  });
}

const dropSlivers = (surface: PolygonSet, minWidthM: number) =>
  intersectPolygons(surface, offsetPolygons(offsetPolygons(surface, -minWidthM / 2), minWidthM / 2 + 0.05));
const cutAlongTerrainOutsideCore = (surface: PolygonSet) => [
  ...intersectPolygons(surface, rectangle(CORE_BOUNDS)),
  ...cutAlongTerrainTriangles(subtractPolygons(surface, rectangle(CORE_BOUNDS))),
];

const simplifyAndClose = (surface: PolygonSet) => closeRings(simplifyPolygons(surface, TOLERANCE_M));
