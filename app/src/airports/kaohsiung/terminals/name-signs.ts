/*
 * Places two flat, lettered planes that face +z, towards the road: one above the upper hall's
 * roof, one on a plinth. The positions come from the dimensions of the hall and its facade, in the
 * coordinates of `group`. The roof sign's posts go into the caller's beam batch, so the caller has
 * to finish that batch afterwards.
 */
import { type Mesh, MeshStandardMaterial, type Object3D, PlaneGeometry, SRGBColorSpace, TextureLoader } from 'three';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { BeamBatch } from '../kit/instances';
import { addSolid } from '../kit/meshes';
import { createPlainMaterial } from '../materials';
import { addAlignedBox } from './detail-frame';
import type { HallDetail } from './hall-dimensions';
import type { FacadeDimensions } from './records';

/** The pictures are white, so that `color` tints them. `npm run art -- signs` draws them. */
const ROOF_LETTERS = {
  name: 'roof-name-bilingual',
  picture: '/static/img/khh-terminal-roof-bilingual.png',
  color: 0x245388,
};
const ENTRANCE_LETTERS = {
  name: 'entrance-name-bilingual',
  picture: '/static/img/khh-terminal-entry-hei.png',
  color: 0xf2f1e7,
};

// Metres.
export const ROOF_SIGN = { widthShare: 0.54, height: 3.55, aboveRoof: 1.92, behindRoundedFront: 1, fromMounts: 0.12 };
/**
 * The posts end 2.2 m above the roof, behind the letters, which reach from 1.92 − 3.55 / 2 = 0.145
 * m to 3.695 m above it.
 */
const MOUNTS = { pairs: 7, halfGap: 0.44, intoRoof: 0.12, height: 2.2, section: 0.08 };
/**
 * The plinth is 0.64 m deep, so 0.33 m from its centre puts the letters 1 cm in front of its face.
 * In the same plane, the two would flicker.
 */
export const ENTRANCE_SIGN = { width: 10.45, height: 2.17, y: 1.68, fromPlinthCentre: 0.33 };
/**
 * The plinth reaches from 1.64 − 1.32 = 0.32 m up to 2.96 m, so it stands exactly on its foot,
 * which is 0.32 m high.
 */
const PLINTH = {
  size: [10.9, 2.64, 0.64],
  y: 1.64,
  distanceBesideHall: 8,
  distanceInFrontOfHall: 17,
  color: 0x59738a,
  roughness: 0.82,
} as const;
const PLINTH_FOOT = [10.3, 0.32, 0.5] as const;

/** Adds the terminal's name on the roof of the upper hall, and on a plinth in front of the entrance. */
export function addNameSigns(group: Object3D, mounts: BeamBatch, detail: HallDetail, facade: FacadeDimensions): void {
  addRoofSign(group, mounts, detail, facade);
  addEntranceSign(
    group,
    detail.upper_u_max + PLINTH.distanceBesideHall,
    facade.upper_front_v + PLINTH.distanceInFrontOfHall,
  );
}

function addRoofSign(
  group: Object3D,
  mounts: BeamBatch,
  { upper_u_min, upper_u_max, hall_height, upper_height }: HallDetail,
  { upper_front_v: frontZ, rounded_front_depth: roundedDepth }: FacadeDimensions,
): void {
  const width = ROOF_SIGN.widthShare * (upper_u_max - upper_u_min);
  const middleX = (upper_u_min + upper_u_max) / 2;
  const roofY = hall_height + upper_height;
  // z grows towards the road, so subtracting moves the posts back, past the rounded front.
  const mountZ = frontZ - roundedDepth - ROOF_SIGN.behindRoundedFront;
  for (let pair = 0; pair < MOUNTS.pairs; pair++) {
    // Each pair stands in the middle of one of seven equal shares of the width. Pair 0 is at −3/7
    // of the width from the middle, pair 3 at 0 and pair 6 at +3/7.
    const pairX = middleX + ((pair + 0.5) / MOUNTS.pairs - 0.5) * width;
    for (const x of [pairX - MOUNTS.halfGap, pairX + MOUNTS.halfGap]) {
      mounts.beam([x, roofY - MOUNTS.intoRoof, mountZ], [x, roofY + MOUNTS.height, mountZ], MOUNTS.section);
    }
  }
  const signCentre: Point = [middleX, roofY + ROOF_SIGN.aboveRoof, mountZ + ROOF_SIGN.fromMounts];
  addLetters(group, ROOF_LETTERS, width, ROOF_SIGN.height, signCentre);
}

/** Adds a plinth with the terminal's name on it at (x, z). */
function addEntranceSign(group: Object3D, x: number, z: number): void {
  const stone = createPlainMaterial(PLINTH.color, PLINTH.roughness);
  addAlignedBox(group, 'entrance-name-plinth', PLINTH.size, [x, PLINTH.y, z], stone);
  addAlignedBox(group, 'entrance-name-plinth-foot', PLINTH_FOOT, [x, PLINTH_FOOT[1] / 2, z], stone);
  const { width, height, y, fromPlinthCentre } = ENTRANCE_SIGN;
  addLetters(group, ENTRANCE_LETTERS, width, height, [x, y, z + fromPlinthCentre]);
}

function addLetters(
  group: Object3D,
  { name, picture, color }: typeof ROOF_LETTERS,
  width: number,
  height: number,
  centre: Point,
): Mesh {
  // `alphaTest` discards the picture's transparent pixels, so the letters need no blending or
  // sorting by depth. Without a picture the whole rectangle would show, which is why the mesh is
  // hidden then.
  const material = new MeshStandardMaterial({ color, roughness: 0.64, alphaTest: 0.24 });
  const mesh = addSolid(group, name, new PlaneGeometry(width, height), material);
  mesh.position.set(...centre);
  const canLoadPictures = typeof document !== 'undefined'; // not in tests
  mesh.visible = canLoadPictures;
  if (canLoadPictures) {
    // The path starts with a slash, so it resolves from the root of the site and not from this
    // module's folder. `load` returns the texture before the picture arrives, so the settings
    // below are in place in time.
    material.map = new TextureLoader().load(new URL(picture, import.meta.url).href);
    material.map.colorSpace = SRGBColorSpace;
    material.map.anisotropy = 4;
  }
  return mesh;
}
