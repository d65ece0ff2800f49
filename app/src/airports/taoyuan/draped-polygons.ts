import { BufferGeometry, Float32BufferAttribute } from 'three';
import { buildPolygonGeometry, type PolygonSet } from '../../scene/blocks/surface-geometry';
import type { GroundHeight } from '../../scene/scene-model';

const LONGEST_EDGE_M = 100; // the terrain folds that often
const BELOW_GROUND_M = 0.01; // under the roads, over the terrain's mesh

/** Flat polygons laid over the terrain, in triangles short enough to follow it. */
export function drapePolygonsOnTerrain(polygons: PolygonSet, heightAt: GroundHeight): BufferGeometry {
  const flat = buildPolygonGeometry(polygons, 0);
  const source = flat.getAttribute('position').array;
  const corners = flat.index!.array;
  const positions: number[] = [];
  const waiting: number[] = []; // triangles as ax, az, bx, bz, cx, cz
  for (let at = 0; at < corners.length; at += 3) {
    for (let corner = 0; corner < 3; corner++) {
      const from = corners[at + corner] * 3;
      waiting.push(source[from], source[from + 2]);
    }
    while (waiting.length > 0) {
      const cz = waiting.pop()!;
      const cx = waiting.pop()!;
      const bz = waiting.pop()!;
      const bx = waiting.pop()!;
      const az = waiting.pop()!;
      const ax = waiting.pop()!;
      const ab = Math.hypot(bx - ax, bz - az);
      const bc = Math.hypot(cx - bx, cz - bz);
      const ca = Math.hypot(ax - cx, az - cz);
      const longest = Math.max(ab, bc, ca);
      if (longest <= LONGEST_EDGE_M) {
        positions.push(ax, heightAt(ax, az) - BELOW_GROUND_M, az);
        positions.push(bx, heightAt(bx, bz) - BELOW_GROUND_M, bz);
        positions.push(cx, heightAt(cx, cz) - BELOW_GROUND_M, cz);
      } else if (longest === ab) {
        halve(ax, az, bx, bz, cx, cz);
      } else if (longest === bc) {
        halve(bx, bz, cx, cz, ax, az);
      } else {
        halve(cx, cz, ax, az, bx, bz);
      }
    }
  }
  flat.dispose();
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.computeVertexNormals();
  return geometry;

  /** Splits the edge from a to b; both halves keep the winding. */
  function halve(ax: number, az: number, bx: number, bz: number, cx: number, cz: number): void {
    const mx = (ax + bx) / 2;
    const mz = (az + bz) / 2;
    waiting.push(ax, az, mx, mz, cx, cz, mx, mz, bx, bz, cx, cz);
  }
}
