import { createRaster, type Raster, writeMixedColour } from './map-frame';
import { gridWeight, meanOverArea, type ReliefGrid, shadeRelief } from './relief-grid';

const PIXELS_PER_UNIT = 0.6;
// Colours that are multiplied with the theme's land colour, for plains and for mountains. Plains are nearly white, and
// mountains greener and darker.
const LAND_COLOURS = [
  [246, 246, 240],
  [186, 204, 176],
] as const;
const MOUNTAIN_M = 2600;
const RELIEF_EXAGGERATION = 5;
const SHADING = 0.75; // strength of the relief's shading, from 0 (none) to 1 (full)
const BORDER_DEG = 0.6;

/** Draws the shaded relief of Taiwan and the coast across the strait. Land without height data is uniformly light. */
export function drawLandRelief(grid: ReliefGrid): { raster: Raster; pixels: Buffer } {
  const raster = createRaster(PIXELS_PER_UNIT);
  const landHeights = Int16Array.from(grid.heights, (height) => Math.max(height, 0));
  const brightnesses = shadeRelief({ ...grid, heights: landHeights }, RELIEF_EXAGGERATION);
  const pixels = Buffer.alloc(raster.width * raster.height * 3);
  for (let row = 0, index = 0; row < raster.height; row++) {
    for (let column = 0; column < raster.width; column++, index += 3) {
      const weight = gridWeight(grid, raster.longitudeAt(column), raster.latitudeAt(row), BORDER_DEG);
      let mountainShare = 0;
      let brightness = 1;
      if (weight > 0) {
        const area = raster.areaAt(column, row);
        mountainShare = Math.min(meanOverArea(grid, landHeights, area) / MOUNTAIN_M, 1) * weight;
        brightness += (meanOverArea(grid, brightnesses, area) - 1) * weight * SHADING;
      }
      writeMixedColour(pixels, index, LAND_COLOURS, mountainShare, brightness);
    }
  }
  return { raster, pixels };
}
