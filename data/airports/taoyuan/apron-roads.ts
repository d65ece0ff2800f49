import { aircraftProfileFor } from '../../../app/src/aircraft/types/profiles';
import { sceneToTerminal, terminalToScene } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import { distance, type PlanPoint, type PolygonSet, type Polyline, segmentsOf } from '../../../app/src/core/plan';
import type { RoadSegment } from '../../../app/src/scene/blocks/roads/surfaces';
import type { SceneFeature } from '../../../app/src/scene/contracts/scene-data';
import { roundPoint } from '../../lib/plan';
import type { OccupiedStand } from '../gate-check';
import { STAND_BEHIND_STOP_M } from './gates';

// The map has neither the roads on the aprons nor the bus lounges, so both are placed by rule. Positions are in metres
// in the frame of Terminal 1, where piers A and D (z < 0) and B and C (z > 0) run along x.

type TerminalPoint = readonly [x: number, z: number];

/** The road behind the aircraft at the piers. `z` is its distance from the terminals' axis, on both sides of it. */
const ROAD_BEHIND_STANDS = { z: 313, widthM: 7, beyondStandsM: 30 };
/**
 * Maximum length of a road segment. The app lets vehicles wait beside longer ones, and here they would be in the way of
 * the wings.
 */
const MAX_SEGMENT_M = 6.8;
/** A spur is a short side road between two stands. Beside it is a bay where a service vehicle waits for work. */
const SPUR = {
  widthM: 4,
  /** Distance from the spur's centre line to the middle of the bay, where the vehicle waits. */
  distanceFromBayM: 6,
  /** Length of the part that runs beside the bay. */
  lengthBesideBayM: 14,
  /** Minimum distance between the wing tips of the aircraft on both stands. */
  minGapM: 7,
  /** Where the wing tips are at least this far apart, there are two spurs with a bay each. */
  minGapForTwoM: 44,
  /** Distance between the bays of two such spurs. */
  betweenTwoM: 24,
};
/**
 * Minimum distances between a bay, where a service vehicle waits, and the two stands beside it: `fromStandM` in any
 * direction, and `minBehindM` towards the rear of the aircraft. They are measured from the point `STAND_BEHIND_STOP_M`
 * behind the nose wheel.
 */
const BAY = { fromStandM: 48.6, minBehindM: 36 };
const REMOTE_ROAD = { z: 426, widthM: 8 };

type BusLounge = {
  ref: string;
  terminal: string;
  door: TerminalPoint;
  /** x of the yard in front of the lounge, where its buses turn. */
  busYardX: number;
  /** Stands that its buses serve. Terminals and taxiways block the way to the others. */
  stands: RegExp;
};

/**
 * Bus lounges with their names on the airport's boards. Their positions are estimates. The buses turn on the free apron
 * in front of them.
 */
const LOUNGES: readonly BusLounge[] = [
  { ref: 'B1R', terminal: 'T1', door: [192, 189], busYardX: 192, stands: /^6\d\d$/ },
  { ref: 'C5R', terminal: 'T2', door: [-1046, 203], busYardX: -1046, stands: /^6\d\d$/ },
  // This gate is at the end of pier D, so its door is in the end wall and not in the side wall.
  { ref: 'D5R', terminal: 'T2', door: [-1057, -200], busYardX: -1092, stands: /^70[12]$/ },
  { ref: 'D14R', terminal: 'T2', door: [-1381, -217], busYardX: -1381, stands: /^70[34]$/ },
];
const isNorth = ({ door }: BusLounge): boolean => door[1] < 0;
const NORTHERN_LOUNGES = LOUNGES.filter(isNorth);
const SOUTHERN_LOUNGES = LOUNGES.filter((lounge) => !isNorth(lounge));
const BUS_YARD = { halfWidthM: 34, southEndZ: 440 };
/** The pavement for buses that drive past Terminal 3 to the northern remote stands, along the road behind the piers. */
const NORTH_LANE = { minZ: -ROAD_BEHIND_STANDS.z - 10, maxZ: -ROAD_BEHIND_STANDS.z + 10 };

const toScene = ([x, z]: TerminalPoint): PlanPoint => roundPoint(terminalToScene('T1', x, z));

function createApronRoad(id: string, width: number, line: readonly TerminalPoint[]): RoadSegment {
  const points = line.map(toScene);
  return {
    id: `APRON-ROAD-${id}`,
    name: '機坪勤務道路（推估）',
    highway: 'service',
    service: 'apron',
    estimated: true,
    width,
    points,
  };
}

function subdivide(from: TerminalPoint, to: TerminalPoint): TerminalPoint[] {
  const pieces = Math.ceil(distance(from, to) / MAX_SEGMENT_M);
  return Array.from({ length: pieces + 1 }, (_, piece) => [
    from[0] + ((to[0] - from[0]) * piece) / pieces,
    from[1] + ((to[1] - from[1]) * piece) / pieces,
  ]);
}

