import sharp from 'sharp';
import { AIRPORT_CODES, type AirportCode } from '../../app/src/core/capabilities';
import { unprojectorOf } from '../../data/frames';
import { readCityRoads } from '../../data/lib/city-map';
import { readIslands, readMainRoads } from '../../data/lib/island-map';
import { memoize, once } from '../../data/lib/once';

/**
 * Address of simple street-map tiles, with placeholders for their position. The host draws them from the project's own
 * map data, so that checks and screenshots need no internet access.
 */
export const LOCAL_TILES = '/__host/tiles/{z}/{x}/{y}.png';
const TILE_PATH = /^\/__host\/tiles\/(\d{1,2})\/(\d+)\/(\d+)\.png$/;

const SIZE_PX = 256;
const COLORS = { sea: '#aad3df', land: '#f2efe9', street: '#ffffff', motorway: '#e9a3ad', main: '#f6d3a0' };
const MIN_ZOOM = { mainRoads: 8, streets: 13, tooClose: 20 };
// streets are drawn up to about 11 km from an airport; the unit is the width of the world map
const CITY_REACH = 0.0003;

/**
 * A point on the square world map that web maps use. Both numbers are 0 in the north-west corner and 1 in the
 * south-east corner.
 */
type WorldPoint = [number, number];
type Figure = { points: WorldPoint[]; box: [number, number, number, number]; kind: string };

function toWorld([longitude, latitude]: readonly number[]): WorldPoint {
  return [longitude! / 360 + 0.5, 0.5 - Math.asinh(Math.tan((latitude! * Math.PI) / 180)) / (2 * Math.PI)];
}

function createFigure(positions: readonly (readonly number[])[], kind = ''): Figure {
  const points = positions.map(toWorld);
  const box: Figure['box'] = [1, 1, 0, 0];
  for (const [x, y] of points)
    Object.assign(box, [Math.min(box[0], x), Math.min(box[1], y), Math.max(box[2], x), Math.max(box[3], y)]);
  return { points, box, kind };
}

const islands = once(() => readIslands().map(({ points }) => createFigure(points)));
const mainRoads = once(() => readMainRoads().map(({ points, kind }) => createFigure(points, kind)));
const streetsAt = memoize((icao: AirportCode) => {
  const unproject = unprojectorOf(icao);
  return readCityRoads(icao).map(({ points }) => createFigure(points.map(unproject)));
});

const renderTile = (content: string): Promise<Buffer> =>
  sharp(
    Buffer.from(
      `<svg xmlns="http://www.w3.org/2000/svg" width="${SIZE_PX}" height="${SIZE_PX}"><rect width="100%" height="100%" fill="${COLORS.sea}"/>${content}</svg>`,
    ),
  )
    .png()
    .toBuffer();

const blankTile = once(() => renderTile(''));

function drawTile(zoom: number, column: number, row: number): Promise<Buffer> {
  const count = 2 ** zoom;
  const [west, north, east, south] = [column / count, row / count, (column + 1) / count, (row + 1) / count];
  const touches = ({ box }: Figure) => box[0] <= east && box[2] >= west && box[1] <= south && box[3] >= north;
  const land = zoom < MIN_ZOOM.tooClose ? islands().filter(touches) : [];
  if (!land.length) return blankTile();

  const pathOf = ({ points }: Figure) => {
    const pixels = points.map(
      ([x, y]) => `${((x - west) * count * SIZE_PX).toFixed(1)} ${((y - north) * count * SIZE_PX).toFixed(1)}`,
    );
    return `M${pixels.join('L')}`;
  };
  const lines = (figures: Figure[], color: string, width: number) =>
    `<path d="${figures.filter(touches).map(pathOf).join('')}" fill="none" stroke="${color}" stroke-width="${width}" stroke-linejoin="round"/>`;
  const isNear = (icao: AirportCode) => {
    const [x, y] = toWorld(unprojectorOf(icao)([0, 0]));
    return Math.hypot(x - west, y - north) < CITY_REACH;
  };
  const streets = zoom >= MIN_ZOOM.streets ? AIRPORT_CODES.filter(isNear).flatMap(streetsAt) : [];
  const roads = zoom >= MIN_ZOOM.mainRoads ? mainRoads() : [];
  const width = Math.max(0.8, (zoom - 9) * 0.6);
  return renderTile(
    `<path d="${land.map((island) => `${pathOf(island)}Z`).join('')}" fill="${COLORS.land}"/>` +
      lines(streets, COLORS.street, Math.max(1.2, (zoom - 13) * 1.8)) +
      lines(
        roads.filter(({ kind }) => kind !== 'motorway'),
        COLORS.main,
        width,
      ) +
      lines(
        roads.filter(({ kind }) => kind === 'motorway'),
        COLORS.motorway,
        width,
      ),
  );
}

/** Returns the map tile for a path as a PNG file. Everything outside Taiwan's islands is drawn as sea. */
export function createStreetTile(path: string): Promise<Buffer> {
  const [zoom, column, row] = TILE_PATH.exec(path)?.slice(1).map(Number) ?? [];
  return zoom === undefined ? blankTile() : drawTile(zoom, column!, row!);
}
