import { BufferAttribute, BufferGeometry, Color, Float32BufferAttribute } from 'three';
import { smoothstep } from '../../../core/plan';

import type { PlanGrid } from '../../../scene/blocks/geometry/plan-map';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { compactIndex, computeSmoothNormals } from '../../../scene/blocks/geometry/surface-geometry';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { Cutting } from './portal-cutting';

const MESH_Y = -0.035; // above the flat ground, below the roads and lawns on the terrain
const FLAT_M = 0.01; // lower cells are left out, and the flat ground shows there
const GREENS = { low: new Color(0x84916b), lowM: 35, high: new Color(0x61754f), highM: 350 };

/**
 * Builds the mesh of the hills, without the level floor of the basin. Where a railway is cut into a hill, the finer
 * grid of the cutting takes the place of the terrain's cells.
 */
export function* buildHillGeometryInSlices(
  grid: PlanGrid,
  hillHeights: Float32Array,
  cuttings: readonly Cutting[],
  heightWithoutCuttings: GroundHeight,
): SlicedBuild<BufferGeometry> {
  const positions: number[] = [];
  const colors: number[] = [];
  const index: number[] = [];
  const shade = new Color();

  function addVertex(x: number, y: number, z: number): number {
    shade.lerpColors(GREENS.low, GREENS.high, smoothstep(GREENS.lowM, GREENS.highM, y - MESH_Y));
    colors.push(shade.r, shade.g, shade.b);
    return positions.push(x, y, z) / 3 - 1;
  }
  const addQuad = (p00: number, p10: number, p01: number, p11: number) => index.push(p00, p01, p10, p10, p01, p11);

  /**
   * Adds a grid's points as vertices, then calls `addCell` once for each cell. The arguments describe the cell's corner
   * with the smallest x and z: its position, its index in `heights` and its vertex number.
   */
  function* addGridInSlices(
    { left, top, step, columns, rows }: PlanGrid,
    heights: Float32Array,
    addCell: (x: number, z: number, heightIndex: number, vertex: number) => void,
  ): SlicedBuild<void> {
    const firstVertex = positions.length / 3;
    heights.forEach((height, i) => {
      addVertex(left + (i % columns) * step, height + MESH_Y, top + Math.floor(i / columns) * step);
    });
    yield;
    for (let row = 0; row < rows - 1; row++) {
      for (let column = 0; column < columns - 1; column++) {
        const i = row * columns + column;
        addCell(left + column * step, top + row * step, i, firstVertex + i);
      }
    }
  }

  const { columns, step } = grid;
  const isCut = (x: number, z: number) =>
    cuttings.some(({ box: [minX, maxX, minZ, maxZ] }) => x > minX && x < maxX && z > minZ && z < maxZ);
  yield* addGridInSlices(grid, hillHeights, (x, z, i, vertex) => {
    const maxHeight = Math.max(
      hillHeights[i],
      hillHeights[i + 1],
      hillHeights[i + columns],
      hillHeights[i + columns + 1],
    );
    if (maxHeight <= FLAT_M || isCut(x + step / 2, z + step / 2)) return;
    addQuad(vertex, vertex + 1, vertex + columns, vertex + columns + 1);
  });

  yield;
  for (const { grid: fine, heights, mouthZ, mouthLeft, mouthRight, mouthTopY } of cuttings) {
    yield* addGridInSlices(fine, heights, (x, z, _, vertex) => {
      const behind = vertex + fine.columns;
      const isAtMouth = z === mouthZ && x >= mouthLeft && x < mouthRight;
      if (!isAtMouth) {
        addQuad(vertex, vertex + 1, behind, behind + 1);
        return;
      }
      // The headwall stands above the tunnel's mouth, and the hill continues from its top.
      const right = x + fine.step;
      const [topLeft, topRight] = [x, right].map((edge) => addVertex(edge, heightWithoutCuttings(edge, z) + MESH_Y, z));
      addQuad(addVertex(x, mouthTopY, z), addVertex(right, mouthTopY, z), topLeft, topRight);
      addQuad(topLeft, topRight, behind, behind + 1);
    });
  }

  yield;
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setAttribute('color', new Float32BufferAttribute(colors, 3));
  geometry.setAttribute('normal', new BufferAttribute(computeSmoothNormals(positions, index), 3));
  geometry.setIndex(compactIndex(index, positions.length / 3));
  return geometry;
}
