import type {
  BasinElevation,
  ProtectedHill,
  RailPortalCutting,
  RoadLightingTrack,
  TunnelSlope,
} from '../../app/src/airports/songshan/scene-data';
import {
  boundsOf,
  boundsRing,
  distance,
  type PlanBounds,
  type PlanPoint,
  type Polyline,
  range,
  segmentsOf,
  signedArea,
} from '../../app/src/core/plan';
import { type ElevationGrid, heightOnTriangles } from '../../app/src/scene/blocks/geometry/height-grid';
import { createTrackPath } from '../../app/src/transit/kit/track-path';
import { readCityLand, readCityRoads } from '../lib/city-map';
import { isWithin } from '../lib/core-bounds';
import { round2, simplifyLine } from '../lib/plan';
import { createHeightLookup } from '../lib/terrain';
import { fuzhouPortal, wenhuTracks } from '../rail/scene/songshan';
import { taipeiRegionalRail } from '../rail/scene/taipei-lines';
import { sampleGrid } from '../surroundings/elevation';
import { taipeiLandmarkSites } from './landmark-sites';
import { CITY_BOUNDS, tidyRing } from './outlines';

/** The terrain grid. It reaches far enough north for the summits of Yangmingshan. */
const GRID = { bounds: [-12_000, 12_000, -15_600, 10_200] as PlanBounds, stepM: 120 };
/**
 * The city and the grid cells around it. The scene flattens low hills between buildings, except protected ones. So all
 * hills that touch this area are listed as protected.
 */
const BUILT_UP: PlanBounds = [-6800, 5000, -6200, 6500];
const HILL = { minM2: 15_000, reliefM: 25, toleranceM: 25 };
const SLOPE = { radius: 120, fade: 160 };
const CUTTING = { halfWidth: 8, approach: 80, inside: 20 };
/**
 * The grid is too coarse for the foot of 福州山. So the terrain above the tunnel is raised to at least `reliefM` above the
 * airport, up to `besideM` to each side of the entrance and `behindM` behind it.
 */
const TUNNEL_HILL = { reliefM: 39, besideM: 130, behindM: 250 };

/** Heights above sea level of the Taipei basin and the surrounding hills. */
export function taipeiTerrain(): BasinElevation {
  const measuredHeightAt = createHeightLookup('RCSS');
  const airport_elevation = round2(measuredHeightAt([0, 0]));
  const isHill = (height: number) => height - airport_elevation > HILL.reliefM;
  const terraces = findLandmarkTerraces(measuredHeightAt).filter(({ height }) => isHill(height));
  const portal: RailPortalCutting = { ...fuzhouPortal(), ...CUTTING };
  const [entranceX, entranceZ] = portal.center;
  const tunnelHillArea: PlanBounds = [
    entranceX - TUNNEL_HILL.besideM,
    entranceX + TUNNEL_HILL.besideM,
    entranceZ,
    entranceZ + TUNNEL_HILL.behindM,
  ];
  function heightAt(point: PlanPoint): number {
    const terrace = terraces.find(({ area }) => isWithin(point, area));
    const height = terrace?.height ?? measuredHeightAt(point);
    const minHeight = isWithin(point, tunnelHillArea) ? airport_elevation + TUNNEL_HILL.reliefM : 0;
    return Math.max(height, minHeight);
  }
  const source = '內政部 20 公尺網格數值地形模型';
  const grid = sampleGrid(GRID.bounds, GRID.stepM, heightAt, { airport_elevation, source });

  const isHillInCity = (points: Polyline) =>
    points.some((point) => isWithin(point, BUILT_UP) && isHill(measuredHeightAt(point)));
  const metroTunnel: PlanPoint[] = [portal.center, [entranceX, entranceZ + TUNNEL_HILL.behindM]];
  const tunnels = [...findRoadTunnels(isHillInCity), metroTunnel];
  return {
    ...lowerGroundBelowViaducts(grid, portal.center),
    protectedHills: [...findWoodedHills(isHillInCity), ...terraces.map(({ area }) => ({ points: boundsRing(area) }))],
    mountainTunnelSlopes: tunnels.map((points): TunnelSlope => ({ points, ...SLOPE })),
    railPortalCuttings: [portal],
  };
}

const findWoodedHills = (isHillInCity: (points: Polyline) => boolean): ProtectedHill[] =>
  readCityLand('RCSS')
    .filter(({ use, points }) => use === 'wood' && Math.abs(signedArea(points)) > HILL.minM2 && isHillInCity(points))
    .map(({ points }) => ({ points: tidyRing(points, HILL.toleranceM) }));

