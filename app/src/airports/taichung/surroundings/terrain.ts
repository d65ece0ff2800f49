import { type PlanBounds, smoothstep } from '../../../core/plan';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { ElevationGrid, TaichungSurroundingsData } from './data';
import { buildLandMesh } from './land-mesh';
import { createLandcoverLookup } from './landcover';
import { createMeshCells, interpolateOnTriangles, type MeshCells } from './mesh-cells';

export type TaichungTerrain = ReturnType<typeof createTaichungTerrain>;
export type TerrainData = Pick<TaichungSurroundingsData, 'elevation' | 'horizon_elevation' | 'landcover'> & {
  meta: Pick<TaichungSurroundingsData['meta'], 'core_bounds'>;
};

/** Width of the zones in which the fine grid blends into the far one, and both blend into the level core. */
const BLEND_M = { grids: 800, core: 400 };

/**
 * Creates the ground from the level airfield out to the coast and the hills. Heights are metres above the scene's y =
 * 0.
 */
export function createTaichungTerrain({ meta, elevation, horizon_elevation, landcover }: TerrainData) {
  const core = meta.core_bounds;
  const origin = elevation.origin_amsl_m;
  const fine = createSmoothTerrain(elevation, origin);
  const far = createSmoothTerrain(horizon_elevation, origin);

  function blendedHeight(x: number, z: number): number {
    const distanceToCore = -depthInside(core, x, z);
    if (distanceToCore <= 0) return 0;
    const coarse = far.height(x, z);
    const share = smoothstep(0, BLEND_M.grids, depthInside(elevation.bounds, x, z));
    const base = share > 0 ? coarse + (fine.height(x, z) - coarse) * share : coarse;
    return base * smoothstep(0, BLEND_M.core, distanceToCore);
  }

  const fineCells = createMeshCells(elevation, core, 1, blendedHeight);
  const piecesAtBorder = Math.round(horizon_elevation.step / elevation.step);
  const farCells = createMeshCells(horizon_elevation, elevation.bounds, piecesAtBorder, blendedHeight);

  /** Follows the drawn triangles, so that nothing floats above the ground or sinks into it. */
  const height: GroundHeight = (x, z) => {
    if (depthInside(core, x, z) >= 0) return 0;
    if (depthInside(elevation.bounds, x, z) >= 0) return fineCells.height(x, z);
    return depthInside(horizon_elevation.bounds, x, z) >= 0 ? farCells.height(x, z) : blendedHeight(x, z);
  };

  const landcoverAt = createLandcoverLookup(landcover);
  const buildMesh = (cells: MeshCells, name: string) => buildLandMesh(cells, { height, landcoverAt }, name);
  return {
    height,
    core,
    origin,
    fine,
    far,
    cover: landcoverAt,
    /** Builds the mesh of the fine grid in time slices. `farMesh` does the same for the coarse one. */
    nearMesh: () => buildMesh(fineCells, 'Taichung mapped plateau · 100m DEM'),
    farMesh: () => buildMesh(farCells, 'Taichung coast and hills · 600m DEM'),
  };
}

/** Returns the distance to the nearest border in metres. It is negative outside the bounds. */
export const depthInside = (bounds: PlanBounds, x: number, z: number): number =>
  Math.min(x - bounds[0], bounds[1] - x, z - bounds[2], bounds[3] - z);

const nearbyHeights = new Float64Array(9); // reused, because the grids have many thousand nodes

/** Returns the median of a node's height and those of its neighbours. */
function medianHeightAround({ columns, rows, heights }: ElevationGrid, column: number, row: number): number {
  let count = 0;
  for (let j = Math.max(0, row - 1); j <= Math.min(rows - 1, row + 1); j++) {
    for (let i = Math.max(0, column - 1); i <= Math.min(columns - 1, column + 1); i++) {
      nearbyHeights[count++] = heights[j * columns + i];
    }
  }
  nearbyHeights.fill(Infinity, count); // at the border, unused places are sorted to the end
  nearbyHeights.sort();
  return nearbyHeights[Math.floor(count / 2)];
}

/**
 * Creates a terrain from a grid, in metres above the airport. Each height is replaced by the median of those around it,
 * which removes spikes and keeps slopes.
 */
function createSmoothTerrain(grid: ElevationGrid, airportElevationM: number) {
  const { columns, rows, step, bounds, heights, sea_mask: sea } = grid;
  if (heights.length !== columns * rows || sea.length !== columns * rows) throw new Error('台中地形格網不完整');
  const heightsAboveAirport = new Float32Array(columns * rows);
  for (let row = 0, node = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++, node++) {
      const heightAboveSea = sea[node] ? 0 : medianHeightAround(grid, column, row);
      heightsAboveAirport[node] = heightAboveSea - airportElevationM;
    }
  }

  const height: GroundHeight = (x, z) => {
    const columnPosition = Math.min(Math.max((x - bounds[0]) / step, 0), columns - 1);
    const rowPosition = Math.min(Math.max((z - bounds[2]) / step, 0), rows - 1);
    const column = Math.min(columns - 2, Math.floor(columnPosition));
    const row = Math.min(rows - 2, Math.floor(rowPosition));
    const cornerIndex = row * columns + column;
    const shareX = columnPosition - column;
    const shareZ = rowPosition - row;
    return interpolateOnTriangles(heightsAboveAirport, cornerIndex, columns, shareX, shareZ);
  };
  return { grid, values: heightsAboveAirport, height };
}
