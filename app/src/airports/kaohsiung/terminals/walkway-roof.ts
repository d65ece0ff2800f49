import { type Material, MathUtils, Mesh, ShapeUtils, Vector2 } from 'three';
import { edgesOf, midpoint, type PlanLine, type PlanPoint, planLine, segmentsOf, signedArea } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { createSurfaceBuilder, evenlySpacedWithMaxGap, semicircleHeight } from '../kit/profiles';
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
  const heightAt = createRoofHeightFunction(part, frontage);
  const surface = createSurfaceBuilder();
  const roofPoint = ([x, z]: PlanPoint, below: number): Point => [x, heightAt(x, z) - below, z];
  // counter-clockwise as seen from above
  const outline = signedArea(part.points) > 0 ? part.points.toReversed() : part.points;
  const shape = outline.map(([x, z]) => new Vector2(x, -z));
  for (const cornerIndices of ShapeUtils.triangulateShape(shape, [])) {
    const triangle = cornerIndices.map((i) => outline[i]);
    for (const piece of subdivideTriangle(triangle, SUBDIVISIONS)) {
      surface.addFace(piece.map((point) => roofPoint(point, 0)));
      surface.addFace(piece.map((point) => roofPoint(point, ROOF_M.thickness)).reverse());
    }
  }
  edgesOf(outline).forEach(([from, to], edge) => {
    const { length, toWorld } = planLine(from, to);
    if (length === 0) return;
    const edgePoints = evenlySpacedWithMaxGap(0, length, ROOF_M.edgePiece).map((along) => toWorld(along));
    for (const [a, b] of segmentsOf(edgePoints)) {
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

/** Returns the line along a walkway. Fingers lead away from the terminal, other walkways run along its front. */
function findWalkwayAxis({ name, points }: FeaturePart, frontage: DomesticDetail['frontage']): PlanLine {
  const isFinger = name?.includes('finger');
  if (!isFinger) return planLine(...frontage);
  const [rootLeft, tipLeft, tipRight, rootRight] = points;
  return planLine(midpoint(rootLeft, rootRight), midpoint(tipLeft, tipRight));
}

/** Returns a function that computes the height of a walkway's roof at a point of the scene. */
function createRoofHeightFunction(walkway: FeaturePart, frontage: DomesticDetail['frontage']) {
  const { points } = walkway;
  const { toLocal } = findWalkwayAxis(walkway, frontage);
  const edges = edgesOf(points.map(toLocal));
  /** Returns the positions of the walkway's left and right edge across its axis, at a distance along that axis. */
  function edgeOffsetsAt(along: number): [left: number, right: number] {
    const crossedEdges = edges.filter(([[fromAlong], [toAlong]]) => {
      const [startsBefore, endsBefore] = [fromAlong <= along, toAlong <= along];
      return startsBefore !== endsBefore;
    });
    const offsets = crossedEdges.map(([from, to]) => MathUtils.mapLinear(along, from[0], to[0], from[1], to[1]));
    return [Math.min(...offsets), Math.max(...offsets)];
  }
  // The ends are cut obliquely: the walkway has its full width only from its second corner to the last but one.
  const cornersAlong = points.map((corner) => toLocal(corner)[0]).sort((a, b) => a - b);
  const fullWidthStart = cornersAlong[1] + END_TOLERANCE_M;
  const fullWidthEnd = cornersAlong.at(-2)! - END_TOLERANCE_M;
  return (x: number, z: number): number => {
    const [along, across] = toLocal([x, z]);
    const [left, right] = edgeOffsetsAt(MathUtils.clamp(along, fullWidthStart, fullWidthEnd));
    if (!(right > left)) return ROOF_M.eaves;
    return ROOF_M.eaves + ROOF_M.rise * semicircleHeight((2 * across - left - right) / (right - left));
  };
}
