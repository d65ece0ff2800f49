import { Box3, Group, type InstancedMesh, Matrix4, Mesh, MeshStandardMaterial } from 'three';
import { createMergedShapes, type Point } from '../../scene/blocks/geometry/merged-shapes';
import { copyGeometry } from '../../scene/blocks/geometry/surface-geometry';
import { addParkedCars } from '../../scene/blocks/roads/parked-cars';
import type { DistanceFlags } from '../../scene/contracts/drawing';
import { addServiceBeacons } from './beacons';

const PATROL_CAR_COLOR = 0xf1f2ed;
const FACING_X = (-3 * Math.PI) / 2;
/**
 * Measures for the markings of the patrol car. Its body is a repainted copy of the model for parked cars, which may be
 * a tall or a low type. It is tall if its roof is higher than `minRoofHeightM`.
 */
const BODY = {
  tall: { minRoofHeightM: 1.6, waistHeightM: 1.19, halfWidthM: 0.94 },
  low: { waistHeightM: 1.03, halfWidthM: 0.9 },
};
const ROOF_BAR_X = -0.25;
const ROOF_LAMPS_Z = 0.53;
const SIDES = [-1, 1];

/** Builds the patrol car. It faces +x. */
export function createPatrolCarModel(): Group {
  const car = new Group();
  car.name = '巡場／引導車 · 停駐示意';
  const { roofHeightM } = addPatrolCarBody(car);
  addMarkingsAndLamps(car, roofHeightM);
  car.userData = { serviceVehicleKind: 'patrol', parkingCarBase: true, patrolRoofHeight: roofHeightM };
  const beaconMounts = SIDES.map((side) => [[ROOF_BAR_X, roofHeightM + 0.23, side * ROOF_LAMPS_Z], side] as const);
  addServiceBeacons(car, { kind: 'patrol', mounts: beaconMounts });
  return car;
}

function addMarkingsAndLamps(car: Group, roofHeightM: number): void {
  const markingPaint = new MeshStandardMaterial({ color: 0xf1be21, roughness: 0.45 });
  const roofBarPaint = new MeshStandardMaterial({ color: 0x26333a, roughness: 0.6 });
  const lampGlass = new MeshStandardMaterial({ color: 0xffaf12, roughness: 0.3 });
  const { waistHeightM, halfWidthM } = roofHeightM > BODY.tall.minRoofHeightM ? BODY.tall : BODY.low;
  const shapes = createMergedShapes(car);
  const addBox = (material: MeshStandardMaterial, size: Point, center: Point) =>
    shapes.box(...size, ...center, material);
  addBox(markingPaint, [0.9, 0.012, 1.3], [1.65, waistHeightM + 0.075, 0]); // bonnet
  addBox(roofBarPaint, [0.38, 0.07, 1.4], [ROOF_BAR_X, roofHeightM + 0.06, 0]); // roof bar
  for (const side of SIDES) {
    addBox(markingPaint, [3.65, 0.14, 0.025], [0, waistHeightM - 0.22, side * (halfWidthM + 0.075)]); // stripe
    addBox(lampGlass, [0.3, 0.12, 0.34], [ROOF_BAR_X, roofHeightM + 0.14, side * ROOF_LAMPS_Z]); // lamp
  }
  shapes.finish();
}

/** Adds the body of the patrol car: a repainted copy of the model for parked cars. */
function addPatrolCarBody(patrolCar: Group): { roofHeightM: number } {
  const parkedCarModel = addParkedCars(new Group(), [{ x: 0, z: 0, angle: FACING_X }]);
  const placement = new Matrix4();
  let roofHeightM = 0;
  for (const part of parkedCarModel.children as InstancedMesh[]) {
    const isShownOnlyFromAfar = (part.userData as DistanceFlags).minCameraDistance;
    if (isShownOnlyFromAfar) continue;
    part.getMatrixAt(0, placement);
    // All parked cars share this geometry, so it must be copied.
    const shape = copyGeometry(part.geometry).applyMatrix4(placement);
    const mesh = new Mesh(shape, (part.material as MeshStandardMaterial).clone());
    mesh.name = `Patrol ${part.name}`;
    mesh.castShadow = true;
    mesh.receiveShadow = true;
    const isPaintedBody = part.name === 'Parked car paint';
    if (isPaintedBody) {
      mesh.material.color.setHex(PATROL_CAR_COLOR);
      roofHeightM = new Box3().setFromObject(mesh).max.y;
    }
    patrolCar.add(mesh);
  }
  return { roofHeightM };
}
