import {
  BoxGeometry,
  type BufferGeometry,
  CylinderGeometry,
  ExtrudeGeometry,
  Group,
  MeshStandardMaterial,
  Shape,
  TorusGeometry,
} from 'three';
import { createMergedShapes, type Point } from '../../scene/blocks/geometry/merged-shapes';
import { placeGeometry } from '../../scene/blocks/geometry/turned-shape';

// All positions are in the coach's frame, in metres: x across with the doors on the +x side, y up, z forward.

/**
 * Materials of a coach. Do not reorder them: the file with the prebuilt vehicle models stores the coach's geometry in
 * the same order.
 */
const FINISHES = {
  white: { color: 0xe9eeeb, roughness: 0.48 },
  paint: { color: 0xffffff, roughness: 0.42 }, // white, because each vehicle has a colour of its own
  dark: { color: 0x252d32, roughness: 0.78 },
  glass: { color: 0x203c47, roughness: 0.23, metalness: 0.12 },
  metal: { color: 0x9aaab1, roughness: 0.38, metalness: 0.55 },
  lens: { color: 0xf1ecdb, roughness: 0.25 },
  red: { color: 0x992e2b, roughness: 0.3 },
};

export type CoachPartKey = keyof typeof FINISHES;
type CoachPart = { key: CoachPartKey; geometry: BufferGeometry; material: MeshStandardMaterial };
type CoachSize = { length?: number; width?: number; apron?: boolean };

export const ROAD_COACH = { length: 11.8, width: 2.5 };
/** Distance of the headlights from the middle, as a share of the coach's width. */
export const LAMP_OFFSET_PER_WIDTH = 0.36;

const CABIN_LIGHT = { color: 0xffdb9a, intensity: 0.55 };
const PILLAR_M = 0.095;
const DOOR_FRAME_M = 0.035;
const MIN_PANE_M = 0.08;
const QUARTER_TURN = Math.PI / 2;
const SIDES = [-1, 1];

type Door = { z: number; width: number };
type Body = {
  length: number;
  width: number;
  add(key: CoachPartKey, shape: BufferGeometry, at: Point, turn?: Point): void;
  box(key: CoachPartKey, size: Point, at: Point, turn?: Point): void;
};

/** Builds a coach as one merged geometry for each material. The caller must dispose of them. */
export function buildCoachParts({
  length = ROAD_COACH.length,
  width = ROAD_COACH.width,
  apron = false,
}: CoachSize = {}): CoachPart[] {
  const keys = Object.keys(FINISHES) as CoachPartKey[];
  const materials = new Map(keys.map((key) => [key, new MeshStandardMaterial(FINISHES[key])]));
  materials.get('glass')!.userData.busCabin = true;
  const shapes = createMergedShapes(new Group());
  const add: Body['add'] = (key, shape, at, turn) => shapes.add(placeGeometry(shape, at, turn), materials.get(key)!);
  const body: Body = { length, width, add, box: (key, size, at, turn) => add(key, new BoxGeometry(...size), at, turn) };
  const doors: Door[] = apron
    ? SIDES.map((end) => ({ z: end * 0.14 * length, width: 1.55 }))
    : [{ z: length / 2 - 0.7, width: 0.95 }];

  addShell(body);
  for (const side of SIDES) {
    addBeltStripe(body, side);
    addRubStrip(body, side);
    if (!apron) addLuggageHatches(body, side);
    addEngineVent(body, side);
    addMirror(body, side);
    addSideWindows(body, side, apron ? 5 : 7, side > 0 ? doors : []);
    for (const share of [-0.31, 0.32]) addWheel(body, side, share * length);
  }
  for (const door of doors) addDoor(body, door);
  addWindscreen(body);
  addDestinationDisplay(body);
  addBumperGrilleAndPlate(body);
  addWipers(body);
  addHeadlights(body);
  addRearWindow(body);
  addTailLights(body);

  const meshes = shapes.finish();
  return keys.map((key) => {
    const material = materials.get(key)!;
    const { geometry } = meshes.find((mesh) => mesh.material === material)!;
    return { key, geometry: geometry.deleteAttribute('uv').toNonIndexed(), material };
  });
}

