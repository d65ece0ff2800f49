import { Color, Group, InstancedMesh, Matrix4, type Object3D } from 'three';
import type { DistanceFlags } from '../../scene/contracts/drawing';
import { buildCoachParts, type CoachPartKey } from './coach-parts';

export type ParkedCoach = { x: number; y?: number; z: number; yaw: number; color?: number };

const USUAL_PAINT = 0x446b84;
/** Distances beyond which parts are not drawn, because they are thinner than a pixel there. */
const SEEN_M: Partial<Record<CoachPartKey, number>> = { metal: 900, lens: 900, red: 900, dark: 1800 };

/** Creates the touring coaches that stand in a coach park. */
export function createParkedCoaches(parent: Object3D, placements: readonly ParkedCoach[]): Group {
  const group = new Group();
  group.name = 'Parked touring coaches · illustrative';
  group.userData = { illustrative: true, count: placements.length };
  parent.add(group);
  if (placements.length === 0) return group;

  const matrix = new Matrix4();
  const paint = new Color();
  for (const { key, geometry, material } of buildCoachParts()) {
    const mesh = new InstancedMesh(geometry, material, placements.length);
    mesh.name = `Parked coach ${key}`;
    placements.forEach(({ x, y = 0, z, yaw, color = USUAL_PAINT }, index) => {
      mesh.setMatrixAt(index, matrix.makeRotationY(yaw).setPosition(x, y, z));
      if (key === 'paint') mesh.setColorAt(index, paint.setHex(color));
    });
    mesh.computeBoundingSphere();
    if (SEEN_M[key]) Object.assign(mesh.userData, { maxCameraDistance: SEEN_M[key] } satisfies DistanceFlags);
    mesh.castShadow = true;
    mesh.receiveShadow = true;
    group.add(mesh);
  }
  return group;
}
