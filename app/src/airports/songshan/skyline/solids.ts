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
import { addSurface, BOTH_SIDES } from '../build-tools';
import type { Ring } from '../landmarks/kit';

/** A material whose glow, if it has one, is off. */
export const finish = (name: string, color: number, roughness: number, more: MeshStandardMaterialParameters = {}) =>
  new MeshStandardMaterial({ name, color, roughness, emissiveIntensity: 0, ...more });

/** A lit strip: it keeps its colour at any exposure, and is faded in by its opacity. */
export const lightStrip = (name: string, color: number, opacity = 0) =>
  new MeshBasicMaterial({ name, color, opacity, transparent: true, depthWrite: false, toneMapped: false });

/** A solid over an outline that is scaled about the average of its corners, differently at the bottom and at the top. */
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
  return addSurface(parent, geometry, material, material.name);
}

/** Joins the meshes directly under a group into one for each material. They lie in the group's frame and have no index. */
export function mergeAlike(group: Object3D): void {
  const alike = new Map<Material, Mesh<BufferGeometry, Material>[]>();
  for (const child of group.children) {
    if (child instanceof Mesh) alike.set(child.material, [...(alike.get(child.material) ?? []), child]);
  }
  for (const [material, meshes] of alike) {
    if (meshes.length < 2) continue;
    group.remove(...meshes);
    addSurface(group, mergeAndDispose(meshes.map(({ geometry }) => geometry)), material, material.name);
  }
}

/** One wall of a rectangular building whose middle is the origin. */
export type Wall = {
  /** Whether it runs along x. */
  isFront: boolean;
  length: number;
  /** Metres along the wall from its middle, up, and out of it. */
  point(along: number, y: number, out: number): Point;
  /** A box centred at that point. */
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

export function wallsOf(shapes: MergedShapes, width: number, depth: number): Wall[] {
  return BOTH_SIDES.flatMap((side) =>
    [true, false].map((isFront): Wall => {
      const point: Wall['point'] = (along, y, out) =>
        isFront ? [along, y, side * (depth / 2 + out)] : [side * (width / 2 + out), y, along];
      return {
        isFront,
        length: isFront ? width : depth,
        point,
        box(along, y, out, length, height, thickness, material) {
          shapes.box(
            isFront ? length : thickness,
            height,
            isFront ? thickness : length,
            ...point(along, y, out),
            material,
          );
        },
      };
    }),
  );
}

/** Quads between rows of points. Closed rows that run upward over counter-clockwise rings face outward. */
export function addSkin(shapes: MergedShapes, rows: readonly (readonly Point[])[], material: Material): void {
  for (let row = 1; row < rows.length; row++) {
    const [low, high] = [rows[row - 1], rows[row]];
    for (let i = 1; i < low.length; i++) shapes.quad(low[i - 1], high[i - 1], high[i], low[i], material);
  }
}
