import { BufferAttribute, BufferGeometry } from 'three';
import type { PolygonSet } from '../../../core/plan';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { createTripleBuffer } from '../../../scene/blocks/geometry/triples';
import type { TerrainHeight } from './terrain';

const BELOW_GROUND_M = 0.01; // below the roads, above the terrain's mesh
// The terrain folds where x, z or x + z is a multiple of its grid's step: along the grid's lines and one diagonal of
// each cell.
const GRID_LINE_NORMALS = [
  [1, 0], // lines of equal x
  [0, 1], // lines of equal z
  [1, 1], // diagonals
] as const;

/** Corners of a convex polygon: x, z, x, z … */
type Outline = readonly number[];

/** Lays flat polygons on the terrain. They are cut where the terrain folds. Otherwise it would show through them. */
export function drapePolygonsOnTerrain(polygons: PolygonSet, heightAt: TerrainHeight): BufferGeometry {
  const { left, top, step } = heightAt.grid;
  const flat = buildPolygonGeometry(polygons, 0);
  const source = flat.getAttribute('position').array;
  const corners = flat.index!.array;
  const positions = createTripleBuffer(Float32Array);
  for (let at = 0; at < corners.length; at += 3) {
    const [a, b, c] = [corners[at] * 3, corners[at + 1] * 3, corners[at + 2] * 3];
    let pieces: Outline[] = [[source[a], source[a + 2], source[b], source[b + 2], source[c], source[c + 2]]];
    const normalsToCut = isLevel(pieces[0]) ? [] : GRID_LINE_NORMALS;
    for (const [normalX, normalZ] of normalsToCut) {
      const origin = normalX * left + normalZ * top;
      pieces = pieces.flatMap((piece) => cutAlongGridLines(piece, normalX, normalZ, origin, step));
    }
    for (const piece of pieces) {
      for (let i = 2; i + 3 < piece.length; i += 2) {
        addCorner(piece[0], piece[1]);
        addCorner(piece[i], piece[i + 1]);
        addCorner(piece[i + 2], piece[i + 3]);
      }
    }
  }
  flat.dispose();
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions.toArray(), 3));
  geometry.computeVertexNormals();
  return geometry;

  function addCorner(x: number, z: number): void {
    positions.add(x, heightAt(x, z) - BELOW_GROUND_M, z);
  }

  /** Whether all terrain samples around a triangle are at the airport's height, 0. */
  function isLevel([ax, az, bx, bz, cx, cz]: Outline): boolean {
    const previousSample = (metres: number, origin: number) => origin + Math.floor((metres - origin) / step) * step;
    const [firstX, endX] = [previousSample(Math.min(ax, bx, cx), left), Math.max(ax, bx, cx) + step];
    const [firstZ, endZ] = [previousSample(Math.min(az, bz, cz), top), Math.max(az, bz, cz) + step];
    for (let z = firstZ; z < endZ; z += step) {
      for (let x = firstX; x < endX; x += step) {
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
  outline: Outline,
  normalX: number,
  normalZ: number,
  origin: number,
  step: number,
): Outline[] {
  const distancesInSteps: number[] = [];
  for (let i = 0; i < outline.length; i += 2) {
    distancesInSteps.push((normalX * outline[i] + normalZ * outline[i + 1] - origin) / step);
  }
  const first = Math.floor(Math.min(...distancesInSteps)) + 1;
  const last = Math.ceil(Math.max(...distancesInSteps)) - 1;
  if (first > last) return [outline];
  const pieces: Outline[] = [];
  for (let band = first; band <= last + 1; band++) {
    const piece = clipToBand(outline, distancesInSteps, band - 1, band);
    if (piece.length >= 6) pieces.push(piece);
  }
  return pieces;
}

function clipToBand(outline: Outline, distancesInSteps: readonly number[], from: number, to: number): number[] {
  const piece: number[] = [];
  for (let i = 0; i < distancesInSteps.length; i++) {
    const next = (i + 1) % distancesInSteps.length;
    const [start, end] = [distancesInSteps[i], distancesInSteps[next]];
    if (start >= from && start <= to) piece.push(outline[2 * i], outline[2 * i + 1]);
    for (const line of start < end ? [from, to] : [to, from]) {
      if ((start - line) * (end - line) >= 0) continue;
      const t = (line - start) / (end - start);
      piece.push(
        outline[2 * i] + (outline[2 * next] - outline[2 * i]) * t,
        outline[2 * i + 1] + (outline[2 * next + 1] - outline[2 * i + 1]) * t,
      );
    }
  }
  return piece;
}
