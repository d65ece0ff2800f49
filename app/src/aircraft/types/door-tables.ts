import type { AircraftDoor } from '../airframe/doors-windows';
import type { AircraftFamily } from './families';
import type { AircraftProfile } from './profiles';

/**
 * A door at the distance `fromNose` behind the nose tip. Most cargo hold doors have no `y`: it follows from the
 * fuselage width.
 */
export type DoorRow = Omit<AircraftDoor, 'x' | 'y'> & { fromNose: number; y?: number };
type Changes = Partial<DoorRow>;

/** Distances of the passenger doors behind the nose tip, metres. For families with equal doors on both sides. */
export const doorStations: Readonly<Partial<Record<AircraftFamily, readonly number[]>>> = {
  A320: [5.07, 14.55, 15.4, 29.6],
  A330: [5.9, 17.57, 36.12, 51.16],
  A350: [6.1, 20.4, 39.7, 55.5],
  737: [4.7, 17, 17.8, 32.5],
  747: [9.5, 18.8, 30.61, 40.74, 55.14],
  757: [5.4, 14.5, 29.4, 38.35],
  767: [5.3, 18.9, 20, 46.1],
  777: [5.8, 19.2, 34.3, 49.2, 63],
  787: [6.2, 18.2, 35.6, 50.3],
  A300: [5.5, 14.7, 29.5, 45.2],
  EJet: [4.7, 16.3, 29.5],
  Global: [5.7],
};

/** Indices of the doors in `doorStations` that are low exits over the wing. */
export const overwingExits: Readonly<Partial<Record<AircraftFamily, readonly number[]>>> = {
  A320: [1, 2],
  737: [1, 2],
  767: [1, 2],
  EJet: [1],
};

/** Height of the cabin windows' centres above the fuselage axis. The heights of the doors follow from it. */
export const cabinWindowHeights: Readonly<Partial<Record<AircraftFamily, number>>> = {
  A320: 0.7,
  A330: 0.9,
  A350: 1.02,
  737: 0.65,
  747: 0.46,
  757: 0.65,
  767: 0.86,
  777: 1.02,
  787: 1,
  A300: 0.9,
  EJet: 0.57,
  Global: 0.4,
};
export const DEFAULT_CABIN_WINDOW_HEIGHT = 0.65;

const MAIN_DECK_DOOR = { width: 1.07, height: 2.13, y: -0.43 };
const UPPER_DECK_DOOR = { width: 1.07, height: 2.13, y: 2.35 };
/** The x of these doors is measured from the middle of the fuselage, unlike that of all other families. */
export const a380Doors: readonly AircraftDoor[] = [
  { id: 'M1', x: 29.9, ...MAIN_DECK_DOOR },
  { id: 'M2', x: 19.8, ...MAIN_DECK_DOOR },
  { id: 'M3', x: 3.5, ...MAIN_DECK_DOOR, width: 0.84 },
  { id: 'M4', x: -8.5, ...MAIN_DECK_DOOR },
  { id: 'M5', x: -17.4, ...MAIN_DECK_DOOR },
  { id: 'U1', x: 15.4, ...UPPER_DECK_DOOR },
  { id: 'U2', x: -4, ...UPPER_DECK_DOOR },
  { id: 'U3', x: -12.9, ...UPPER_DECK_DOOR },
];

const b748Door = { y: -0.12, width: 1.19, height: 1.93, windowY: 0.58 };
const paratroopDoor = { id: 'PARA', fromNose: 18.2, y: -0.59, width: 0.94, height: 1.91, windowY: 0.52 };
const paratroopWindow = { windowWidth: 0.3, windowHeight: 0.35 };

