/*
 * Turns the pieces of a grid that lie outside its hole into one coloured land mesh, row by row
 * with a pause after each row. Sea cells are skipped, coast cells take the shape of their shore
 * polygons, and the rest become two triangles. Corners are appended first and triangles refer to
 * them by number, while the normals are summed up along the way and brought to unit length at the
 * end.
 */
import { BufferGeometry, Color, Float32BufferAttribute, Mesh, MeshStandardMaterial, Vector3 } from 'three';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { buildPolygonGeometry, compactIndex } from '../../../scene/blocks/geometry/surface-geometry';
import { roadPointKey } from '../../../scene/blocks/roads/ramps';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { GRASS, GROUND_BELOW_M } from '../site';
import { cellKey } from './data';
import type { MeshCells } from './mesh-cells';

type Ground = { height: GroundHeight; landcoverAt(x: number, z: number): string };

const COVER_COLORS: Record<string, Color> = {
  grass: new Color(GRASS),
  forest: new Color(0x526d46),
  farmland: new Color(0x9b9b73),
  urban: new Color(0x989b8c),
};

/**
 * Builds the land of one grid, coloured by its land cover. Cells do not share their corners, so that each is shaded on
 * its own.
 */
export function* buildLandMesh(
  { grid, listPiecesOutsideHole }: MeshCells,
  { height, landcoverAt }: Ground,
  name: string,
): SlicedBuild<Mesh<BufferGeometry, MeshStandardMaterial>> {
  const sea = new Set(grid.sea_cells);
  const [positions, normals, colors, index]: number[][] = [[], [], [], []];
  // Neighbouring cells ask for the same corner again, as they share no vertices; the cache saves
  // repeated land cover lookups. The cached colours are shared objects, so callers must not change
  // them.
  const colorCache = new Map<number, Color>();

  function colorAt(x: number, z: number): Color {
    const key = roadPointKey([x, z]);
    // A land cover without an entry in the table is drawn as grass.
    const color = colorCache.get(key) ?? COVER_COLORS[landcoverAt(x, z)] ?? COVER_COLORS.grass;
    colorCache.set(key, color);
    return color;
  }
  function addCorner(x: number, z: number): void {
    const { r, g, b } = colorAt(x, z);
    positions.push(x, height(x, z) - GROUND_BELOW_M, z);
    // The normal starts at zero because `addTriangle` adds to it.
    normals.push(0, 0, 0);
    colors.push(r, g, b);
  }
  // These vectors are reused for every triangle to avoid allocating new ones.
  const [origin, firstEdge, secondEdge] = [new Vector3(), new Vector3(), new Vector3()];
  /** Adds a triangle, and adds its normal to the normals of its three corners. */
  function addTriangle(a: number, b: number, c: number): void {
    origin.fromArray(positions, 3 * a);
    firstEdge.fromArray(positions, 3 * b).sub(origin);
    // `cross` overwrites `firstEdge`. The result is twice as long as the triangle's area, so
    // larger triangles count for more in the normal of a shared corner.
    const { x, y, z } = firstEdge.cross(secondEdge.fromArray(positions, 3 * c).sub(origin));
    for (const corner of [a, b, c]) {
      normals[3 * corner] += x;
      normals[3 * corner + 1] += y;
      normals[3 * corner + 2] += z;
    }
    index.push(a, b, c);
  }

  for (let row = 0; row < grid.rows - 1; row++) {
    for (const piece of listPiecesOutsideHole(row)) {
      const key = cellKey(piece);
      if (sea.has(key)) continue;
      // Corner numbers within a piece start at 0, so `first` shifts them to their place in the
      // whole mesh.
      const first = positions.length / 3;
      const shore = grid.coast_cells?.[key];
      if (shore) {
        const flat = buildPolygonGeometry(shore.flat(), 0);
        const flatPositions = flat.getAttribute('position');
        for (let i = 0; i < flatPositions.count; i++) addCorner(flatPositions.getX(i), flatPositions.getZ(i));
        const triangles = flat.index!.array;
        for (let i = 0; i < triangles.length; i += 3)
          addTriangle(first + triangles[i], first + triangles[i + 1], first + triangles[i + 2]);
      } else {
        const [xa, xb, za, zb] = piece;
        // The corners come in the order (xa, za), (xb, za), (xa, zb), (xb, zb).
        for (const z of [za, zb]) for (const x of [xa, xb]) addCorner(x, z);
        // Both triangles face up. They meet on the diagonal from (xb, za) to (xa, zb), the same
        // one that `interpolateOnTriangles` uses; with the other diagonal, objects placed by the
        // interpolated height could float or sink.
        addTriangle(first, first + 2, first + 1);
        addTriangle(first + 1, first + 2, first + 3);
      }
    }
    yield;
  }

  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setAttribute('normal', new Float32BufferAttribute(normals, 3));
  geometry.setAttribute('color', new Float32BufferAttribute(colors, 3));
  geometry.setIndex(compactIndex(index, positions.length / 3));
  geometry.normalizeNormals();
  const mesh = new Mesh(geometry, new MeshStandardMaterial({ vertexColors: true, roughness: 1 }));
  mesh.name = name;
  mesh.receiveShadow = true;
  return mesh;
}
