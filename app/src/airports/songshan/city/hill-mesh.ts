import { BufferAttribute, BufferGeometry, Color, Float32BufferAttribute } from 'three';
import { smoothstep } from '../../../core/plan';

import type { PlanGrid } from '../../../scene/blocks/geometry/plan-map';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { compactIndex, computeSmoothNormals } from '../../../scene/blocks/geometry/surface-geometry';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { Cutting } from './portal-cutting';

const MESH_Y = -0.035; // above the flat ground, below what is draped on the terrain
const FLAT_M = 0.01; // lower cells are left to the flat ground
const GREENS = { low: new Color(0x84916b), lowM: 35, high: new Color(0x61754f), highM: 350 };

/** The hills without the floor of the basin; each cutting takes the place of the cells that it covers. */
export function* buildHillGeometryInSlices(
  grid: PlanGrid,
  values: Float32Array,
  cuttings: readonly Cutting[],
  uncut: GroundHeight,
): SlicedBuild<BufferGeometry> {
  const positions: number[] = [];
  const colors: number[] = [];
  const index: number[] = [];
  const shade = new Color();

  function vertex(x: number, y: number, z: number): number {
    shade.lerpColors(GREENS.low, GREENS.high, smoothstep(GREENS.lowM, GREENS.highM, y - MESH_Y));
    colors.push(shade.r, shade.g, shade.b);
    return positions.push(x, y, z) / 3 - 1;
  }
  const quad = (p00: number, p10: number, p01: number, p11: number) => index.push(p00, p01, p10, p10, p01, p11);

  /** Adds a grid's points, then calls `cell` with the place, the sample and the vertex of each cell's first corner. */
  function* addGridInSlices(
    { left, top, step, columns, rows }: PlanGrid,
    heights: Float32Array,
    cell: (x: number, z: number, sample: number, corner: number) => void,
  ): SlicedBuild<void> {
    const first = positions.length / 3;
    heights.forEach((height, at) => {
      vertex(left + (at % columns) * step, height + MESH_Y, top + Math.floor(at / columns) * step);
    });
    yield;
    for (let row = 0; row < rows - 1; row++) {
      for (let column = 0; column < columns - 1; column++) {
        const at = row * columns + column;
        cell(left + column * step, top + row * step, at, first + at);
      }
    }
  }

  const { columns, step } = grid;
  const isCut = (x: number, z: number) =>
    cuttings.some(({ box }) => x > box[0] && x < box[1] && z > box[2] && z < box[3]);
  yield* addGridInSlices(grid, values, (x, z, at, corner) => {
    const highest = Math.max(values[at], values[at + 1], values[at + columns], values[at + columns + 1]);
    if (highest <= FLAT_M || isCut(x + step / 2, z + step / 2)) return;
    quad(corner, corner + 1, corner + columns, corner + columns + 1);
  });

  yield;
  for (const { grid: fine, values: heights, frontZ, holeLeft, holeRight, roofY } of cuttings) {
    yield* addGridInSlices(fine, heights, (x, z, _, corner) => {
      const behind = corner + fine.columns;
      if (z !== frontZ || x < holeLeft || x >= holeRight) return void quad(corner, corner + 1, behind, behind + 1);
      // The headwall stands over the open mouth, and the hill goes on from its top.
      const right = x + fine.step;
      const [topLeft, topRight] = [x, right].map((edge) => vertex(edge, uncut(edge, z) + MESH_Y, z));
      quad(vertex(x, roofY, z), vertex(right, roofY, z), topLeft, topRight);
      quad(topLeft, topRight, behind, behind + 1);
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
