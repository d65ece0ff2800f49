import { BufferAttribute, BufferGeometry } from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { cutPiece, type HalfSpace } from '../airframe/cut-polygons';
import type { SkinPoint } from '../airframe/skin-surfaces';
import type { UndersideLookup } from '../airframe/underside';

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
  const positions = position.array;
  const normals = normal.array;
  const volumes = bays.map(bayHalfSpaces);
  const readVertex = (i: number): SkinPoint => [
    positions[i],
    positions[i + 1],
    positions[i + 2],
    normals[i],
    normals[i + 1],
    normals[i + 2],
  ];

  // Nearly all triangles are far from any bay. They are copied in long runs between the triangles that are cut.
  const allBays = boxAround(bays);
  const cutOffsets: number[] = [];
  const newVertices: SkinPoint[] = [];
  for (let i = 0; i < positions.length; i += 9) {
    if (!mayIntersect(positions, i, allBays) || !bays.some((bay) => mayIntersect(positions, i, bay))) continue;
    cutOffsets.push(i);
    let pieces: (readonly SkinPoint[])[] = [[readVertex(i), readVertex(i + 3), readVertex(i + 6)]];
    for (const spaces of volumes) {
      const outside: (readonly SkinPoint[])[] = [];
      for (const piece of pieces) cutPiece(piece, spaces, outside);
      pieces = outside;
    }
    for (const piece of pieces)
      for (let k = 2; k < piece.length; k++) newVertices.push(piece[0], piece[k - 1], piece[k]);
  }

  const uncutLength = positions.length - cutOffsets.length * 9;
  const clippedPositions = new Float32Array(uncutLength + newVertices.length * 3);
  const clippedNormals = new Float32Array(clippedPositions.length);
  let source = 0;
  let target = 0;
  for (const end of [...cutOffsets, positions.length]) {
    clippedPositions.set(positions.subarray(source, end), target);
    clippedNormals.set(normals.subarray(source, end), target);
    target += end - source;
    source = end + 9;
  }
  newVertices.forEach(([x, y, z, nx, ny, nz], i) => {
    const offset = uncutLength + i * 3;
    const length = Math.hypot(nx, ny, nz) || 1;
    clippedPositions.set([x, y, z], offset);
    clippedNormals.set([nx / length, ny / length, nz / length], offset);
  });
  geometry.dispose();
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(clippedPositions, 3))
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

function boxAround(bays: readonly GearBay[]): GearVolume {
  return {
    x0: Math.min(...bays.map((bay) => bay.x0)),
    x1: Math.max(...bays.map((bay) => bay.x1)),
    z0: Math.min(...bays.map((bay) => bay.z0)),
    z1: Math.max(...bays.map((bay) => bay.z1)),
    ceiling: Math.max(...bays.map((bay) => bay.ceiling)),
  };
}

function mayIntersect(positions: ArrayLike<number>, i: number, { x0, x1, z0, z1, ceiling }: GearVolume): boolean {
  const [ax, bx, cx] = [positions[i], positions[i + 3], positions[i + 6]];
  if ((ax < x0 && bx < x0 && cx < x0) || (ax > x1 && bx > x1 && cx > x1)) return false;
  if (positions[i + 1] > ceiling && positions[i + 4] > ceiling && positions[i + 7] > ceiling) return false;
  const [az, bz, cz] = [positions[i + 2], positions[i + 5], positions[i + 8]];
  return !((az < z0 && bz < z0 && cz < z0) || (az > z1 && bz > z1 && cz > z1));
}

/** Returns the ceilings and walls of all bays. Where two bays overlap, there is no wall between them. */
export function gearWellGeometry(bays: readonly GearBay[], undersideAt: UndersideLookup): BufferGeometry {
  const wells = bays.map((bay) =>
    clipGearBays(
      createWell(bay, undersideAt),
      bays.filter((other) => other !== bay),
    ),
  );
  return mergeGeometries(wells);
}

function createWell({ x0, x1, z0, z1, ceiling }: GearBay, undersideAt: UndersideLookup): BufferGeometry {
  const top = ceiling + CEILING_GAP_M;
  const positions: number[] = [];
  const addQuad = (...[a, b, c, d]: number[][]) => positions.push(...a, ...b, ...c, ...a, ...c, ...d);
  addQuad([x0, top, z0], [x1, top, z0], [x1, top, z1], [x0, top, z1]);
  const addWall = (fromX: number, fromZ: number, toX: number, toZ: number) => {
    const pointOnWall = (i: number) => [
      fromX + ((toX - fromX) * i) / WALL_SEGMENTS,
      fromZ + ((toZ - fromZ) * i) / WALL_SEGMENTS,
    ];
    for (let i = 0; i < WALL_SEGMENTS; i++) {
      const [[ax, az], [bx, bz]] = [pointOnWall(i), pointOnWall(i + 1)];
      addQuad([ax, undersideAt(ax, az), az], [bx, undersideAt(bx, bz), bz], [bx, top, bz], [ax, top, az]);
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
export function bayDoorPanel(
  { x0, x1, z0, z1 }: BayArea,
  undersideAt: UndersideLookup,
  drop = DOOR_DROP_M,
): BufferGeometry {
  const positions: number[] = [];
  const index: number[] = [];
  const columns = DOOR_GRID.z + 1;
  for (let i = 0; i <= DOOR_GRID.x; i++) {
    for (let k = 0; k <= DOOR_GRID.z; k++) {
      const x = x0 + ((x1 - x0) * i) / DOOR_GRID.x;
      const z = z0 + ((z1 - z0) * k) / DOOR_GRID.z;
      positions.push(x, undersideAt(x, z) + drop, z);
      if (i === 0 || k === 0) continue;
      const vertex = i * columns + k;
      index.push(vertex - columns - 1, vertex - 1, vertex - columns, vertex - columns, vertex - 1, vertex);
    }
  }
  const panel = new BufferGeometry().setAttribute('position', new BufferAttribute(new Float32Array(positions), 3));
  panel.setIndex(index);
  panel.computeVertexNormals();
  return panel;
}
