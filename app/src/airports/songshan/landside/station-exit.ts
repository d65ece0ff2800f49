/*
 * Builds a metro station exit with two canopies, escalators, a lift, a pergola, a ramp, street
 * furniture and a kiosk. All positions are relative to a root at the centre of the feature. The
 * helpers add their parts through one shared kit, which is finished after the last of them.
 * Finishing yields the meshes, from which the light bars are picked out so that night() can switch
 * them along with the glow of the glass.
 */
import { BoxGeometry, type Group, type Object3D } from 'three';
import { range, rangeInclusive } from '../../../core/plan';
import type { FaceOutline } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup, BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { addCanopy } from './exit-canopy';
import { createStationExitKit, type StationExitKit } from './exit-kit';

const STATION_NAME = '捷運松山機場站';
const GLASS_GLOW = { color: 0x21494c, intensity: 0.45 };
// biome-ignore format: a table
const PLANTERS = [
  { x: -30, z: 11, bench: true }, { x: -16, z: 12, bench: true }, { x: 3, z: 12, bench: true },
  { x: 29, z: 11, bench: true }, { x: -42, z: -3, bench: false }, { x: -42, z: 7, bench: false },
];
// biome-ignore format: an outline
const AIRCRAFT: FaceOutline = [
  [-0.45, -3], [-0.45, -0.8], [-3, -0.1], [-3, 0.5], [-0.45, 0.15], [-0.45, 2], [-1.1, 2.5], [-1.1, 2.8], [0, 2.5],
  [1.1, 2.8], [1.1, 2.5], [0.45, 2], [0.45, 0.15], [3, 0.5], [3, -0.1], [0.45, -0.8], [0.45, -3],
];
/**
 * Serves both as the angle of the slab in radians and as the rise per metre for the posts. That
 * works because the tangent of so small an angle is practically the angle itself.
 */
const RAMP_SLOPE = 0.032;

/** Builds exit 3 of the airport's metro station. */
export function buildAirportStationExit(
  group: Object3D,
  { center }: Pick<SceneFeature, 'center'>,
): { root: Group; night(on: boolean): void } {
  const root = addGroup(group, 'Songshan Airport station · Exit 3');
  root.position.set(center[0], 0, center[1]);
  const kit = createStationExitKit(root);
  addCanopy(kit, { name: 'Exit 3 stairs and escalators', centerX: -22, length: 14 });
  addCanopy(kit, { name: 'Exit 3 elevator and airport smart library', centerX: 16, length: 28 });
  kit.addNameBoard(STATION_NAME, 9.5, [-22, 6.3, -5.16]);
  kit.addNameBoard(STATION_NAME, 18, [16, 5.9, -5.16]);
  addEscalatorsAndLift(kit);
  addPergola(kit);
  addRamp(kit);
  addStreetFurniture(kit);
  addKiosk(kit);

  // Finds the light bars by their material. At least one part must use kit.light, or the next line
  // would throw.
  const lightBars = kit.finish().find(({ material }) => material === kit.light)!;
  lightBars.userData.runtimeLighting = true;
  lightBars.castShadow = false;
  return {
    root,
    night(on) {
      lightBars.visible = on;
      // Black as the emissive colour takes the glow away completely.
      kit.glass.emissive.setHex(on ? GLASS_GLOW.color : 0);
      kit.glass.emissiveIntensity = on ? GLASS_GLOW.intensity : 0;
    },
  };
}

/** Adds two escalators and the lift. */
function addEscalatorsAndLift({ add, box, addTube, steel, dark }: StationExitKit): void {
  for (const x of [-24, -20]) {
    add(new BoxGeometry(1.5, 0.4, 8).rotateX(-0.32).translate(x, -0.1, 0), steel);
    for (const side of BOTH_SIDES) addTube([x + side * 0.8, 1.6, -3.8], [x + side * 0.8, -0.8, 3.8], 0.09, dark);
    // The steps go down 0.3 m for each metre in z, from 1.1 m at z = -3.5 to about -1.06 m at z =
    // 3.7.
    for (const z of range(-3.5, 4, 0.45)) box(1.5, 0.08, 0.3, x, 1.1 - (z + 3.5) * 0.3, z, dark);
  }
  box(3, 6, 3, 6, 3.8, 1, steel);
  // The lift shaft ends at z = -0.5, so the door lies just in front of it and is not swallowed by
  // the wall.
  box(2.2, 3, 0.08, 6, 2.6, -0.55, dark);
}

