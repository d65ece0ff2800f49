import { escapeHtml } from '../../core/text';
import type { RouteCardState } from './card-state';
import { isRecent, type ObservedAircraft } from './observation';
import { greatCirclePoints, type Place, type RouteEnd, type RouteEndpoints, wrapLongitude } from './route';
import type { WorldLand } from './world';

export type MapPoint = { x: number; y: number };
/** What `createPlaneMotion` needs to move the aircraft on the map. */
export type RouteDrawing = { route: MapPoint[]; scale: number; project(place: Place): MapPoint };

const UNITS_PER_DEGREE = 2;
/** The map's width divided by its height. */
const ASPECT = 1.7;
const MIN_VIEW = { width: 24, height: 18 };
const MARGIN = { horizontal: 28, vertical: 24 };
/**
 * The label with an airport's code: its font size as a share of the map's width, and its distance above the airport as
 * a share of the map's height.
 */
const AIRPORT_CODE = { fontSize: 0.038, distanceAbove: 0.055 };
/** Radii of the dots, as shares of the map's width. */
const DOT_RADIUS = { airport: 0.012, observed: 0.02 };
const TRACK_LIMITS = { maxAgeS: 120, maxGapS: 45, maxJump: 3 };

/** An aircraft from above, 18 units wide and 21 long. Its nose points to −y, and the origin is its centre. */
export const aircraftGlyph =
  'M0-10.5c1 0 1.6 1.6 1.6 3.4v3.7L9 1.4v2.2L1.6 1.4v4.8l2.2 2.2v2.1L0 9.3l-3.8 1.2V8.4l2.2-2.2V1.4L-9 3.6V1.4l7.4-4.8v-3.7c0-1.8.6-3.4 1.6-3.4z';

export const linePath = (points: readonly MapPoint[]): string =>
  points.map(({ x, y }, index) => `${index ? 'L' : 'M'}${x.toFixed(2)} ${y.toFixed(2)}`).join('');

export const directionOf = (from: MapPoint, to: MapPoint): number =>
  (Math.atan2(to.y - from.y, to.x - from.x) * 180) / Math.PI + 90;

export const planeTransform = ({ x, y }: MapPoint, headingDeg: number, scale: number): string =>
  `translate(${x.toFixed(3)} ${y.toFixed(3)}) rotate(${headingDeg.toFixed(1)}) scale(${scale.toFixed(4)})`;

/**
 * Projects a coast onto the map. Longitudes run on past ±180° from the meridian. Otherwise a line across the whole map
 * would connect the points on both sides of its edge.
 */
function projectRing(ring: readonly number[][], meridian: number): MapPoint[] {
  let degreesEastOfMeridian = 0;
  return ring.map(([lon, lat]) => {
    const shortestStepFromPreviousPoint = wrapLongitude(lon - meridian - degreesEastOfMeridian);
    degreesEastOfMeridian += shortestStepFromPreviousPoint;
    return { x: degreesEastOfMeridian * UNITS_PER_DEGREE, y: -lat * UNITS_PER_DEGREE };
  });
}

function createLandMarkup({ polygons }: WorldLand, meridian: number): string {
  const coasts = polygons.map((ring) => `${linePath(projectRing(ring, meridian))}Z`);
  // Copies continue the land on both sides, because the map can extend past ±180° from the meridian.
  const copies = [-360, 360].map((offsetDeg) => `<use href="#app-route-coasts" x="${offsetDeg * UNITS_PER_DEGREE}"/>`);
  return `<g class="app-route-land"><path id="app-route-coasts" d="${coasts.join('')}"/>${copies.join('')}</g>`;
}

let drawnLand: { land: WorldLand; meridian: number; markup: string } | undefined;

/** Caches the markup, because the card is redrawn with each new position, while land and meridian rarely change. */
function landMarkup(land: WorldLand, meridian: number): string {
  if (drawnLand?.land !== land || drawnLand.meridian !== meridian)
    drawnLand = { land, meridian, markup: createLandMarkup(land, meridian) };
  return drawnLand.markup;
}

function viewBoxAround(points: readonly MapPoint[]) {
  const xs = points.map(({ x }) => x);
  const ys = points.map(({ y }) => y);
  const left = Math.min(...xs);
  const right = Math.max(...xs);
  const top = Math.min(...ys);
  const bottom = Math.max(...ys);
  const minHeight = Math.max(MIN_VIEW.height, bottom - top + MARGIN.vertical);
  const width = Math.max(MIN_VIEW.width, right - left + MARGIN.horizontal, minHeight * ASPECT);
  const height = width / ASPECT;
  return { x: (left + right - width) / 2, y: (top + bottom - height) / 2, width, height };
}