/** Complete door lists of the families whose doors cannot be described by `doorStations`. */
// biome-ignore format: a table
export const specialDoors: Readonly<Partial<Record<AircraftFamily, readonly DoorRow[]>>> = {
  BelugaST: [{ id: 'CREW', fromNose: 5.6, y: -1.35, width: 0.7, height: 1.65, window: false, side: -1 }],
  BelugaXL: [{ id: 'CREW', fromNose: 5.6, y: -1.35, width: 0.7, height: 1.65, window: false, side: -1 }],
  B744LCF: [{ id: 'CREW', fromNose: 6.6, y: 0, width: 0.8, height: 1.8 }],
  C130: [
    { id: 'CREW', fromNose: 4.9, y: -0.65, width: 0.78, height: 1.85, window: false, side: -1 },
    { ...paratroopDoor, ...paratroopWindow, side: -1 },
    { ...paratroopDoor, ...paratroopWindow, side: 1 },
  ],
  B748: [
    { id: 'D1', fromNose: 9.5, ...b748Door },
    { id: 'D2', fromNose: 22.9, ...b748Door },
    { id: 'D3', fromNose: 34.7, ...b748Door },
    { id: 'D4', fromNose: 46.3, ...b748Door },
    { id: 'D5', fromNose: 60.8, ...b748Door },
    { id: 'UPPER', fromNose: 15.6, y: 2.83, width: 0.85, height: 1.65, windowY: 0.25 },
  ],
  DHC6: [
    { id: 'CREW', fromNose: 2.86, y: 0.33, width: 0.84, height: 1.22, window: false, handle: false,
      outline: [[2.5, 0.417], [2.43, -0.274], [2.74, -0.274], [3.14, 0.298], [3.26, 0.845], [2.93, 0.94]] },
    { id: 'PAX-L', fromNose: 10.4, y: -0.1, width: 1.27, height: 1.42, windowY: 0.45, side: -1 },
    { id: 'PAX-R', fromNose: 10.4, y: 0.03, width: 0.76, height: 1.16, windowY: 0.32, side: 1 },
  ],
  ATR72: [
    { id: 'FWD-CARGO', fromNose: 4, y: 0.02, width: 1.28, height: 1.52, window: false, side: -1 },
    { id: 'FWD-SERVICE', fromNose: 3.75, y: 0.02, width: 0.67, height: 1.5, windowY: 0.49, side: 1 },
    { id: 'PAX', fromNose: 21.3, y: -0.04, width: 0.75, height: 1.75, windowY: 0.55, side: -1 },
    { id: 'AFT-SERVICE', fromNose: 21.3, y: -0.04, width: 0.65, height: 1.75, windowY: 0.55, side: 1 },
  ],
};

const crewDoor = (fromNose: number, changes: Changes = {}): DoorRow => {
  return { id: 'CREW', fromNose, y: 0.32, windowY: 0.58, width: 1.07, height: 1.88, side: -1, ...changes };
};
const mainDeckCrewDoor = (fromNose: number, id = 'CREW') =>
  crewDoor(fromNose, { id, y: 0.04, width: 1.19, height: 1.93, deck: 'main' });
const upperDeckCrewDoor: DoorRow = {
  id: 'UPPER-CREW',
  fromNose: 8,
  y: 2.36,
  width: 0.7,
  height: 1.4,
  side: 1,
  deck: 'upper',
  window: false,
};
const WITHOUT_WINDOW = { window: false, handle: false } as const;
const cargoDoor = (fromNose: number, y: number, width: number, height: number): DoorRow => {
  return { id: 'MAIN-CARGO', fromNose, y, width, height, side: -1, deck: 'main', ...WITHOUT_WINDOW };
};
/** `y` is given only for a door in the tail cone, where the underside of the fuselage rises. */
const holdDoor = (
  id: 'FWD-HOLD' | 'AFT-HOLD' | 'BULK',
  fromNose: number,
  width: number,
  height: number,
  y?: number,
): DoorRow => {
  return { id, fromNose, y, width, height, side: 1, deck: 'lower', ...WITHOUT_WINDOW };
};

// biome-ignore format: a table
export const freighterDoors: Readonly<Record<NonNullable<AircraftProfile['cargoVariant']>, readonly DoorRow[]>> = {
  '738BCF': [
    crewDoor(4.7, { width: 0.82 }), crewDoor(4.7, { width: 0.82, side: 1 }), cargoDoor(8.9, 0.28, 3.56, 2.18),
    holdDoor('FWD-HOLD', 12, 1.22, 0.88), holdDoor('AFT-HOLD', 27.4, 1.22, 0.88),
  ],
  '752F': [
    crewDoor(4.35, { width: 0.61, height: 1.78 }), cargoDoor(8.13, 0.28, 3.4, 2.18),
    holdDoor('FWD-HOLD', 13.2, 1.4, 1.12), holdDoor('AFT-HOLD', 34.2, 1.4, 1.12),
  ],
  '763F': [
    crewDoor(5.7), cargoDoor(11.93, 0.45, 3.4, 2.62),
    holdDoor('FWD-HOLD', 12.3, 3.4, 1.75), holdDoor('AFT-HOLD', 38.4, 3.4, 1.75, -1.3), holdDoor('BULK', 41.9, 1.14, 0.97, -1.2),
  ],
  '77F': [
    crewDoor(6.74, { height: 1.93 }), crewDoor(6.74, { height: 1.93, side: 1 }), cargoDoor(41.2, 0.55, 3.72, 3.05),
    holdDoor('FWD-HOLD', 11.8, 2.69, 1.7), holdDoor('AFT-HOLD', 41.7, 2.69, 1.7), holdDoor('BULK', 46.3, 1.02, 1.19, -1.7),
  ],
  '744F': [
    mainDeckCrewDoor(9.5), mainDeckCrewDoor(55, 'AFT-CREW'), upperDeckCrewDoor, cargoDoor(46.1, 0.65, 3.4, 3.05),
    holdDoor('FWD-HOLD', 13.3, 2.8, 1.68), holdDoor('AFT-HOLD', 46.5, 2.8, 1.68), holdDoor('BULK', 50.1, 1.12, 1.19),
  ],
  '748F': [
    mainDeckCrewDoor(9.5), upperDeckCrewDoor, cargoDoor(49.96, 0.65, 3.4, 3.05),
    holdDoor('FWD-HOLD', 13.3, 2.8, 1.68), holdDoor('AFT-HOLD', 50.67, 2.8, 1.68), holdDoor('BULK', 54.28, 1.12, 1.19),
  ],
};

