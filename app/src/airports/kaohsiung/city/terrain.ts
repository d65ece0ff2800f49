import {
  BufferAttribute,
  BufferGeometry,
  Color,
  MathUtils,
  type Mesh,
  type MeshStandardMaterial,
  type Object3D,
} from 'three';
import type { PlanBounds, PolygonSet, Polyline } from '../../../core/plan';
import { heightOnTriangles } from '../../../scene/blocks/geometry/height-grid';
import { markInsidePolygons, type PlanGrid } from '../../../scene/blocks/geometry/plan-map';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { cloneWithShaderPatch } from '../../../scene/blocks/geometry/shader-patch';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { compactIndex, computeSmoothNormals } from '../../../scene/blocks/geometry/surface-geometry';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { ElevationGrid } from './records';

export type TerrainHeightField = {
  /** Returns the height of the drawn triangles in metres above the airport. Allocates nothing. */
  height: GroundHeight;
  add(group: Object3D, material: MeshStandardMaterial): SlicedBuild<Mesh>;
};

export type TerrainOptions = {
  /** The terrain around this one, into which its edges blend. Without it, the edges sink to 0. */
  edgeHeight?: GroundHeight;
  /** The area that another terrain covers, and which this one leaves out. */
  excludeBounds?: PlanBounds;
};

const MAX_SMOOTHED_GRID_STEP_M = 120;
/**
 * The city's streets are drawn on level ground. Heights below `flatBelow` therefore become 0, and only those above
 * `unchangedAbove` stay as they are.
 */
const LOWLAND_M = { flatBelow: 40, unchangedAbove: 85 };
const EDGE_M = { blending: 1200, sinking: 800 };
const HILLS = {
  sinkM: 0.025,
  flatM: 0.1,
  low: new Color(0x84916b),
  high: new Color(0x526a43),
  tintM: [40, 350],
} as const;

/**
 * Converts the grid to heights above the airport. In a fine grid, it also removes single peaks and flattens the
 * lowland.
 */
export function* calibrateKaohsiungHeightsInSlices(grid: ElevationGrid): SlicedBuild<Float32Array> {
  const heightsAboveAirport = new Float32Array(grid.heights).map((height) =>
    Math.max(0, height - grid.airport_elevation),
  );
  const isCoarseGrid = grid.step > MAX_SMOOTHED_GRID_STEP_M;
  return isCoarseGrid ? heightsAboveAirport : yield* smoothAndFlattenLowlandInSlices(heightsAboveAirport, grid);
}

function* smoothAndFlattenLowlandInSlices(heights: Float32Array, grid: ElevationGrid): SlicedBuild<Float32Array> {
  const heightsWithoutPeaks = yield* filterInSlices(heights, grid, medianOf);
  return yield* filterInSlices(heightsWithoutPeaks, grid, (nearbyHeights, weights) => {
    const smoothHeight = weightedMean(nearbyHeights, weights);
    return smoothHeight * MathUtils.smoothstep(smoothHeight, LOWLAND_M.flatBelow, LOWLAND_M.unchangedAbove);
  });
}

const medianOf = (values: readonly number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1];

const weightedMean = (values: readonly number[], weights: readonly number[]): number =>
  values.reduce((sum, value, i) => sum + value * weights[i], 0) / weights.reduce((a, b) => a + b);

/**
 * Replaces each value of a grid by one that is computed from it and its neighbours, 3 × 3 values in all. Their weights
 * are 4 in the middle, 2 beside it and 1 in the corners.
 */
function* filterInSlices(
  values: Float32Array,
  { columns, rows }: ElevationGrid,
  combine: (nearbyValues: number[], weights: number[]) => number,
): SlicedBuild<Float32Array> {
  const filtered = new Float32Array(values.length);
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      const [nearbyValues, weights]: number[][] = [[], []];
      for (let r = Math.max(0, row - 1); r <= Math.min(rows - 1, row + 1); r++) {
        for (let c = Math.max(0, column - 1); c <= Math.min(columns - 1, column + 1); c++) {
          nearbyValues.push(values[r * columns + c]);
          weights.push((r === row ? 2 : 1) * (c === column ? 2 : 1));
        }
      }
      filtered[row * columns + column] = combine(nearbyValues, weights);
    }
    yield;
  }
  return filtered;
}

