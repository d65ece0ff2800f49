import { BufferGeometry, Color, Float32BufferAttribute, Mesh, MeshStandardMaterial } from 'three';
import type { BuildSteps } from '../../../scene/blocks/geometry/build-steps';
import { buildPolygonGeometry, compactIndex } from '../../../scene/blocks/geometry/surface-geometry';
import { roadPointKey } from '../../../scene/blocks/roads/ramps';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { GRASS, GROUND_BELOW_M } from '../site';
import { cellKey } from './data';
import type { MeshCells } from './mesh-cells';

type Ground = { height: GroundHeight; cover(x: number, z: number): string };

const COVER_COLORS: Record<string, Color> = {
  grass: new Color(GRASS),
  forest: new Color(0x526d46),
  farmland: new Color(0x9b9b73),
  urban: new Color(0x989b8c),
};

/**
 * The land of one grid, coloured by what grows on it. Cells share their corners and take the slope from the ground
 * around them: with normals of their own, the hills would be a heap of facets.
 */
export function* buildLandMesh(
  { grid, piecesOf }: MeshCells,
  { height, cover }: Ground,
  name: string,
): BuildSteps<Mesh<BufferGeometry, MeshStandardMaterial>> {
  const sea = new Set(grid.sea_cells);
  const reach = grid.step / 2;
  const [positions, normals, colors, index]: number[][] = [[], [], [], []];
  const corners = new Map<number, number>();

  function corner(x: number, z: number): number {
    const key = roadPointKey([x, z]);
    const known = corners.get(key);
    if (known !== undefined) return known;
    const fallX = height(x - reach, z) - height(x + reach, z);
    const fallZ = height(x, z - reach) - height(x, z + reach);
    const length = Math.hypot(fallX, grid.step, fallZ);
    const { r, g, b } = COVER_COLORS[cover(x, z)] ?? COVER_COLORS.grass;
    positions.push(x, height(x, z) - GROUND_BELOW_M, z);
    normals.push(fallX / length, grid.step / length, fallZ / length);
    colors.push(r, g, b);
    corners.set(key, corners.size);
    return corners.size - 1;
  }

  for (let row = 0; row < grid.rows - 1; row++) {
    for (const piece of piecesOf(row)) {
      const key = cellKey(piece);
      if (sea.has(key)) continue;
      const shore = grid.coast_cells?.[key];
      if (shore) {
        const flat = buildPolygonGeometry(shore.flat(), 0);
        const places = flat.getAttribute('position');
        for (const at of flat.index!.array) index.push(corner(places.getX(at), places.getZ(at)));
      } else {
        const [xa, xb, za, zb] = piece;
        const [alongX, alongZ] = [corner(xb, za), corner(xa, zb)];
        index.push(corner(xa, za), alongZ, alongX, alongX, alongZ, corner(xb, zb));
      }
    }
    yield;
  }

  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setAttribute('normal', new Float32BufferAttribute(normals, 3));
  geometry.setAttribute('color', new Float32BufferAttribute(colors, 3));
  geometry.setIndex(compactIndex(index, corners.size));
  const mesh = new Mesh(geometry, new MeshStandardMaterial({ vertexColors: true, roughness: 1 }));
  mesh.name = name;
  mesh.receiveShadow = true;
  return mesh;
}