const findRoadTunnels = (isHillInCity: (points: Polyline) => boolean): Polyline[] =>
  readCityRoads('RCSS')
    .filter(({ level, kind, points }) => level === 'tunnel' && kind !== 'service' && isHillInCity(points))
    .map(({ points }) => simplifyLine(points, HILL.toleranceM));

/**
 * Returns an area of level ground for each landmark. It covers all grid cells that the landmark touches, at the
 * measured height of the landmark's centre.
 */
function findLandmarkTerraces(measuredHeightAt: (point: PlanPoint) => number): { area: PlanBounds; height: number }[] {
  const { stepM } = GRID;
  const [gridX, , gridZ] = GRID.bounds;
  const snapToGrid = (value: number, gridStart: number, round: (cells: number) => number) =>
    gridStart + round((value - gridStart) / stepM) * stepM;
  return taipeiLandmarkSites().map(({ rings }) => {
    const [minX, maxX, minZ, maxZ] = boundsOf(rings.flat());
    return {
      area: [
        snapToGrid(minX, gridX, Math.floor),
        snapToGrid(maxX, gridX, Math.ceil),
        snapToGrid(minZ, gridZ, Math.floor),
        snapToGrid(maxZ, gridZ, Math.ceil),
      ],
      height: measuredHeightAt([(minX + maxX) / 2, (minZ + maxZ) / 2]),
    };
  });
}

/**
 * Lowers the terrain below the metro's viaducts, because the grid is so coarse that slopes would cover the tracks. The
 * terrain near the tunnel's entrance stays as it is, because the scene makes a cutting there.
 */
function lowerGroundBelowViaducts(grid: ElevationGrid, tunnelEntrance: PlanPoint): ElevationGrid {
  const { bounds, columns, rows, step, airport_elevation } = grid;
  const [left, , top] = bounds;
  const heights = [...grid.heights];
  for (const { points, distances, tunnel_ranges } of metroTracks().map(createTrackPath)) {
    for (const [i, [x, y, z]] of points.entries()) {
      const isInTunnel = tunnel_ranges.some(([from, to]) => distances[i] >= from && distances[i] <= to);
      const isNearTunnelEntrance = distance(tunnelEntrance, [x, z]) < VIADUCT.minFromTunnelM;
      const isOnViaduct = y > VIADUCT.minHeightM;
      if (isInTunnel || isNearTunnelEntrance || !isOnViaduct) continue;
      const deckY = y - VIADUCT.deckM;
      const groundY = heightOnTriangles(grid.heights, { left, top, step, columns, rows }, x, z) - airport_elevation;
      const coversDeck = groundY > deckY;
      if (!coversDeck) continue;
      const cellCorner = Math.floor((z - top) / step) * columns + Math.floor((x - left) / step);
      for (const corner of [cellCorner, cellCorner + 1, cellCorner + columns, cellCorner + columns + 1])
        heights[corner] = Math.min(heights[corner], round2(airport_elevation + deckY));
    }
  }
  return { ...grid, heights };
}

export const metroTracks = () => [...wenhuTracks(), ...taipeiRegionalRail().tracks];
// Tracks are on a viaduct if they lie higher than `minHeightM`. The deck below them is `deckM` thick.
const VIADUCT = { minHeightM: 3, pointEveryM: 8, deckM: 2, minFromTunnelM: 300 };

/**
 * Points along the metro's viaducts in the city. The scene places no street lamp close to a point, so the points are
 * close together.
 */
export function sampleMetroViaducts(): RoadLightingTrack[] {
  return metroTracks()
    .map(({ points }) => ({
      points: segmentsOf(points).flatMap(([from, to]) => {
        if (from[1] <= VIADUCT.minHeightM || !isWithin([from[0], from[2]], CITY_BOUNDS)) return [];
        const pieces = Math.ceil(distance([from[0], from[2]], [to[0], to[2]]) / VIADUCT.pointEveryM);
        return range(0, pieces, 1).map((piece) => {
          const interpolate = (axis: 0 | 1 | 2) => {
            const value = from[axis] + ((to[axis] - from[axis]) * piece) / pieces;
            return Math.round(value * 10) / 10;
          };
          return [interpolate(0), interpolate(1), interpolate(2)] as const;
        });
      }),
    }))
    .filter(({ points }) => points.length > 0);
}
