import { type BufferGeometry, type Material, Mesh, type Object3D } from 'three';
import type { PolygonSet, Polyline } from '../../../core/plan';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { buildPolygonGeometry, buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { GroundHeight } from '../../../scene/contracts/scene-model';

/** Returns polygons whose corners lie `lift` metres above the terrain. */
export function drapePolygons(polygons: PolygonSet, heightAt: GroundHeight, lift: number): BufferGeometry {
  const geometry = buildPolygonGeometry(polygons, 0);
  const position = geometry.getAttribute('position');
  for (let i = 0; i < position.count; i++) position.setY(i, heightAt(position.getX(i), position.getZ(i)) + lift);
  geometry.computeVertexNormals();
  return geometry;
}

export function drapeRibbon(
  { points, width }: { points: Polyline; width: number },
  heightAt: GroundHeight,
  lift: number,
): BufferGeometry {
  const heights = points.map(([x, z]) => heightAt(x, z) + lift);
  return buildRibbonGeometry(points, width, heights);
}

/** Merges indexed geometries into one mesh whose origin is in their centre. Disposes of the parts. */
export function addMergedMesh(
  group: Object3D,
  parts: readonly BufferGeometry[],
  material: Material,
  name: string,
): Mesh | undefined {
  if (parts.length === 0) return undefined;
  // Ribbons have no uv, and only geometries with the same attributes can be merged.
  for (const part of parts) part.deleteAttribute('uv');
  const geometry = mergeAndDispose(parts);
  geometry.computeBoundingSphere();
  const { x, z } = geometry.boundingSphere!.center;
  const mesh = new Mesh(geometry.translate(-x, 0, -z), material);
  mesh.position.set(x, 0, z);
  mesh.name = name;
  mesh.receiveShadow = true;
  group.add(mesh);
  return mesh;
}