/** Makes the windows glow at night, as if the cabin were lit. */
export function setCoachGlassNight(glass: MeshStandardMaterial, isNight: boolean): void {
  if (glass.userData.cabinLit === isNight) return;
  glass.userData.cabinLit = isNight;
  glass.emissive.setHex(CABIN_LIGHT.color);
  glass.emissiveIntensity = isNight ? CABIN_LIGHT.intensity : 0;
}

function addShell({ length, width, add, box }: Body): void {
  const x = (width - 0.18) / 2;
  const y = 2.48 / 2;
  const section = new Shape().moveTo(-x, -y).lineTo(x, -y).lineTo(x, y).lineTo(-x, y);
  const depth = length - 0.24;
  const rounding = { bevelSize: 0.09, bevelThickness: 0.12, bevelSegments: 2, curveSegments: 3 };
  add('white', new ExtrudeGeometry(section, { depth, steps: 1, ...rounding }), [0, 1.91, -depth / 2]);
  box('paint', [width - 0.1, 0.3, length - 0.1], [0, 0.85, 0]); // skirt
  box('white', [1.28, 0.18, 2], [0, 3.28, -0.35]); // air conditioning
  for (let vent = 0; vent < 6; vent++) box('dark', [0.95, 0.025, 0.055], [0, 3.38, -1.05 + vent * 0.25]);
}

/** Returns the x of a point that lies `outM` metres outside a coach's side. */
const xOutsideBody = ({ width }: Body, side: number, outM: number): number => side * (width / 2 + outM);

function addBeltStripe(body: Body, side: number): void {
  body.box('paint', [0.035, 0.12, body.length - 0.65], [xOutsideBody(body, side, 0.005), 1.62, 0]);
}

function addRubStrip(body: Body, side: number): void {
  body.box('dark', [0.05, 0.26, body.length - 0.25], [xOutsideBody(body, side, 0), 0.53, 0]);
}

/** Adds the vertical gaps between the hatches of the luggage compartment. */
function addLuggageHatches(body: Body, side: number): void {
  for (const z of [-1.65, -0.4, 0.85])
    body.box('metal', [0.038, 0.48, 0.022], [xOutsideBody(body, side, 0.024), 1.17, z]);
}

function addEngineVent(body: Body, side: number): void {
  const x = xOutsideBody(body, side, 0.027);
  const z = 0.75 - body.length / 2;
  for (let slat = 0; slat < 4; slat++) body.box('dark', [0.045, 0.035, 0.75], [x, 1.02 + slat * 0.105, z]);
}

function addMirror(body: Body, side: number): void {
  const end = body.length / 2;
  body.box('dark', [0.09, 0.09, 0.48], [xOutsideBody(body, side, 0.19), 2.62, end - 0.36]); // arm
  body.box('dark', [0.22, 0.4, 0.12], [xOutsideBody(body, side, 0.27), 2.47, end - 0.17]);
}

function addSideWindows({ length, width, box }: Body, side: number, bays: number, doors: readonly Door[]): void {
  const pitch = (length - 2.3) / bays;
  let panes = Array.from({ length: bays }, (_, bay) => {
    const start = 1.05 - length / 2 + bay * pitch;
    return [start + PILLAR_M / 2, start + pitch - PILLAR_M / 2];
  });
  for (const door of doors) {
    const halfDoorM = door.width / 2 + DOOR_FRAME_M;
    panes = panes
      .flatMap(([from, to]) => [
        [from, Math.min(to, door.z - halfDoorM)],
        [Math.max(from, door.z + halfDoorM), to],
      ])
      .filter(([from, to]) => to - from > MIN_PANE_M);
  }
  for (const [from, to] of panes) {
    box('glass', [0.035, 1.04, to - from], [side * (width / 2 + 0.022), 2.45, (from + to) / 2]);
  }
}

