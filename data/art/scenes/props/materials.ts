/*
 * Makes the plain and luminous materials and the shadow-casting boxes from which props are put
 * together.
 */
import {
  BoxGeometry,
  type ColorRepresentation,
  Mesh,
  MeshStandardMaterial,
  type MeshStandardMaterialParameters,
} from 'three';

/**
 * `look` is spread last, so it can override the default roughness.
 */
export const createPaint = (color: ColorRepresentation, look: MeshStandardMaterialParameters = {}) =>
  new MeshStandardMaterial({ color, roughness: 0.7, ...look });

/** Creates the material of a luminous surface. */
export const createGlow = (color: ColorRepresentation, emissiveIntensity = 1) =>
  new MeshStandardMaterial({ color: 0x111111, emissive: color, emissiveIntensity });

type Size = readonly [length: number, height: number, depth: number];
type Place = readonly [x: number, y: number, z: number];

/** Creates a box whose bottom is at height `y`. */
export function createBox(material: MeshStandardMaterial, [length, height, depth]: Size, [x, y, z]: Place): Mesh {
  const mesh = new Mesh(new BoxGeometry(length, height, depth), material);
  // Box geometry is centred on its origin, so a box 2.5 high at y = 0 gets its centre at 1.25.
  mesh.position.set(x, y + height / 2, z);
  mesh.castShadow = mesh.receiveShadow = true;
  return mesh;
}
