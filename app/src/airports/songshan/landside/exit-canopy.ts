import { range, rangeInclusive, segmentsOf } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup, BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { StationExitKit } from './exit-kit';

/** A canopy of the station exit. Its glazing slopes down at the end that is farther from the exit's middle. */
export type Canopy = { name: string; centerX: number; length: number };

const STEPS = { count: 5, riseM: 0.16, treadM: 0.75, topZ: -5.3 };
/** The sloping end of the glazing leans back by `slopeRunM` from its foot to its top. */
const GLAZING = { footY: 0.9, topY: 7.75, slopeRunM: 4.5, halfWidthM: 4.8 };

export function addCanopy(kit: StationExitKit, canopy: Canopy): void {
  const { name, centerX, length } = canopy;
  // Only carries the canopy's name. It stays empty, because both canopies are merged into the kit's meshes.
  const nameGroup = addGroup(kit.root, name);
  nameGroup.userData.slopedGlass = true;
  kit.box(length, 0.7, 10, centerX, 0.5, 0, kit.stone);
  addSteps(kit, canopy);
  addGlazing(kit, canopy);
  addRoof(kit, canopy);
  addRoofSupports(kit, canopy);
  for (const side of BOTH_SIDES) {
    const end = centerX + (side * length) / 2;
    kit.addTube([end, 1.6, -8.5], [end, 2.3, -5], 0.05, kit.steel);
    kit.addLightBar(centerX + (side * length) / 3, 7.35, 0);
  }
  kit.addExitSign([centerX - Math.sign(centerX) * (length / 2 - 1.6), 6.6, -5.13]);
}

/** Adds steps that lead down to the street. */
function addSteps({ box, stone }: StationExitKit, { centerX, length }: Canopy): void {
  const { count, riseM, treadM, topZ } = STEPS;
  for (let k = 0; k < count; k++) box(length + 1, riseM, 1, centerX, riseM * (count - k), topZ - treadM * k, stone);
}

function addGlazing({ box, quad, addTube, glass, steel }: StationExitKit, { centerX, length }: Canopy): void {
  const { footY, topY, slopeRunM, halfWidthM } = GLAZING;
  const slopingEnd = Math.sign(centerX);
  /** Returns the x of the glazing's left end (−1) or right end (1), at the height `y`. */
  const endX = (endSide: number, y: number) => {
    const leansBackBy = endSide === slopingEnd ? ((y - footY) / (topY - footY)) * slopeRunM : 0;
    return centerX + endSide * (length / 2 - leansBackBy);
  };
  const corner = (endSide: number, y: number, z: number): Point => [endX(endSide, y), y, z];

  function addLongWall(z: number, frameZ: number): void {
    quad(corner(-1, footY, z), corner(1, footY, z), corner(1, topY, z), corner(-1, topY, z), glass);
    for (const x of rangeInclusive(endX(-1, footY), endX(1, footY), 3.5)) {
      const glassHeightShare = Math.min(1, Math.abs(x - endX(slopingEnd, footY)) / slopeRunM);
      const postTop = footY + (topY - footY) * glassHeightShare;
      if (postTop > 1.1) box(0.12, postTop - footY, 0.18, x, (postTop + footY) / 2, frameZ, steel);
    }
    for (const y of [1, 3.4, 5.8, 7.7]) {
      const [left, right] = [endX(-1, y), endX(1, y)];
      box(right - left, 0.12, 0.18, (right + left) / 2, y, frameZ, steel);
    }
  }

  function addEndWall(endSide: number): void {
    const cornerAt = (y: number, z: number) => corner(endSide, y, z);
    const [front, back] = [-halfWidthM, halfWidthM];
    quad(cornerAt(footY, front), cornerAt(footY, back), cornerAt(topY, back), cornerAt(topY, front), glass);
    for (const barZ of [-4.85, 0, 4.85]) addTube(cornerAt(footY, barZ), cornerAt(topY, barZ), 0.07, steel);
  }

  for (const side of BOTH_SIDES) {
    addLongWall(side * halfWidthM, side * 4.9);
    addEndWall(side);
  }
}

const roofRiseAt = (z: number): number => 0.65 * Math.cos((z / 8) * (Math.PI / 2));

/** Adds the slats of the roof and the arched purlins below them. */
function addRoof(kit: StationExitKit, { centerX, length }: Canopy): void {
  for (let slat = 0; slat < 16; slat++) {
    const z = -7.5 + 0.95 * slat;
    kit.box(length + 4, 0.18, 1, centerX, 8.4 + roofRiseAt(z), z, kit.white);
  }
  const half = length / 2;
  for (const x of rangeInclusive(centerX - half - 1, centerX + half + 1, 3.5)) addPurlin(kit, x);
}

/** Adds the columns, the perforated beams and the slanted braces that carry the roof. */
function addRoofSupports(kit: StationExitKit, { centerX, length }: Canopy): void {
  const { box, addTube, white } = kit;
  const half = length / 2;
  for (const side of BOTH_SIDES) {
    box(0.55, 7.9, 0.6, centerX + side * (half - 0.4), 4.6, -4.9, white); // a column
    box(length + 1, 0.7, 0.55, centerX, 7.7, side * 4.8, white); // a beam
    for (const x of range(centerX - half + 1, centerX + half, 1.4)) addHoleInBeam(kit, x, side);
    const braceFoot: Point = [centerX + side * (half + 1.5), 0.9, -7];
    const braceTop: Point = [centerX + side * (half - 0.3), 7.6, -4.9];
    addTube(braceFoot, braceTop, 0.15, white);
  }
}

function addPurlin({ addTube, white }: StationExitKit, x: number): void {
  const arch = rangeInclusive(-7, 7.4, 1.2).map((z): Point => [x, 8.15 + roofRiseAt(z), z]);
  for (const [from, to] of segmentsOf(arch)) addTube(from, to, 0.09, white);
}

/** Adds a thin dark disc, which looks like a hole in the white beam. */
function addHoleInBeam({ strut, dark }: StationExitKit, x: number, side: number): void {
  strut([x, 7.7, side * 5.085], [x, 7.7, side * 5.115], 0.18, dark, 10);
}