/** Creates the terrain of an elevation grid. It is level under the water and the airfield. */
export function* createKaohsiungCityTerrainInSlices(
  { waterSurface }: { waterSurface: PolygonSet },
  elevation: ElevationGrid,
  airportRing: Polyline,
  { edgeHeight, excludeBounds }: TerrainOptions = {},
): SlicedBuild<TerrainHeightField> {
  const { bounds, step, columns, rows } = elevation;
  const [minX, maxX, minZ, maxZ] = bounds;
  const grid: PlanGrid = { left: minX, top: minZ, step, columns, rows };
  const heights = yield* calibrateKaohsiungHeightsInSlices(elevation);
  yield;
  const isLevel = new Uint8Array(heights.length);
  markInsidePolygons(isLevel, grid, [...waterSurface, [airportRing]]);
  for (let row = 0, i = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++, i++) {
      const [x, z] = [minX + column * step, minZ + row * step];
      const distanceToEdge = Math.min(x - minX, maxX - x, z - minZ, maxZ - z);
      const ownShare = MathUtils.smoothstep(distanceToEdge, 0, edgeHeight ? EDGE_M.blending : EDGE_M.sinking);
      heights[i] = isLevel[i] ? 0 : MathUtils.lerp(edgeHeight?.(x, z) ?? 0, heights[i], ownShare);
    }
    yield;
  }

  function height(x: number, z: number): number {
    const gridHeight = heightOnTriangles(heights, grid, x, z);
    return Number.isNaN(gridHeight) ? (edgeHeight?.(x, z) ?? 0) : gridHeight;
  }
  function* addHills(group: Object3D, material: MeshStandardMaterial): SlicedBuild<Mesh> {
    const hills = yield* buildHillGeometryInSlices(grid, height, excludeBounds);
    const tinted = cloneWithShaderPatch(material);
    tinted.setValues({ color: 0xffffff, vertexColors: true });
    return addSurface(group, 'Kaohsiung mapped coastal hills · MOI DTM', hills, tinted);
  }
  return { height, add: addHills };
}

/** Returns the coordinates of a grid's lines along one axis, and of those `cuts` that lie between them. */
function gridLines(first: number, step: number, count: number, cuts: number[]): number[] {
  const lines = Array.from({ length: count }, (_, i) => first + i * step);
  const innerCuts = cuts.filter((cut) => cut > first && cut < lines[count - 1]);
  return [...new Set([...lines, ...innerCuts])].sort((a, b) => a - b);
}

const NO_HOLE: PlanBounds = [Infinity, Infinity, Infinity, Infinity];

/**
 * Builds the grid's cells, except in the hole that another terrain fills. Level cells are left out, because the flat
 * land, the water and the parks are drawn there.
 */
function* buildHillGeometryInSlices(
  { left, top, step, columns, rows }: PlanGrid,
  height: GroundHeight,
  [holeMinX, holeMaxX, holeMinZ, holeMaxZ]: PlanBounds = NO_HOLE,
): SlicedBuild<BufferGeometry> {
  const xs = gridLines(left, step, columns, [holeMinX, holeMaxX]);
  const zs = gridLines(top, step, rows, [holeMinZ, holeMaxZ]);
  const heights = new Float32Array(xs.length * zs.length);
  const [positions, colors] = [new Float32Array(3 * heights.length), new Float32Array(3 * heights.length)];
  const index: number[] = [];
  const color = new Color();
  for (let row = 0, i = 0; row < zs.length; row++) {
    for (let column = 0; column < xs.length; column++, i++) {
      const [x, z] = [xs[column], zs[row]];
      heights[i] = height(x, z);
      positions.set([x, heights[i] - HILLS.sinkM, z], 3 * i);
      color.lerpColors(HILLS.low, HILLS.high, MathUtils.smoothstep(heights[i], ...HILLS.tintM)).toArray(colors, 3 * i);

      // This vertex completes the cell between it and its neighbours to the west and north.
      if (row === 0 || column === 0) continue;
      const isInHole = x > holeMinX && x <= holeMaxX && z > holeMinZ && z <= holeMaxZ;
      const [west, north] = [i - 1, i - xs.length];
      const northWest = north - 1;
      const isLevel = Math.max(heights[northWest], heights[north], heights[west], heights[i]) <= HILLS.flatM;
      if (!isInHole && !isLevel) index.push(northWest, west, north, north, west, i);
    }
    yield;
  }
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(positions, 3))
    .setAttribute('normal', new BufferAttribute(computeSmoothNormals(positions, index), 3))
    .setAttribute('color', new BufferAttribute(colors, 3))
    .setIndex(compactIndex(index, heights.length));
}