/** Adds the open frame between the canopies, which stands on branched columns. */
function addPergola({ addTube, white }: StationExitKit): void {
  for (const x of [-13, -8, -3]) {
    for (const side of BOTH_SIDES) {
      // Two tubes start 1 m apart and meet at the top, and the pair leans inwards from 4 m to 3 m
      // off the middle.
      for (const foot of BOTH_SIDES) addTube([x + foot * 0.5, 0.9, side * 4], [x, 7.4, side * 3], 0.13, white);
    }
  }
  for (const z of [-4, -2, 0, 2, 4]) addTube([-15, 7.5, z], [1, 7.5, z], 0.12, white);
  for (const x of [-14, -10, -6, -2, 1]) addTube([x, 7.5, -4], [x, 7.5, 4], 0.1, white);
}

function addRamp({ add, addTube, stone, steel }: StationExitKit): void {
  add(new BoxGeometry(25, 0.16, 2.3).rotateZ(RAMP_SLOPE).translate(15, 0.48, 7), stone);
  for (const z of [5.8, 8.2]) {
    // The handrail climbs 0.8 m over 25 m, the same as the slab: 25 × 0.032 = 0.8.
    addTube([2.5, 1.15, z], [27.5, 1.95, z], 0.05, steel);
    for (const x of rangeInclusive(3, 27, 3)) {
      // Height gained since the foot of the ramp at x = 2.5. The post at x = 27 stands 24.5 ×
      // 0.032 = 0.784 m higher than one at the foot would.
      const rise = (x - 2.5) * RAMP_SLOPE;
      addTube([x, 0.18 + rise, z], [x, 1.15 + rise, z], 0.04, steel);
    }
  }
}

function addStreetFurniture({ box, addTube, addLightBar, stone, leaf, wood, steel, white }: StationExitKit): void {
  for (const { x, z, bench } of PLANTERS) {
    const [width, depth] = bench ? [5, 2] : [2, 3];
    box(width, 0.35, depth, x, 0.3, z, stone);
    box(width - 0.3, 0.9, depth - 0.3, x, 0.95, z, leaf);
    if (!bench) continue;
    // The bench stands on the side of smaller z. Its backrest is on the edge towards the planter,
    // so people sit with their backs to the plants.
    const seatZ = z - 2.5;
    box(3, 0.17, 0.7, x, 0.7, seatZ, wood);
    box(3, 0.8, 0.15, x, 1.1, seatZ + 0.35, wood);
    for (const side of BOTH_SIDES) box(0.14, 0.6, 0.45, x + side, 0.35, seatZ, steel);
  }
  for (const x of [-38, -5, 34]) {
    addTube([x, 0.2, 12], [x, 5, 12], 0.09, white);
    for (const side of BOTH_SIDES) {
      addTube([x, 4.7, 12], [x + side, 5.4, 12], 0.065, white);
      // The bars sit at the tips of the two arms, 1 m to either side of the post.
      addLightBar(x + side, 5.4, 12, 1);
    }
  }
}

function addKiosk({ box, mappedPolygon, green, stone, wood, white }: StationExitKit): void {
  box(5, 4.6, 12, -48, 2.4, 2, green);
  box(5.4, 0.25, 12.4, -48, 4.9, 2, stone);
  // Slats 0.21 m high at steps of 0.32 m leave gaps of 0.11 m.
  for (const y of range(1, 5.5, 0.32)) box(0.2, 0.21, 12, -43, y, 2, wood);
  // Stands the flat outline upright, 5 cm in front of the slats. Taking u away from 2 makes it run
  // to the right for someone who looks from larger x, so the shape isn't mirrored.
  mappedPolygon(AIRCRAFT, (u, v) => [-42.85, 3 + v, 2 - u], white);
}
