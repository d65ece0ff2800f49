import { BufferAttribute, BufferGeometry } from 'three';

/** The kinds of surface that the fuselage skin is divided into. Each has a material of its own. */
export type SkinKind = 'body' | 'glass' | 'mask' | 'cabinGlass' | 'radome' | 'doorSeam';

/**
 * Position and unit normal of a point of the skin. The skin is cut on the right side (z ≥ 0); the left side is its
 * mirror image.
 */
export type SkinPoint = readonly [x: number, y: number, z: number, nx: number, ny: number, nz: number];

/** Reads a point from two lists of coordinates, in which it begins at `offset`. */
export function readSkinPoint(positions: ArrayLike<number>, normals: ArrayLike<number>, offset: number): SkinPoint {
  return [
    positions[offset],
    positions[offset + 1],
    positions[offset + 2],
    normals[offset],
    normals[offset + 1],
    normals[offset + 2],
  ];
}

/** Left is -1, right is 1. */
export type Side = -1 | 1;

export type SkinSurfaces = ReturnType<typeof createSkinSurfaces>;

const MIN_AREA_SQUARED = 1e-16; // triangles whose doubled area, squared, is smaller are left out
const INITIAL_CAPACITY = 3000; // vertices

/** Collects the triangles of a fuselage skin in one list for each kind of surface. */
export function createSkinSurfaces() {
  const lists = new Map<SkinKind, TriangleList>();

  /**
   * Adds a convex polygon as a fan of triangles. `corners` always lie on the right side, counter-clockwise from
   * outside. They are mirrored for the left side.
   */
  function addPolygon(kind: SkinKind, corners: readonly SkinPoint[], side: Side): void {
    let list = lists.get(kind);
    if (!list) {
      list = createTriangleList();
      lists.set(kind, list);
    }
    const isMirrored = side === -1;
    for (let i = 2; i < corners.length; i++) {
      if (isSliver(corners[0], corners[i - 1], corners[i])) continue;
      list.addCorner(corners[0], side);
      list.addCorner(isMirrored ? corners[i] : corners[i - 1], side);
      list.addCorner(isMirrored ? corners[i - 1] : corners[i], side);
    }
  }

  /** Returns one geometry for each kind of surface that has triangles. */
  function toGeometries(): Partial<Record<SkinKind, BufferGeometry>> {
    return Object.fromEntries([...lists].map(([kind, list]) => [kind, list.toGeometry()]));
  }

  return { addPolygon, toGeometries };
}

type TriangleList = ReturnType<typeof createTriangleList>;

/** A triangle list in typed arrays that grow: a skin has a hundred thousand vertices, too many for plain arrays. */
function createTriangleList() {
  let positions = new Float32Array(INITIAL_CAPACITY * 3);
  let normals = new Float32Array(INITIAL_CAPACITY * 3);
  let length = 0;

  function addCorner(point: SkinPoint, side: Side): void {
    if (length === positions.length) {
      positions = copyToDoubleSize(positions);
      normals = copyToDoubleSize(normals);
    }
    positions[length] = point[0];
    positions[length + 1] = point[1];
    positions[length + 2] = point[2] * side;
    normals[length] = point[3];
    normals[length + 1] = point[4];
    normals[length + 2] = point[5] * side;
    length += 3;
  }

  function toGeometry(): BufferGeometry {
    return new BufferGeometry()
      .setAttribute('position', new BufferAttribute(positions.slice(0, length), 3))
      .setAttribute('normal', new BufferAttribute(normals.slice(0, length), 3));
  }

  return { addCorner, toGeometry };
}

function copyToDoubleSize(values: Float32Array<ArrayBuffer>): Float32Array<ArrayBuffer> {
  const larger = new Float32Array(values.length * 2);
  larger.set(values);
  return larger;
}

function isSliver(a: SkinPoint, b: SkinPoint, c: SkinPoint): boolean {
  const ux = b[0] - a[0];
  const uy = b[1] - a[1];
  const uz = b[2] - a[2];
  const vx = c[0] - a[0];
  const vy = c[1] - a[1];
  const vz = c[2] - a[2];
  return (uy * vz - uz * vy) ** 2 + (uz * vx - ux * vz) ** 2 + (ux * vy - uy * vx) ** 2 < MIN_AREA_SQUARED;
}
