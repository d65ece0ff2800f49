import { BufferAttribute, BufferGeometry } from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { cutPiece, type HalfSpace } from '../airframe/cut-polygons';
import type { SkinPoint } from '../airframe/skin-surfaces';
import type { Underside } from '../airframe/underside';

/**
 * The box that a stowed leg needs inside the airframe. The skin within it is removed. It has no lower end. Metres,
 * model frame.
 */
export type GearBay = {
  id: string; // "gear-" or "strut-" and the number of the leg
  x0: number;
  x1: number;
  z0: number;
  z1: number;
  ceiling: number;
  exposed: boolean; // without doors
};
type GearVolume = Omit<GearBay, 'id' | 'exposed'>;
export type BayArea = Pick<GearBay, 'x0' | 'x1' | 'z0' | 'z1'>;

const DOOR_GRID = { x: 8, z: 6 };
const DOOR_DROP_M = -0.012; // doors lie below the skin, because surfaces at the same height would flicker
const WALL_SEGMENTS = 8;
const CEILING_GAP_M = 0.008;

/**
 * Returns the surface without the parts that lie in the bays. Disposes of the given geometry, unless there are no bays.
 */
export function clipGearBays(geometry: BufferGeometry, bays: readonly GearBay[]): BufferGeometry {
  if (bays.length === 0) return geometry;
  const { position, normal } = (geometry.index ? geometry.toNonIndexed() : geometry).attributes;
  const places = position.array;
  const normals = normal.array;
  const volumes = bays.map(bayHalfSpaces);
  const corner = (i: number): SkinPoint => [
    places[i],
    places[i + 1],
    places[i + 2],
    normals[i],
    normals[i + 1],
    normals[i + 2],
  ];

  // Nearly all triangles are far from any bay. They are copied in long runs between the triangles that are cut.
  const hull = hullOf(bays);
  const touched: number[] = [];
  const cut: SkinPoint[] = [];
  for (let i = 0; i < places.length; i += 9) {
    if (!mayTouch(places, i, hull) || !bays.some((bay) => mayTouch(places, i, bay))) continue;
    touched.push(i);
    let pieces: (readonly SkinPoint[])[] = [[corner(i), corner(i + 3), corner(i + 6)]];
    for (const spaces of volumes) {
      const outside: (readonly SkinPoint[])[] = [];
      for (const piece of pieces) cutPiece(piece, spaces, outside);
      pieces = outside;
    }
    for (const piece of pieces) for (let k = 2; k < piece.length; k++) cut.push(piece[0], piece[k - 1], piece[k]);
  }

  const wholeLength = places.length - touched.length * 9;
  const clipped = new Float32Array(wholeLength + cut.length * 3);
  const clippedNormals = new Float32Array(clipped.length);
  let from = 0;
  let at = 0;
  for (const end of [...touched, places.length]) {
    clipped.set(places.subarray(from, end), at);
    clippedNormals.set(normals.subarray(from, end), at);
    at += end - from;
    from = end + 9;
  }
  cut.forEach(([x, y, z, nx, ny, nz], i) => {
    const to = wholeLength + i * 3;
    const length = Math.hypot(nx, ny, nz) || 1;
    clipped.set([x, y, z], to);
    clippedNormals.set([nx / length, ny / length, nz / length], to);
  });
  geometry.dispose();
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(clipped, 3))
    .setAttribute('normal', new BufferAttribute(clippedNormals, 3));
}

function bayHalfSpaces({ x0, x1, z0, z1, ceiling }: GearBay): HalfSpace[] {
  return [
    [1, 0, 0, -x0],
    [-1, 0, 0, x1],
    [0, 0, 1, -z0],
    [0, 0, -1, z1],
    [0, -1, 0, ceiling],
  ];
}

function hullOf(bays: readonly GearBay[]): GearVolume {
  return {
    x0: Math.min(...bays.map((bay) => bay.x0)),
    x1: Math.max(...bays.map((bay) => bay.x1)),
    z0: Math.min(...bays.map((bay) => bay.z0)),
    z1: Math.max(...bays.map((bay) => bay.z1)),
    ceiling: Math.max(...bays.map((bay) => bay.ceiling)),
  };
}

function mayTouch(places: ArrayLike<number>, i: number, { x0, x1, z0, z1, ceiling }: GearVolume): boolean {
  const [ax, bx, cx] = [places[i], places[i + 3], places[i + 6]];
  if ((ax < x0 && bx < x0 && cx < x0) || (ax > x1 && bx > x1 && cx > x1)) return false;
  if (places[i + 1] > ceiling && places[i + 4] > ceiling && places[i + 7] > ceiling) return false;
  const [az, bz, cz] = [places[i + 2], places[i + 5], places[i + 8]];
  return !((az < z0 && bz < z0 && cz < z0) || (az > z1 && bz > z1 && cz > z1));
}

/** Returns the ceilings and walls of all bays. Where two bays overlap, there is no wall between them. */
export function gearWellGeometry(bays: readonly GearBay[], underside: Underside): BufferGeometry {
  const wells = bays.map((bay) =>
    clipGearBays(
      wellOf(bay, underside),
      bays.filter((other) => other !== bay),
    ),
  );
  return mergeGeometries(wells);
}

function wellOf({ x0, x1, z0, z1, ceiling }: GearBay, underside: Underside): BufferGeometry {
  const top = ceiling + CEILING_GAP_M;
  const positions: number[] = [];
  const addQuad = (...[a, b, c, d]: number[][]) => positions.push(...a, ...b, ...c, ...a, ...c, ...d);
  addQuad([x0, top, z0], [x1, top, z0], [x1, top, z1], [x0, top, z1]);
  const addWall = (fromX: number, fromZ: number, toX: number, toZ: number) => {
    const along = (i: number) => [
      fromX + ((toX - fromX) * i) / WALL_SEGMENTS,
      fromZ + ((toZ - fromZ) * i) / WALL_SEGMENTS,
    ];
    for (let i = 0; i < WALL_SEGMENTS; i++) {
      const [[ax, az], [bx, bz]] = [along(i), along(i + 1)];
      addQuad([ax, underside(ax, az), az], [bx, underside(bx, bz), bz], [bx, top, bz], [ax, top, az]);
    }
  };
  addWall(x0, z0, x1, z0);
  addWall(x1, z0, x1, z1);
  addWall(x1, z1, x0, z1);
  addWall(x0, z1, x0, z0);
  const well = new BufferGeometry().setAttribute('position', new BufferAttribute(new Float32Array(positions), 3));
  well.computeVertexNormals();
  return well;
}

/** Returns a door that continues the skin over a rectangular area of the plan. */
export function bayDoorPanel({ x0, x1, z0, z1 }: BayArea, underside: Underside, drop = DOOR_DROP_M): BufferGeometry {
  const positions: number[] = [];
  const index: number[] = [];
  const columns = DOOR_GRID.z + 1;
  for (let i = 0; i <= DOOR_GRID.x; i++) {
    for (let k = 0; k <= DOOR_GRID.z; k++) {
      const x = x0 + ((x1 - x0) * i) / DOOR_GRID.x;
      const z = z0 + ((z1 - z0) * k) / DOOR_GRID.z;
      positions.push(x, underside(x, z) + drop, z);
      if (i === 0 || k === 0) continue;
      const at = i * columns + k;
      index.push(at - columns - 1, at - 1, at - columns, at - columns, at - 1, at);
    }
  }
  const panel = new BufferGeometry().setAttribute('position', new BufferAttribute(new Float32Array(positions), 3));
  panel.setIndex(index);
  panel.computeVertexNormals();
  return panel;
}
