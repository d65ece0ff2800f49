import type { GeoPoint } from '../../core/geo-frame';
import { asRecord, isArrayWithLength, isFiniteNumber } from '../../core/readers';
import { isValidCoordinate } from '../../flights/geo-helpers';
import { pageNow } from '../../runtime/requests/page-clock';
import type { TransitItinerary } from '../transit/responses';

const MAX = { parts: 100, positions: 50_000 };

export type RouteStop = GeoPoint & { id: string; name?: string };

/** A part of a route on the map. Two lists of sections with the same ids in the same order are the same route. */
export type RouteSection = {
  id: string;
  points: readonly GeoPoint[];
  stops: readonly RouteStop[];
  system?: string;
  line?: string;
};

/** Converts a GeoJSON geometry to sections. Throws an error with a text for the user if it is invalid. */
export function routeGeometrySections(geometry: unknown): RouteSection[] {
  const { type, coordinates } = asRecord(geometry);
  if (type !== 'LineString' && type !== 'MultiLineString') throw new Error('此路線尚未提供可用的道路形狀。');
  const parts = type === 'LineString' ? [coordinates] : coordinates;
  if (!isArrayWithLength(parts, 1, MAX.parts)) throw new Error('路線形狀不完整。');
  let remainingPositions = MAX.positions;
  return parts.map((part, index) => {
    if (!isArrayWithLength(part, 2, remainingPositions)) throw new Error('路線形狀不完整。');
    remainingPositions -= part.length;
    return { id: `preview-${index}`, points: part.map(readPosition), stops: [] };
  });
}

function readPosition(position: unknown): GeoPoint {
  if (!isArrayWithLength(position, 2, Infinity)) throw new Error('路線座標不完整。');
  const point = { latitude: position[1], longitude: position[0] } as Partial<GeoPoint>;
  if (!isValidCoordinate(point)) throw new Error('路線座標格式不符。');
  return point;
}

/** Returns the rides whose tracks the server has verified and that are still valid. `now` is in seconds. */
export function verifiedRailSections(
  itinerary: TransitItinerary | null | undefined,
  now = pageNow() / 1000,
): RouteSection[] {
  return (itinerary?.legs ?? []).flatMap(({ mode, id, system, route_id, pattern_id, stops, geometry }) => {
    const isDrawable =
      mode === 'rail' &&
      geometry?.crs === 'WGS84' &&
      geometry.axis_order === 'latitude,longitude' &&
      geometry.id === pattern_id &&
      geometry.verified === true &&
      isFiniteNumber(geometry.valid_until) &&
      geometry.valid_until > now &&
      isArrayWithLength(geometry.coordinates, 2, Infinity) &&
      geometry.coordinates.every(isValidCoordinate);
    if (!isDrawable) return [];
    const stopsWithPosition = (Array.isArray(stops) ? stops : []).filter(isValidCoordinate) as RouteStop[];
    return [{ id, system, line: route_id, points: geometry.coordinates, stops: stopsWithPosition }];
  });
}

const VIEW = { minWidth: 280, minHeight: 180, margin: 42 };
const MIN_SPAN = 0.00012; // About 700 m. Prevents a map around a single point from being enlarged endlessly.

export type MercatorViewport = { width: number; height: number; point(place: GeoPoint): [number, number] };

const mercatorX = ({ longitude }: GeoPoint): number => (longitude * Math.PI) / 180;
const mercatorY = ({ latitude }: GeoPoint): number => -Math.log(Math.tan(Math.PI / 4 + (latitude * Math.PI) / 360));

function extentOf(values: readonly number[]): { span: number; centre: number } {
  const low = values.reduce((min, value) => Math.min(min, value));
  const high = values.reduce((max, value) => Math.max(max, value));
  return { span: Math.max(high - low, MIN_SPAN), centre: (low + high) / 2 };
}

/** Returns a web Mercator projection that fits all points into the map, with north at the top. */
export function fitMercatorViewport(
  points: readonly GeoPoint[],
  availableWidth = 400,
  availableHeight = 260,
): MercatorViewport | null {
  if (!points.length || !points.every(isValidCoordinate)) return null;
  const width = Math.max(VIEW.minWidth, availableWidth);
  const height = Math.max(VIEW.minHeight, availableHeight);
  const xExtent = extentOf(points.map(mercatorX));
  const yExtent = extentOf(points.map(mercatorY));
  const scale = Math.min((width - 2 * VIEW.margin) / xExtent.span, (height - 2 * VIEW.margin) / yExtent.span);
  return {
    width,
    height,
    point: (place) => [
      (mercatorX(place) - xExtent.centre) * scale + width / 2,
      (mercatorY(place) - yExtent.centre) * scale + height / 2,
    ],
  };
}