/** A stand in the frame of Terminal 1. `fromTerminalAxisM` is how far its nose wheel is from the terminals' axis. */
type Stand = { ref: string; x: number; fromTerminalAxisM: number; halfSpan: number };

/** Returns the stands whose names match, from west to east. */
function selectStands(occupiedStands: readonly OccupiedStand[], refs: RegExp): Stand[] {
  return occupiedStands
    .filter(({ gate }) => refs.test(gate.ref!) && gate.status !== 'planned')
    .map(({ gate, stop, largest: largestType }) => {
      const [x, z] = sceneToTerminal('T1', ...stop);
      return { ref: gate.ref!, x, fromTerminalAxisM: Math.abs(z), halfSpan: aircraftProfileFor(largestType).span / 2 };
    })
    .sort((left, right) => left.x - right.x);
}

/** Returns the westernmost and the easternmost x of the given lounges' yards and stands. */
function findBusRangeX(
  lounges: readonly BusLounge[],
  occupiedStands: readonly OccupiedStand[],
): [west: number, east: number] {
  const yardsX = lounges.map(({ busYardX }) => busYardX);
  const standsX = lounges.flatMap(({ stands }) => selectStands(occupiedStands, stands)).map(({ x }) => x);
  return [Math.min(...yardsX, ...standsX), Math.max(...yardsX, ...standsX)];
}

/**
 * Returns the service roads behind the stands of the four piers and on the remote aprons, with spurs where vehicles
 * wait.
 */
export function createApronRoads(occupiedStands: readonly OccupiedStand[]): RoadSegment[] {
  return [
    ...createNorthernRoads(occupiedStands),
    ...createSouthernRoads(occupiedStands),
    ...LOUNGES.map(createLoungeRoad),
  ];
}

/** Creates the road behind piers A and D with its spurs. It also leads to the northern lounges and remote stands. */
function createNorthernRoads(occupiedStands: readonly OccupiedStand[]): RoadSegment[] {
  // Without the stands around the end of pier A: they are at an angle, so no spur fits between them.
  const pierStands = selectStands(occupiedStands, /^(A[4-9]|D\d+)$/);
  const remoteStands = NORTHERN_LOUNGES.flatMap(({ stands }) => selectStands(occupiedStands, stands));
  remoteStands.sort((left, right) => left.x - right.x);
  const busRangeX = findBusRangeX(NORTHERN_LOUNGES, occupiedStands);
  return [
    createRoadBehindStands('NORTH', pierStands, busRangeX),
    ...createSpurs('NORTH', pierStands),
    ...createSpurs('NORTH', remoteStands),
  ];
}

/** Creates the road behind piers B and C with its spurs, and another one along the remote stands south of them. */
function createSouthernRoads(occupiedStands: readonly OccupiedStand[]): RoadSegment[] {
  // Without the stands around the end of pier B: they are at an angle, so no spur fits between them.
  const pierStands = selectStands(occupiedStands, /^(B[4-9]|C\d+)$/);
  const yardsX = SOUTHERN_LOUNGES.map(({ busYardX }) => busYardX);
  const [west, east] = findBusRangeX(SOUTHERN_LOUNGES, occupiedStands);
  return [
    createRoadBehindStands('SOUTH', pierStands, yardsX),
    ...createSpurs('SOUTH', pierStands),
    createApronRoad('REMOTE', REMOTE_ROAD.widthM, subdivide([west, REMOTE_ROAD.z], [east, REMOTE_ROAD.z])),
  ];
}

/** Returns the road to the remote stands from the yard in front of a lounge. */
function createLoungeRoad(lounge: BusLounge): RoadSegment {
  const { ref, busYardX } = lounge;
  const [, doorZ] = lounge.door;
  const [fromZ, toZ] = isNorth(lounge)
    ? [doorZ - BUS_YARD.halfWidthM, -ROAD_BEHIND_STANDS.z]
    : [doorZ + BUS_YARD.halfWidthM, REMOTE_ROAD.z];
  return createApronRoad(ref, REMOTE_ROAD.widthM, subdivide([busYardX, fromZ], [busYardX, toZ]));
}

type Side = 'NORTH' | 'SOUTH';

const zOnSide = (side: Side, fromTerminalAxisM: number) => (side === 'NORTH' ? -fromTerminalAxisM : fromTerminalAxisM);

/** Returns the road behind a row of parked aircraft. It extends at least to each x in `xToReach`. */
function createRoadBehindStands(side: Side, stands: readonly Stand[], xToReach: readonly number[]): RoadSegment {
  const z = zOnSide(side, ROAD_BEHIND_STANDS.z);
  const west = Math.min(stands[0].x - ROAD_BEHIND_STANDS.beyondStandsM, ...xToReach);
  const east = Math.max(stands.at(-1)!.x + ROAD_BEHIND_STANDS.beyondStandsM, ...xToReach);
  return createApronRoad(side, ROAD_BEHIND_STANDS.widthM, subdivide([west, z], [east, z]));
}

