import { type Material, MeshBasicMaterial, type Object3D } from 'three';
import { range, segmentsOf } from '../../../core/plan';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { SongshanBuildTools } from '../build-tools';
import { addFacadeSign } from './facade-signs';

/** The mapped line of the landside wall, [x, z] from west to east. */
const WALL_LINE = [
  [-158.58, 681.7],
  [-110.04, 681.47],
  [-11.63, 679.64],
  [-2.81, 679.44],
  [48.8, 678.34],
] as const;
const YAW = { front: 0.018, panels: 0.0162 };
const MIDDLE_X = -61;
const ENTRANCES_X = [-133, -70, -6];
const SIGNS = [
  { text: '臺北國際航空站', x: -108, y: 15.45, width: 93, height: 4 },
  { text: 'TAIPEI INTERNATIONAL AIRPORT', x: -5, y: 15.3, width: 99, height: 3.6 },
];

/** Returns the z of the wall at `x`, which must not lie beyond the wall's east end. */
function wallZ(x: number): number {
  const [[fromX, fromZ], [toX, toZ]] = segmentsOf(WALL_LINE).find(([, [eastEndX]]) => x <= eastEndX)!;
  return fromZ + ((toZ - fromZ) * (x - fromX)) / (toX - fromX);
}

/** Builds the landside front of Terminal 1: brick between white columns under a gold fascia. */
export function buildInternationalFront(group: Object3D, { box, mats }: SongshanBuildTools): void {
  /** Adds a box that stands `out` metres in front of the wall. */
  const addBeforeWall = (
    x: number,
    out: number,
    y: number,
    size: [number, number, number],
    material: Material,
    yaw = 0,
  ) => box(group, ...size, material, x, y, wallZ(x) + out, yaw);

  for (const x of range(-154, 45, 9)) {
    addBeforeWall(x, 0.17, 8, [7.7, 6.7, 0.22], mats.brick, YAW.panels);
    if (ENTRANCES_X.some((entrance) => Math.abs(x - entrance) < 12)) continue;
    addBeforeWall(x, 0.17, 1.9, [7.7, 2.9, 0.22], mats.brick, YAW.panels);
  }
  addBeforeWall(MIDDLE_X, 1.4, 12.45, [215, 1.05, 5.8], mats.gold, YAW.front);
  addBeforeWall(MIDDLE_X, 0.8, 13.1, [217, 0.24, 7.4], mats.gold, YAW.front);
  for (const x of range(-163, 46, 9)) {
    addBeforeWall(x, 2, 5.7, [0.85, 11.1, 1.25], mats.white);
    box(group, 7.6, 0.4, 1.3, mats.white, x + 4.5, 8.5, wallZ(x) + 2);
  }
  for (const x of ENTRANCES_X) {
    addBeforeWall(x, 4, 4.6, [23, 0.45, 7.4], mats.gold, YAW.front);
    addBeforeWall(x, 0.5, 1.9, [22, 3.4, 0.3], mats.glass, YAW.front);
    for (const side of BOTH_SIDES) box(group, 0.4, 4.3, 0.4, mats.white, x + side * 10, 2.15, wallZ(x) + 6);
  }

  addBeforeWall(MIDDLE_X, 4.16, 15.25, [217, 4.2, 0.25], new MeshBasicMaterial({ color: 0x173b54 }), YAW.front);
  for (const x of range(-150, 50, 8)) addBeforeWall(x, 2.9, 14.7, [0.13, 3.4, 0.16], mats.dark);
  for (const { x, y, ...sign } of SIGNS) {
    addFacadeSign(group, { ...sign, center: [x, y, wallZ(x) + 4.45], tint: 0xe8edf2, yaw: YAW.front });
  }
  for (const x of [-125, -87, -49, -11]) {
    box(group, 29, 1.8, 11, mats.roof, x, 13.1, 637);
    box(group, 26, 0.35, 4, mats.glass, x, 14.2, 637);
  }
}
