import { BoxGeometry, BufferGeometry, Float32BufferAttribute, type Material, Mesh, type Object3D } from 'three';
import type { Polyline } from '../../../core/plan';
import { extrudeOutline } from '../../../scene/blocks/geometry/extrude-outline';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { buildPolygonGeometry, buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';

/** Adds a mesh that casts and receives shadows. */
export function addSolid(
  parent: Object3D,
  name: string,
  geometry: BufferGeometry,
  material: Material | Material[],
): Mesh {
  const mesh = new Mesh(geometry, material);
  mesh.name = name;
  mesh.castShadow = mesh.receiveShadow = true;
  parent.add(mesh);
  return mesh;
}

/** Adds a box. `size` is its width, height and depth before `yaw` turns it about the vertical axis. */
export function addBox(
  parent: Object3D,
  name: string,
  size: Point,
  centre: Point,
  yaw: number,
  material: Material,
): Mesh {
  const mesh = addSolid(parent, name, new BoxGeometry(...size), material);
  mesh.position.set(...centre);
  mesh.rotation.y = yaw;
  return mesh;
}

/** Adds a flat polygon, or nothing if it has fewer than three corners. */
export function addFlatPolygon(
  parent: Object3D,
  name: string,
  outline: Polyline,
  height: number,
  material: Material,
): Mesh | undefined {
  if (outline.length < 3) return undefined;
  return addSurface(parent, name, buildPolygonGeometry([[outline]], height), material);
}

/** Adds a flat strip along a line, or nothing for a single point or without a width. */
export function addRibbon(
  parent: Object3D,
  name: string,
  { points = [], width = 0 }: { points?: Polyline; width?: number },
  height: number,
  material: Material,
): Mesh | undefined {
  if (points.length < 2 || !Number.isFinite(width) || width <= 0) return undefined;
  return addSurface(parent, name, buildRibbonGeometry(points, width, height), material);
}

/**
 * Returns a solid over the outline. It stands at the height `base` and is `height` metres high. Of two materials, the
 * first is for top and bottom, the second for the walls.
 */
export function extrudeFootprint(
  outline: Polyline,
  height: number,
  base: number,
  material: Material | [caps: Material, walls: Material],
): Mesh {
  const geometry = extrudeOutline(outline, height, base);
  if (Array.isArray(material)) {
    const wallVertexCount = 6 * outline.length; // two triangles for each wall; they follow those of top and bottom
    const capVertexCount = geometry.attributes.position.count - wallVertexCount;
    geometry.addGroup(0, capVertexCount, 0);
    geometry.addGroup(capVertexCount, wallVertexCount, 1);
  }
  const mesh = new Mesh(geometry, material);
  mesh.castShadow = mesh.receiveShadow = true;
  return mesh;
}

/** Returns flat-shaded triangles. Every three corners are one triangle, counter-clockwise as seen from outside. */
export function triangleGeometry(corners: readonly Point[]): BufferGeometry {
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(corners.flat(), 3));
  geometry.computeVertexNormals();
  return geometry;
}

/** Returns the corners of the two triangles that make up a quad. */
export const quadCorners = (a: Point, b: Point, c: Point, d: Point): Point[] => [a, b, c, a, c, d];
