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
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { addSurface } from '../build-tools';
import type { BasinElevation, TunnelSlope } from '../scene-data';
import { buildHillGeometryInSlices } from './hill-mesh';
import { type Cutting, digCutting } from './portal-cutting';

/** A place whose relief stays although the city stands dense around it. */
export type TerrainKeepZone = { center: PlanPoint; radius: number; fade: number };
/** Metres above the airport; `grid` tells where the surface folds. */
export type BasinHeight = GroundHeight & { grid?: Pick<PlanGrid, 'left' | 'top' | 'step'> };
export type TerrainHeightField = {
  height: BasinHeight;
  /** Adds the hills, which wear a coloured copy of the material. */
  add(group: Object3D, material: MeshStandardMaterial): SlicedBuild<Mesh | undefined>;
};

const LOW_RELIEF_M = [25, 45] as const; // vanishes below the first, stays whole above the second
const CITY_RELIEF_M = [70, 100] as const; // the same amid buildings
const DENSITY = { cellM: 400, dense: 8 };
const PROTECTED_M = 80;
const AIRPORT = { minX: -1800, maxX: 1500, minZ: -250, maxZ: 900, fadeM: 250 };
const RIM_M = 1200;

/** The floor of the basin is level; only real hills keep their shape. Without a grid all is flat. */
export function* createTaipeiBasinTerrainInSlices(
  elevation: BasinElevation | undefined,
  waterPolygons: PolygonSet = [],
  contextBuildings: readonly { center: PlanPoint }[] = [],
  keepZones: readonly TerrainKeepZone[] = [],
): SlicedBuild<TerrainHeightField> {
  if (!elevation) return { height: () => 0, add: omitHillsInSlices };
  const { bounds, columns, rows, step, source, railPortalCuttings = [] } = elevation;
  const grid: PlanGrid = { left: bounds[0], top: bounds[2], step, columns, rows };
  const values = yield* shapeReliefInSlices(
    elevation,
    grid,
    waterPolygons,
    countNeighbours(contextBuildings),
    keepZones,
  );
  const uncut: GroundHeight = (x, z) => heightOnTriangles(values, grid, x, z) || 0;
  const cuttings: Cutting[] = railPortalCuttings.map((portal) => digCutting(portal, grid, uncut));

  function height(x: number, z: number): number {
    for (let i = 0; i < cuttings.length; i++) {
      const cut = cuttings[i].height(x, z);
      if (!Number.isNaN(cut)) return cut;
    }
    return uncut(x, z);
  }

  function* add(group: Object3D, material: MeshStandardMaterial): SlicedBuild<Mesh> {
    const ground = material.clone();
    ground.color.setHex(0xffffff);
    ground.vertexColors = true;
    const geometry = yield* buildHillGeometryInSlices(grid, values, cuttings, uncut);
    const mesh = addSurface(group, geometry, ground, 'Mapped Taipei basin hills · MOI 20 m terrain model');
    mesh.userData.terrainSource = source;
    return mesh;
  }

  return { height: Object.assign(height, { grid: { left: grid.left, top: grid.top, step } }), add };
}

function* omitHillsInSlices(): SlicedBuild<undefined> {
  yield;
}

function* shapeReliefInSlices(
  { bounds, heights, airport_elevation, protectedHills = [], mountainTunnelSlopes = [] }: BasinElevation,
  grid: PlanGrid,
  water: PolygonSet,
  density: (x: number, z: number) => number,
  keepZones: readonly TerrainKeepZone[],
): SlicedBuild<Float32Array> {
  const [minX, maxX, minZ, maxZ] = bounds;
  const values = new Float32Array(grid.columns * grid.rows);
  const wet = new Uint8Array(values.length);
  markInsidePolygons(wet, grid, water);
  const protections = protectedHills.map(({ points }) => createProtection(points));

  for (let at = 0; at < values.length; at++) {
    if (at % grid.columns === 0) yield;
    const relief = Math.max(0, heights[at] - airport_elevation);
    if (relief <= LOW_RELIEF_M[0] || wet[at]) continue;
    const x = minX + (at % grid.columns) * grid.step;
    const z = minZ + Math.floor(at / grid.columns) * grid.step;
    let shaped = relief * smoothstep(...LOW_RELIEF_M, relief);
    if (relief < CITY_RELIEF_M[1] && density(x, z) >= DENSITY.dense && !protections.some((holds) => holds(x, z))) {
      const kept = keepZones.map(({ center, radius, fade }) =>
        nearness(Math.hypot(x - center[0], z - center[1]), radius, fade),
      );
      shaped *= Math.max(smoothstep(...CITY_RELIEF_M, relief), tunnelWeight(mountainTunnelSlopes, x, z), ...kept);
    }
    const outside = Math.max(AIRPORT.minX - x, x - AIRPORT.maxX, AIRPORT.minZ - z, z - AIRPORT.maxZ, 0);
    const toRim = Math.min(x - minX, maxX - x, z - minZ, maxZ - z);
    values[at] = shaped * smoothstep(0, AIRPORT.fadeM, outside) * smoothstep(0, RIM_M, toRim);
  }
  return values;
}

const nearness = (distance: number, radius: number, fade: number) => 1 - smoothstep(radius, radius + fade, distance);

function tunnelWeight(slopes: readonly TunnelSlope[], x: number, z: number): number {
  let weight = 0;
  for (const { points, radius, fade } of slopes) {
    for (let i = 1; i < points.length; i++) {
      weight = Math.max(weight, nearness(distanceToSegment(points[i - 1], points[i], x, z), radius, fade));
    }
  }
  return weight;
}

function createProtection(ring: Polyline): (x: number, z: number) => boolean {
  const [minX, maxX, minZ, maxZ] = boundsOf(ring, PROTECTED_M);
  const edges = edgesOf(ring);
  return (x, z) => {
    if (x < minX || x > maxX || z < minZ || z > maxZ) return false;
    return pointInPolygon(ring, x, z) || edges.some(([a, b]) => distanceToSegment(a, b, x, z) <= PROTECTED_M);
  };
}

/** Tells how many buildings stand in a place's cell and the eight around it. */
function countNeighbours(buildings: readonly { center: PlanPoint }[]): (x: number, z: number) => number {
  const cellOf = (x: number, z: number) => Math.floor(x / DENSITY.cellM) * 4096 + Math.floor(z / DENSITY.cellM);
  const around = [-4097, -4096, -4095, -1, 0, 1, 4095, 4096, 4097];
  const counts = new Map<number, number>();
  const add = (cell: number, count: number, to: Map<number, number>) => to.set(cell, (to.get(cell) ?? 0) + count);
  for (const { center } of buildings) add(cellOf(center[0], center[1]), 1, counts);
  const sums = new Map<number, number>();
  for (const [cell, count] of counts) for (const offset of around) add(cell + offset, count, sums);
  return (x, z) => sums.get(cellOf(x, z)) ?? 0;
}
