import {
  a380Doors,
  cabinWindowHeights,
  DEFAULT_CABIN_WINDOW_HEIGHT,
  type DoorRow,
  doorStations,
  freighterDoors,
  overwingExits,
  specialDoors,
  upperDeckWindows,
  type WindowRow,
  windowRows,
} from '../types/door-tables';
import type { AircraftFamily } from '../types/families';
import { type AircraftProfile, baseFamilyOf, isMilitary, max737Variants } from '../types/profiles';
import { type CutPolygon, roundedRectangle } from './cut-polygons';
import type { Side } from './skin-surfaces';
import type { SidePoint } from './tails';

/** A door or hatch. `x` and `y` are its centre in the model frame, metres. */
export type AircraftDoor = {
  id: string;
  x: number;
  y: number;
  width: number;
  height: number;
  /** Absent if both sides of the fuselage have such a door. */
  side?: Side;
  /** False for a door without a window. */
  window?: false;
  /** Height of the window's centre above the door's centre, metres. Defaults to 0.6. */
  windowY?: number;
  /** Width of the window, metres. Defaults to 0.21. */
  windowWidth?: number;
  /** Height of the window, metres. Defaults to 0.21. */
  windowHeight?: number;
  handle?: false;
  /** The deck that the door belongs to. Only freighters have this. */
  deck?: 'main' | 'upper' | 'lower';
  /**
   * Outline of a door that is not rectangular, in the model frame. In the door tables, its x is instead the distance
   * behind the nose tip.
   */
  outline?: readonly SidePoint[];
};
type CabinWindow = { x: number; y: number; width: number; height: number; side: Side };

// The longer A340-600 has the doors of the A330, but further aft. Its first two doors are moved by these shares of the
// difference in length, and all others by the whole difference.
const A330_LENGTH_M = 63.66;
const DOOR_SHIFT_SHARES = [0, 0.52];
// The window in a door is level with the cabin windows. `windowAboveCentre` is its height above the door's centre.
const PASSENGER_DOOR = { width: 0.82, height: 1.88, windowAboveCentre: 0.58 };
const OVERWING_EXIT = { width: 0.58, height: 1.05, windowAboveCentre: 0.27 };
const HOLD_DOOR_HEIGHT = -0.3; // height of the cargo hold doors' centres, as a share of the fuselage width
const DOOR_CORNER_STEPS = 6;
const DOOR_SEAM_M = 0.018;
const WINDOW_CORNER_STEPS = 4;
const WINDOW_GAP_M = 0.08; // minimum gap between a door and a window

/**
 * Returns the doors of a type. Boarding bridges and stairs select their door by its position in this list or its id.
 */
export function aircraftDoorsFor(profile: AircraftProfile, family: AircraftFamily): AircraftDoor[] {
  if (family === 'A380') return a380Doors.map((door) => ({ ...door }));
  const rows = doorTableFor(profile, family);
  const noseX = profile.length / 2;
  return rows.map(({ fromNose, y = HOLD_DOOR_HEIGHT * profile.width, outline, ...row }) => ({
    ...row,
    x: noseX - fromNose,
    y,
    ...(outline && { outline: outline.map(([station, height]): SidePoint => [noseX - station, height]) }),
  }));
}

/** Returns the height of the main deck's floor in the model frame. The door sills are level with it. */
export function cabinFloorFor(profile: AircraftProfile, family: AircraftFamily): number {
  if (family === 'A380') return a380Doors[0].y - a380Doors[0].height / 2;
  return windowHeightFor(baseFamilyOf(profile, family)) - PASSENGER_DOOR.windowAboveCentre - PASSENGER_DOOR.height / 2;
}

const windowHeightFor = (baseFamily: AircraftFamily) => cabinWindowHeights[baseFamily] ?? DEFAULT_CABIN_WINDOW_HEIGHT;

function doorTableFor(profile: AircraftProfile, family: AircraftFamily): readonly DoorRow[] {
  if (family in max737Variants) return b737MaxDoors(family as keyof typeof max737Variants);
  if (specialDoors[family]) return specialDoors[family];
  if (profile.cargoVariant) return freighterDoors[profile.cargoVariant] ?? [];
  return doorsOfBaseFamily(profile, family);
}

