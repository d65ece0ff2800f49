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
import { type AircraftProfile, max737Variants } from '../types/profiles';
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
  /** Absent when there is one on both sides. */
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
   * Outline of a door that is not rectangular, in the model frame. In the door tables of this file, its x is instead
   * the distance behind the nose tip.
   */
  outline?: readonly SidePoint[];
};
type CabinWindow = { x: number; y: number; width: number; height: number; side: Side };

const A330_LENGTH_M = 63.66; // the A340-600 has the doors of the A330, moved aft by the difference in length
// The first two doors of the A340-600 are moved aft by these shares of the difference in length, and all others by the
// whole difference.
const DOOR_SHIFT_SHARES = [0, 0.52];
// `aboveWindows` is the height of a door's centre relative to the centres of the cabin windows.
const PASSENGER_DOOR = { height: 1.88, aboveWindows: -0.58 };
const HOLD_DOOR_HEIGHT = -0.3; // height of the cargo hold doors' centres, as a share of the fuselage width
const DOOR_CORNER_STEPS = 6;
const WINDOW_CORNER_STEPS = 4;
const WINDOW_GAP_M = 0.08; // minimum gap between a door and a window

/**
 * Returns the doors of a type. Boarding bridges and stairs select their door by its position in this list or its id.
 */
export function aircraftDoorsFor(profile: AircraftProfile, family: AircraftFamily): AircraftDoor[] {
  if (family === 'A380') return a380Doors.map((door) => ({ ...door }));
  const rows = doorTableFor(profile, family);
  const noseX = profile.length / 2;
  return rows.map(({ d, y = HOLD_DOOR_HEIGHT * profile.width, outline, ...row }) => ({
    ...row,
    x: noseX - d,
    y,
    ...(outline && { outline: outline.map(([station, height]): SidePoint => [noseX - station, height]) }),
  }));
}

/** Returns the height of the main deck's floor in the model frame. The door sills are level with it. */
export function cabinFloorFor(profile: AircraftProfile, family: AircraftFamily): number {
  if (family === 'A380') return a380Doors[0].y - a380Doors[0].height / 2;
  return windowHeightFor(profile.baseFamily ?? family) + PASSENGER_DOOR.aboveWindows - PASSENGER_DOOR.height / 2;
}

const windowHeightFor = (base: AircraftFamily) => cabinWindowHeights[base] ?? DEFAULT_CABIN_WINDOW_HEIGHT;

function doorTableFor(profile: AircraftProfile, family: AircraftFamily): readonly DoorRow[] {
  if (family in max737Variants) return max737Doors(family as keyof typeof max737Variants);
  if (specialDoors[family]) return specialDoors[family];
  if (profile.cargoVariant) return freighterDoors[profile.cargoVariant] ?? [];
  return commonDoors(profile, family);
}

function max737Doors(family: keyof typeof max737Variants): DoorRow[] {
  const { exits, midExit, aftDoor, aftHold } = max737Variants[family];
  const door = { y: 0.4, width: 0.86, height: 1.83, windowY: 0.25 };
  const holdDoor = { y: -1.18, width: 1.22, side: 1, window: false, handle: false } as const;
  return [
    { ...door, id: 'L1', d: 5.03, side: -1 },
    { ...door, id: 'R1', d: 4.67, side: 1, width: 0.76 },
    ...exits.map((d, i) => ({ id: `OVERWING${i}`, d, y: 0.58, width: 0.51, height: 0.97, windowY: 0.07 })),
    ...(midExit ? [{ id: 'MID-EXIT', d: midExit, y: 0.33, width: 0.66, height: 1.52, windowY: 0.32 }] : []),
    { ...door, id: 'L2', d: aftDoor, side: -1 },
    { ...door, id: 'R2', d: aftDoor, side: 1 },
    { ...holdDoor, id: 'FWD-HOLD', d: 8.53, height: 0.89 },
    { ...holdDoor, id: 'AFT-HOLD', d: aftHold, height: 0.84 },
  ];
}

function commonDoors(profile: AircraftProfile, family: AircraftFamily): DoorRow[] {
  const base = profile.baseFamily ?? family;
  const cabinWindowY = windowHeightFor(base);
  const extraLength = family === 'A346' ? profile.length - A330_LENGTH_M : 0;
  return (doorStations[base] ?? [0.25 * profile.length]).map((station, i) => {
    const door = { id: `D${i + 1}`, d: station + extraLength * (DOOR_SHIFT_SHARES[i] ?? 1) };
    if (overwingExits[base]?.includes(i)) {
      return { ...door, y: cabinWindowY - 0.27, width: 0.58, height: 1.05, windowY: 0.27 };
    }
    const { height, aboveWindows } = PASSENGER_DOOR;
    return {
      ...door,
      y: cabinWindowY + aboveWindows,
      width: 0.82,
      height: base === 'Global' ? 1.75 : height,
      windowY: 0.58,
    };
  });
}

