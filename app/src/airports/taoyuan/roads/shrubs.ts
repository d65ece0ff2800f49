import { type BufferGeometry, Float32BufferAttribute, type Material, MathUtils, Mesh, SphereGeometry } from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';

const BODY = { segments: [12, 8], scale: [1, 0.86, 0.95], at: [0, 0, 0] } as const;
const LOBES = [
  { segments: [8, 6], scale: [0.66, 0.72, 0.65], at: [0.5, 0.2, 0.18] },
  { segments: [8, 6], scale: [0.7, 0.68, 0.65], at: [-0.4, 0.25, -0.35] },
] as const;

// All shrubs share one geometry and one material for each colour, as long as the page is open.
let shrubGeometry: BufferGeometry | undefined;
const colouredCopies = new WeakMap<Material, Material>();

/** Creates a shrub with a radius of about `size` metres. `seed` varies its proportions and rotation. */
export function createShrub(size: number, material: Material, seed = 0): Mesh {
  shrubGeometry ??= buildShrubGeometry();
  const shrub = new Mesh(shrubGeometry, colouredCopy(material));
  shrub.scale.set(size * (1 + 0.05 * Math.sin(seed)), size, size * (0.95 + 0.05 * Math.cos(seed)));
  shrub.rotation.y = seed * 1.71;
  shrub.receiveShadow = true;
  shrub.castShadow = false;
  return shrub;
}

function colouredCopy(material: Material): Material {
  let copy = colouredCopies.get(material);
  if (!copy) {
    copy = material.clone();
    copy.vertexColors = true;
    colouredCopies.set(material, copy);
  }
  return copy;
}

function buildShrubGeometry(): BufferGeometry {
  const parts = [BODY, ...LOBES].map(({ segments, scale, at }) => {
    const sphere = new SphereGeometry(1, ...segments);
    const position = sphere.getAttribute('position');
    for (let i = 0; i < position.count; i++) {
      const [x, y, z] = [position.getX(i), position.getY(i), position.getZ(i)];
      const bulge = 1 + 0.055 * Math.sin(5 * x + 3 * y) * Math.cos(4 * z - 2 * y);
      position.setXYZ(i, x * bulge, y * bulge, z * bulge);
    }
    sphere.computeVertexNormals();
    return sphere.scale(scale[0], scale[1], scale[2]).translate(at[0], at[1], at[2]);
  });
  const geometry = mergeGeometries(parts);
  for (const part of parts) part.dispose();

  // Shades the shrub darker at the bottom and slightly warm. The material's green is multiplied by these colours.
  const position = geometry.getAttribute('position');
  const colors = new Float32Array(position.count * 3);
  for (let i = 0; i < position.count; i++) {
    const [x, y, z] = [position.getX(i), position.getY(i), position.getZ(i)];
    const shade = 0.78 + 0.18 * MathUtils.clamp((y + 1) / 2, 0, 1) + 0.04 * Math.sin(8 * x + 5 * z);
    colors.set([shade, shade, 0.96 * shade], i * 3);
  }
  geometry.setAttribute('color', new Float32BufferAttribute(colors, 3));
  geometry.computeBoundingSphere();
  return geometry;
}