/** A row of equal windows, metres. Distances are measured from the nose tip, and `y` from the fuselage axis. */
export type WindowRow = {
  /** Distance of the first window. */
  readonly from: number;
  /** No window is further behind the nose tip than this. */
  readonly to: number;
  /** Distance between the centres of two neighbours. */
  readonly spacing: number;
  readonly width: number;
  readonly height: number;
  readonly y: number;
};

/** The rows of cabin windows, which are the same on both sides. */
// biome-ignore format: a table
export const windowRows: Readonly<Partial<Record<AircraftFamily, readonly WindowRow[]>>> = {
  A320: [{ from: 6.2, to: 28.1, spacing: 0.533, width: 0.26, height: 0.37, y: 0.7 }],
  A330: [{ from: 7.18, to: 50.18, spacing: 0.56, width: 0.28, height: 0.39, y: 0.9 }],
  A350: [{ from: 7.25, to: 54.5, spacing: 0.575, width: 0.31, height: 0.45, y: 1.02 }],
  A380: [{ from: 7.2, to: 57.7, spacing: 0.57, width: 0.29, height: 0.42, y: -0.43 }, { from: 9.2, to: 55.7, spacing: 0.57, width: 0.29, height: 0.42, y: 2.35 }],
  737: [{ from: 5.7, to: 30.9, spacing: 0.508, width: 0.25, height: 0.35, y: 0.65 }],
  747: [{ from: 1.45, to: 56.6, spacing: 0.508, width: 0.25, height: 0.37, y: 0.46 }, { from: 9.7, to: 22, spacing: 0.66, width: 0.25, height: 0.37, y: 3.08 }],
  B748: [{ from: 1.45, to: 62, spacing: 0.508, width: 0.25, height: 0.37, y: 0.46 }, { from: 9.7, to: 26.5, spacing: 0.66, width: 0.25, height: 0.37, y: 3.08 }],
  757: [{ from: 6.4, to: 39.1, spacing: 0.508, width: 0.25, height: 0.35, y: 0.65 }],
  767: [{ from: 6.45, to: 44.5, spacing: 0.508, width: 0.27, height: 0.39, y: 0.86 }],
  777: [{ from: 7.2, to: 61, spacing: 0.508, width: 0.28, height: 0.4, y: 1.02 }],
  787: [{ from: 7.8, to: 49.3, spacing: 0.55, width: 0.28, height: 0.47, y: 1 }],
  A300: [{ from: 6.8, to: 43.7, spacing: 0.56, width: 0.28, height: 0.39, y: 0.9 }],
  EJet: [{ from: 5.6, to: 28.35, spacing: 0.56, width: 0.28, height: 0.4, y: 0.57 }],
  Global: [{ from: 7, to: 23.1, spacing: 1.15, width: 0.46, height: 0.63, y: 0.4 }],
  ATR72: [{ from: 4.5, to: 21.8, spacing: 0.72, width: 0.29, height: 0.39, y: 0.51 }],
  DHC6: [{ from: 5.4, to: 11, spacing: 0.7, width: 0.38, height: 0.51, y: 0.35 }],
};
/** The only windows of freighters whose nose opens. */
export const upperDeckWindows: readonly WindowRow[] = [
  { from: 11.3, to: 12.7, spacing: 0.66, width: 0.25, height: 0.37, y: 3.08 },
];
