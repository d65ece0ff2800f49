import { centroid, distance, lerpPlanPoint, type Polyline, segmentsOf, signedArea } from '../../app/src/core/plan';
import { readBuiltUpAreas, readMainRoads, readTowns } from '../lib/island-map';
import { CITIES } from './city-lights';
import { createRaster, type Raster, toMap, toPixel, writeMixedColour } from './map-frame';

const PIXELS_PER_UNIT = 0.5;
// Colours of dim and of bright lights.
const LIGHT_COLOURS = [
  [255, 211, 140],
  [255, 244, 214],
] as const;
const MAX_ALPHA = 235;
// Estimated amounts of light: for each square map unit of residential area, for each pixel of a main road, for the
// centre of a town, and for a million people in a large city.
const LIGHT_PER_RESIDENTIAL_AREA = 0.55;
const LIGHT_PER_ROAD_PIXEL = { motorway: 0.05, trunk: 0.03, primary: 0.022 };
const LIGHT_PER_TOWN = { city: 1.5, town: 0.9 };
const LIGHT_PER_MILLION_PEOPLE = 3;

/** Draws the lights of towns and roads on a transparent background. */
export function drawNightLights(): { raster: Raster; pixels: Buffer } {
  const raster = createRaster(PIXELS_PER_UNIT);
  const light = new Float32Array(raster.width * raster.height);
  const addLight = (position: readonly number[], amount: number, spread: number) =>
    addGlow(light, raster, toPixel(raster, position), amount, spread);

  for (const { points } of readBuiltUpAreas()) {
    addLight(centroid(points), Math.abs(signedArea(points.map(toMap))) * LIGHT_PER_RESIDENTIAL_AREA, 0.8);
  }
  for (const { kind, points } of readMainRoads()) addRoad(light, raster, points, LIGHT_PER_ROAD_PIXEL[kind]);
  for (const { kind, position } of readTowns()) addLight(position, LIGHT_PER_TOWN[kind], 1 + LIGHT_PER_TOWN[kind] / 5);
  for (const [longitude, latitude, millions] of CITIES) {
    addLight([longitude, latitude], millions * LIGHT_PER_MILLION_PEOPLE, 1.2 + Math.sqrt(millions) * 0.8);
  }
  return { raster, pixels: toPixels(light) };
}

/** Adds a blurred spot of light. `spread` is its standard deviation in pixels. */
function addGlow(light: Float32Array, raster: Raster, [x, y]: readonly number[], amount: number, spread: number): void {
  const reach = Math.ceil(spread * 3.5);
  const amountAtCentre = amount / (2 * Math.PI * spread * spread);
  const firstRow = Math.max(Math.round(y) - reach, 0);
  const lastRow = Math.min(Math.round(y) + reach, raster.height - 1);
  const firstColumn = Math.max(Math.round(x) - reach, 0);
  const lastColumn = Math.min(Math.round(x) + reach, raster.width - 1);
  for (let row = firstRow; row <= lastRow; row++) {
    for (let column = firstColumn; column <= lastColumn; column++) {
      const squaredDistance = (column - x) ** 2 + (row - y) ** 2;
      light[row * raster.width + column] += amountAtCentre * Math.exp(-squaredDistance / (2 * spread * spread));
    }
  }
}

function addRoad(light: Float32Array, raster: Raster, line: Polyline, amountPerPixel: number): void {
  for (const [from, to] of segmentsOf(line.map((position) => toPixel(raster, position)))) {
    const length = distance(from, to);
    const spots = Math.max(Math.ceil(length * 2), 1);
    for (let spot = 0; spot < spots; spot++) {
      const centre = lerpPlanPoint(from, to, (spot + 0.5) / spots);
      addGlow(light, raster, centre, (amountPerPixel * length) / spots, 0.55);
    }
  }
}

/** Converts the amounts of light to colours with transparency. */
function toPixels(light: Float32Array): Buffer {
  const pixels = Buffer.alloc(light.length * 4);
  for (let index = 0; index < light.length; index++) {
    const brightness = 1 - Math.exp(-light[index] * 2.3);
    const alpha = Math.round(brightness * MAX_ALPHA);
    if (!alpha) continue;
    const brightColourShare = Math.max(brightness * 1.6 - 0.6, 0);
    writeMixedColour(pixels, index * 4, LIGHT_COLOURS, brightColourShare);
    pixels[index * 4 + 3] = alpha;
  }
  return pixels;
}
