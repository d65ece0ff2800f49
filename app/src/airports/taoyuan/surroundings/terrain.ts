import {
  BufferAttribute,
  type BufferGeometry,
  Color,
  type Material,
  type Mesh,
  type MeshStandardMaterial,
  type Object3D,
} from 'three';
import { type PlanBounds, type PolygonSet, smoothstep } from '../../../core/plan';
import { type ElevationGrid, heightOnTriangles } from '../../../scene/blocks/geometry/height-grid';
import { markInsidePolygons } from '../../../scene/blocks/geometry/plan-map';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { createSmoothGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { createGrowingTripleList } from '../../../scene/blocks/geometry/triples';
import type { GroundHeight } from '../../../scene/contracts/scene-model';

/** The parts of the surroundings' data that the terrain needs. */
export type TerrainSource = {
  meta: { core_bounds: PlanBounds };
  elevation: ElevationGrid;
  horizon: { elevation: ElevationGrid; waterSurface: PolygonSet };
  waterSurface: PolygonSet;
};

/** Metres above the airport's ground. `grid` is the position and spacing of the elevation samples. */
export type TerrainHeight = GroundHeight & { grid: { left: number; top: number; step: number } };

export type TaoyuanTerrain = {
  height: TerrainHeight;
  /** Heights of the samples as they are drawn, row by row. */
  values: Float32Array;
  /** Adds the terrain's mesh, with a vertex-coloured copy of the material. */
  add(group: Object3D, material: Material, name: string): Mesh;
};
export type TaoyuanTerrainPair = { farTerrain: TaoyuanTerrain; terrain: TaoyuanTerrain };

type TerrainOptions = {
  /** Height of the surrounding terrain. The edges blend into it, and it applies outside the grid. */
  edgeHeight?: GroundHeight;
  /** The area that the mesh leaves out. */
  excludeBounds?: PlanBounds;
};

/**
 * The coastal plain is drawn flat, so that the airport, its roads and the coast are at one level. Ground less than
 * `flatTo` above the airport is drawn at 0, and ground more than `wholeFrom` above it at its real height. In between,
 * the drawn height rises gradually from one to the other.
 */
const PLAIN_M = { flatTo: 15, wholeFrom: 40 };
const CORE_EDGE_M = 450;
const BLEND_M = 1000; // width of the edge that blends into the surrounding terrain
const SINK_M = 2000; // width of the edge that descends to 0, if there is no surrounding terrain
const FLAT_M = 0.05; // lower cells are left out, and the flat land shows there
const MESH_Y = -0.035; // above the flat land, below the roads and fields on the terrain
/**
 * Colour of the plain around the airport and of the foot of the hills. With two colours, a line would separate them.
 */
export const COUNTRYSIDE = 0x7c8b65;
const GREENS = { low: new Color(COUNTRYSIDE), lowM: 50, high: new Color(0x586d47), highM: 400 };

/** Creates the distant hills, and the finer terrain around the airport that blends into them. */
export function taoyuanTerrainPair(surroundings: TerrainSource): TaoyuanTerrainPair {
  const { elevation, horizon } = surroundings;
  const farTerrain = createTaoyuanTerrain(surroundings, horizon.elevation, { excludeBounds: elevation.bounds });
  const terrain = createTaoyuanTerrain(surroundings, elevation, { edgeHeight: farTerrain.height });
  return { farTerrain, terrain };
}

export function createTaoyuanTerrain(
  surroundings: Pick<TerrainSource, 'meta' | 'waterSurface'> & {
    horizon: Pick<TerrainSource['horizon'], 'waterSurface'>;
  },
  grid: ElevationGrid,
  { edgeHeight, excludeBounds }: TerrainOptions = {},
): TaoyuanTerrain {
  const { bounds, columns, rows, step, source } = grid;
  const [minX, , minZ] = bounds;
  const values = prepareHeights(surroundings, grid, edgeHeight);
  const samples = { left: minX, top: minZ, step, columns, rows };

  function heightAt(x: number, z: number): number {
    const inside = heightOnTriangles(values, samples, x, z);
    return Number.isNaN(inside) ? (edgeHeight?.(x, z) ?? 0) : inside;
  }
  const height: TerrainHeight = Object.assign(heightAt, { grid: { left: minX, top: minZ, step } });

  function addTerrainMesh(group: Object3D, material: Material, name: string): Mesh {
    const groundMaterial = material.clone() as MeshStandardMaterial;
    const geometry = buildTerrainGeometry(grid, height, excludeBounds);
    groundMaterial.color.set(0xffffff);
    groundMaterial.vertexColors = true;
    const mesh = addSurface(group, name, geometry, groundMaterial);
    mesh.userData['terrainSource'] = source;
    return mesh;
  }

  return { height, values, add: addTerrainMesh };
}

/** Converts measured heights to the drawn ones: smoothed, and level on the plain, at the airport and on all water. */
function prepareHeights(
  { meta, waterSurface, horizon }: Parameters<typeof createTaoyuanTerrain>[0],
  grid: ElevationGrid,
  edgeHeight: GroundHeight | undefined,
): Float32Array {
  const { columns, rows, step } = grid;
  const [minX, maxX, minZ, maxZ] = grid.bounds;
  const [coreMinX, coreMaxX, coreMinZ, coreMaxZ] = meta.core_bounds;
  const values = computeMedianHeights(grid);
  const isWater = new Uint8Array(values.length);
  const samples = { left: minX, top: minZ, step, columns, rows };
  markInsidePolygons(isWater, samples, waterSurface);
  markInsidePolygons(isWater, samples, horizon.waterSurface);

  for (let row = 0, sample = 0; row < rows; row++) {
    const z = minZ + row * step;
    for (let column = 0; column < columns; column++, sample++) {
      if (isWater[sample]) {
        values[sample] = 0;
        continue;
      }
      const x = minX + column * step;
      const distanceFromAirport = Math.max(coreMinX - x, x - coreMaxX, coreMinZ - z, z - coreMaxZ, 0);
      const levelledHeight =
        values[sample] *
        smoothstep(PLAIN_M.flatTo, PLAIN_M.wholeFrom, values[sample]) *
        smoothstep(0, CORE_EDGE_M, distanceFromAirport);
      const distanceFromGridEdge = Math.min(x - minX, maxX - x, z - minZ, maxZ - z);
      const surroundingHeight = edgeHeight ? edgeHeight(x, z) : 0;
      const ownShare = smoothstep(0, edgeHeight ? BLEND_M : SINK_M, distanceFromGridEdge);
      values[sample] = surroundingHeight + (levelledHeight - surroundingHeight) * ownShare;
    }
  }
  return values;
}

/** Returns heights above the airport, each the median of a sample and its neighbours. This removes single outliers. */
function computeMedianHeights({ columns, rows, heights, airport_elevation: level }: ElevationGrid): Float32Array {
  const medians = new Float32Array(columns * rows);
  const sorted = new Float64Array(9); // reused for every sample
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      let count = 0;
      for (let r = Math.max(0, row - 1); r <= Math.min(rows - 1, row + 1); r++) {
        for (let c = Math.max(0, column - 1); c <= Math.min(columns - 1, column + 1); c++) {
          insertSorted(sorted, count, Math.max(0, heights[r * columns + c] - level));
          count++;
        }
      }
      medians[row * columns + column] = sorted[Math.floor(count / 2)];
    }
  }
  return medians;
}

