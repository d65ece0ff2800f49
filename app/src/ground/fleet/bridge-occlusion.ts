import { type Camera, type Material, type Mesh, type Object3D, Raycaster, Vector3 } from 'three';
import type { PlanPoint } from '../../core/plan';
import { isVisibleWithParents } from '../../scene/contracts/drawing';
import { boxCorners, boxPoint } from '../routing/boxes';
import { serviceBoxesOf } from '../vehicles/baggage-train';
import type { FleetUnit } from './fleet-unit';
import type { FleetPortal } from './sites';

/**
 * A bridge hides a vehicle only if the camera cannot see any point of the vehicle's outline at these heights above the
 * ground.
 */
const HEIGHTS_M = [0.05, 1.8, 3.8];
const RAY = { startsAtM: 0.05, endsBeforeTargetM: 0.1 };
const OPAQUE = 0.99;
/** Both ends and the middle of a box, as shares of half its length or width. */
const ENDS_AND_MIDDLE = [-1, 0, 1];

type HiddenUnit = Pick<FleetUnit, 'actor' | 'kind'>;

/** Creates a test of whether a boarding bridge hides a whole vehicle from the camera. */
export function createBridgeOcclusionTest(scene: Object3D, camera: Camera | undefined) {
  let bridges: Map<string, Mesh[]> | undefined;
  const raycaster = new Raycaster();
  const eye = new Vector3();
  const target = new Vector3();
  const towardsTarget = new Vector3();

  /** Whether one of the meshes is between `eye` and `target`. */
  function isTargetHiddenBy(meshes: Mesh[]): boolean {
    const distance = eye.distanceTo(target);
    if (distance <= RAY.endsBeforeTargetM) return false;
    towardsTarget.subVectors(target, eye).divideScalar(distance);
    raycaster.set(eye, towardsTarget);
    raycaster.near = RAY.startsAtM;
    raycaster.far = distance - RAY.endsBeforeTargetM;
    return raycaster.intersectObjects(meshes, false).length > 0;
  }

  return (unit: HiddenUnit, hidingPlace: Pick<FleetPortal, 'segment'> | undefined): boolean => {
    if (!camera || !hidingPlace?.segment) return false;
    bridges ??= findBridgeMeshesBySegment(scene);
    const opaqueMeshes = bridges.get(hidingPlace.segment)?.filter(blocksSight) ?? [];
    if (opaqueMeshes.length === 0) return false;
    camera.getWorldPosition(eye);
    for (const [x, z] of pointsThatCameraMustNotSee(unit)) {
      for (const y of HEIGHTS_M) {
        target.set(x, y, z);
        unit.actor.parent?.localToWorld(target);
        if (!isTargetHiddenBy(opaqueMeshes)) return false;
      }
    }
    return true;
  };
}

/** Returns the plan coordinates of the points of a vehicle that the bridge must hide from the camera. */
function pointsThatCameraMustNotSee({ actor, kind }: HiddenUnit): PlanPoint[] {
  const marginM = 0;
  const boxes = serviceBoxesOf(actor, kind, marginM);
  const hasSmallBoxes = kind === 'baggage'; // one for the tractor and one for each cart, so fewer points are enough
  if (hasSmallBoxes) return boxes.flatMap((box) => [...boxCorners(box), box.center]);
  const points: PlanPoint[] = [];
  for (const box of boxes) {
    for (const along of ENDS_AND_MIDDLE) {
      for (const across of ENDS_AND_MIDDLE) points.push(boxPoint(box, along, across));
    }
  }
  return points;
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