/** Returns the spurs from the road behind the aircraft to the bays between stands, where service vehicles wait. */
function createSpurs(side: Side, stands: readonly Stand[]): RoadSegment[] {
  const neighbours = segmentsOf(stands);
  return neighbours.flatMap(([west, east]) =>
    findBaysBetween(west, east).map((bay, index) => createSpurToBay(`${west.ref}-${east.ref}-${index + 1}`, side, bay)),
  );
}

/** Where a vehicle waits between two stands, and the x of the nearer stand. */
type Bay = { x: number; fromTerminalAxisM: number; nearerStandX: number };

/** Returns the bays for waiting service vehicles between two neighbouring stands: none, one, or two in a wide gap. */
function findBaysBetween(west: Stand, east: Stand): Bay[] {
  const gapFromX = west.x + west.halfSpan;
  const gapToX = east.x - east.halfSpan;
  const gapM = gapToX - gapFromX;
  if (gapM < SPUR.minGapM) return [];
  const middleX = (gapFromX + gapToX) / 2;
  const baysX =
    gapM < SPUR.minGapForTwoM ? [middleX] : [middleX - SPUR.betweenTwoM / 2, middleX + SPUR.betweenTwoM / 2];
  const standsFromTerminalAxisM = Math.max(west.fromTerminalAxisM, east.fromTerminalAxisM) + STAND_BEHIND_STOP_M;
  return baysX.map((x) => {
    const nearerStandX = x - west.x < east.x - x ? west.x : east.x;
    return { x, fromTerminalAxisM: standsFromTerminalAxisM + minMetresBehindStand(x - nearerStandX), nearerStandX };
  });
}

/** Returns how far behind a stand a service vehicle must wait if it is `besideM` to the side of the stand. */
const minMetresBehindStand = (besideM: number): number =>
  Math.sqrt(Math.max(BAY.minBehindM ** 2, BAY.fromStandM ** 2 - besideM ** 2));

/**
 * Creates the spur from the road behind the aircraft to a bay. The app would add a bay on each side of a spur, unless a
 * stand is too close. Only one is wanted, so the spur runs between its bay and the nearer stand, which leaves no room
 * for a second bay.
 */
function createSpurToBay(id: string, side: Side, bay: Bay): RoadSegment {
  const x = bay.x + Math.sign(bay.nearerStandX - bay.x) * SPUR.distanceFromBayM;
  const besideBayFront: TerminalPoint = [x, zOnSide(side, bay.fromTerminalAxisM - SPUR.lengthBesideBayM / 2)];
  const besideBayRear: TerminalPoint = [x, zOnSide(side, bay.fromTerminalAxisM + SPUR.lengthBesideBayM / 2)];
  const atRoadBehindStands: TerminalPoint = [x, zOnSide(side, ROAD_BEHIND_STANDS.z)];
  return createApronRoad(id, SPUR.widthM, [besideBayFront, ...subdivide(besideBayRear, atRoadBehindStands)]);
}

/** Returns the bus lounges as gates. Passengers board the buses to the remote stands there. */
export const createBusLounges = (occupiedStands: readonly OccupiedStand[]): SceneFeature[] =>
  LOUNGES.map(({ ref, terminal, door, stands }) => ({
    id: `GATE-${ref}`,
    kind: 'gate',
    name: `${ref} 接駁登機門`,
    ref,
    terminal,
    center: toScene(door),
    boarding_type: 'bus',
    candidate_stands: selectStands(occupiedStands, stands).map((stand) => stand.ref),
    position_quality: 'estimate',
    accuracy: '接駁候機室的名稱與位置皆為推估，實際登機請依現場引導',
  }));

/**
 * Returns the areas to pave for the buses: a yard in front of each lounge, and the lane to the northern remote stands.
 */
export function outlineBusPavement(occupiedStands: readonly OccupiedStand[]): PolygonSet {
  const [west, east] = findBusRangeX(NORTHERN_LOUNGES, occupiedStands);
  const yards = LOUNGES.map((lounge) => {
    const { busYardX } = lounge;
    const [, doorZ] = lounge.door;
    const [fromZ, toZ] = isNorth(lounge) ? [NORTH_LANE.minZ, doorZ + 1] : [doorZ - 1, BUS_YARD.southEndZ];
    return createRectangle([busYardX - BUS_YARD.halfWidthM, fromZ], [busYardX + BUS_YARD.halfWidthM, toZ]);
  });
  return [...yards, createRectangle([west, NORTH_LANE.minZ], [east, NORTH_LANE.maxZ])];
}

const createRectangle = ([west, north]: TerminalPoint, [east, south]: TerminalPoint): Polyline[] => [
  [toScene([west, north]), toScene([east, north]), toScene([east, south]), toScene([west, south])],
];