/** Returns the cabin windows, except those that would overlap a door. */
export function cabinWindowsFor(
  profile: AircraftProfile,
  family: AircraftFamily,
  doors: readonly AircraftDoor[],
): CabinWindow[] {
  const noseX = profile.length / 2;
  const extraLength = family === 'A346' ? profile.length - A330_LENGTH_M : 0;
  return windowTableFor(profile, family).flatMap(([firstD, lastD, pitch, width, height, y]) => {
    const windows: CabinWindow[] = [];
    for (let i = 0; firstD + i * pitch <= lastD + extraLength + 0.001; i++) {
      const x = noseX - (firstD + i * pitch);
      for (const side of [-1, 1] as const) {
        const overlapsDoor = doors.some(
          (door) =>
            door.side !== -side &&
            Math.abs(door.y - y) < (door.height + height) / 2 &&
            Math.abs(door.x - x) < (door.width + width) / 2 + WINDOW_GAP_M,
        );
        if (!overlapsDoor) windows.push({ x, y, width, height, side });
      }
    }
    return windows;
  });
}

function windowTableFor(profile: AircraftProfile, family: AircraftFamily): readonly WindowRow[] {
  if (profile.noseCargoDoor) return upperDeckWindows;
  if (profile.cargo || profile.freighter) return [];
  if (family in max737Variants) {
    const { aftDoor } = max737Variants[family as keyof typeof max737Variants];
    return [[5.95, aftDoor - 0.85, 0.508, 0.25, 0.35, 0.65]];
  }
  return windowRows[family] ?? windowRows[profile.baseFamily ?? family] ?? [];
}

/**
 * Returns the polygons to cut out for doors. Each door is a panel within a thin seam, with a window and a handle in it.
 */
export function doorCutPolygons(doors: readonly AircraftDoor[]): CutPolygon[] {
  return doors.flatMap((door) => {
    const { x, y, width, height, side, windowY = 0.6, windowWidth = 0.21, windowHeight = 0.21 } = door;
    const createCut = (tag: CutPolygon['tag'], polygon: CutPolygon['polygon']): CutPolygon => ({ polygon, tag, side });
    const cuts: CutPolygon[] = [];
    if (door.window !== false) {
      const radius = 0.35 * Math.min(windowWidth, windowHeight);
      const pane = { x, y: y + windowY, width: windowWidth, height: windowHeight, radius };
      cuts.push(createCut('glass', roundedRectangle(pane, DOOR_CORNER_STEPS)));
    }
    if (door.handle !== false) {
      const handle = { x: x + Math.min(0.21, 0.25 * width), y: y + 0.02, width: 0.23, height: 0.045, radius: 0.018 };
      cuts.push(createCut('doorSeam', roundedRectangle(handle, DOOR_CORNER_STEPS)));
    }
    if (door.outline) {
      cuts.push(createCut('body', scaleOutline(door.outline, 0.95)), createCut('doorSeam', door.outline));
      return cuts;
    }
    const panel = { x, y, width: width - 0.036, height: height - 0.036, radius: 0.13 };
    cuts.push(createCut('body', roundedRectangle(panel, DOOR_CORNER_STEPS)));
    cuts.push(createCut('doorSeam', roundedRectangle({ x, y, width, height, radius: 0.148 }, DOOR_CORNER_STEPS)));
    return cuts;
  });
}

/** Returns the polygons to cut out for windows. Two windows that face each other share one polygon for both sides. */
export function windowCutPolygons(windows: readonly CabinWindow[]): CutPolygon[] {
  const cuts: CutPolygon[] = [];
  windows.forEach(({ side, ...window }, i) => {
    const previous = windows[i - 1];
    const isOppositePrevious = previous?.side === -side && previous.x === window.x && previous.y === window.y;
    if (isOppositePrevious) {
      const cutForBothSides = cuts.at(-1)!;
      delete cutForBothSides.side;
      return;
    }
    const radius = 0.36 * Math.min(window.width, window.height);
    cuts.push({ polygon: roundedRectangle({ ...window, radius }, WINDOW_CORNER_STEPS), tag: 'cabinGlass', side });
  });
  return cuts;
}

function scaleOutline(outline: readonly SidePoint[], scale: number): SidePoint[] {
  const meanOf = (axis: 0 | 1) => outline.reduce((sum, point) => sum + point[axis], 0) / outline.length;
  const [x, y] = [meanOf(0), meanOf(1)];
  return outline.map((point): SidePoint => [x + (point[0] - x) * scale, y + (point[1] - y) * scale]);
}
