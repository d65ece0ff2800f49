import type { Mesh, MeshStandardMaterial, Object3D } from 'three';
import {
  boundsOf,
  distanceToSegment,
  edgesOf,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  pointInPolygon,
  smoothstep,
} from '../../../core/plan';
import { heightOnTriangles } from '../../../scene/blocks/geometry/height-grid';
import { markInsidePolygons, type PlanGrid } from '../../../scene/blocks/geometry/plan-map';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { BasinElevation, TunnelSlope } from '../scene-data';
import { buildHillGeometryInSlices } from './hill-mesh';
import { type Cutting, createPortalCutting } from './portal-cutting';

/** An area in which hills keep their height, although hills in the dense city are levelled. */
export type TerrainKeepZone = { center: PlanPoint; radius: number; fade: number };
/** Returns metres above the airport. The terrain's triangles meet along the lines and the diagonals of `grid`. */
export type TerrainHeight = GroundHeight & { grid?: Pick<PlanGrid, 'left' | 'top' | 'step'> };
export type TerrainHeightField = {
  height: TerrainHeight;
  /** Adds the mesh of the hills, with a vertex-coloured copy of the material. */
  add(group: Object3D, material: MeshStandardMaterial): SlicedBuild<Mesh | undefined>;
};

// hills up to the first height are levelled, from the second on they keep their shape
const HILL_HEIGHTS_M = [25, 45] as const;
const CITY_HILL_HEIGHTS_M = [70, 100] as const; // the limits for hills between dense buildings
const DENSITY = { cellM: 400, dense: 8 };
const MAX_CELL_ROWS = 4096; // a cell's key is column × MAX_CELL_ROWS + row
const MAX_FROM_PROTECTED_HILL_M = 80;
const AIRPORT = { minX: -1800, maxX: 1500, minZ: -250, maxZ: 900, fadeM: 250 };
const RIM_M = 1200;

/**
 * Models the terrain of the Taipei basin: a level floor with the hills around and in it. Without elevation data
 * everything is flat.
 */
export function* createTaipeiBasinTerrainInSlices(
  elevation: BasinElevation | undefined,
  waterPolygons: PolygonSet = [],
  contextBuildings: readonly { center: PlanPoint }[] = [],
  keepZones: readonly TerrainKeepZone[] = [],
): SlicedBuild<TerrainHeightField> {
  if (!elevation) return { height: () => 0, add: omitHillsInSlices };
  const { bounds, columns, rows, step, source, railPortalCuttings = [] } = elevation;
  const grid: PlanGrid = { left: bounds[0], top: bounds[2], step, columns, rows };
  const hillHeights = yield* shapeReliefInSlices(
    elevation,
    grid,
    waterPolygons,
    createBuildingCounter(contextBuildings),
    keepZones,
  );
  const heightWithoutCuttings: GroundHeight = (x, z) => heightOnTriangles(hillHeights, grid, x, z) || 0;
  const cuttings: Cutting[] = railPortalCuttings.map((portal) =>
    createPortalCutting(portal, grid, heightWithoutCuttings),
  );

  function heightAt(x: number, z: number): number {
    for (let i = 0; i < cuttings.length; i++) {
      const cut = cuttings[i].height(x, z);
      if (!Number.isNaN(cut)) return cut;
    }
    return heightWithoutCuttings(x, z);
  }

  function* addHillsInSlices(group: Object3D, material: MeshStandardMaterial): SlicedBuild<Mesh> {
    const ground = material.clone();
    ground.color.setHex(0xffffff);
    ground.vertexColors = true;
    const geometry = yield* buildHillGeometryInSlices(grid, hillHeights, cuttings, heightWithoutCuttings);
    const mesh = addSurface(group, 'Mapped Taipei basin hills · MOI 20 m terrain model', geometry, ground);
    mesh.userData.terrainSource = source;
    return mesh;
  }

  return { height: Object.assign(heightAt, { grid: { left: grid.left, top: grid.top, step } }), add: addHillsInSlices };
}

function* omitHillsInSlices(): SlicedBuild<undefined> {
  yield;
}