/** Inserts a value into the first `count` values, which are in ascending order. */
function insertSorted(values: Float64Array, count: number, value: number): void {
  let position = count;
  for (; position > 0 && values[position - 1] > value; position--) values[position] = values[position - 1];
  values[position] = value;
}

/** Builds the terrain's mesh. Its cells don't share corners, so that each is lit as a flat piece of ground. */
function buildTerrainGeometry(
  { bounds: [minX, , minZ], columns, rows, step }: ElevationGrid,
  heightAt: GroundHeight,
  hole?: PlanBounds,
): BufferGeometry {
  const positions = createGrowingTripleList(Float32Array);
  const colors = createGrowingTripleList(Float32Array);
  const index = createGrowingTripleList(Uint32Array);
  let vertexCount = 0;
  const shade = new Color();
  const cornerHeights = new Float64Array(4);

  function addQuad(x0: number, x1: number, z0: number, z1: number): void {
    if (hole && isInside(hole, (x0 + x1) / 2, (z0 + z1) / 2)) return;
    cornerHeights[0] = heightAt(x0, z0);
    cornerHeights[1] = heightAt(x1, z0);
    cornerHeights[2] = heightAt(x0, z1);
    cornerHeights[3] = heightAt(x1, z1);
    if (Math.max(cornerHeights[0], cornerHeights[1], cornerHeights[2], cornerHeights[3]) <= FLAT_M) return;
    for (let i = 0; i < 4; i++) {
      positions.add(i & 1 ? x1 : x0, cornerHeights[i] + MESH_Y, i & 2 ? z1 : z0);
      shade.lerpColors(GREENS.low, GREENS.high, smoothstep(GREENS.lowM, GREENS.highM, cornerHeights[i]));
      colors.add(shade.r, shade.g, shade.b);
    }
    index.add(vertexCount, vertexCount + 2, vertexCount + 1);
    index.add(vertexCount + 1, vertexCount + 2, vertexCount + 3);
    vertexCount += 4;
  }

  const columnEdges = splitCellsAtCuts(columns, minX, step, hole ? [hole[0], hole[1]] : []);
  const rowEdges = splitCellsAtCuts(rows, minZ, step, hole ? [hole[2], hole[3]] : []);
  for (const zs of rowEdges) {
    for (const xs of columnEdges) {
      for (let j = 1; j < zs.length; j++) {
        for (let i = 1; i < xs.length; i++) addQuad(xs[i - 1], xs[i], zs[j - 1], zs[j]);
      }
    }
  }
  return createSmoothGeometry(positions.toArray(), index.toArray()).setAttribute(
    'color',
    new BufferAttribute(colors.toArray(), 3),
  );
}

/** Returns for each cell between two samples along one axis: its start, the cuts within it, and its end. */
function splitCellsAtCuts(sampleCount: number, start: number, step: number, cuts: readonly number[]): number[][] {
  return Array.from({ length: sampleCount - 1 }, (_, cell) => {
    const [from, to] = [start + cell * step, start + (cell + 1) * step];
    return [from, ...cuts.filter((cut) => cut > from && cut < to), to];
  });
}

const isInside = ([minX, maxX, minZ, maxZ]: PlanBounds, x: number, z: number): boolean =>
  x > minX && x < maxX && z > minZ && z < maxZ;
