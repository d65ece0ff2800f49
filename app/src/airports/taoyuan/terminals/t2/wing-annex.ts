import { segmentsOf } from '../../../../core/plan';
import type { FaceOutline } from '../../../../scene/blocks/geometry/merged-shapes';
import type { Side } from './layout';
import type { WingTools } from './wings';

/** Outline of the annex as [x, distance from the wing's centre along z]. It starts and ends at the wing's wall. */
const OUTLINE: FaceOutline = [
  [52.8, -30],
  [71.6, -30],
  [73, -28],
  [73, 24],
  [71.6, 26],
  [52.8, 26],
];
const FLOOR_Y = 5.3;
const BANDS = [
  { top: 7.65, material: 'podium' },
  { top: 9.55, material: 'green' },
  { top: 9.9, material: 'dark' },
  { top: 12.25, material: 'podium' },
  { top: 14.1, material: 'green' },
  { top: 14.45, material: 'dark' },
  { top: 17.45, material: 'podium' },
  { top: 17.75, material: 'roof' },
] as const;
const ROOF_Y = BANDS[BANDS.length - 1].top;
const WINDOW_SPANS = [
  [7.65, 9.9],
  [12.25, 14.45],
] as const;

/**
 * Builds the annex with its window bands. It adjoins the wing's façade towards car park 3, and stands above the road
 * that comes out of the wing there.
 */
export function buildWingAnnex(
  { box, mappedPolygon, quad, mats, wing }: WingTools,
  wingZ: number,
  side: Side,
  roadPassageZ: readonly [fromZ: number, toZ: number],
): void {
  const zAt = (distanceFromCentre: number) => wingZ + side * distanceFromCentre;
  mappedPolygon(OUTLINE, (x, distance) => [x, FLOOR_Y, zAt(distance)], wing.darkSurface);
  mappedPolygon(OUTLINE, (x, distance) => [x, ROOF_Y, zAt(distance)], mats.roof);
  for (const [from, to] of segmentsOf(OUTLINE)) {
    const [[startX, startZ], [endX, endZ]] = [from, to].map(([x, distance]) => [x, zAt(distance)]);
    let bottom = FLOOR_Y;
    for (const { top, material } of BANDS) {
      quad([startX, bottom, startZ], [endX, bottom, endZ], [endX, top, endZ], [startX, top, startZ], mats[material]);
      bottom = top;
    }
  }
  for (const [foot, top] of WINDOW_SPANS) {
    const addMullion = (z: number) => box(0.08, top - foot, 0.09, 73.035, (foot + top) / 2, z, mats.steel);
    for (let distance = -27; distance < 24; distance += 2.6) addMullion(zAt(distance));
  }
  const wallBehindWindowsX = 71.5;
  box(0.16, 8.5, 53.2, wallBehindWindowsX, 11, zAt(-2), wing.darkSurface);

  const [roadFromZ, roadToZ] = roadPassageZ;
  box(20, 0.02, roadToZ - roadFromZ, 63, 0.035, (roadFromZ + roadToZ) / 2, mats.road);
  const supportingWallZ = zAt(11);
  box(20, 5.3, 1.2, 63, 2.65, supportingWallZ, mats.podium);
}
