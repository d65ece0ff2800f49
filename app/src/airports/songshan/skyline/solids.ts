import {
  type BufferGeometry,
  type Material,
  Mesh,
  MeshBasicMaterial,
  MeshStandardMaterial,
  type MeshStandardMaterialParameters,
  type Object3D,
} from 'three';
import { meanPoint } from '../../../core/plan';
import { extrudeOutline } from '../../../scene/blocks/geometry/extrude-outline';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import type { MergedShapes, Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addSurface, BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { Ring } from '../landmarks/kit';

/** Creates a material. If it has an emissive colour, it starts dark. */
export const createMaterial = (
  name: string,
  color: number,
  roughness: number,
  more: MeshStandardMaterialParameters = {},
) => new MeshStandardMaterial({ name, color, roughness, emissiveIntensity: 0, ...more });

/** Creates the material of a light strip. It keeps its colour at any exposure, and its opacity dims it. */
export const createLightStripMaterial = (name: string, color: number, opacity = 0) =>
  new MeshBasicMaterial({ name, color, opacity, transparent: true, depthWrite: false, toneMapped: false });

/**
 * Builds a solid over an outline. The outline is scaled about the average of its corners, by one factor at the bottom
 * and another at the top.
 */
export function extrudeTapered(
  parent: Object3D,
  points: Ring,
  bottom: number,
  top: number,
  material: Material,
  bottomScale = 1,
  topScale = 1,
  holes: readonly Ring[] = [],
): Mesh | undefined {
  if (points.length < 3 || !(top > bottom)) return undefined;
  const geometry = extrudeOutline(points, top - bottom, bottom, holes);
  const [x, z] = meanPoint(points);
  const { position } = geometry.attributes;
  for (let i = 0; i < position.count; i++) {
    const scale = bottomScale + ((topScale - bottomScale) * (position.getY(i) - bottom)) / (top - bottom);
    position.setX(i, x + (position.getX(i) - x) * scale);
    position.setZ(i, z + (position.getZ(i) - z) * scale);
  }
  geometry.computeVertexNormals();
  return addSurface(parent, material.name, geometry, material);
}

/**
 * Merges the direct children of a group into one mesh for each material. Their geometries must have no index, and the
 * meshes no transform of their own.
 */
export function mergeByMaterial(group: Object3D): void {
  const meshesByMaterial = new Map<Material, Mesh<BufferGeometry, Material>[]>();
  for (const child of group.children) {
    if (child instanceof Mesh)
      meshesByMaterial.set(child.material, [...(meshesByMaterial.get(child.material) ?? []), child]);
  }
  for (const [material, meshes] of meshesByMaterial) {
    if (meshes.length < 2) continue;
    group.remove(...meshes);
    addSurface(group, material.name, mergeAndDispose(meshes.map(({ geometry }) => geometry)), material);
  }
}

/** One wall of a rectangular building that is centred on the origin. */
export type Wall = {
  runsAlongX: boolean;
  length: number;
  /**
   * Returns the point `along` metres from the wall's middle, at the height `y`, and `out` metres in front of the wall.
   */
  point(along: number, y: number, out: number): Point;
  /** Adds a box that is centred on `point(along, y, out)`. */
  box(
    along: number,
    y: number,
    out: number,
    length: number,
    height: number,
    thickness: number,
    material: Material,
  ): void;
};

export function wallsOfBlock(shapes: MergedShapes, width: number, depth: number): Wall[] {
  return BOTH_SIDES.flatMap((side) =>
    [true, false].map((runsAlongX): Wall => {
      const point: Wall['point'] = (along, y, out) =>
        runsAlongX ? [along, y, side * (depth / 2 + out)] : [side * (width / 2 + out), y, along];
      return {
        runsAlongX,
        length: runsAlongX ? width : depth,
        point,
        box(along, y, out, length, height, thickness, material) {
          shapes.box(
            runsAlongX ? length : thickness,
            height,
            runsAlongX ? thickness : length,
            ...point(along, y, out),
            material,
          );
        },
      };
    }),
  );
}

/**
 * Adds quads between rows of points. They face outward if the rows are listed from the bottom up, and the points of
 * each row clockwise as seen from above.
 */
export function addQuadRows(shapes: MergedShapes, rows: readonly (readonly Point[])[], material: Material): void {
  for (let row = 1; row < rows.length; row++) {
    const [low, high] = [rows[row - 1], rows[row]];
    for (let i = 1; i < low.length; i++) shapes.quad(low[i - 1], high[i - 1], high[i], low[i], material);
  }
}
