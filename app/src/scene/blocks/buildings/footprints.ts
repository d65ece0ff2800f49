import { BufferGeometry, Float32BufferAttribute, ShapeUtils, Vector2 } from 'three';
import { openRing, type PlanPoint, signedArea } from '../../../core/plan';

export type FootprintRing = readonly Readonly<PlanPoint>[];

/** The longest side of a building: its middle, and the way it faces. */
export type FrontEdge<Id = string | number> = {
  length: number;
  point: PlanPoint;
  /** Unit vector out of the footprint. */
  normal: PlanPoint;
  height: number | undefined;
  id: Id;
};

/** Shorter edges of a footprint get no wall. */
export const SHORTEST_WALL_M = 0.001;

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
    const unit = length || 1;
    const normal: PlanPoint = [(outward * dz) / unit, (-outward * dx) / unit];
    front = { length, point: [(x + nextX) / 2, (z + nextZ) / 2], normal, height, id };
  });
  return front;
}

/** Leaves out corners that nobody would miss from afar. The outline never changes noticeably. */
export function simplifyFootprint(ring: FootprintRing): FootprintRing {
  if (ring.length <= 4) return ring;
  const open = openRing(ring);
  const area = signedArea(open);
  const tolerance = Math.min(2, Math.max(0.45, 0.035 * Math.sqrt(Math.abs(area))));
  const turn = Math.sign(area) || 1;

  const simple = open.filter(([x, z], index) => {
    const [beforeX, beforeZ] = open.at(index - 1)!;
    const [afterX, afterZ] = open[(index + 1) % open.length]!;
    const [inX, inZ, outX, outZ] = [x - beforeX, z - beforeZ, afterX - x, afterZ - z];
    const chord = Math.hypot(afterX - beforeX, afterZ - beforeZ);
    const bend = inX * outZ - inZ * outX;
    return (
      chord === 0 ||
      bend * turn < 0 || // a notch
      inX * outX + inZ * outZ <= 0 ||
      Math.abs(bend) > tolerance * chord ||
      Math.abs(bend) > 0.3 * Math.hypot(inX, inZ) * Math.hypot(outX, outZ)
    );
  });
  const simpleArea = signedArea(simple);
  const keepsShape =
    simple.length >= 4 &&
    Math.sign(simpleArea) === Math.sign(area) &&
    Math.abs(simpleArea - area) <= 0.04 * Math.abs(area);
  return keepsShape ? simple : open;
}

/**
 * A building's block from height `base` to height `top`, without a floor. First come the roof's vertices, one for each
 * point of the ring, then four for each wall: start and end below, start and end above. Facades count on this order.
 */
export function buildPrismGeometry(ring: FootprintRing, base: number, top: number): BufferGeometry {
  const positions: number[] = [];
  const normals: number[] = [];
  const index: number[] = [];
  for (const [x, z] of ring) {
    positions.push(x, top, z);
    normals.push(0, 1, 0);
  }
  const outline = ring.map(([x, z]) => new Vector2(x, z));
  for (const [a, b, c] of ShapeUtils.triangulateShape(outline, []) as [number, number, number][]) {
    const [[ax, az], [bx, bz], [cx, cz]] = [ring[a]!, ring[b]!, ring[c]!];
    const facesUp = (bz - az) * (cx - ax) - (bx - ax) * (cz - az) > 0;
    index.push(a, facesUp ? b : c, facesUp ? c : b);
  }

  const outward = Math.sign(signedArea(ring)) || 1;
  ring.forEach(([x, z], corner) => {
    const [endX, endZ] = ring[(corner + 1) % ring.length]!;
    const length = Math.hypot(endX - x, endZ - z);
    if (length < SHORTEST_WALL_M) return;
    const first = positions.length / 3;
    positions.push(x, base, z, endX, base, endZ, x, top, z, endX, top, endZ);
    const normal = [(outward * (endZ - z)) / length, 0, (-outward * (endX - x)) / length];
    normals.push(...normal, ...normal, ...normal, ...normal);
    const [startBase, endBase, startTop, endTop] = [first, first + 1, first + 2, first + 3];
    if (outward > 0) index.push(startBase, startTop, endBase, startTop, endTop, endBase);
    else index.push(startBase, endBase, startTop, startTop, endBase, endTop);
  });

  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setAttribute('normal', new Float32BufferAttribute(normals, 3));
  geometry.setIndex(index);
  return geometry;
}
