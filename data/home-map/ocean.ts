import { createRaster, type Raster, toMap } from './map-frame';
import { gridWeight, meanOverArea, type ReliefGrid, shadeRelief } from './relief-grid';
import { SEA_DEPTHS } from './sea-depths';

// Water colours by depth in metres.
const WATER_COLOURS: readonly (readonly [number, readonly [number, number, number]])[] = [
  [0, [206, 232, 238]],
  [60, [190, 222, 233]],
  [200, [164, 206, 223]],
  [1000, [131, 183, 208]],
  [3000, [103, 160, 192]],
  [6000, [80, 138, 174]],
  [9000, [66, 122, 160]],
];
const PIXELS_PER_UNIT = 0.6;
const SMOOTHING = 130; // map units; if smaller, each sounding would be visible as a spot
const COARSE_STEP = 12; // distance in pixels between the points at which the depth of distant seas is calculated

/**
 * Draws the sea. Around Taiwan its colours show measured depths with shading, and elsewhere only approximate depths.
 * Land is drawn like shallow water.
 */
export function drawOcean(grid: ReliefGrid): { raster: Raster; pixels: Buffer } {
  const raster = createRaster(PIXELS_PER_UNIT);
  const shade = shadeRelief(grid, 9);
  const estimateDepth = createDepthEstimate(raster, grid);
  const pixels = Buffer.alloc(raster.width * raster.height * 3);
  const halfWidth = 0.5 / PIXELS_PER_UNIT / 140;
  const halfHeight = 0.5 / PIXELS_PER_UNIT / 150;
  for (let row = 0, index = 0; row < raster.height; row++) {
    const latitude = raster.latitudeAt(row);
    for (let column = 0; column < raster.width; column++, index += 3) {
      const longitude = raster.longitudeAt(column);
      const share = gridWeight(grid, longitude, latitude);
      let depth = estimateDepth(column, row);
      let light = 1;
      if (share > 0) {
        const width = [longitude - halfWidth, longitude + halfWidth] as const;
        const height = [latitude - halfHeight, latitude + halfHeight] as const;
        const measured = Math.max(-meanOverArea(grid, grid.heights, width, height), 0);
        depth += (measured - depth) * share;
        light += (meanOverArea(grid, shade, width, height) - 1) * gridWeight(grid, longitude, latitude, 0.9) * 0.26;
      }
      writeWaterPixel(pixels, index, depth, light);
    }
  }
  return { raster, pixels };
}

/**
 * Returns a function that estimates the depth of the sea outside the measured grid. It interpolates between approximate
 * soundings and the depths along the grid's border.
 */
function createDepthEstimate(raster: Raster, grid: ReliefGrid): (column: number, row: number) => number {
  const soundings = [...SEA_DEPTHS, ...measureBorderDepths(grid)].map(([longitude, latitude, depth]) => {
    const [x, y] = toMap([longitude, latitude]);
    // square roots, so that the shallow sea near a coast does not become deeper because of deep water next to it
    return { x, y, depth: Math.sqrt(depth) };
  });
  const columns = Math.ceil(raster.width / COARSE_STEP) + 2;
  const rows = Math.ceil(raster.height / COARSE_STEP) + 2;
  const coarse = new Float32Array(columns * rows);
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      const [x, y] = toMap([raster.longitudeAt(column * COARSE_STEP), raster.latitudeAt(row * COARSE_STEP)]);
      let sum = 0;
      let weights = 0;
      for (const sounding of soundings) {
        const weight = 1 / ((x - sounding.x) ** 2 + (y - sounding.y) ** 2 + SMOOTHING ** 2) ** 2;
        sum += sounding.depth * weight;
        weights += weight;
      }
      coarse[row * columns + column] = (sum / weights) ** 2;
    }
  }
  return (column, row) => {
    const left = Math.floor(column / COARSE_STEP);
    const top = Math.floor(row / COARSE_STEP);
    const across = column / COARSE_STEP - left;
    const down = row / COARSE_STEP - top;
    const index = top * columns + left;
    const upper = coarse[index] + (coarse[index + 1] - coarse[index]) * across;
    const lower = coarse[index + columns] + (coarse[index + columns + 1] - coarse[index + columns]) * across;
    return upper + (lower - upper) * down;
  };
}

function measureBorderDepths(grid: ReliefGrid): [number, number, number][] {
  const depths: [number, number, number][] = [];
  const inset = 0.25;
  const addDepthAt = (longitude: number, latitude: number) => {
    const meanHeight = meanOverArea(
      grid,
      grid.heights,
      [longitude - 0.15, longitude + 0.15],
      [latitude - 0.15, latitude + 0.15],
    );
    if (meanHeight < 0) depths.push([longitude, latitude, -meanHeight]);
  };
  for (let longitude = grid.west + inset; longitude < grid.east; longitude += 0.5) {
    addDepthAt(longitude, grid.south + inset);
    addDepthAt(longitude, grid.north - inset);
  }
  for (let latitude = grid.south + inset; latitude < grid.north; latitude += 0.5) {
    addDepthAt(grid.west + inset, latitude);
    addDepthAt(grid.east - inset, latitude);
  }
  return depths;
}

function writeWaterPixel(pixels: Buffer, index: number, depth: number, light: number): void {
  let step = 1;
  while (step < WATER_COLOURS.length - 1 && depth > WATER_COLOURS[step][0]) step++;
  const [fromDepth, from] = WATER_COLOURS[step - 1];
  const [toDepth, to] = WATER_COLOURS[step];
  const share = Math.min(Math.max((depth - fromDepth) / (toDepth - fromDepth), 0), 1);
  for (let channel = 0; channel < 3; channel++) {
    const colour = (from[channel] + (to[channel] - from[channel]) * share) * light;
    pixels[index + channel] = Math.min(Math.max(Math.round(colour), 0), 255);
  }
}