function b737MaxDoors(family: keyof typeof max737Variants): DoorRow[] {
  const { exits, midExit, aftDoor, aftHold } = max737Variants[family];
  // `y` is measured from the fuselage axis, and `windowY` from the centre of the door.
  const door = { y: 0.4, width: 0.86, height: 1.83, windowY: 0.25 };
  const overwingExit = { y: 0.58, width: 0.51, height: 0.97, windowY: 0.07 };
  const holdDoor = { y: -1.18, width: 1.22, side: 1, window: false, handle: false } as const;
  return [
    { ...door, id: 'L1', fromNose: 5.03, side: -1 },
    { ...door, id: 'R1', fromNose: 4.67, side: 1, width: 0.76 },
    ...exits.map((fromNose, i) => ({ ...overwingExit, id: `OVERWING${i}`, fromNose })),
    ...(midExit ? [{ id: 'MID-EXIT', fromNose: midExit, y: 0.33, width: 0.66, height: 1.52, windowY: 0.32 }] : []),
    { ...door, id: 'L2', fromNose: aftDoor, side: -1 },
    { ...door, id: 'R2', fromNose: aftDoor, side: 1 },
    { ...holdDoor, id: 'FWD-HOLD', fromNose: 8.53, height: 0.89 },
    { ...holdDoor, id: 'AFT-HOLD', fromNose: aftHold, height: 0.84 },
  ];
}

function doorsOfBaseFamily(profile: AircraftProfile, family: AircraftFamily): DoorRow[] {
  const baseFamily = baseFamilyOf(profile, family);
  const distancesFromNose = doorStations[baseFamily] ?? [0.25 * profile.length];
  return distancesFromNose.map((distanceFromNose, i) => {
    const shift = extraLengthFor(profile, family) * (DOOR_SHIFT_SHARES[i] ?? 1);
    const isOverwingExit = overwingExits[baseFamily]?.includes(i);
    return {
      ...placeDoorBelowWindows(isOverwingExit ? OVERWING_EXIT : passengerDoorFor(baseFamily), baseFamily),
      id: `D${i + 1}`,
      fromNose: distanceFromNose + shift,
    };
  });
}

const passengerDoorFor = (baseFamily: AircraftFamily) =>
  baseFamily === 'Global' ? { ...PASSENGER_DOOR, height: 1.75 } : PASSENGER_DOOR;

/** Places a door so that the window in it is level with the cabin windows. */
function placeDoorBelowWindows(door: typeof PASSENGER_DOOR, baseFamily: AircraftFamily) {
  const { width, height, windowAboveCentre } = door;
  return { y: windowHeightFor(baseFamily) - windowAboveCentre, width, height, windowY: windowAboveCentre };
}

/** Returns by how much an A340-600 is longer than the A330 whose doors and windows it has. 0 for other families. */
function extraLengthFor(profile: AircraftProfile, family: AircraftFamily): number {
  return family === 'A346' ? profile.length - A330_LENGTH_M : 0;
}

/** Returns the cabin windows, except those that would overlap a door. */
export function cabinWindowsFor(
  profile: AircraftProfile,
  family: AircraftFamily,
  doors: readonly AircraftDoor[],
): CabinWindow[] {
  const noseX = profile.length / 2;
  const windows: CabinWindow[] = [];
  for (const { from, to, spacing, width, height, y } of windowRowsFor(profile, family)) {
    const maxDistance = to + extraLengthFor(profile, family) + 0.001; // tolerates rounding errors
    for (let i = 0; from + i * spacing <= maxDistance; i++) {
      const x = noseX - (from + i * spacing);
      windows.push({ x, y, width, height, side: -1 }, { x, y, width, height, side: 1 });
    }
  }
  return windows.filter((window) => !doors.some((door) => overlaps(window, door)));
}

function overlaps(window: CabinWindow, door: AircraftDoor): boolean {
  const isOnSameSide = door.side === undefined || door.side === window.side;
  return (
    isOnSameSide &&
    Math.abs(door.y - window.y) < (door.height + window.height) / 2 &&
    Math.abs(door.x - window.x) < (door.width + window.width) / 2 + WINDOW_GAP_M
  );
}

