import { BufferAttribute, BufferGeometry } from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { cutPiece, type HalfSpace } from '../airframe/cut-polygons';
import { readSkinPoint, type SkinPoint } from '../airframe/skin-surfaces';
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
const DOOR_DROP_M = 0.012; // doors lie below the skin, because surfaces at the same height would flicker
const WALL_SEGMENTS = 8;
const NUMBERS_PER_TRIANGLE = 9; // x, y and z of three corners
const CEILING_GAP_M = 0.008;

/**
 * Returns the surface without the parts that lie in the bays. Disposes of the given geometry, unless there are no bays.
 */
export function clipGearBays(geometry: BufferGeometry, bays: readonly GearBay[]): BufferGeometry {
  if (bays.length === 0) return geometry;
  const { position, normal } = (geometry.index ? geometry.toNonIndexed() : geometry).attributes;
  const positions = position.array as Float32Array;
  const normals = normal.array as Float32Array;
  const bayVolumes = bays.map(bayHalfSpaces);
  const trianglesToClip = findTrianglesNearBays(positions, bays);
  const newVertices = trianglesToClip.flatMap((offset) => {
    const triangle = [0, 3, 6].map((corner) => readSkinPoint(positions, normals, offset + corner));
    return removePartsInBays(triangle, bayVolumes);
  });
  const newPositions = newVertices.flatMap((point) => point.slice(0, 3));
  const newNormals = newVertices.flatMap(([, , , nx, ny, nz]) => {
    const length = Math.hypot(nx, ny, nz) || 1;
    return [nx / length, ny / length, nz / length];
  });
  geometry.dispose();
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(replaceTriangles(positions, trianglesToClip, newPositions), 3))
    .setAttribute('normal', new BufferAttribute(replaceTriangles(normals, trianglesToClip, newNormals), 3));
}

/** Returns the offsets in `positions` of all triangles that may overlap a bay. */
function findTrianglesNearBays(positions: Float32Array, bays: readonly GearBay[]): number[] {
  const allBays = boxAround(bays);
  const offsets: number[] = [];
  for (let offset = 0; offset < positions.length; offset += NUMBERS_PER_TRIANGLE) {
    if (!mayIntersect(positions, offset, allBays)) continue;
    if (bays.some((bay) => mayIntersect(positions, offset, bay))) offsets.push(offset);
  }
  return offsets;
}

/** Cuts the bays out of a triangle. Returns the corners of what is left, three for each new triangle. */
function removePartsInBays(triangle: readonly SkinPoint[], bayVolumes: readonly HalfSpace[][]): SkinPoint[] {
  let pieces = [triangle];
  for (const volume of bayVolumes) pieces = pieces.flatMap((piece) => cutPiece(piece, volume).outside);
  const corners: SkinPoint[] = [];
  for (const piece of pieces) {
    for (let k = 2; k < piece.length; k++) corners.push(piece[0], piece[k - 1], piece[k]);
  }
  return corners;
}

/** Removes the triangles at `removedOffsets`, which ascend, from a list of coordinates, and appends others. */
function replaceTriangles(
  coordinates: Float32Array,
  removedOffsets: readonly number[],
  newCoordinates: readonly number[],
): Float32Array {
  const keptLength = coordinates.length - removedOffsets.length * NUMBERS_PER_TRIANGLE;
  const result = new Float32Array(keptLength + newCoordinates.length);
  let target = 0;
  let keptStart = 0;
  for (const keptEnd of [...removedOffsets, coordinates.length]) {
    result.set(coordinates.subarray(keptStart, keptEnd), target); // all triangles up to the next one to remove
    target += keptEnd - keptStart;
    keptStart = keptEnd + NUMBERS_PER_TRIANGLE;
  }
  result.set(newCoordinates, keptLength);
  return result;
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

/** Returns whether the box around the triangle at an index of `positions` overlaps a bay. */
function mayIntersect(positions: ArrayLike<number>, i: number, { x0, x1, z0, z1, ceiling }: GearVolume): boolean {
  return (
    overlapsRange(positions[i], positions[i + 3], positions[i + 6], x0, x1) &&
    overlapsRange(positions[i + 1], positions[i + 4], positions[i + 7], -Infinity, ceiling) &&
    overlapsRange(positions[i + 2], positions[i + 5], positions[i + 8], z0, z1)
  );
}

const overlapsRange = (a: number, b: number, c: number, min: number, max: number): boolean =>
  Math.max(a, b, c) >= min && Math.min(a, b, c) <= max;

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

/** Returns a door that covers a rectangle, as seen from above, and has the shape of the aircraft's underside there. */
export function bayDoorPanel({ x0, x1, z0, z1 }: BayArea, undersideAt: UndersideLookup): BufferGeometry {
  const positions: number[] = [];
  const index: number[] = [];
  const columns = DOOR_GRID.z + 1;
  for (let i = 0; i <= DOOR_GRID.x; i++) {
    for (let k = 0; k <= DOOR_GRID.z; k++) {
      const x = x0 + ((x1 - x0) * i) / DOOR_GRID.x;
      const z = z0 + ((z1 - z0) * k) / DOOR_GRID.z;
      positions.push(x, undersideAt(x, z) - DOOR_DROP_M, z);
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
