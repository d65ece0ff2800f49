import { type Material, MathUtils, Mesh, ShapeUtils, Vector2 } from 'three';
import { edgesOf, midpoint, type PlanPoint, planLine, segmentsOf, signedArea } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { createSurfaceBuilder, evenlySpacedAtMost, semicircleHeight } from '../kit/profiles';
import type { FeaturePart } from '../scene-data';
import type { DomesticDetail } from './records';

const ROOF_M = { eaves: 3.45, rise: 0.75, thickness: 0.18, edgePiece: 1 };
const END_TOLERANCE_M = 0.00001;
const SUBDIVISIONS = 3;

/**
 * Builds the curved roof of a covered walkway. Its section is half an ellipse, which is everywhere as wide as the
 * walkway.
 */
export function buildBarrelRoof(part: FeaturePart, frontage: DomesticDetail['frontage'], material: Material): Mesh {
  const heightAt = createRoofHeight(part, frontage);
  const surface = createSurfaceBuilder();
  const roofPoint = ([x, z]: PlanPoint, below: number): Point => [x, heightAt(x, z) - below, z];

  // counter-clockwise as seen from above
  const ring = signedArea(part.points) > 0 ? [...part.points].reverse() : part.points;
  const triangles = ShapeUtils.triangulateShape(
    ring.map(([x, z]) => new Vector2(x, -z)),
    [],
  );
  for (const corners of triangles) {
    const pieces = subdivideTriangle(
      corners.map((i) => ring[i]),
      SUBDIVISIONS,
    );
    for (const piece of pieces) {
      surface.addFace(piece.map((point) => roofPoint(point, 0)));
      surface.addFace(piece.map((point) => roofPoint(point, ROOF_M.thickness)).reverse());
    }
  }
  edgesOf(ring).forEach(([from, to], edge) => {
    const { length, toWorld } = planLine(from, to);
    if (length === 0) return;
    for (const [a, b] of segmentsOf(evenlySpacedAtMost(0, length, ROOF_M.edgePiece).map((along) => toWorld(along)))) {
      surface.addFace(
        [roofPoint(a, ROOF_M.thickness), roofPoint(b, ROOF_M.thickness), roofPoint(b, 0), roofPoint(a, 0)],
        `edge ${edge}`,
      );
    }
  });

  const mesh = new Mesh(surface.finish(), material);
  mesh.name = part.name ?? '';
  mesh.userData.heightAt = heightAt;
  mesh.castShadow = mesh.receiveShadow = true;
  return mesh;
}

function subdivideTriangle([a, b, c]: PlanPoint[], levels: number): PlanPoint[][] {
  if (levels === 0) return [[a, b, c]];
  const [ab, bc, ca] = [midpoint(a, b), midpoint(b, c), midpoint(c, a)];
  return [
    [a, ab, ca],
    [ab, b, bc],
    [ca, bc, c],
    [ab, bc, ca],
  ].flatMap((triangle) => subdivideTriangle(triangle, levels - 1));
}

function createRoofHeight({ name, points }: FeaturePart, frontage: DomesticDetail['frontage']) {
  const { toLocal } = name?.includes('finger')
    ? planLine(midpoint(points[0], points.at(-1)!), midpoint(points[1], points[2]))
    : planLine(...frontage);
  const ring = points.map(toLocal);
  const edges = edgesOf(ring);
  // The walkway's ends are slightly oblique. Only between the second and the second-last corner does it have both its
  // sides.
  const alongs = ring.map(([along]) => along).sort((a, b) => a - b);
  const [first, last] = [alongs[1] + END_TOLERANCE_M, alongs.at(-2)! - END_TOLERANCE_M];
  return (x: number, z: number): number => {
    const [unclamped, across] = toLocal([x, z]);
    const along = MathUtils.clamp(unclamped, first, last);
    const crossings = edges
      .filter(([a, b]) => a[0] <= along !== b[0] <= along)
      .map(([a, b]) => MathUtils.mapLinear(along, a[0], b[0], a[1], b[1]));
    const [low, high] = [Math.min(...crossings), Math.max(...crossings)];
    if (!(high > low)) return ROOF_M.eaves;
    return ROOF_M.eaves + ROOF_M.rise * semicircleHeight((2 * across - low - high) / (high - low));
  };
}