function windowRowsFor(profile: AircraftProfile, family: AircraftFamily): readonly WindowRow[] {
  if (profile.noseCargoDoor) return upperDeckWindows; // a freighter with a cabin behind the cockpit
  if (isMilitary(profile) || profile.freighter) return [];
  if (family in max737Variants) {
    const { aftDoor } = max737Variants[family as keyof typeof max737Variants];
    return [{ from: 5.95, to: aftDoor - 0.85, spacing: 0.508, width: 0.25, height: 0.35, y: 0.65 }];
  }
  return windowRows[family] ?? windowRows[baseFamilyOf(profile, family)] ?? [];
}

/**
 * Returns the polygons to cut out for doors. Each door is a panel within a thin seam, with a window and a handle in it.
 * Its polygons are listed from the inside out, because a piece of skin belongs to the first polygon that covers it.
 */
export function doorCutPolygons(doors: readonly AircraftDoor[]): CutPolygon[] {
  return doors.flatMap((door) => {
    const { side } = door;
    const cuts: CutPolygon[] = [];
    if (door.window !== false) cuts.push({ polygon: doorWindowOutline(door), tag: 'glass', side });
    if (door.handle !== false) cuts.push({ polygon: doorHandleOutline(door), tag: 'doorSeam', side });
    cuts.push({ polygon: doorPanelOutline(door), tag: 'body', side });
    cuts.push({ polygon: doorOutline(door), tag: 'doorSeam', side });
    return cuts;
  });
}

function doorWindowOutline(door: AircraftDoor): SidePoint[] {
  const { x, y, windowY = 0.6, windowWidth: width = 0.21, windowHeight: height = 0.21 } = door;
  const radius = 0.35 * Math.min(width, height);
  return roundedRectangle({ x, y: y + windowY, width, height, radius }, DOOR_CORNER_STEPS);
}

function doorHandleOutline({ x, y, width }: AircraftDoor): SidePoint[] {
  const handle = { x: x + Math.min(0.21, 0.25 * width), y: y + 0.02, width: 0.23, height: 0.045, radius: 0.018 };
  return roundedRectangle(handle, DOOR_CORNER_STEPS);
}

function doorPanelOutline({ x, y, width, height, outline }: AircraftDoor): readonly SidePoint[] {
  if (outline) return scaleOutline(outline, 0.95);
  const panel = { x, y, width: width - 2 * DOOR_SEAM_M, height: height - 2 * DOOR_SEAM_M, radius: 0.13 };
  return roundedRectangle(panel, DOOR_CORNER_STEPS);
}

function doorOutline({ x, y, width, height, outline }: AircraftDoor): readonly SidePoint[] {
  return outline ?? roundedRectangle({ x, y, width, height, radius: 0.13 + DOOR_SEAM_M }, DOOR_CORNER_STEPS);
}

/**
 * Returns the polygons to cut out for windows. Two successive windows that face each other share one polygon, which
 * cuts both sides.
 */
export function windowCutPolygons(windows: readonly CabinWindow[]): CutPolygon[] {
  return windows.flatMap((window, i): CutPolygon[] => {
    const isCutAlready = areOpposite(windows[i - 1], window);
    if (isCutAlready) return [];
    const cutsBothSides = areOpposite(window, windows[i + 1]);
    const radius = 0.36 * Math.min(window.width, window.height);
    const polygon = roundedRectangle({ ...window, radius }, WINDOW_CORNER_STEPS);
    return [{ polygon, tag: 'cabinGlass', side: cutsBothSides ? undefined : window.side }];
  });
}

function areOpposite(window: CabinWindow | undefined, next: CabinWindow | undefined): boolean {
  return window?.x === next?.x && window?.y === next?.y && window?.side !== next?.side;
}

function scaleOutline(outline: readonly SidePoint[], scale: number): SidePoint[] {
  const meanOf = (axis: 0 | 1) => outline.reduce((sum, point) => sum + point[axis], 0) / outline.length;
  const [x, y] = [meanOf(0), meanOf(1)];
  return outline.map((point): SidePoint => [x + (point[0] - x) * scale, y + (point[1] - y) * scale]);
}
