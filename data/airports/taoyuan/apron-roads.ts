import { aircraftProfileFor } from '../../../app/src/aircraft/types/profiles';
import { sceneToTerminal, terminalToScene } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import { distance, type PlanPoint, type PolygonSet, type Polyline, segmentsOf } from '../../../app/src/core/plan';
import type { RoadSegment } from '../../../app/src/scene/blocks/roads/surfaces';
import type { SceneFeature } from '../../../app/src/scene/contracts/scene-data';
import { roundPoint } from '../../lib/plan';
import type { ParkedGate } from '../gate-check';

// The map has neither the roads on the aprons nor the bus lounges, so both are placed by rule. Positions are in metres
// in the frame of Terminal 1, where piers A and D (z < 0) and B and C (z > 0) run along x.

type Local = readonly [x: number, z: number];

/** The road behind the parked aircraft. `z` is its distance from the terminals' axis. */
const TAIL_ROAD = { z: 313, widthM: 7, beyondLastM: 30 };
/**
 * Maximum length of a road segment. The app lets vehicles wait beside longer ones, and here they would be in the way of
 * the wings.
 */
const MAX_SEGMENT_M = 6.8;
/**
 * A spur is a short road between two stands. Vehicles wait in a bay beside it, midway between the wing tips. Gaps of at
 * least `twoBaysFromM` have two spurs with a bay each.
 */
const SPUR = { widthM: 4, bayAsideM: 6, bayPieceM: 14, wingGapM: 7, twoBaysFromM: 44, apartM: 24 };
/**
 * A bay is at least `fromStandM` from the nearest stand, and at least `minBehindM` behind it. Both are measured from
 * the point that the data gives for a stand, which is `standBehindStopM` behind the nose wheel's stop.
 */
const BAY = { fromStandM: 48.6, minBehindM: 36, standBehindStopM: 20 };
const REMOTE_ROAD = { z: 426, widthM: 8 };

type Lounge = {
  ref: string;
  terminal: string;
  door: Local;
  /** x of the yard in front of the lounge, where its buses turn. */
  yardX: number;
  /** Stands that its buses serve. Terminals and taxiways block the way to the others. */
  stands: RegExp;
};

/**
 * Bus lounges with their names on the airport's boards. Their positions are estimates. The buses turn on the free apron
 * in front of them.
 */
const LOUNGES: readonly Lounge[] = [
  { ref: 'B1R', terminal: 'T1', door: [192, 189], yardX: 192, stands: /^6\d\d$/ },
  { ref: 'C5R', terminal: 'T2', door: [-1046, 203], yardX: -1046, stands: /^6\d\d$/ },
  // The last gate of pier D is at the pier's end, so this door is in the end wall.
  { ref: 'D5R', terminal: 'T2', door: [-1057, -200], yardX: -1092, stands: /^70[12]$/ },
  { ref: 'D14R', terminal: 'T2', door: [-1381, -217], yardX: -1381, stands: /^70[34]$/ },
];
const isNorth = ({ door }: Lounge): boolean => door[1] < 0;
const NORTHERN = LOUNGES.filter(isNorth);
const SOUTHERN = LOUNGES.filter((lounge) => !isNorth(lounge));
const YARD = { halfM: 34, toZ: 440 };
/** Paved width on each side of the road that leads past Terminal 3 to the northern remote stands. */
const NORTH_LANE_HALF_M = 10;

const toScene = ([x, z]: Local): PlanPoint => roundPoint(terminalToScene('T1', x, z));

