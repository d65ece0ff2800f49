import { BufferAttribute, BufferGeometry, MathUtils, ShapeUtils, Vector2 } from 'three';
import { type PlanPoint, signedArea, withoutClosingPoint } from '../../../core/plan';
import { compactIndex } from '../geometry/surface-geometry';

export type FootprintRing = readonly Readonly<PlanPoint>[];

/** The longest side of a building: its middle and the direction that it faces. */
export type FrontEdge<Id = string | number> = {
  length: number;
  point: PlanPoint;
  /** Unit vector away from the building. */
  normal: PlanPoint;
  height: number | undefined;
  id: Id;
};

/** Minimum length of an edge that gets a wall. */
export const MIN_WALL_M = 0.001;

export const footprintArea = (ring: FootprintRing): number => Math.abs(signedArea(ring));

export function findBuildingFrontEdge<Id extends string | number>({
  points,
  height,
  id,
}: {
  points: FootprintRing;
  height?: number;
  id: Id;
}): FrontEdge<Id> | null {
  const outward = Math.sign(signedArea(points)) || 1;
  let front: FrontEdge<Id> | null = null;
  points.forEach(([x, z], index) => {
    const [nextX, nextZ] = points[(index + 1) % points.length]!;
    const [dx, dz] = [nextX - x, nextZ - z];
    const length = Math.hypot(dx, dz);
    if (front && length <= front.length) return;
    const divisor = length || 1;
    const normal: PlanPoint = [(outward * dz) / divisor, (-outward * dx) / divisor];
    front = { length, point: [(x + nextX) / 2, (z + nextZ) / 2], normal, height, id };
  });
  return front;
}

/** Removes corners that make no visible difference from a distance. */
export function simplifyFootprint(ring: FootprintRing): FootprintRing {
  if (ring.length <= 4) return ring;
  const open = withoutClosingPoint(ring);
  const area = signedArea(open);
  const tolerance = MathUtils.clamp(0.035 * Math.sqrt(Math.abs(area)), 0.45, 2);
  const winding = Math.sign(area) || 1;

  const simple = open.filter((corner, index) => {
    const previous = open.at(index - 1)!;
    const next = open[(index + 1) % open.length]!;
    return mustKeepCorner(previous, corner, next, winding, tolerance);
  });
  const simpleArea = signedArea(simple);
  const keepsShape =
    simple.length >= 4 &&
    Math.sign(simpleArea) === Math.sign(area) &&
    Math.abs(simpleArea - area) <= 0.04 * Math.abs(area);
  return keepsShape ? simple : open;
}

function mustKeepCorner(
  [previousX, previousZ]: Readonly<PlanPoint>,
  [x, z]: Readonly<PlanPoint>,
  [nextX, nextZ]: Readonly<PlanPoint>,
  winding: number,
  toleranceM: number,
): boolean {
  const [inX, inZ, outX, outZ] = [x - previousX, z - previousZ, nextX - x, nextZ - z];
  const chord = Math.hypot(nextX - previousX, nextZ - previousZ);
  const cross = inX * outZ - inZ * outX;
  const isConcave = cross * winding < 0;
  const turnsBack = inX * outX + inZ * outZ <= 0; // by 90 degrees or more
  if (chord === 0 || isConcave || turnsBack) return true;
  const distanceFromChord = Math.abs(cross) / chord;
  const sineOfTurn = Math.abs(cross) / (Math.hypot(inX, inZ) * Math.hypot(outX, outZ));
  return distanceFromChord > toleranceM || sineOfTurn > 0.3;
}

/** Returns the number of vertices that `BlockBuilder.add` needs for a ring. */
export function countBlockVertices(ring: FootprintRing): number {
  let vertexCount = ring.length;
  for (let corner = 0; corner < ring.length; corner++) if (getWallLength(ring, corner) >= MIN_WALL_M) vertexCount += 4;
  return vertexCount;
}

function getWallLength(ring: FootprintRing, corner: number): number {
  const [x, z] = ring[corner]!;
  const [endX, endZ] = ring[corner + 1 === ring.length ? 0 : corner + 1]!;
  return Math.hypot(endX - x, endZ - z);
}

/**
 * Collects buildings as blocks in one geometry with room for `vertexCount` vertices. A city has tens of thousands of
 * buildings, and a geometry for each would take five times as long.
 */
export function createBlockBuilder(vertexCount: number) {
  const positions = new Float32Array(vertexCount * 3);
  const normals = new Float32Array(vertexCount * 3);
  const index: number[] = [];
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions, 3));
  geometry.setAttribute('normal', new BufferAttribute(normals, 3));
  let end = 0;

  function addVertex(x: number, y: number, z: number, normalX: number, normalY: number, normalZ: number): void {
    const at = end++ * 3;
    positions[at] = x;
    positions[at + 1] = y;
    positions[at + 2] = z;
    normals[at] = normalX;
    normals[at + 1] = normalY;
    normals[at + 2] = normalZ;
  }

  /**
   * Adds a block from height `base` to height `top`, without a floor. Its first vertices are the roof's, one for each
   * point of the ring. Then each wall has four: bottom start, bottom end, top start, top end. `applyFacadeAttributes`
   * relies on this order. Returns the block's first vertex, and the one after its last (`endVertex`).
   */
  function add(ring: FootprintRing, base: number, top: number): { firstVertex: number; endVertex: number } {
    const firstVertex = end;
    for (const [x, z] of ring) addVertex(x, top, z, 0, 1, 0);
    const outline = ring.map(([x, z]) => new Vector2(x, z));
    for (const [a, b, c] of ShapeUtils.triangulateShape(outline, []) as [number, number, number][]) {
      const [[ax, az], [bx, bz], [cx, cz]] = [ring[a]!, ring[b]!, ring[c]!];
      const facesUp = (bz - az) * (cx - ax) - (bx - ax) * (cz - az) > 0;
      index.push(firstVertex + a, firstVertex + (facesUp ? b : c), firstVertex + (facesUp ? c : b));
    }

    const outward = Math.sign(signedArea(ring)) || 1;
    for (let corner = 0; corner < ring.length; corner++) {
      const length = getWallLength(ring, corner);
      if (length < MIN_WALL_M) continue;
      const [x, z] = ring[corner]!;
      const [endX, endZ] = ring[corner + 1 === ring.length ? 0 : corner + 1]!;
      const normalX = (outward * (endZ - z)) / length;
      const normalZ = (-outward * (endX - x)) / length;
      const [startBase, endBase, startTop, endTop] = [end, end + 1, end + 2, end + 3];
      addVertex(x, base, z, normalX, 0, normalZ);
      addVertex(endX, base, endZ, normalX, 0, normalZ);
      addVertex(x, top, z, normalX, 0, normalZ);
      addVertex(endX, top, endZ, normalX, 0, normalZ);
      if (outward > 0) index.push(startBase, startTop, endBase, startTop, endTop, endBase);
      else index.push(startBase, endBase, startTop, startTop, endBase, endTop);
    }
    return { firstVertex, endVertex: end };
  }

  function finish(): BufferGeometry {
    geometry.setIndex(compactIndex(index, vertexCount));
    index.length = 0; // the geometry has a copy; this frees the memory if the caller keeps the builder
    return geometry;
  }

  return { geometry, add, finish };
}

export type BlockBuilder = ReturnType<typeof createBlockBuilder>;

/** Builds the block of a single building. */
export function buildPrismGeometry(ring: FootprintRing, base: number, top: number): BufferGeometry {
  const blocks = createBlockBuilder(countBlockVertices(ring));
  blocks.add(ring, base, top);
  return blocks.finish();
}
