/*
 * Turns a list of lamp posts into three instanced meshes, and the same list into light sources for
 * their glowing points. Instance `i` of each mesh belongs to `lamps[i]`. Arms, heads and light
 * sources all get their place from `getPartPosition`, so the glow stays at the head if both
 * exports are given the same lamps and style.
 */
import {
  BoxGeometry,
  type BufferGeometry,
  CylinderGeometry,
  InstancedMesh,
  type Material,
  Matrix4,
  type Object3D,
  Quaternion,
  Vector3,
} from 'three';
import { hideBeyond } from '../../contracts/drawing';
import type { SoftLightSource } from './soft-lights';

/** A lamp post with one straight arm, scene metres. */
export type LampPost = {
  /** Position of the foot. */
  x: number;
  y: number;
  z: number;
  /** Horizontal unit vector along the arm. */
  dx: number;
  dz: number;
  height: number;
};

/**
 * The order matches the arguments of `BoxGeometry`, so the long side lies on the local x axis,
 * which is later turned to the arm's direction.
 */
type Size = readonly [along: number, height: number, across: number];
/** Centre of a part: metres out from the post, and below its top. */
type PartOffset = { out: number; belowTop: number };
export type LampPostStyle = {
  arm: PartOffset & { size: Size };
  head: PartOffset & { size: Size };
  /** Position of the glowing point. */
  source: PartOffset;
  color: number;
};
export type LampPostMeshes = Record<'poles' | 'arms' | 'heads', InstancedMesh>;

const POLE = { radiusTop: 0.11, radiusFoot: 0.18, sides: 6 };
const DRAW_DISTANCE_M = 1400;
const UP = new Vector3(0, 1, 0);

/** Adds all posts as three instanced meshes without shadows. */
export function addLampPosts(
  parent: Object3D,
  lamps: readonly LampPost[],
  { arm, head }: LampPostStyle,
  materials: { pole: Material; head: Material },
): LampPostMeshes {
  const addInstancedMesh = (geometry: BufferGeometry, material: Material) => {
    const mesh = new InstancedMesh(geometry, material, lamps.length);
    mesh.castShadow = false;
    parent.add(hideBeyond(DRAW_DISTANCE_M, mesh));
    return mesh;
  };
  const { radiusTop, radiusFoot, sides } = POLE;
  // One metre high, so that the vertical scale of an instance is the post's height.
  const poles = addInstancedMesh(new CylinderGeometry(radiusTop, radiusFoot, 1, sides), materials.pole);
  const arms = addInstancedMesh(new BoxGeometry(...arm.size), materials.pole);
  const heads = addInstancedMesh(new BoxGeometry(...head.size), materials.head);

  const matrix = new Matrix4();
  const rotation = new Quaternion();
  const scale = new Vector3();
  const position = new Vector3();
  lamps.forEach((lamp, i) => {
    // The cylinder is centred on its origin and must be raised by half its height to stand on the
    // foot.
    position.set(lamp.x, lamp.y + lamp.height / 2, lamp.z);
    poles.setMatrixAt(i, matrix.compose(position, rotation.identity(), scale.set(1, lamp.height, 1)));
    // Negated because a positive turn about y takes +x towards -z: an arm along (0, -1) needs
    // +90°.
    rotation.setFromAxisAngle(UP, -Math.atan2(lamp.dz, lamp.dx));
    // Still holds the pole's height, which would stretch the arm and head.
    scale.setScalar(1);
    arms.setMatrixAt(i, matrix.compose(position.set(...getPartPosition(lamp, arm)), rotation, scale));
    heads.setMatrixAt(i, matrix.compose(position.set(...getPartPosition(lamp, head)), rotation, scale));
  });
  // Must follow the matrices, since the sphere used for culling encloses all instances.
  for (const mesh of [poles, arms, heads]) mesh.computeBoundingSphere();
  return { poles, arms, heads };
}

export const createLampPostLights = (
  lamps: readonly LampPost[],
  { source, color }: Pick<LampPostStyle, 'source' | 'color'>,
): SoftLightSource[] => lamps.map((lamp) => ({ position: getPartPosition(lamp, source), color }));

/**
 * With a foot at (25, 0.1, 6.7), an arm along -z, height 10, `out` 2 and `belowTop` 0.25, the part
 * is at (25, 9.85, 4.7).
 */
const getPartPosition = (
  { x, y, z, dx, dz, height }: LampPost,
  { out, belowTop }: PartOffset,
): [number, number, number] => [x + dx * out, y + height - belowTop, z + dz * out];
