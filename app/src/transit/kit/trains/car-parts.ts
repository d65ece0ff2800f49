// In a car's frame, x points along the car, y up from the rail, and z across.
import {
  type BufferGeometry,
  CircleGeometry,
  CylinderGeometry,
  type Material,
  MeshBasicMaterial,
  MeshStandardMaterial,
  type MeshStandardMaterialParameters,
  type Object3D,
  Shape,
} from 'three';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import type { TrackPoint } from '../network-data';

export const BOTH_SIDES = [-1, 1];

/** Creates a material for cars. All parts with this material are merged into one mesh, which gets the same `name`. */
export const createCarMaterial = (name: string, color: number, more: MeshStandardMaterialParameters = {}) =>
  new MeshStandardMaterial({ name, color, ...more });
export const createLampMaterial = (name: string, color: number) => new MeshBasicMaterial({ name, color });

/** Collects the parts of a car or a bogie, and merges all parts of one material into one mesh. */
export function createCarParts(parent: Object3D) {
  const shapes = createMergedShapes(parent);
  const partNames = new Map<unknown, Set<string>>();
  function recordPartName(part: string, material: Material): void {
    const names = partNames.get(material) ?? new Set<string>();
    names.add(part);
    partNames.set(material, names);
  }

  function add(part: string, material: Material, shape: BufferGeometry): void {
    recordPartName(part, material);
    shapes.add(shape, material);
  }

  return {
    add,
    box(part: string, material: Material, size: TrackPoint, middle: TrackPoint): void {
      recordPartName(part, material);
      shapes.box(...size, ...middle, material);
    },
    /** Adds a flat disc on a car's end. It faces away from the middle of the car. */
    disc(part: string, material: Material, radius: number, middle: TrackPoint): void {
      add(
        part,
        material,
        new CircleGeometry(radius, 14).rotateY((Math.sign(middle[0]) * Math.PI) / 2).translate(...middle),
      );
    },
    wheel(part: string, material: Material, radius: number, width: number, middle: TrackPoint): void {
      add(part, material, new CylinderGeometry(radius, radius, width, 14).rotateX(Math.PI / 2).translate(...middle));
    },
    finish(): void {
      for (const mesh of shapes.finish()) {
        mesh.name = (mesh.material as Material).name;
        mesh.userData['parts'] = [...partNames.get(mesh.material)!];
        mesh.geometry.deleteAttribute('uv');
        mesh.castShadow = true;
      }
    },
  };
}

export type CarParts = ReturnType<typeof createCarParts>;

/** Creates the outline of a rounded rectangle, centred on the origin. */
export function roundedRectShape(width: number, height: number, radius: number): Shape {
  const x = width / 2;
  const y = height / 2;
  return new Shape()
    .moveTo(radius - x, -y)
    .lineTo(x - radius, -y)
    .quadraticCurveTo(x, -y, x, radius - y)
    .lineTo(x, y - radius)
    .quadraticCurveTo(x, y, x - radius, y)
    .lineTo(radius - x, y)
    .quadraticCurveTo(-x, y, -x, y - radius)
    .lineTo(-x, radius - y)
    .quadraticCurveTo(-x, -y, radius - x, -y);
}
