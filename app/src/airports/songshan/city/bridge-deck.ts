import { type Material, Quaternion, Vector3 } from 'three';
import { distance, type PlanPoint } from '../../../core/plan';
import type { MergedShapes, Point } from '../../../scene/blocks/geometry/merged-shapes';
import { createTrackPath } from '../../../transit/kit/track-path';
import type { DrapedLine } from './draping';

/** The centre line of a bridge's deck. The bridge's structure is positioned relative to it. */
export type DeckLine = {
  length: number;
  /** Returns the point `along` metres along the deck, `offset` metres right of its middle and `lift` metres up. */
  at(along: number, offset?: number, lift?: number): Point;
  /** Returns the distance along the deck of the vertex that is nearest to a point. */
  distanceAlong(target: PlanPoint): number;
};

const TANGENT_M = 2;
const MIN_MEMBER_M = 0.015;
const UP = new Vector3(0, 1, 0);

export function createDeckLine({ points, elevations }: DrapedLine): DeckLine {
  const path = createTrackPath({ points: points.map(([x, z], i): Point => [x, elevations[i], z]) });
  return {
    length: path.length,
    at(along, offset = 0, lift = 0) {
      const [x, y, z] = path.sample(along);
      const [behind, ahead] = [path.sample(along - TANGENT_M), path.sample(along + TANGENT_M)];
      const [dx, dz] = [ahead[0] - behind[0], ahead[2] - behind[2]];
      const length = Math.hypot(dx, dz) || 1;
      return [x - (dz / length) * offset, y + lift, z + (dx / length) * offset];
    },
    distanceAlong(target) {
      const distancesToTarget = points.map((point) => distance(point, target));
      const nearestIndex = distancesToTarget.indexOf(Math.min(...distancesToTarget));
      return path.distances[nearestIndex];
    },
  };
}

const vectorBetween = (a: Point, b: Point) => new Vector3(b[0] - a[0], b[1] - a[1], b[2] - a[2]);

export type BridgeMemberTools = ReturnType<typeof createBridgeMemberTools>;

/** Creates functions that stretch beams and rods between two points. */
export function createBridgeMemberTools(shapes: MergedShapes) {
  const [corner, rotation] = [new Vector3(), new Quaternion()];

  function addBeam(a: Point, b: Point, width: number, depth: number, material: Material): void {
    const span = vectorBetween(a, b);
    const length = span.length();
    if (length < MIN_MEMBER_M) return;
    rotation.setFromUnitVectors(UP, span.normalize());
    shapes.hexahedron((x, y, z) => {
      corner.set((x - 0.5) * width, y * length, (z - 0.5) * depth).applyQuaternion(rotation);
      return [a[0] + corner.x, a[1] + corner.y, a[2] + corner.z];
    }, material);
  }

  function addRod(a: Point, b: Point, diameter: number, material: Material): void {
    if (vectorBetween(a, b).length() >= MIN_MEMBER_M) shapes.strut(a, b, diameter / 2, material);
  }

  return { addBeam, addRod, addGeometry: shapes.add };
}
