import { MathUtils, Mesh, MeshBasicMaterial, type Object3D } from 'three';
import type { AircraftModel } from '../../../app/src/aircraft/aircraft-model';

type Point = [x: number, y: number, z: number];

export function meshesOf(model: Object3D): Mesh[] {
  const meshes: Mesh[] = [];
  model.traverse((part) => {
    if (part instanceof Mesh) meshes.push(part);
  });
  return meshes;
}

/** Takes off what glows at night: on a picture by day it would be a smudge. */
export function removeLamps(model: Object3D): void {
  model.getObjectByName('Aircraft operational lighting')?.removeFromParent();
  for (const mesh of meshesOf(model)) if (mesh.material instanceof MeshBasicMaterial) mesh.removeFromParent();
}

/**
 * Gives every part a geometry of its own in the model's frame, which `reshape` can bend. Parts of the landing gear keep
 * `isGear` in their user data.
 */
export function flatten(model: AircraftModel): void {
  model.updateMatrixWorld(true);
  for (const mesh of meshesOf(model.userData.gear)) mesh.userData.isGear = true;
  const meshes = meshesOf(model);
  for (const mesh of meshes) mesh.geometry = mesh.geometry.clone().applyMatrix4(mesh.matrixWorld);
  for (const mesh of meshes) {
    mesh.removeFromParent();
    if (!mesh.visible) continue; // parts that only open in use
    const flat = new Mesh(mesh.geometry, mesh.material);
    flat.userData.isGear = mesh.userData.isGear;
    model.add(flat);
  }
}

export function reshape({ geometry }: Mesh, change: (point: Point) => void): void {
  const { position } = geometry.attributes;
  for (let i = 0; i < position.count; i++) {
    const point: Point = [position.getX(i), position.getY(i), position.getZ(i)];
    change(point);
    position.setXYZ(i, ...point);
  }
  position.needsUpdate = true;
}

const FORE_SHARE = 0.55; // of a longer body, the part ahead of the wing

/** Lengthens or shortens the body ahead of and behind the wing, as the makers do. */
export function stretchFuselage(model: AircraftModel, plugM: number): void {
  const { profile, wingPlan } = model.userData;
  const root = wingPlan.stations[0];
  const plugs = [
    { from: root.leading, to: 0.32 * profile.length, reach: plugM * FORE_SHARE },
    { from: root.trailing, to: -0.29 * profile.length, reach: -plugM * (1 - FORE_SHARE) },
  ];
  for (const mesh of meshesOf(model)) {
    reshape(mesh, (point) => {
      const [x] = point;
      for (const { from, to, reach } of plugs) point[0] += reach * MathUtils.clamp((x - from) / (to - from), 0, 1);
    });
  }
}
