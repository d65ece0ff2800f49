import { type Camera, type Material, type Mesh, type Object3D, Raycaster, Vector3 } from 'three';
import type { PlanPoint } from '../../core/plan';
import { isVisibleWithParents } from '../../scene/contracts/drawing';
import { boxCorners, boxPoint } from '../routing/boxes';
import { serviceBoxesOf } from '../vehicles/baggage-train';
import type { FleetUnit } from './fleet-unit';
import type { FleetPortal } from './sites';

const HEIGHTS_M = [0.05, 1.8, 3.8];
const RAY = { startsAtM: 0.05, endsBeforeTargetM: 0.1 };
const OPAQUE = 0.99;
const SPREAD = [-1, 0, 1];

/** Creates a test of whether a boarding bridge hides a whole vehicle from the camera. */
export function createBridgeOcclusionTest(scene: Object3D, camera: Camera | undefined) {
  let bridges: Map<string, Mesh[]> | undefined;
  const raycaster = new Raycaster();
  const eye = new Vector3();
  const target = new Vector3();
  const towardsTarget = new Vector3();

  return (unit: Pick<FleetUnit, 'actor' | 'kind'>, portal: Pick<FleetPortal, 'segment'> | undefined): boolean => {
    if (!camera || !portal?.segment) return false;
    bridges ??= findBridgeMeshesBySegment(scene);
    const opaqueMeshes = bridges.get(portal.segment)?.filter(blocksSight) ?? [];
    if (opaqueMeshes.length === 0) return false;
    camera.getWorldPosition(eye);
    const isLineOfSightBlocked = ([x, z]: PlanPoint, y: number) => {
      unit.actor.parent?.localToWorld(target.set(x, y, z));
      const distance = eye.distanceTo(target);
      if (distance <= RAY.endsBeforeTargetM) return false;
      towardsTarget.subVectors(target, eye).divideScalar(distance);
      raycaster.set(eye, towardsTarget);
      raycaster.near = RAY.startsAtM;
      raycaster.far = distance - RAY.endsBeforeTargetM;
      return raycaster.intersectObjects(opaqueMeshes, false).length > 0;
    };
    const samples = serviceBoxesOf(unit.actor, unit.kind, 0).flatMap((box) =>
      unit.kind === 'baggage'
        ? [...boxCorners(box), box.center]
        : SPREAD.flatMap((along) => SPREAD.map((across) => boxPoint(box, along, across))),
    );
    return samples.every((point) => HEIGHTS_M.every((y) => isLineOfSightBlocked(point, y)));
  };
}

/** Finds the meshes that draw each bridge segment. A mesh may draw several segments. */
function findBridgeMeshesBySegment(scene: Object3D): Map<string, Mesh[]> {
  const meshesBySegment = new Map<string, Mesh[]>();
  scene.traverse((part) => {
    if (!(part as Mesh).isMesh) return;
    const { boardingSegment: onlySegment, boardingSegments: severalSegments } = part.userData;
    const segmentKeys: string[] = severalSegments ?? (onlySegment ? [onlySegment] : []);
    for (const key of segmentKeys) {
      const meshes = meshesBySegment.get(key);
      if (meshes) meshes.push(part as Mesh);
      else meshesBySegment.set(key, [part as Mesh]);
    }
  });
  return meshesBySegment;
}

const blocksSight = (mesh: Mesh): boolean =>
  isVisibleWithParents(mesh) &&
  [mesh.material].flat().every(({ transparent, opacity }: Material) => !transparent && opacity >= OPAQUE);
