import { BufferAttribute, BufferGeometry } from 'three';
import { boundsOf, lerpPlanPoint, type PlanPoint, type PolygonSet, type Polyline } from '../../../core/plan';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { createGrowingTripleList } from '../../../scene/blocks/geometry/triples';
import type { TerrainHeight } from './terrain';

// Distance of the polygons below the terrain's height. Roads cover them there, but the terrain's mesh lies even lower.
const BELOW_GROUND_M = 0.01;
// The terrain folds where x, z or x + z is a multiple of its grid's step: along the grid's lines and one diagonal of
// each cell.
const GRID_LINE_NORMALS = [
  [1, 0], // lines of equal x
  [0, 1], // lines of equal z
  [1, 1], // diagonals
] as const;

/** Lays flat polygons on the terrain. They are cut where the terrain folds. Otherwise it would show through them. */
export function drapePolygonsOnTerrain(polygons: PolygonSet, heightAt: TerrainHeight): BufferGeometry {
  const { left, top, step } = heightAt.grid;
  const flat = buildPolygonGeometry(polygons, 0);
  const flatPositions = flat.getAttribute('position').array;
  const vertices = flat.index!.array;
  const cornerAt = (i: number): PlanPoint => [flatPositions[vertices[i] * 3], flatPositions[vertices[i] * 3 + 2]];
  const positions = createGrowingTripleList(Float32Array);
  for (let i = 0; i < vertices.length; i += 3) {
    const triangle = [cornerAt(i), cornerAt(i + 1), cornerAt(i + 2)];
    let pieces: Polyline[] = [triangle];
    const cuttingLineNormals = isAtZeroHeight(triangle) ? [] : GRID_LINE_NORMALS;
    for (const [normalX, normalZ] of cuttingLineNormals) {
      const origin = normalX * left + normalZ * top;
      pieces = pieces.flatMap((piece) => cutAlongGridLines(piece, normalX, normalZ, origin, step));
    }
    for (const piece of pieces) {
      for (let corner = 2; corner < piece.length; corner++) {
        addVertex(piece[0]);
        addVertex(piece[corner - 1]);
        addVertex(piece[corner]);
      }
    }
  }
  flat.dispose();
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions.toArray(), 3));
  geometry.computeVertexNormals();
  return geometry;

  function addVertex([x, z]: PlanPoint): void {
    positions.add(x, heightAt(x, z) - BELOW_GROUND_M, z);
  }

  /** Whether all terrain samples around a triangle are at the airport's height, 0. */
  function isAtZeroHeight(triangle: Polyline): boolean {
    const previousSample = (metres: number, origin: number) => origin + Math.floor((metres - origin) / step) * step;
    const [minX, maxX, minZ, maxZ] = boundsOf(triangle);
    for (let z = previousSample(minZ, top); z < maxZ + step; z += step) {
      for (let x = previousSample(minX, left); x < maxX + step; x += step) {
        if (heightAt(x, z) !== 0) return false;
      }
    }
    return true;
  }
}

/**
 * Cuts a polygon along parallel lines of the terrain's grid: those where `normalX * x + normalZ * z - origin` is a
 * multiple of `step`.
 */
function cutAlongGridLines(
  outline: Polyline,
  normalX: number,
  normalZ: number,
  origin: number,
  step: number,
): Polyline[] {
  const distancesInSteps = outline.map(([x, z]) => (normalX * x + normalZ * z - origin) / step);
  const firstLine = Math.floor(Math.min(...distancesInSteps)) + 1;
  const lastLine = Math.ceil(Math.max(...distancesInSteps)) - 1;
  if (firstLine > lastLine) return [outline];
  const pieces: Polyline[] = [];
  for (let line = firstLine; line <= lastLine + 1; line++) {
    const piece = clipBetweenLines(outline, distancesInSteps, line - 1, line);
    if (piece.length >= 3) pieces.push(piece);
  }
  return pieces;
}

/**
 * Returns the part of a polygon between two parallel lines. `nearLine`, `farLine` and the `distances` of the polygon's
 * corners are all measured from the same reference line, which is parallel to both.
 */
function clipBetweenLines(
  outline: Polyline,
  distances: readonly number[],
  nearLine: number,
  farLine: number,
): PlanPoint[] {
  const piece: PlanPoint[] = [];
  for (let i = 0; i < outline.length; i++) {
    const next = (i + 1) % outline.length;
    const [distance, nextDistance] = [distances[i], distances[next]];
    if (distance >= nearLine && distance <= farLine) piece.push(outline[i]);
    const linesInOrder = distance < nextDistance ? [nearLine, farLine] : [farLine, nearLine];
    for (const line of linesInOrder) {
      const isCrossed = (distance - line) * (nextDistance - line) < 0;
      if (isCrossed)
        piece.push(lerpPlanPoint(outline[i], outline[next], (line - distance) / (nextDistance - distance)));
    }
  }
  return piece;
}
