import {
  BufferAttribute,
  BufferGeometry,
  Color,
  DoubleSide,
  type Group,
  type Material,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  Vector3,
} from 'three';
import type { FuselageStation } from '../airframe/fuselage-loft';
import { mergeEqualVertices } from '../airframe/joined-corners';
import { createSkinSurfaces, readSkinPoint, type SkinPoint } from '../airframe/skin-surfaces';
import { splitTriangle } from '../airframe/triangle-splitting';
import type { AircraftProfile } from '../types/profiles';
import { addRoundels } from './military-roundels';

const PALETTE = {
  base: new Color(0x53624a),
  darkGreen: new Color(0x343f36),
  tan: new Color(0xab9980),
  underside: new Color(0x9eaeb0),
};
const MAX_EDGE_M = 0.4; // larger triangles would give the colour patches jagged edges

/** The painted version of each unpainted geometry. All models of a type share both. */
const paintedShapes = new WeakMap<BufferGeometry, BufferGeometry>();

/** Paints camouflage on all meshes that have only materials from `materials`, and adds a roundel on each side. */
export function applyMilitaryLivery(
  model: Group,
  materials: ReadonlySet<Material>,
  profile: AircraftProfile,
  { rings }: { rings: readonly FuselageStation[] },
): void {
  const replacements = new Map<Material, Material>();
  const paintFor = (material: Material) => {
    const replacement = replacements.get(material) ?? createPaintMaterial();
    replacements.set(material, replacement);
    return replacement;
  };

  // The model is still at the origin, so its world coordinates are those of the model frame.
  model.updateMatrixWorld(true);
  const meshes: Mesh[] = [];
  model.traverse((object) => {
    if (object instanceof Mesh && !isPropellerPart(object, model)) meshes.push(object);
  });
  for (const mesh of meshes) {
    const meshMaterials: Material[] = [mesh.material].flat();
    if (!meshMaterials.every((material) => materials.has(material))) continue;
    const source: BufferGeometry = mesh.geometry;
    const shape = paintedShapes.get(source) ?? paintCamouflage(mesh, profile);
    paintedShapes.set(source, shape);
    mesh.geometry = shape;
    source.dispose();
    const replacement = paintFor(meshMaterials[0]);
    mesh.material = Array.isArray(mesh.material) ? [replacement] : replacement;
    mesh.userData.rocCamouflage = true;
  }
  addRoundels(model, profile, rings);
}

function createPaintMaterial(): Material {
  return new MeshStandardMaterial({ vertexColors: true, roughness: 0.8, metalness: 0.06, side: DoubleSide });
}

function isPropellerPart(mesh: Mesh, model: Group): boolean {
  for (let object: Object3D | null = mesh; object && object !== model; object = object.parent) {
    if (object.userData.aircraftPropeller) return true;
  }
  return false;
}

/** Returns the mesh's geometry with one colour per triangle. */
function paintCamouflage(
  { geometry, material, matrixWorld }: Mesh<BufferGeometry>,
  { width }: AircraftProfile,
): BufferGeometry {
  const smallTriangles = splitIntoSmallTriangles(geometry);
  const positions: ArrayLike<number> = smallTriangles.attributes.position?.array ?? [];
  const colors = new Float32Array(positions.length);
  const centre = new Vector3();
  for (let triangle = 0; triangle < positions.length; triangle += 9) {
    // in world coordinates, because the vertices of a gear door are relative to its hinge
    setTriangleCentre(centre, positions, triangle).applyMatrix4(matrixWorld);
    const color = camouflageAt(centre.x, centre.y, centre.z, width);
    for (let corner = triangle; corner < triangle + 9; corner += 3) color.toArray(colors, corner);
  }
  const painted = mergeEqualVertices(smallTriangles.setAttribute('color', new BufferAttribute(colors, 3)));
  if (Array.isArray(material)) painted.addGroup(0, positions.length / 3, 0);
  return painted;
}

/** Splits the triangles of a geometry until they are small enough for camouflage, which has one colour per triangle. */
function splitIntoSmallTriangles(geometry: BufferGeometry): BufferGeometry {
  const { position, normal } = (geometry.index ? geometry.toNonIndexed() : geometry).attributes;
  const readVertex = (i: number) => readSkinPoint(position.array, normal.array, 3 * i);
  const surfaces = createSkinSurfaces();
  const collectTriangle = (a: SkinPoint, b: SkinPoint, c: SkinPoint) => surfaces.addPolygon('body', [a, b, c], 1);
  for (let i = 0; i < position.count; i += 3)
    splitTriangle(readVertex(i), readVertex(i + 1), readVertex(i + 2), MAX_EDGE_M, collectTriangle);
  return surfaces.toGeometries().body ?? new BufferGeometry();
}

/** Sets `target` to the centre of the triangle whose coordinates begin at the index `start`. */
function setTriangleCentre(target: Vector3, positions: ArrayLike<number>, start: number): Vector3 {
  const meanOf = (axis: number) =>
    (positions[start + axis] + positions[start + 3 + axis] + positions[start + 6 + axis]) / 3;
  return target.set(meanOf(0), meanOf(1), meanOf(2));
}

/**
 * Returns the colour at a point of the model. The patches come from overlaid waves, whose lengths were chosen by eye.
 */
function camouflageAt(x: number, y: number, z: number, width: number): Color {
  if (y < -0.2 * width + 0.22 * Math.sin(1.65 * x + 0.4 * z)) return PALETTE.underside;
  const pattern =
    Math.sin(0.42 * x + 0.17 * z) + 0.72 * Math.cos(0.48 * z + 0.82 * y) + 0.31 * Math.sin(0.89 * x - 0.31 * z);
  if (pattern > 0.8) return PALETTE.tan;
  return pattern < -0.45 ? PALETTE.darkGreen : PALETTE.base;
}
