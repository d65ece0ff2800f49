import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { escapeHtml } from '../../../app/src/core/text';
import { flatOffset, METRES_PER_DEGREE } from '../../../app/src/flights/geo-helpers';
import { airportCentres } from '../../../app/src/transport/guide/airport-centres';
import type { NativeTransportMapState } from '../../../app/src/transport/native/records';

/** Size of the drawing, and the margin on each side, in its own units. */
const SIZE = { width: 400, height: 260, margin: 36 };
const MIN_M_PER_UNIT = 6; // limits the zoom, so that a single point is shown with more than a kilometre around it
/** Radii of the dots on the map, in the units of the drawing. */
const RADIUS = { stop: 3, place: 5, traveller: 6 };
const MIDDLE_OF_TAIWAN = { latitude: 23.7, longitude: 121 };

type PlainMapView = { map: NativeTransportMapState; position: GeoPoint | null; heading: number | null };

/** Returns the centre and the scale with which all points fit into the drawing. */
function fitPoints(points: readonly GeoPoint[]): { centre: GeoPoint; metresPerUnit: number } {
  const middleOf = (values: number[]) => (Math.min(...values) + Math.max(...values)) / 2;
  const centre = {
    latitude: middleOf(points.map(({ latitude }) => latitude)),
    longitude: middleOf(points.map(({ longitude }) => longitude)),
  };
  let metresPerUnit = MIN_M_PER_UNIT;
  for (const point of points) {
    const [eastM, northM] = flatOffset(point, centre);
    const neededForWidth = Math.abs(eastM) / (SIZE.width / 2 - SIZE.margin);
    const neededForHeight = Math.abs(northM) / (SIZE.height / 2 - SIZE.margin);
    metresPerUnit = Math.max(metresPerUnit, neededForWidth, neededForHeight);
  }
  return { centre, metresPerUnit };
}

const renderLabel = (text: string): string => `<text y="-10">${escapeHtml(text)}</text>`;

/** Renders an arrow above a dot, rotated to the compass direction in degrees. */
const renderArrow = (heading: number): string =>
  `<path d="M-6 -8L0 -18L6 -8Z" transform="rotate(${Math.round(heading)})"/>`;

/**
 * Draws a map with only routes and points, without streets. North is at the top, and the scale fits everything into the
 * drawing. The returned `positionAt` converts a point of the drawing to a position.
 */
export function drawPlainMap({ map, position, heading }: PlainMapView) {
  const { sections, origin, target } = map;
  const airportCentre = airportCentres[map.airport];
  const stops = sections.flatMap((section) => section.stops);
  const ends = [target, origin].filter((end) => end != null);
  const routePoints: GeoPoint[] = [...sections.flatMap(({ points }) => points), ...stops, ...ends];
  const hasRoute = routePoints.length > 0;

  const shownPoints = hasRoute ? routePoints : [airportCentre ?? position ?? MIDDLE_OF_TAIWAN];
  const { centre, metresPerUnit } = fitPoints(position ? [...shownPoints, position] : shownPoints);

  /** Returns the coordinates of a position in the drawing, as text for the markup. */
  function toDrawing(point: GeoPoint): string {
    const [eastM, northM] = flatOffset(point, centre);
    return `${(eastM / metresPerUnit).toFixed(1)} ${(-northM / metresPerUnit).toFixed(1)}`;
  }

  /** Converts a point of the drawing to its geographic position. */
  function positionAt(x: number, y: number): GeoPoint {
    const metresPerDegreeEast = METRES_PER_DEGREE * Math.cos((centre.latitude * Math.PI) / 180);
    return {
      latitude: centre.latitude - (y * metresPerUnit) / METRES_PER_DEGREE,
      longitude: centre.longitude + (x * metresPerUnit) / metresPerDegreeEast,
    };
  }

  const renderDot = (point: GeoPoint, className: 'place' | 'position', radius: number, labelOrArrow = '') =>
    `<g class="${className}" transform="translate(${toDrawing(point)})"><circle r="${radius}"/>${labelOrArrow}</g>`;

  const shapes = sections.map(({ points }) => `<polyline points="${points.map(toDrawing).join(' ')}"/>`);
  for (const stop of stops) shapes.push(renderDot(stop, 'place', RADIUS.stop));
  if (airportCentre && !hasRoute)
    shapes.push(renderDot(airportCentre, 'place', RADIUS.place, renderLabel(map.airport)));
  if (origin) shapes.push(renderDot(origin, 'place', RADIUS.place));
  if (target) shapes.push(renderDot(target, 'place', RADIUS.place, renderLabel(target.name)));
  if (position) {
    const arrow = heading === null ? '' : renderArrow(heading);
    shapes.push(renderDot(position, 'position', RADIUS.traveller, arrow));
  }

  const { width, height } = SIZE;
  const viewBox = `${-width / 2} ${-height / 2} ${width} ${height}`; // the origin is in the middle
  return {
    markup: `<svg class="map" data-kind="map-point" viewBox="${viewBox}">${shapes.join('')}</svg>`,
    positionAt,
  };
}