function* shapeReliefInSlices(
  { bounds, heights, airport_elevation, protectedHills = [], mountainTunnelSlopes = [] }: BasinElevation,
  grid: PlanGrid,
  water: PolygonSet,
  countBuildingsNear: (x: number, z: number) => number,
  keepZones: readonly TerrainKeepZone[],
): SlicedBuild<Float32Array> {
  const [minX, maxX, minZ, maxZ] = bounds;
  const hillHeights = new Float32Array(grid.columns * grid.rows);
  const isWater = new Uint8Array(hillHeights.length);
  markInsidePolygons(isWater, grid, water);
  const protectedHillTests = protectedHills.map(({ points }) => createNearbyTest(points, MAX_FROM_PROTECTED_HILL_M));

  for (let index = 0; index < hillHeights.length; index++) {
    if (index % grid.columns === 0) yield;
    const relief = Math.max(0, heights[index] - airport_elevation);
    if (relief <= HILL_HEIGHTS_M[0] || isWater[index]) continue;
    const x = minX + (index % grid.columns) * grid.step;
    const z = minZ + Math.floor(index / grid.columns) * grid.step;
    let shaped = relief * smoothstep(...HILL_HEIGHTS_M, relief);
    const isLevelledForCity =
      relief < CITY_HILL_HEIGHTS_M[1] &&
      countBuildingsNear(x, z) >= DENSITY.dense &&
      !protectedHillTests.some((isOnOrNearHill) => isOnOrNearHill(x, z));
    if (isLevelledForCity) {
      const hillHeightSharesInKeepZones = keepZones.map(({ center, radius, fade }) =>
        fadeOutBeyond(Math.hypot(x - center[0], z - center[1]), radius, fade),
      );
      const hillHeightShare = Math.max(
        smoothstep(...CITY_HILL_HEIGHTS_M, relief),
        hillHeightShareNearTunnels(mountainTunnelSlopes, x, z),
        ...hillHeightSharesInKeepZones,
      );
      shaped *= hillHeightShare;
    }
    const distanceToAirport = Math.max(AIRPORT.minX - x, x - AIRPORT.maxX, AIRPORT.minZ - z, z - AIRPORT.maxZ, 0);
    const distanceToRim = Math.min(x - minX, maxX - x, z - minZ, maxZ - z);
    hillHeights[index] = shaped * smoothstep(0, AIRPORT.fadeM, distanceToAirport) * smoothstep(0, RIM_M, distanceToRim);
  }
  return hillHeights;
}

/** Returns 1 within the radius, and less beyond it, down to 0 at a distance of radius + fade. */
const fadeOutBeyond = (distance: number, radius: number, fade: number) =>
  1 - smoothstep(radius, radius + fade, distance);

/**
 * Hills between dense buildings are levelled, but not near mountain tunnels. Returns the share of a hill's height, from
 * 0 to 1, that remains because of the tunnels.
 */
function hillHeightShareNearTunnels(slopes: readonly TunnelSlope[], x: number, z: number): number {
  let largestShare = 0;
  for (const { points: tunnelLine, radius, fade } of slopes) {
    for (let i = 1; i < tunnelLine.length; i++) {
      const distanceToTunnel = distanceToSegment(tunnelLine[i - 1], tunnelLine[i], x, z);
      largestShare = Math.max(largestShare, fadeOutBeyond(distanceToTunnel, radius, fade));
    }
  }
  return largestShare;
}

/** Creates a test for whether a point lies within an outline or at most `maxDistance` metres outside it. */
function createNearbyTest(outline: Polyline, maxDistance: number): (x: number, z: number) => boolean {
  const [minX, maxX, minZ, maxZ] = boundsOf(outline, maxDistance);
  const edges = edgesOf(outline);
  return (x, z) => {
    if (x < minX || x > maxX || z < minZ || z > maxZ) return false;
    return pointInPolygon(outline, x, z) || edges.some(([a, b]) => distanceToSegment(a, b, x, z) <= maxDistance);
  };
}

/** Returns a function that counts the buildings in the cell of a point and the eight cells around it. */
function createBuildingCounter(buildings: readonly { center: PlanPoint }[]): (x: number, z: number) => number {
  const cellKeyAt = (x: number, z: number) =>
    Math.floor(x / DENSITY.cellM) * MAX_CELL_ROWS + Math.floor(z / DENSITY.cellM);
  const addCount = (counts: Map<number, number>, cellKey: number, count: number) =>
    counts.set(cellKey, (counts.get(cellKey) ?? 0) + count);

  const countsInCell = new Map<number, number>();
  for (const { center } of buildings) addCount(countsInCell, cellKeyAt(center[0], center[1]), 1);
  const countsAroundCell = new Map<number, number>();
  for (const [cellKey, count] of countsInCell) {
    for (const neighbourKey of listCellAndNeighbours(cellKey)) addCount(countsAroundCell, neighbourKey, count);
  }
  return (x, z) => countsAroundCell.get(cellKeyAt(x, z)) ?? 0;
}

/** Returns the keys of a cell and of the eight cells around it. */
function listCellAndNeighbours(cellKey: number): number[] {
  const cellsInSameRow = [cellKey - MAX_CELL_ROWS, cellKey, cellKey + MAX_CELL_ROWS];
  return cellsInSameRow.flatMap((key) => [key - 1, key, key + 1]);
}
