import type { PlanPoint } from '../../../app/src/core/plan';
import type { RouteType, StandRow } from '../stand-rows';
import { TERMINAL_AXES } from './international-terminal';

const { u: EAST, v: SOUTH } = TERMINAL_AXES;
const WEST: PlanPoint = [-EAST[0], -EAST[1]];
const FROM_PIER_M = 17;

const ANY: RouteType[] = ['international', 'domestic'];
const NARROW = 'A321';
// the 737 MAX 8, which is longer than the A321 in the app's table of aircraft, so the 737-800 fits, too
const LONG_NARROW = 'B38M';

export const DOMESTIC_GATES = ['4', '12', '13', '14', '15', '16', '17'];

type Place = readonly [ref: string, x: number, z: number, largestType?: string];

const createStands = (
  facing: PlanPoint,
  routes: readonly RouteType[],
  places: readonly Place[],
  bridgeAheadM?: number,
) =>
  places.map(
    ([ref, x, z, largestType = NARROW]): StandRow => ({
      refs: [ref],
      firstStop: [x, z],
      facing,
      largestType,
      routes,
      ...(bridgeAheadM && { bridgeAheadM }),
    }),
  );

/**
 * All stands, each with the point where the nose wheel stops. At the gates, this point follows from the mapped walkways
 * that lead from the terminals towards the aircraft.
 */
export const kaohsiungStands: readonly StandRow[] = [
  // The international terminal has two piers, which extend to the north. Stands are numbered from the east: 21 to 26
  // around the eastern pier, and 27 to 32 around the western one.
  ...createStands(
    WEST,
    ['international'],
    [
      ['21', -826, 416],
      ['22', -828, 480, 'B77W'],
      ['23', -830, 552, 'B77W'],
    ],
    FROM_PIER_M,
  ),
  ...createStands(
    EAST,
    ['international'],
    [
      ['24', -925, 398, LONG_NARROW],
      ['25', -926, 460, LONG_NARROW],
      ['26', -927, 522],
    ],
    FROM_PIER_M,
  ),
  ...createStands(
    WEST,
    ['international'],
    [
      ['27', -1096, 418],
      ['28', -1097, 476],
      ['29', -1098, 518],
    ],
    FROM_PIER_M,
  ),
  ...createStands(
    EAST,
    ['international'],
    [
      ['30', -1194, 392, LONG_NARROW],
      ['31', -1196, 460, 'B77W'],
      ['32', -1198, 526, LONG_NARROW],
    ],
    FROM_PIER_M,
  ),
  // On the apron between the piers and the maintenance hangar.
  ...createStands(
    SOUTH,
    ['international'],
    [
      ['33', -1357, 406, LONG_NARROW],
      ['34', -1398, 406, LONG_NARROW],
      ['35', -1439, 406, LONG_NARROW],
      ['36', -1480, 406],
    ],
  ),
  // The domestic terminal has one finger for each of its gates on the airport's flight boards. Fingers are walkways at
  // ground level without boarding bridges. Which finger belongs to which gate is an estimate.
  {
    refs: DOMESTIC_GATES,
    firstStop: [-694, 590],
    lastStop: [-440, 598],
    facing: SOUTH,
    largestType: NARROW,
    routes: ['domestic'],
  },
  // In the middle of the domestic apron.
  {
    refs: ['5', '6', '7', '8', 'D1', 'D2'],
    firstStop: [-675, 425],
    lastStop: [-470, 432],
    facing: SOUTH,
    largestType: NARROW,
    routes: ['domestic'],
  },
  // East of the domestic terminal's taxiway.
  ...createStands(
    EAST,
    ['domestic'],
    [
      ['D3', -346, 402],
      ['D4', -346, 361],
    ],
  ),
  // Stands on the northern aprons. These places are estimates. Their aircraft face south, with their noses 36 m from
  // the centre line of taxiway A. That is far enough for the wings of a 777 that passes. At 37 m, the simulated traffic
  // would leave small aircraft there for the night, and the large ones of the morning would find no stand.
  ...createStands(SOUTH, ANY, [
    ['511', -510, 290, 'B77W'],
    ['512', -566, 288],
    ['513', -607, 286],
    ['514', -648, 284],
    ['515', -760, 282],
    ['516', -812, 279, 'B77W'],
    ['517', -864, 277],
    ['520', -1025, 268, 'B77W'],
    ['521', -1096, 271, 'B77W'],
    ['522', -1167, 269, 'B77W'],
    ['526', -1224, 266],
    ['527', -1265, 265],
  ]),
];
