import { type Colour, createRaster, type Raster, toMap, writeMixedColour } from './map-frame';
import { gridWeight, meanOverArea, type ReliefGrid, shadeRelief } from './relief-grid';
import { SEA_DEPTHS } from './sea-depths';

// Water colours by depth in metres.
const WATER_COLOURS: readonly (readonly [depthM: number, Colour])[] = [
  [0, [206, 232, 238]],
  [60, [190, 222, 233]],
  [200, [164, 206, 223]],
  [1000, [131, 183, 208]],
  [3000, [103, 160, 192]],
  [6000, [80, 138, 174]],
  [9000, [66, 122, 160]],
];
const PIXELS_PER_UNIT = 0.6;
const RELIEF_EXAGGERATION = 9;
const SHADING = { strength: 0.26, borderDeg: 0.9 };
const SMOOTHING = 130; // map units; if smaller, each sounding would be visible as a spot
const COARSE_STEP = 12; // distance in pixels between the points at which the depth of distant seas is calculated

/**
 * Draws the sea. Around Taiwan its colours show measured depths with shading, and elsewhere only approximate depths.
 * Land is drawn like shallow water.
 */
export function drawOcean(grid: ReliefGrid): { raster: Raster; pixels: Buffer } {
  const raster = createRaster(PIXELS_PER_UNIT);
  const brightnesses = shadeRelief(grid, RELIEF_EXAGGERATION);
  const estimateDepth = createDepthEstimate(raster, grid);
  const pixels = Buffer.alloc(raster.width * raster.height * 3);
  for (let row = 0, index = 0; row < raster.height; row++) {
    const latitude = raster.latitudeAt(row);
    for (let column = 0; column < raster.width; column++, index += 3) {
      const longitude = raster.longitudeAt(column);
      const measuredWeight = gridWeight(grid, longitude, latitude);
      let depth = estimateDepth(column, row);
      let brightness = 1;
      if (measuredWeight > 0) {
        const area = raster.areaAt(column, row);
        const measuredDepth = Math.max(-meanOverArea(grid, grid.heights, area), 0);
        depth += (measuredDepth - depth) * measuredWeight;
        const shadingWeight = gridWeight(grid, longitude, latitude, SHADING.borderDeg);
        brightness += (meanOverArea(grid, brightnesses, area) - 1) * shadingWeight * SHADING.strength;
      }
      writeWaterPixel(pixels, index, depth, brightness);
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
    // Roots are interpolated, so that deep water does not make the shallow sea next to it deeper.
    return { x, y, rootOfDepth: Math.sqrt(depth) };
  });
  const columns = Math.ceil(raster.width / COARSE_STEP) + 2;
  const rows = Math.ceil(raster.height / COARSE_STEP) + 2;
  const coarseDepths = new Float32Array(columns * rows);
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      const [x, y] = toMap([raster.longitudeAt(column * COARSE_STEP), raster.latitudeAt(row * COARSE_STEP)]);
      let weightedSum = 0;
      let totalWeight = 0;
      for (const sounding of soundings) {
        const weight = 1 / ((x - sounding.x) ** 2 + (y - sounding.y) ** 2 + SMOOTHING ** 2) ** 2;
        weightedSum += sounding.rootOfDepth * weight;
        totalWeight += weight;
      }
      coarseDepths[row * columns + column] = (weightedSum / totalWeight) ** 2;
    }
  }
  return function interpolateDepth(column, row) {
    const coarseColumn = Math.floor(column / COARSE_STEP);
    const coarseRow = Math.floor(row / COARSE_STEP);
    const shareToRight = column / COARSE_STEP - coarseColumn;
    const shareDown = row / COARSE_STEP - coarseRow;
    const topLeft = coarseRow * columns + coarseColumn;
    const bottomLeft = topLeft + columns;
    const upper = interpolate(coarseDepths[topLeft], coarseDepths[topLeft + 1], shareToRight);
    const lower = interpolate(coarseDepths[bottomLeft], coarseDepths[bottomLeft + 1], shareToRight);
    return interpolate(upper, lower, shareDown);
  };
}

const interpolate = (from: number, to: number, share: number): number => from + (to - from) * share;

/** Returns [longitude, latitude, depth] of points along the grid's border, every half degree. */
function measureBorderDepths(grid: ReliefGrid): [number, number, number][] {
  const depths: [number, number, number][] = [];
  const inset = 0.25;
  const addDepthAt = (longitude: number, latitude: number) => {
    const area = {
      west: longitude - 0.15,
      east: longitude + 0.15,
      south: latitude - 0.15,
      north: latitude + 0.15,
    };
    const meanHeight = meanOverArea(grid, grid.heights, area);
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

function writeWaterPixel(pixels: Buffer, index: number, depth: number, brightness: number): void {
  let deeper = 1;
  while (deeper < WATER_COLOURS.length - 1 && depth > WATER_COLOURS[deeper][0]) deeper++;
  const [fromDepth, fromColour] = WATER_COLOURS[deeper - 1];
  const [toDepth, toColour] = WATER_COLOURS[deeper];
  const share = Math.min(Math.max((depth - fromDepth) / (toDepth - fromDepth), 0), 1);
  writeMixedColour(pixels, index, [fromColour, toColour], share, brightness);
}
