import {
  BoxGeometry,
  type BufferGeometry,
  Color,
  Group,
  InstancedMesh,
  Matrix4,
  MeshStandardMaterial,
  type Object3D,
} from 'three';
import { useBundledGeometry } from '../../../runtime/packages/vehicle-geometry';
import { type DistanceFlags, hideBeyond } from '../../contracts/drawing';
import { buildCarParts, CAR_PARTS, type CarPart, type CarType } from './car-shapes';

/** Relative to the parent. `angle` rotates the car about the vertical axis. */
export type ParkedCarSpot = { x: number; y?: number; z: number; angle: number };

// biome-ignore format: a row of colours
const parkedCarPaints = [
  0xf3f1e9, 0xb9c2c9, 0x343b43, 0x16212d, 0x285783, 0x9c3438, 0x426a58, 0xc4b29a, 0x6c7182, 0xd5a448, 0xe3e5e5, 0x713d50
] as const;

const FINISHES: Record<CarPart, { color: number; metalness: number; roughness: number }> = {
  paint: { color: 0xffffff, metalness: 0.38, roughness: 0.3 }, // each car has its own colour
  glass: { color: 0x1c3848, metalness: 0.35, roughness: 0.18 },
  trim: { color: 0x29313a, metalness: 0, roughness: 0.65 },
  metal: { color: 0xb9c4ce, metalness: 0.75, roughness: 0.26 },
  head: { color: 0xe7eff2, metalness: 0, roughness: 0.2 },
  tail: { color: 0xc13332, metalness: 0, roughness: 0.3 },
  plate: { color: 0xf1f0dd, metalness: 0, roughness: 0.45 },
  rubber: { color: 0x181b1f, metalness: 0, roughness: 0.95 },
};

/** Distances beyond which the parts of a car are not drawn. Small parts vanish first, glass and paint last. */
const DRAW_DISTANCE_M: Record<CarPart, number> = {
  trim: 450,
  metal: 450,
  head: 450,
  tail: 450,
  plate: 450,
  rubber: 900,
  glass: 1800,
  paint: 1800,
};
/** Beyond the distance at which the painted body is drawn, a box replaces the car. Its size: width, height, length. */
const FAR_CAR = { size: [1.9, 1, 4.5], middleY: 0.8 } as const;

type Car = { type: CarType; paint: number; matrix: Matrix4 };

/** Adds a car on each spot. The same list of spots always gets the same cars. */
export function addParkedCars(parent: Object3D, spots: readonly ParkedCarSpot[]): Group {
  const group = new Group();
  group.name = 'Detailed parked sedans and SUVs';
  parent.add(group);
  if (spots.length === 0) return group;

  const shapes = { sedan: createCarGeometries('sedan'), suv: createCarGeometries('suv') };
  const materials = CAR_PARTS.map((part) => new MeshStandardMaterial(FINISHES[part]));
  const cars = spots.map(chooseCar);
  for (const type of new Set(cars.map((car) => car.type))) {
    const carsOfType = cars.filter((car) => car.type === type);
    CAR_PARTS.forEach((part, i) => {
      const mesh = createPartInstances(part, shapes[type][i], materials[i], carsOfType);
      mesh.castShadow = true;
      group.add(hideBeyond(DRAW_DISTANCE_M[part], mesh));
    });
  }
  const farShape = new BoxGeometry(...FAR_CAR.size).translate(0, FAR_CAR.middleY, 0);
  const far = createPartInstances('paint', farShape, materials[CAR_PARTS.indexOf('paint')], cars);
  far.name = 'Parked cars far away';
  Object.assign(far.userData, { minCameraDistance: DRAW_DISTANCE_M.paint } satisfies DistanceFlags);
  far.visible = false;
  group.add(far);
  return group;
}

/**
 * Builds the geometries of a car's parts. If the app has installed the vehicle package, the ready-made geometries from
 * it replace them.
 */
const createCarGeometries = (type: CarType): BufferGeometry[] => useBundledGeometry(buildCarParts(type), `car:${type}`);

function chooseCar({ x, y = 0, z, angle }: ParkedCarSpot, index: number): Car {
  const hash = Math.imul(index + 17, 2_654_435_761) >>> 0;
  return {
    type: hash % 10 < 4 ? 'suv' : 'sedan',
    paint: parkedCarPaints[(hash >>> 8) % parkedCarPaints.length],
    matrix: new Matrix4().makeRotationY(hash % 2 === 1 ? angle + Math.PI : angle).setPosition(x, y, z),
  };
}

function createPartInstances(
  part: CarPart,
  geometry: BufferGeometry,
  material: MeshStandardMaterial,
  cars: readonly Car[],
): InstancedMesh {
  const mesh = new InstancedMesh(geometry, material, cars.length);
  mesh.name = `Parked car ${part}`;
  const color = new Color();
  cars.forEach(({ matrix, paint }, i) => {
    mesh.setMatrixAt(i, matrix);
    if (part === 'paint') mesh.setColorAt(i, color.setHex(paint));
  });
  mesh.computeBoundingSphere();
  mesh.receiveShadow = true;
  return mesh;
}