function trackMarkup(observed: ObservedAircraft, project: RouteDrawing['project'], now: number): string {
  const samples = observed.samples
    .filter((sample) => sample.source === observed.source && isRecent(sample, now, TRACK_LIMITS.maxAgeS))
    .sort((a, b) => a.at - b.at);
  const segments = samples.slice(1).map((sample, index) => {
    const previous = samples[index]; // `sample` has the index + 1.
    const gapS = sample.at - previous.at;
    const from = project(previous);
    const to = project(sample);
    const isJoined =
      gapS > 0 && gapS <= TRACK_LIMITS.maxGapS && Math.hypot(to.x - from.x, to.y - from.y) < TRACK_LIMITS.maxJump;
    return isJoined ? `<path class="app-route-observed" d="${linePath([from, to])}"/>` : '';
  });
  return segments.join('');
}

const planeMarkup = (kind: 'observed' | 'planned', transform: string, title: string) =>
  `<path data-route-plane="${kind}" class="app-route-plane is-${kind}" d="${aircraftGlyph}" transform="${transform}"><title>${title}</title></path>`;

export function drawFlightRouteMap(
  endpoints: RouteEndpoints | null,
  observed: ObservedAircraft | null,
  state: RouteCardState,
  { land, now }: { land: WorldLand; now: number },
): { markup: string; drawing?: RouteDrawing } {
  const { from, to } = endpoints ?? {};
  if (!from || !to) return { markup: '<p class="app-setting-note">機場座標尚未提供，暫不繪製航線。</p>' };

  const meridian = from.lon + wrapLongitude(to.lon - from.lon) / 2;
  const project = ({ lat, lon }: Place) => ({
    x: UNITS_PER_DEGREE * wrapLongitude(lon - meridian),
    y: -UNITS_PER_DEGREE * lat,
  });
  const route = greatCirclePoints(from, to).map(project);
  const observedPoint = observed && project(observed);
  const { x, y, width, height } = viewBoxAround(observedPoint ? [...route, observedPoint] : route);
  const scale = width * 0.003;

  const circleMarkup = (name: string, at: MapPoint, share: number, content = '') =>
    `<circle class="${name}" cx="${at.x.toFixed(2)}" cy="${at.y.toFixed(2)}" r="${(width * share).toFixed(2)}">${content}</circle>`;
  function airportCodeMarkup(end: RouteEnd): string {
    const airport = project(end);
    const fontSize = width * AIRPORT_CODE.fontSize;
    const preferredTextY = airport.y - height * AIRPORT_CODE.distanceAbove;
    const minTextY = y + fontSize;
    const textY = Math.max(preferredTextY, minTextY); // Below the top edge of the map.
    return `<text x="${airport.x.toFixed(2)}" y="${textY.toFixed(2)}" font-size="${fontSize.toFixed(2)}">${escapeHtml(end.iata)}</text>`;
  }
  function aircraftMarkup(): string {
    if (observed && observedPoint) {
      const dotTitle = '<title>最新實際觀測座標</title>';
      const transform = planeTransform(observedPoint, observed.heading ?? 0, scale);
      return (
        circleMarkup('app-route-observed-target', observedPoint, DOT_RADIUS.observed, dotTitle) +
        planeMarkup('observed', transform, '實際位置圖示 · 動畫僅為視覺銜接')
      );
    }
    if (state !== 'planned-route') return '';
    const start = planeTransform(route[0], directionOf(route[0], route[1]), scale);
    return planeMarkup('planned', start, '預計航線演示 · 非實際位置');
  }

  const label = escapeHtml(`${from.iata}至${to.iata}航線示意及可用觀測位置`);
  const viewBox = [x, y, width, height].map((value) => value.toFixed(2)).join(' ');
  const layers = [
    landMarkup(land, meridian),
    `<path class="app-route-planned" d="${linePath(route)}"/>`,
    observed ? trackMarkup(observed, project, now) : '',
    ...[from, to].map((end) => circleMarkup('app-route-airport', project(end), DOT_RADIUS.airport)),
    ...[from, to].map(airportCodeMarkup), // Drawn after both dots, which overlap the texts on short routes.
    aircraftMarkup(),
  ];
  return {
    markup: `<svg class="app-flight-route-map" role="img" aria-label="${label}" viewBox="${viewBox}">${layers.join('')}</svg>`,
    drawing: { route, scale, project },
  };
}
