import { cellKey, type ElevationGrid } from '../../../app/src/airports/taichung/surroundings/data';
import { createMeshCells } from '../../../app/src/airports/taichung/surroundings/mesh-cells';
import { groupBy } from '../../../app/src/core/group-by';
import {
  edgesOf,
  type PlanBounds,
  type PlanPoint,
  type PolygonSet,
  pointInPolygonSet,
  range,
} from '../../../app/src/core/plan';
import { FRAMES } from '../../frames';
import { intersectPolygons, offsetPolygons, subtractPolygons } from '../../lib/offset';
import { simplifyPolygons } from '../../lib/plan';
import { createHeightLookup } from '../../lib/terrain';
import { sampleGrid } from '../elevation';
import { readLandAreas, rectangle } from '../land-and-water';
import { indexRings } from '../land-use';
import { CORE_BOUNDS, FAR_BOUNDS, NEAR_BOUNDS, STEP_M } from './extent';

const COAST_TOLERANCE_M = 12;
/** Higher ground is certainly land and needs no test against the whole coast, which is slow. */
const ALWAYS_LAND_ABOVE_M = 30;
/** Minimum height of land, because the terrain has fields at sea level and below, which the sea would flood. */
const MIN_LAND_M = 2;
/** The sea continues below the shore for this distance, so that no gap is visible there. */
const UNDER_SHORE_M = 700;
const OPEN_SEA: PlanBounds = [-100_000, 100_000, FAR_BOUNDS[3] - 1000, 100_000];

/** Builds both height grids and the sea. */
export function buildGround() {
  const landAreas = readLandAreas(FAR_BOUNDS, COAST_TOLERANCE_M, 'RCMQ');
  const groundAt = createHeightLookup('RCMQ');
  const isLand = (point: PlanPoint) => groundAt(point) > ALWAYS_LAND_ABOVE_M || pointInPolygonSet(landAreas, ...point);
  const edges = landAreas.flat().flatMap((ring) => edgesOf(ring));
  const shore = indexRings(edges.filter((edge) => !edge.every(isOnFarBorder)));
  const originElevationM = FRAMES.RCMQ.origin.elevation_m!;
  const heightAt = (point: PlanPoint) => (isLand(point) ? Math.max(MIN_LAND_M, groundAt(point)) : 0);
  function classifyCell([minX, maxX, minZ, maxZ]: PlanBounds): 'coast' | 'land' | 'sea' {
    if (shore.search(minX, minZ, maxX, maxZ).length) return 'coast';
    return isLand([(minX + maxX) / 2, (minZ + maxZ) / 2]) ? 'land' : 'sea';
  }

  /**
   * Builds a height grid around a hole, which a finer grid fills. Cells at the hole's border are divided into
   * `smallCellsPerSide` × `smallCellsPerSide` smaller ones.
   */
  function buildGrid(bounds: PlanBounds, step: number, hole: PlanBounds, smallCellsPerSide: number): ElevationGrid {
    const { columns, rows, heights } = sampleGrid(bounds, step, heightAt, {
      airport_elevation: originElevationM,
      source: '',
    });
    const seaMask = heights.map((height) => Number(height === 0)); // `heightAt` is 0 only in the sea
    const grid = { columns, rows, step, bounds, heights, sea_mask: seaMask };
    const { listPiecesOutsideHole } = createMeshCells(grid, hole, smallCellsPerSide, () => 0);
    const cells = range(0, rows - 1, 1).flatMap(listPiecesOutsideHole);
    const cellsByClass = groupBy(cells, classifyCell);
    const seaCells = cellsByClass.get('sea') ?? [];
    const coastCells = cellsByClass.get('coast') ?? [];
    return {
      ...grid,
      sea_cells: seaCells.map(cellKey),
      coast_cells: Object.fromEntries(
        coastCells.map((cell) => [cellKey(cell), [intersectPolygons(landAreas, rectangle(cell))]]),
      ),
    };
  }

  const sea = offsetPolygons(subtractPolygons(rectangle(FAR_BOUNDS), landAreas), UNDER_SHORE_M);
  return {
    elevation: { ...buildGrid(NEAR_BOUNDS, STEP_M.near, CORE_BOUNDS, 1), origin_amsl_m: originElevationM },
    horizon_elevation: buildGrid(FAR_BOUNDS, STEP_M.far, NEAR_BOUNDS, STEP_M.far / STEP_M.near),
    coastal_water: [...simplifySurface(sea, 100), ...rectangle(OPEN_SEA)],
  };
}

function isOnFarBorder([x, z]: PlanPoint): boolean {
  const [minX, maxX, minZ, maxZ] = FAR_BOUNDS;
  return x === minX || x === maxX || z === minZ || z === maxZ;
}

/** Simplifies polygons, and rounds them to whole metres. */
export function simplifySurface(polygons: PolygonSet, toleranceM: number): PolygonSet {
  const round = ([x, z]: PlanPoint): PlanPoint => [Math.round(x), Math.round(z)];
  return simplifyPolygons(polygons, toleranceM).map((rings) => rings.map((ring) => ring.map(round)));
}
