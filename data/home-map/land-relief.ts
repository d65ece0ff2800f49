import { createRaster, type Raster } from './map-frame';
import { gridWeight, meanOverArea, type ReliefGrid, shadeRelief } from './relief-grid';

const PIXELS_PER_UNIT = 0.6;
// Colours that are multiplied with the theme's land colour, for plains and for mountains. Plains are nearly white, and
// mountains greener and darker.
const PLAIN = [246, 246, 240] as const;
const HEIGHTS = [186, 204, 176] as const;
const HIGH_M = 2600;

/** Draws the shaded relief of Taiwan and the coast across the strait. Land without height data is uniformly light. */
export function drawLandRelief(grid: ReliefGrid): { raster: Raster; pixels: Buffer } {
  const raster = createRaster(PIXELS_PER_UNIT);
  const land = Int16Array.from(grid.heights, (height) => Math.max(height, 0));
  const shade = shadeRelief({ ...grid, heights: land }, 5);
  const pixels = Buffer.alloc(raster.width * raster.height * 3);
  const halfWidth = 0.5 / PIXELS_PER_UNIT / 140;
  const halfHeight = 0.5 / PIXELS_PER_UNIT / 150;
  for (let row = 0, index = 0; row < raster.height; row++) {
    const latitude = raster.latitudeAt(row);
    for (let column = 0; column < raster.width; column++, index += 3) {
      const longitude = raster.longitudeAt(column);
      const share = gridWeight(grid, longitude, latitude, 0.6);
      let height = 0;
      let light = 1;
      if (share > 0) {
        const width = [longitude - halfWidth, longitude + halfWidth] as const;
        const span = [latitude - halfHeight, latitude + halfHeight] as const;
        height = Math.min(meanOverArea(grid, land, width, span) / HIGH_M, 1) * share;
        light += (meanOverArea(grid, shade, width, span) - 1) * share * 0.75;
      }
      for (let channel = 0; channel < 3; channel++) {
        const colour = (PLAIN[channel] + (HEIGHTS[channel] - PLAIN[channel]) * height) * light;
        pixels[index + channel] = Math.min(Math.max(Math.round(colour), 0), 255);
      }
    }
  }
  return { raster, pixels };
}
