import sharp from 'sharp';
import { AIRPORT_CODES, type AirportCode } from '../../app/src/core/capabilities';
import { FRAMES, unprojectorOf } from '../../data/frames';
import { readCityRoads } from '../../data/lib/city-map';
import { readIslands, readMainRoads } from '../../data/lib/island-map';
import { memoize, once } from '../../data/lib/once';

/**
 * Address of simple street-map tiles, with placeholders for their position. The host draws them from the project's own
 * map data, so that checks and screenshots need no internet access.
 */
export const LOCAL_TILES = '/__host/tiles/{z}/{x}/{y}.png';
const TILE_PATH = /^\/__host\/tiles\/(\d{1,2})\/(\d+)\/(\d+)\.png$/;

const TILE_SIZE_PX = 256;
const COLORS = { sea: '#aad3df', land: '#f2efe9', street: '#ffffff', motorway: '#e9a3ad', mainRoad: '#f6d3a0' };
/** Zoom levels from which roads are drawn. */
const MIN_ZOOM = { mainRoads: 8, streets: 13 };
const MAX_ZOOM = 19; // closer tiles are blank
/** Widths of lines: `minPx` up to a zoom level of about `fromZoom`, and `pxPerZoom` wider with each further level. */
const LINE_WIDTH = {
  mainRoads: { minPx: 0.8, fromZoom: 9, pxPerZoom: 0.6 },
  streets: { minPx: 1.2, fromZoom: 13, pxPerZoom: 1.8 },
};
// streets are drawn up to about 11 km from an airport; the unit is the width of the world map
const MAX_AIRPORT_DISTANCE = 0.0003;

/**
 * A point on the square world map that web maps use. Both numbers are 0 in the north-west corner and 1 in the
 * south-east corner.
 */
type WorldPoint = [x: number, y: number];
/** A rectangle on the world map. `minY` is its northern side. */
type Bounds = { minX: number; minY: number; maxX: number; maxY: number };
/** An island or a road. `kind` is only set for main roads. */
type MapShape = { points: WorldPoint[]; bounds: Bounds; kind?: string | undefined };

function toWorld([longitude, latitude]: readonly number[]): WorldPoint {
  return [longitude! / 360 + 0.5, 0.5 - Math.asinh(Math.tan((latitude! * Math.PI) / 180)) / (2 * Math.PI)];
}

function createShape(positions: readonly (readonly number[])[], kind?: string): MapShape {
  const points = positions.map(toWorld);
  return { points, bounds: boundsOf(points), kind };
}

function boundsOf(points: readonly WorldPoint[]): Bounds {
  const bounds = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity };
  for (const [x, y] of points) {
    bounds.minX = Math.min(bounds.minX, x);
    bounds.minY = Math.min(bounds.minY, y);
    bounds.maxX = Math.max(bounds.maxX, x);
    bounds.maxY = Math.max(bounds.maxY, y);
  }
  return bounds;
}

const haveOverlap = (a: Bounds, b: Bounds): boolean =>
  a.minX <= b.maxX && a.maxX >= b.minX && a.minY <= b.maxY && a.maxY >= b.minY;

const islands = once(() => readIslands().map(({ points }) => createShape(points)));
const mainRoads = once(() => readMainRoads().map(({ points, kind }) => createShape(points, kind)));
const streetsAround = memoize((icao: AirportCode) => {
  const toLongitudeLatitude = unprojectorOf(icao);
  return readCityRoads(icao).map(({ points }) => createShape(points.map(toLongitudeLatitude)));
});

const renderTile = (content: string): Promise<Buffer> =>
  sharp(
    Buffer.from(
      `<svg xmlns="http://www.w3.org/2000/svg" width="${TILE_SIZE_PX}" height="${TILE_SIZE_PX}"><rect width="100%" height="100%" fill="${COLORS.sea}"/>${content}</svg>`,
    ),
  )
    .png()
    .toBuffer();

const blankTile = once(() => renderTile(''));

/** `column` and `row` count the tiles of a zoom level from the north-west corner of the world map. */
function drawTile(zoom: number, column: number, row: number): Promise<Buffer> {
  const tilesPerSide = 2 ** zoom;
  const tile: Bounds = {
    minX: column / tilesPerSide,
    minY: row / tilesPerSide,
    maxX: (column + 1) / tilesPerSide,
    maxY: (row + 1) / tilesPerSide,
  };
  const isInTile = ({ bounds }: MapShape) => haveOverlap(bounds, tile);
  const land = zoom <= MAX_ZOOM ? islands().filter(isInTile) : [];
  if (!land.length) return blankTile();

  const pixelsPerWorld = tilesPerSide * TILE_SIZE_PX;
  const toPath = ({ points }: MapShape) => {
    const pixels = points.map(
      ([x, y]) => `${((x - tile.minX) * pixelsPerWorld).toFixed(1)} ${((y - tile.minY) * pixelsPerWorld).toFixed(1)}`,
    );
    return `M${pixels.join('L')}`;
  };
  const drawLines = (shapes: MapShape[], color: string, width: number) =>
    `<path d="${shapes.filter(isInTile).map(toPath).join('')}" fill="none" stroke="${color}" stroke-width="${width}" stroke-linejoin="round"/>`;

  const streets = zoom >= MIN_ZOOM.streets ? airportsNear(tile).flatMap(streetsAround) : [];
  const roads = zoom >= MIN_ZOOM.mainRoads ? mainRoads() : [];
  const motorways = roads.filter(({ kind }) => kind === 'motorway');
  const otherRoads = roads.filter(({ kind }) => kind !== 'motorway');
  const roadWidth = lineWidth(zoom, LINE_WIDTH.mainRoads);
  return renderTile(
    [
      `<path d="${land.map((island) => `${toPath(island)}Z`).join('')}" fill="${COLORS.land}"/>`,
      drawLines(streets, COLORS.street, lineWidth(zoom, LINE_WIDTH.streets)),
      drawLines(otherRoads, COLORS.mainRoad, roadWidth),
      drawLines(motorways, COLORS.motorway, roadWidth),
    ].join(''),
  );
}

const lineWidth = (zoom: number, { minPx, fromZoom, pxPerZoom }: (typeof LINE_WIDTH)['streets']): number =>
  Math.max(minPx, (zoom - fromZoom) * pxPerZoom);

/** Returns the airports whose streets may be on a tile. The map has streets only around airports. */
const airportsNear = (tile: Bounds): AirportCode[] =>
  AIRPORT_CODES.filter((icao) => {
    const { lat, lon } = FRAMES[icao].origin;
    const [x, y] = toWorld([lon, lat]);
    return Math.hypot(x - tile.minX, y - tile.minY) < MAX_AIRPORT_DISTANCE;
  });

/** Returns the map tile for a path as a PNG file. Everything outside Taiwan's islands is drawn as sea. */
export function createStreetTile(path: string): Promise<Buffer> {
  const match = TILE_PATH.exec(path);
  if (!match) return blankTile();
  const [, zoom, column, row] = match;
  return drawTile(Number(zoom), Number(column), Number(row));
}
