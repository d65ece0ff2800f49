import { BufferAttribute, BufferGeometry } from 'three';

/** The materials that the fuselage skin is divided into. */
export const SKIN_KINDS = ['body', 'glass', 'mask', 'cabinGlass', 'radome', 'doorSeam'] as const;
export type SkinKind = (typeof SKIN_KINDS)[number];

/** Position and unit normal. The skin is cut on the right side (z ≥ 0) and mirrored when it is filed. */
export type SkinPoint = readonly [x: number, y: number, z: number, nx: number, ny: number, nz: number];
/** Left is -1, right is 1. */
export type Side = -1 | 1;

export type SkinSurfaces = ReturnType<typeof createSkinSurfaces>;

/** Collects the pieces of one fuselage skin, a list of triangles for each kind. */
export function createSkinSurfaces() {
  const positions = {} as Record<SkinKind, number[]>;
  const normals = {} as Record<SkinKind, number[]>;
  for (const kind of SKIN_KINDS) {
    positions[kind] = [];
    normals[kind] = [];
  }

  /** Files a convex piece, wound outward as seen on the right side, as a fan of triangles. */
  function add(kind: SkinKind, piece: readonly SkinPoint[], side: Side): void {
    const first = piece[0];
    for (let i = 2; i < piece.length; i++) {
      const second = side === 1 ? piece[i - 1] : piece[i];
      const third = side === 1 ? piece[i] : piece[i - 1];
      if (isSliver(first, second, third)) continue;
      for (const [x, y, z, nx, ny, nz] of [first, second, third]) {
        positions[kind].push(x, y, z * side);
        normals[kind].push(nx, ny, nz * side);
      }
    }
  }

  /** One geometry for each kind that received anything. */
  function geometries(): Partial<Record<SkinKind, BufferGeometry>> {
    const result: Partial<Record<SkinKind, BufferGeometry>> = {};
    for (const kind of SKIN_KINDS) {
      if (positions[kind].length === 0) continue;
      result[kind] = new BufferGeometry()
        .setAttribute('position', new BufferAttribute(new Float32Array(positions[kind]), 3))
        .setAttribute('normal', new BufferAttribute(new Float32Array(normals[kind]), 3));
    }
    return result;
  }

  return { add, geometries };
}

function isSliver(a: SkinPoint, b: SkinPoint, c: SkinPoint): boolean {
  const [ux, uy, uz] = [b[0] - a[0], b[1] - a[1], b[2] - a[2]];
  const [vx, vy, vz] = [c[0] - a[0], c[1] - a[1], c[2] - a[2]];
  return (uy * vz - uz * vy) ** 2 + (uz * vx - ux * vz) ** 2 + (ux * vy - uy * vx) ** 2 < 1e-16;
}
