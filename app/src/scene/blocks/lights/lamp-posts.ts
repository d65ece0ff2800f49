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

/** A tall lamp with one straight arm, scene metres. */
export type LampPost = {
  /** The foot. */
  x: number;
  y: number;
  z: number;
  /** The unit direction of the arm in the plan. */
  dx: number;
  dz: number;
  height: number;
};

type Size = readonly [along: number, height: number, across: number];
/** Where a part's middle is: so far out from the post and below its top. */
type Place = { out: number; belowTop: number };
export type LampPostStyle = {
  arm: Place & { size: Size };
  head: Place & { size: Size };
  /** The glowing point. */
  source: Place;
  color: number;
};
export type LampPostMeshes = Record<'poles' | 'arms' | 'heads', InstancedMesh>;

const POLE = { radiusTop: 0.11, radiusFoot: 0.18, sides: 6 };
const SEEN_M = 1400;
const UP = new Vector3(0, 1, 0);

/** All posts as three instanced meshes without shadows. */
export function addLampPosts(
  parent: Object3D,
  lamps: readonly LampPost[],
  { arm, head }: LampPostStyle,
  materials: { pole: Material; head: Material },
): LampPostMeshes {
  const add = (geometry: BufferGeometry, material: Material) => {
    const mesh = new InstancedMesh(geometry, material, lamps.length);
    mesh.castShadow = false;
    parent.add(hideBeyond(SEEN_M, mesh));
    return mesh;
  };
  const { radiusTop, radiusFoot, sides } = POLE;
  const poles = add(new CylinderGeometry(radiusTop, radiusFoot, 1, sides), materials.pole);
  const arms = add(new BoxGeometry(...arm.size), materials.pole);
  const heads = add(new BoxGeometry(...head.size), materials.head);

  const matrix = new Matrix4();
  const turn = new Quaternion();
  const scale = new Vector3();
  const place = new Vector3();
  lamps.forEach((lamp, i) => {
    place.set(lamp.x, lamp.y + lamp.height / 2, lamp.z);
    poles.setMatrixAt(i, matrix.compose(place, turn.identity(), scale.set(1, lamp.height, 1)));
    turn.setFromAxisAngle(UP, -Math.atan2(lamp.dz, lamp.dx));
    scale.setScalar(1);
    arms.setMatrixAt(i, matrix.compose(place.set(...partOf(lamp, arm)), turn, scale));
    heads.setMatrixAt(i, matrix.compose(place.set(...partOf(lamp, head)), turn, scale));
  });
  for (const mesh of [poles, arms, heads]) mesh.computeBoundingSphere();
  return { poles, arms, heads };
}

export const lampPostSources = (
  lamps: readonly LampPost[],
  { source, color }: Pick<LampPostStyle, 'source' | 'color'>,
): SoftLightSource[] => lamps.map((lamp) => ({ position: partOf(lamp, source), color }));

const partOf = ({ x, y, z, dx, dz, height }: LampPost, { out, belowTop }: Place): [number, number, number] => [
  x + dx * out,
  y + height - belowTop,
  z + dz * out,
];
