/*
 * Builds the annex and its link to the terminal from sizes in the terminal's layout. The annex is
 * a solid block with a glazed front on its −x side. The link consists of two slabs and three wall
 * bands that follow its outline. `p4Link` is computed once, when the module loads, and
 * `buildCarPark4Link` takes its outline and slab heights from there.
 */
import { edgesOf } from '../../../../core/plan';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import { t2Layout } from './layout';
import { rectangle, type T2Tools } from './tools';

const { center, size, linkCenter, linkSize, linkBase } = t2Layout.p4;
const [linkWidth, linkHeight, linkDepth] = linkSize;

/** The low link between the terminal and the annex, below the departures road. */
export const p4Link = {
  outline: rectangle(linkCenter[0], linkCenter[1], linkWidth, linkDepth),
  roof: linkBase + linkHeight,
  base: linkBase,
};

/** Builds the annex of Terminal 2 in car park 4. */
export function buildCarPark4Annex({ box, mats }: T2Tools): void {
  const [x, z] = center;
  const [width, height, depth] = size;
  box(width, height, depth, x, height / 2, z, mats.roof);
  box(35, 0.65, 33, x, 23.1, z, mats.roof);

  // The glass is 0.14 thick, so an offset of 0.08 leaves its back 0.01 clear of the wall and the
  // two surfaces don't flicker.
  const faceX = x - width / 2 - 0.08;
  box(0.14, 8.2, 27, faceX, 11.5, z, mats.green);
  box(0.14, 1.6, 27, faceX, 18.6, z, mats.green);
  for (let dz = -13.5; dz <= 13.5; dz += 3) box(0.2, 8.2, 0.14, faceX - 0.06, 11.5, z + dz, mats.frame);
  for (const y of [8.8, 11.5, 14.2]) box(0.2, 0.14, 27, faceX - 0.06, y, z, mats.frame);
  for (const side of BOTH_SIDES) box(0.3, 20, 2, faceX, 10, z + side * 15, mats.roof);
  box(0.35, 1.1, 33, faceX, 22.2, z, mats.roof);
}

export function buildCarPark4Link({ addSkylitRoofSlab, quad, mats }: T2Tools): void {
  for (const slabTop of [p4Link.roof, p4Link.base]) addSkylitRoofSlab(p4Link.outline, slabTop);
  // These are absolute heights. They don't follow `linkBase` or `linkHeight`, so a change there
  // needs one here.
  const bands = [
    [4.3, 5.1, mats.roof],
    [5.1, 6.5, mats.green],
    [6.5, 6.9, mats.roof],
  ] as const;
  for (const [[ax, az], [bx, bz]] of edgesOf(p4Link.outline)) {
    for (const [from, to, material] of bands) {
      quad([ax, from, az], [bx, from, bz], [bx, to, bz], [ax, to, az], material);
    }
  }
}
