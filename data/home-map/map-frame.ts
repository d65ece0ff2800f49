/** The area of the home page's map, in map units. x increases eastwards and y southwards. */
const MAP_EXTENT = { x: -1848, y: -2025, width: 4900, height: 4500 };

const ORIGIN = { longitude: 118.2, latitude: 26.5 };
const UNITS_PER_DEGREE = { longitude: 140, latitude: 150 };

export type MapPoint = [number, number];
export type GeoArea = { west: number; east: number; south: number; north: number };

export function toMap([longitude, latitude]: readonly number[]): MapPoint {
  return [
    (longitude - ORIGIN.longitude) * UNITS_PER_DEGREE.longitude,
    (ORIGIN.latitude - latitude) * UNITS_PER_DEGREE.latitude,
  ];
}

/** The pixel grid of an image of the whole map: its size, and where each pixel lies on the earth. */
export type Raster = {
  width: number;
  height: number;
  longitudeAt(column: number): number;
  latitudeAt(row: number): number;
  /** Returns the area that a pixel covers. */
  areaAt(column: number, row: number): GeoArea;
};

export function createRaster(pixelsPerUnit: number): Raster {
  const width = Math.round(MAP_EXTENT.width * pixelsPerUnit);
  const height = Math.round(MAP_EXTENT.height * pixelsPerUnit);
  const longitudeAt = (column: number) => {
    const x = MAP_EXTENT.x + ((column + 0.5) * MAP_EXTENT.width) / width;
    return ORIGIN.longitude + x / UNITS_PER_DEGREE.longitude;
  };
  const latitudeAt = (row: number) => {
    const y = MAP_EXTENT.y + ((row + 0.5) * MAP_EXTENT.height) / height;
    return ORIGIN.latitude - y / UNITS_PER_DEGREE.latitude;
  };
  const halfWidth = 0.5 / pixelsPerUnit / UNITS_PER_DEGREE.longitude;
  const halfHeight = 0.5 / pixelsPerUnit / UNITS_PER_DEGREE.latitude;
  const areaAt = (column: number, row: number): GeoArea => {
    const [longitude, latitude] = [longitudeAt(column), latitudeAt(row)];
    return {
      west: longitude - halfWidth,
      east: longitude + halfWidth,
      south: latitude - halfHeight,
      north: latitude + halfHeight,
    };
  };
  return { width, height, longitudeAt, latitudeAt, areaAt };
}

export type Colour = readonly [red: number, green: number, blue: number];

/** Writes a mix of two colours into an image: `share` 0 gives the first one, and 1 the second. */
export function writeMixedColour(
  pixels: Buffer,
  index: number,
  [from, to]: readonly [Colour, Colour],
  share: number,
  brightness = 1,
): void {
  for (let channel = 0; channel < 3; channel++) {
    const value = (from[channel] + (to[channel] - from[channel]) * share) * brightness;
    pixels[index + channel] = Math.min(Math.max(Math.round(value), 0), 255);
  }
}

export function toPixel(raster: Raster, position: readonly number[]): MapPoint {
  const [x, y] = toMap(position);
  return [
    ((x - MAP_EXTENT.x) * raster.width) / MAP_EXTENT.width - 0.5,
    ((y - MAP_EXTENT.y) * raster.height) / MAP_EXTENT.height - 0.5,
  ];
}
