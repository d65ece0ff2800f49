import { taoyuanTerrainPair } from '../../app/src/airports/taoyuan/surroundings/terrain';
import type { PlanBounds, PolygonSet } from '../../app/src/core/plan';
import { intersect, unite } from '../lib/plan';
import { rectangle } from './land-and-water';

type TerrainSource = Parameters<typeof taoyuanTerrainPair>[0];

const MAX_DRAWN_FLAT_M = 0.05; // up to this height the scene draws flat ground instead of terrain

/**
 * Returns the area where the scene's ground is flat. Only there can water be part of the ground. Ponds on hills are
 * draped over the terrain.
 */
export function findFlatGround(surroundings: TerrainSource): PolygonSet {
  const { values: heights } = taoyuanTerrainPair(surroundings).terrain;
  const { bounds, columns, rows, step } = surroundings.elevation;
  const isDrawnFlat = (row: number, column: number) =>
    [0, 1, columns, columns + 1].every(
      (cornerOffset) => heights[row * columns + column + cornerOffset] <= MAX_DRAWN_FLAT_M,
    );
  const strips: PolygonSet[] = [];
  for (let row = 0; row < rows - 1; row++) {
    let column = 0;
    while (column < columns - 1) {
      const firstFlatColumn = column;
      while (column < columns - 1 && isDrawnFlat(row, column)) column++;
      if (column === firstFlatColumn) {
        column++;
        continue;
      }
      const [left, right] = [bounds[0] + firstFlatColumn * step, bounds[0] + column * step];
      const top = bounds[2] + row * step;
      strips.push(rectangle([left, right, top, top + step]));
    }
  }
  return unite(strips);
}

/**
 * Cuts a surface into tiles, because the scene triangulates a few hundred points at a time much faster than a whole
 * coast.
 */
export function cutIntoTiles(surface: PolygonSet, bounds: PlanBounds, halvings = 6): PolygonSet {
  if (halvings === 0 || surface.length === 0) return surface;
  const [minX, maxX, minZ, maxZ] = bounds;
  const middleX = (minX + maxX) / 2;
  const middleZ = (minZ + maxZ) / 2;
  const halvesX = halvings % 2 === 0; // alternates between the two directions
  const halves: PlanBounds[] = halvesX
    ? [
        [minX, middleX, minZ, maxZ],
        [middleX, maxX, minZ, maxZ],
      ]
    : [
        [minX, maxX, minZ, middleZ],
        [minX, maxX, middleZ, maxZ],
      ];
  return halves.flatMap((half) => cutIntoTiles(intersect(surface, rectangle(half)), half, halvings - 1));
}
