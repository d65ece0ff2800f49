/** The area of the home page's map, in map units. x increases eastwards and y southwards. */
const MAP_EXTENT = { x: -1848, y: -2025, width: 4900, height: 4500 };

export type MapPoint = [number, number];

export function toMap([longitude, latitude]: readonly number[]): MapPoint {
  return [(longitude - 118.2) * 140, (26.5 - latitude) * 150];
}

/** An image of the whole map. */
export type Raster = {
  width: number;
  height: number;
  longitudeAt(column: number): number;
  latitudeAt(row: number): number;
};

export function createRaster(pixelsPerUnit: number): Raster {
  const width = Math.round(MAP_EXTENT.width * pixelsPerUnit);
  const height = Math.round(MAP_EXTENT.height * pixelsPerUnit);
  return {
    width,
    height,
    longitudeAt: (column) => 118.2 + (MAP_EXTENT.x + ((column + 0.5) * MAP_EXTENT.width) / width) / 140,
    latitudeAt: (row) => 26.5 - (MAP_EXTENT.y + ((row + 0.5) * MAP_EXTENT.height) / height) / 150,
  };
}

export function toPixel(raster: Raster, position: readonly number[]): MapPoint {
  const [x, y] = toMap(position);
  return [
    ((x - MAP_EXTENT.x) * raster.width) / MAP_EXTENT.width - 0.5,
    ((y - MAP_EXTENT.y) * raster.height) / MAP_EXTENT.height - 0.5,
  ];
}