function addDoor({ width, box }: Body, door: Door): void {
  const flank = width / 2;
  box('dark', [0.045, 2.4, door.width], [flank + 0.018, 1.79, door.z]);
  for (const leaf of SIDES) {
    const z = door.z + (leaf * door.width) / 4;
    const pane = door.width / 2 - 0.065;
    box('glass', [0.052, 1.04, pane], [flank + 0.045, 2.45, z]);
    box('glass', [0.052, 0.81, pane], [flank + 0.045, 1.48, z]);
  }
  box('metal', [0.07, 0.08, door.width], [flank + 0.06, 0.7, door.z]); // step
}

function addWheel(body: Body, side: number, z: number): void {
  const axleY = 0.54;
  const xOutside = (outM: number) => xOutsideBody(body, side, outM);
  const disc = (key: CoachPartKey, radius: number, thickness: number, sides: number, middle: Point) =>
    body.add(key, new CylinderGeometry(radius, radius, thickness, sides), middle, [0, 0, QUARTER_TURN]);
  disc('dark', 0.52, 0.24, 16, [xOutside(-0.015), axleY, z]); // tyre
  disc('metal', 0.29, 0.255, 16, [xOutside(0), axleY, z]); // hub
  const rim = new TorusGeometry(0.29, 0.022, 5, 20);
  body.add('metal', rim, [xOutside(0.14), axleY, z], [0, QUARTER_TURN, 0]);
  disc('metal', 0.095, 0.025, 12, [xOutside(0.165), axleY, z]); // cap
  for (let nut = 0; nut < 8; nut++) {
    const angle = (nut * Math.PI) / 4;
    disc('dark', 0.027, 0.014, 8, [xOutside(0.158), axleY + 0.19 * Math.sin(angle), z + 0.19 * Math.cos(angle)]);
  }
}

function addWindscreen({ length, width, box }: Body): void {
  const z = length / 2 + 0.1;
  const y = 2.39;
  box('dark', [width - 0.18, 1.48, 0.08], [0, y, z]); // frame
  box('glass', [width - 0.36, 1.27, 0.055], [0, y, z + 0.065]);
  box('dark', [0.055, 1.27, 0.04], [0, y, z + 0.12]); // centre bar
  for (const side of SIDES) box('white', [0.075, 1.48, 0.12], [(side * (width - 0.255)) / 2, y, z + 0.035]); // corner pillar
}

function addWipers({ length, box }: Body): void {
  const tilt: Point = [0, 0, -0.55];
  for (const side of SIDES) box('dark', [0.035, 0.55, 0.035], [side * 0.48, 2.04, length / 2 + 0.24], tilt);
}

function addDestinationDisplay({ length, width, box }: Body): void {
  box('dark', [width - 0.32, 0.24, 0.055], [0, 3.02, length / 2 + 0.17]);
}

function addBumperGrilleAndPlate({ length, width, box }: Body): void {
  const end = length / 2;
  box('dark', [width - 0.15, 0.23, 0.1], [0, 0.69, end + 0.035]); // bumper
  box('dark', [1.05, 0.24, 0.06], [0, 1.15, end + 0.025]); // grille
  box('metal', [0.42, 0.13, 0.065], [0, 0.8, end + 0.055]); // number plate
}

function addHeadlights({ length, width, box }: Body): void {
  for (const side of SIDES)
    box('lens', [0.45, 0.18, 0.08], [side * LAMP_OFFSET_PER_WIDTH * width, 1, length / 2 + 0.04]);
}

function addRearWindow({ length, width, box }: Body): void {
  const end = -length / 2;
  box('dark', [width - 0.2, 0.74, 0.08], [0, 2.46, end - 0.08]); // frame
  box('glass', [width - 0.36, 0.58, 0.055], [0, 2.46, end - 0.145]);
}

function addTailLights({ length, width, box }: Body): void {
  for (const side of SIDES) box('red', [0.22, 0.46, 0.07], [side * 0.4 * width, 1.1, -length / 2 - 0.025]);
}