function createRoad(id: string, width: number, line: readonly Local[]): RoadSegment {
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

function subdivide(from: Local, to: Local): Local[] {
  const pieces = Math.ceil(distance(from, to) / MAX_SEGMENT_M);
  return Array.from({ length: pieces + 1 }, (_, piece) => [
    from[0] + ((to[0] - from[0]) * piece) / pieces,
    from[1] + ((to[1] - from[1]) * piece) / pieces,
  ]);
}

/** A stand in the frame of Terminal 1. `distanceZ` is the distance of the nose wheel from the terminals' axis. */
type Stand = { ref: string; x: number; distanceZ: number; halfSpan: number };

/** Returns the stands whose names match, from west to east. */
function selectStands(parked: readonly ParkedGate[], refs: RegExp): Stand[] {
  return parked
    .filter(({ gate }) => refs.test(gate.ref!) && gate.status !== 'planned')
    .map(({ gate, stop, largest }) => {
      const [x, z] = sceneToTerminal('T1', ...stop);
      return { ref: gate.ref!, x, distanceZ: Math.abs(z), halfSpan: aircraftProfileFor(largest).span / 2 };
    })
    .sort((left, right) => left.x - right.x);
}

/** Returns the range of x that the yards and stands of some lounges cover. */
function findRangeX(lounges: readonly Lounge[], parked: readonly ParkedGate[]): [west: number, east: number] {
  const positionsX = lounges.flatMap(({ yardX, stands }) => [yardX, ...selectStands(parked, stands).map(({ x }) => x)]);
  return [Math.min(...positionsX), Math.max(...positionsX)];
}

/**
 * Returns the service roads behind the stands of the four piers and on the remote aprons, with spurs where vehicles
 * wait.
 */
export function createApronRoads(parked: readonly ParkedGate[]): RoadSegment[] {
  return [...createNorthernRoads(parked), ...createSouthernRoads(parked), ...LOUNGES.map(createLoungeRoad)];
}

/** The road behind piers A and D also leads to the northern lounges and remote stands. */
function createNorthernRoads(parked: readonly ParkedGate[]): RoadSegment[] {
  // The stands around the end of pier A are at an angle, without room for a spur.
  const pierStands = selectStands(parked, /^(A[4-9]|D\d+)$/);
  const remoteStands = NORTHERN.flatMap(({ stands }) => selectStands(parked, stands)).sort((a, b) => a.x - b.x);
  return [
    createTailRoad('NORTH', pierStands, findRangeX(NORTHERN, parked)),
    ...createSpurs('NORTH', pierStands),
    ...createSpurs('NORTH', remoteStands),
  ];
}

/** The remote stands south of piers B and C have a road of their own. */
function createSouthernRoads(parked: readonly ParkedGate[]): RoadSegment[] {
  // The stands around the end of pier B are at an angle, without room for a spur.
  const pierStands = selectStands(parked, /^(B[4-9]|C\d+)$/);
  const yardsX = SOUTHERN.map(({ yardX }) => yardX);
  const [west, east] = findRangeX(SOUTHERN, parked);
  return [
    createTailRoad('SOUTH', pierStands, yardsX),
    ...createSpurs('SOUTH', pierStands),
    createRoad('REMOTE', REMOTE_ROAD.widthM, subdivide([west, REMOTE_ROAD.z], [east, REMOTE_ROAD.z])),
  ];
}

/** Returns the road from a lounge's yard to the remote stands. */
function createLoungeRoad(lounge: Lounge): RoadSegment {
  const { ref, yardX } = lounge;
  const [, doorZ] = lounge.door;
  const [fromZ, toZ] = isNorth(lounge) ? [doorZ - YARD.halfM, -TAIL_ROAD.z] : [doorZ + YARD.halfM, REMOTE_ROAD.z];
  return createRoad(ref, REMOTE_ROAD.widthM, subdivide([yardX, fromZ], [yardX, toZ]));
}

type Side = 'NORTH' | 'SOUTH';

const zOnSide = (side: Side, distanceZ: number) => (side === 'NORTH' ? -distanceZ : distanceZ);

/** Returns the road behind a row of parked aircraft. It extends at least to the roads that join it at `junctionsX`. */
function createTailRoad(side: Side, stands: readonly Stand[], junctionsX: readonly number[]): RoadSegment {
  const z = zOnSide(side, TAIL_ROAD.z);
  const west = Math.min(stands[0].x - TAIL_ROAD.beyondLastM, ...junctionsX);
  const east = Math.max(stands.at(-1)!.x + TAIL_ROAD.beyondLastM, ...junctionsX);
  return createRoad(side, TAIL_ROAD.widthM, subdivide([west, z], [east, z]));
}

/** Returns the spurs to the bays between neighbouring stands. They start at the road behind the aircraft. */
function createSpurs(side: Side, stands: readonly Stand[]): RoadSegment[] {
  return segmentsOf(stands).flatMap(([west, east]) =>
    findBaysBetween(west, east).map((bay, index) => createSpur(`${west.ref}-${east.ref}-${index + 1}`, side, bay)),
  );
}

/** Where a vehicle waits between two stands, and the x of the nearer stand. */
type Bay = { x: number; distanceZ: number; nearerStandX: number };

/** Returns the bays between the wing tips of two neighbours: none, one, or two if the gap is wide. */
function findBaysBetween(west: Stand, east: Stand): Bay[] {
  const westTipX = west.x + west.halfSpan;
  const eastTipX = east.x - east.halfSpan;
  const gapM = eastTipX - westTipX;
  if (gapM < SPUR.wingGapM) return [];
  const middleX = (westTipX + eastTipX) / 2;
  const baysX = gapM < SPUR.twoBaysFromM ? [middleX] : [middleX - SPUR.apartM / 2, middleX + SPUR.apartM / 2];
  const standsDistanceZ = Math.max(west.distanceZ, east.distanceZ) + BAY.standBehindStopM;
  return baysX.map((x) => {
    const nearerStandX = x - west.x < east.x - x ? west.x : east.x;
    return { x, distanceZ: standsDistanceZ + metresBehindStand(x - nearerStandX), nearerStandX };
  });
}

/** Returns how far behind a stand a bay must be if it is `besideM` to the side of it. */
const metresBehindStand = (besideM: number): number =>
  Math.sqrt(Math.max(BAY.minBehindM ** 2, BAY.fromStandM ** 2 - besideM ** 2));

/**
 * Creates the short road from the road behind the aircraft to a bay. It runs on the side of the bay that faces the
 * nearer stand: the app looks for bays on both sides of a spur, and leaves out the second one, because it is too close
 * to that stand.
 */
function createSpur(id: string, side: Side, bay: Bay): RoadSegment {
  const x = bay.x + Math.sign(bay.nearerStandX - bay.x) * SPUR.bayAsideM;
  const besideBayFront: Local = [x, zOnSide(side, bay.distanceZ - SPUR.bayPieceM / 2)];
  const besideBayRear: Local = [x, zOnSide(side, bay.distanceZ + SPUR.bayPieceM / 2)];
  const atTailRoad: Local = [x, zOnSide(side, TAIL_ROAD.z)];
  return createRoad(id, SPUR.widthM, [besideBayFront, ...subdivide(besideBayRear, atTailRoad)]);
}

/** Returns the bus lounges as gates. Passengers board the buses to the remote stands there. */
export const createBusLounges = (parked: readonly ParkedGate[]): SceneFeature[] =>
  LOUNGES.map(({ ref, terminal, door, stands }) => ({
    id: `GATE-${ref}`,
    kind: 'gate',
    name: `${ref} 接駁登機門`,
    ref,
    terminal,
    center: toScene(door),
    boarding_type: 'bus',
    candidate_stands: selectStands(parked, stands).map((stand) => stand.ref),
    position_quality: 'estimate',
    accuracy: '接駁候機室的名稱與位置皆為推估，實際登機請依現場引導',
  }));

/** Returns the areas to pave for the buses: in front of each lounge, and on the way to the northern remote stands. */
export function outlineBusYards(parked: readonly ParkedGate[]): PolygonSet {
  const [west, east] = findRangeX(NORTHERN, parked);
  const northLane = { fromZ: -TAIL_ROAD.z - NORTH_LANE_HALF_M, toZ: -TAIL_ROAD.z + NORTH_LANE_HALF_M };
  const yards = LOUNGES.map((lounge) => {
    const { yardX } = lounge;
    const [, doorZ] = lounge.door;
    const [fromZ, toZ] = isNorth(lounge) ? [northLane.fromZ, doorZ + 1] : [doorZ - 1, YARD.toZ];
    return createRectangle([yardX - YARD.halfM, fromZ], [yardX + YARD.halfM, toZ]);
  });
  return [...yards, createRectangle([west, northLane.fromZ], [east, northLane.toZ])];
}

const createRectangle = ([west, north]: Local, [east, south]: Local): Polyline[] => [
  [toScene([west, north]), toScene([east, north]), toScene([east, south]), toScene([west, south])],
];
