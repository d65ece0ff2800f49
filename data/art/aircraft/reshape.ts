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

/** Removes lights, which would only be blurred spots in a photograph by day. */
export function removeLamps(model: Object3D): void {
  model.getObjectByName('Aircraft operational lighting')?.removeFromParent();
  for (const mesh of meshesOf(model)) if (mesh.material instanceof MeshBasicMaterial) mesh.removeFromParent();
}

/**
 * Gives every mesh its own geometry in the model's coordinates, so that `transformVertices` can change it. Meshes of
 * the landing gear have `isGear` in their userData.
 */
export function flattenHierarchy(model: AircraftModel): void {
  model.updateMatrixWorld(true);
  for (const mesh of meshesOf(model.userData.gear)) mesh.userData.isGear = true;
  const meshes = meshesOf(model);
  for (const mesh of meshes) mesh.geometry = mesh.geometry.clone().applyMatrix4(mesh.matrixWorld);
  for (const mesh of meshes) {
    mesh.removeFromParent();
    if (!mesh.visible) continue; // such as doors that only appear when they are used
    const flat = new Mesh(mesh.geometry, mesh.material);
    flat.userData.isGear = mesh.userData.isGear;
    model.add(flat);
  }
}

export function transformVertices({ geometry }: Mesh, change: (point: Point) => void): void {
  const { position } = geometry.attributes;
  for (let i = 0; i < position.count; i++) {
    const point: Point = [position.getX(i), position.getY(i), position.getZ(i)];
    change(point);
    position.setXYZ(i, ...point);
  }
  position.needsUpdate = true;
}

const FORWARD_SHARE = 0.55; // share of the added length that goes ahead of the wing

/** Lengthens or shortens the fuselage ahead of and behind the wing, as manufacturers do for their variants. */
export function stretchFuselage(model: AircraftModel, extraLengthM: number): void {
  const { profile, wingPlan } = model.userData;
  const wingRoot = wingPlan.stations[0];
  const sections = [
    { fromX: wingRoot.leading, toX: 0.32 * profile.length, extraM: extraLengthM * FORWARD_SHARE },
    { fromX: wingRoot.trailing, toX: -0.29 * profile.length, extraM: -extraLengthM * (1 - FORWARD_SHARE) },
  ];
  for (const mesh of meshesOf(model)) {
    transformVertices(mesh, (point) => {
      const [x] = point;
      for (const { fromX, toX, extraM } of sections) {
        const shareOfSection = MathUtils.clamp((x - fromX) / (toX - fromX), 0, 1);
        point[0] += extraM * shareOfSection;
      }
    });
  }
}
