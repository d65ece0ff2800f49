import type { PlanPoint } from '../../app/src/scene/contracts/scene-data';
import { FRAMES } from '../frames';
import type { PlanRectangle } from '../lib/core-bounds';
import { readJson, readSource } from '../lib/sources';

/** Heights in metres on a grid of the scene: column along x from minX, row along z from minZ. */
export type ElevationGrid = {
  bounds: PlanRectangle;
  columns: number;
  rows: number;
  step: number;
  heights: number[];
  airport_elevation: number;
  source: string;
};

type HeightModel = (longitude: number, latitude: number) => number | null;

/** Ground height at a place of the scene: the fine model near the airport, the coarse one for the hills behind. */
export function createGroundHeights(icao: 'RCTP' | 'RCSS' = 'RCTP'): (point: PlanPoint) => number {
  const near = readHeightModel(`surroundings/${icao.toLowerCase()}-dtm-30m`, 0.1);
  const far = readHeightModel('surroundings/hills-180m', 1);
  const toMap = inverseProjector(icao);
  return (point) => {
    const [longitude, latitude] = toMap(point);
    return near(longitude, latitude) ?? far(longitude, latitude) ?? 0;
  };
}

export function sampleGrid(
  bounds: PlanRectangle,
  step: number,
  heightAt: (point: PlanPoint) => number,
  description: { airport_elevation: number; source: string },
): ElevationGrid {
  const [minX, maxX, minZ, maxZ] = bounds;
  const columns = Math.round((maxX - minX) / step) + 1;
  const rows = Math.round((maxZ - minZ) / step) + 1;
  const heights: number[] = [];
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      heights.push(Math.round(heightAt([minX + column * step, minZ + row * step]) * 10) / 10);
    }
  }
  return { bounds, columns, rows, step, heights, ...description };
}

/** `unitM`: metres of one stored unit. Heights between the cells' middles, null outside. */
function readHeightModel(path: string, unitM: number): HeightModel {
  const { rows, cols, west, north, cell_deg: cell } = readJson(`${path}.json`) as Record<string, number>;
  const bytes = readSource(`${path}.i16.gz`);
  if (bytes.length !== rows * cols * 2) throw new Error(`data/sources/${path}.i16.gz is cut off`);
  const heightOf = (row: number, column: number) => bytes.readInt16LE((row * cols + column) * 2) * unitM;
  return (longitude, latitude) => {
    const column = (longitude - west) / cell - 0.5;
    const row = (north - latitude) / cell - 0.5;
    if (column < 0 || row < 0 || column >= cols - 1 || row >= rows - 1) return null;
    const left = Math.floor(column);
    const top = Math.floor(row);
    const across = column - left;
    const down = row - top;
    const upper = heightOf(top, left) * (1 - across) + heightOf(top, left + 1) * across;
    const lower = heightOf(top + 1, left) * (1 - across) + heightOf(top + 1, left + 1) * across;
    return upper * (1 - down) + lower * down;
  };
}

/** Scene metres back to longitude and latitude. */
function inverseProjector(icao: 'RCTP' | 'RCSS'): (point: PlanPoint) => [number, number] {
  const { origin, bearing } = FRAMES[icao];
  const turn = (bearing * Math.PI) / 180;
  const metresPerDegree = 111_320;
  const metresPerLongitude = metresPerDegree * Math.cos((origin.lat * Math.PI) / 180);
  return ([x, z]) => [
    origin.lon + (x * Math.sin(turn) + z * Math.cos(turn)) / metresPerLongitude,
    origin.lat + (x * Math.cos(turn) - z * Math.sin(turn)) / metresPerDegree,
  ];
}
