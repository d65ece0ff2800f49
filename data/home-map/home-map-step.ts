/*
 * Runs the drawing functions for the home map and writes their results as static files. The
 * coastline goes out as an SVG path in JSON, while the three images arrive as raw pixels and are
 * encoded to WebP first.
 */
import sharp from 'sharp';
import type { DataStep } from '../lib/steps';
import { drawLandOutline } from './land-outline';
import { drawLandRelief } from './land-relief';
import type { Raster } from './map-frame';
import { drawNightLights } from './night-lights';
import { drawOcean } from './ocean';
import { readReliefGrid } from './relief-grid';

/** Draws the images and the coastline of the home page's map. */
export const homeMapStep: DataStep = {
  name: 'home-map',
  inputs: ['data/home-map', 'data/records/island', 'data/records/terrain/sea-floor-450m.pack'],
  async run(output) {
    const grid = readReliefGrid();
    output.writeStaticFile('data/regional-land.json', { path: drawLandOutline() });
    output.writeStaticFile('data/regional-ocean.webp', await toWebp(drawOcean(grid), 3, 82));
    output.writeStaticFile('data/regional-relief.webp', await toWebp(drawLandRelief(grid), 3, 84));
    // Four channels, because alpha keeps unlit pixels transparent; the other two images are opaque
    // RGB.
    output.writeStaticFile('data/regional-night.webp', await toWebp(drawNightLights(), 4, 80));
  },
};

function toWebp(drawing: { raster: Raster; pixels: Buffer }, channels: 3 | 4, quality: number): Promise<Buffer> {
  const { width, height } = drawing.raster;
  // Raw pixels have no header, so `channels` must match the drawing's buffer: 2940 × 2700 pixels
  // with 3 channels take 23,814,000 bytes.
  return sharp(drawing.pixels, { raw: { width, height, channels } }).webp({ quality, effort: 4 }).toBuffer();
}
