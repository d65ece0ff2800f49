import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { escapeHtml } from '../../../app/src/core/text';
import { flatOffset, METRES_PER_DEGREE } from '../../../app/src/flights/geo-helpers';
import { airportCentres } from '../../../app/src/transport/guide/airport-centres';
import type { NativeTransportMapState } from '../../../app/src/transport/native/records';

const SIZE = { width: 400, height: 260, margin: 36 };
const MIN_M_PER_UNIT = 6; // limits the zoom, so that a single point is shown with more than a kilometre around it
const MIDDLE_OF_TAIWAN = { latitude: 23.7, longitude: 121 };

type PlainMapView = { map: NativeTransportMapState; position: GeoPoint | null; heading: number | null };

/**
 * Draws a map with only routes and points, without streets. North is at the top, and the scale fits everything into the
 * drawing. The returned `positionAt` converts a point of the drawing to a position.
 */
export function drawPlainMap({ map, position, heading }: PlainMapView) {
  const stops = map.sections.flatMap((section) => section.stops);
  const ends = [map.target, map.origin].filter((end) => end != null);
  const route = [...map.sections.flatMap(({ points }) => points), ...stops, ...ends];
  const airport = airportCentres[map.airport];
  const shown = [
    ...(route.length ? route : [airport ?? position ?? MIDDLE_OF_TAIWAN]),
    ...(position ? [position] : []),
  ];
  const middleOf = (axis: keyof GeoPoint) => {
    const values = shown.map((point) => point[axis]);
    return (Math.min(...values) + Math.max(...values)) / 2;
  };
  const centre = { latitude: middleOf('latitude'), longitude: middleOf('longitude') };
  const scale = shown.reduce((max, point) => {
    const [east, north] = flatOffset(point, centre);
    return Math.max(
      max,
      Math.abs(east) / (SIZE.width / 2 - SIZE.margin),
      Math.abs(north) / (SIZE.height / 2 - SIZE.margin),
    );
  }, MIN_M_PER_UNIT);

  function toDrawing(point: GeoPoint): string {
    const [east, north] = flatOffset(point, centre);
    return `${(east / scale).toFixed(1)} ${(-north / scale).toFixed(1)}`;
  }
  const dot = (point: GeoPoint, look: string, radius: number, more = '') =>
    `<g class="${look}" transform="translate(${toDrawing(point)})"><circle r="${radius}"/>${more}</g>`;
  const name = (text: string | undefined) => `<text y="-10">${escapeHtml(text)}</text>`;
  const arrow = heading === null ? '' : `<path d="M-6 -8L0 -18L6 -8Z" transform="rotate(${Math.round(heading)})"/>`;
  const shapes = [
    ...map.sections.map(({ points }) => `<polyline points="${points.map(toDrawing).join(' ')}"/>`),
    ...stops.map((stop) => dot(stop, 'place', 3)),
    airport && !route.length ? dot(airport, 'place', 5, name(map.airport)) : '',
    map.origin ? dot(map.origin, 'place', 5) : '',
    map.target ? dot(map.target, 'place', 5, name(map.target.name)) : '',
    position ? dot(position, 'position', 6, arrow) : '',
  ];
  const { width, height } = SIZE;

  return {
    markup: `<svg class="map" data-kind="map-point" viewBox="${-width / 2} ${-height / 2} ${width} ${height}">${shapes.join('')}</svg>`,
    positionAt: (x: number, y: number): GeoPoint => ({
      latitude: centre.latitude - (y * scale) / METRES_PER_DEGREE,
      longitude: centre.longitude + (x * scale) / METRES_PER_DEGREE / Math.cos((centre.latitude * Math.PI) / 180),
    }),
  };
}
