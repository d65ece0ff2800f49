import * as L from 'leaflet';
import 'leaflet/dist/leaflet.css';
import { type GeoPoint, normalizeHeading, taiwanMapView } from '../../core/geo-frame';
import { STREET_MAP_TILES } from '../../core/sources';
import { escapeHtml } from '../../core/text';
import { flatOffset } from '../../flights/geo-helpers';
import type { PositionFix } from '../../runtime/location/device-location';
import { airportCentres } from '../guide/airport-centres';
import type { ZoomAction } from './drawing-view';
import type { FollowState, TransportMapUpdate } from './map-types';

const ZOOM = { min: 6, max: 19, onePoint: 14, route: 15, user: 17 };
const MARGIN_PX = { left: 30, right: 40, belowTop: 24, aboveSheet: 24, maxBottom: 330, usualTop: 100 };
const BOTTOM_SHARE = { usual: 0.48, max: 0.62 };
const USER_ABOVE_MIDDLE = 0.18; // of the height: the sheet covers the lower half
const RECENTRE_M = 5;
const USER_COLOR = '#217aff';
const USUAL_ACCENT = '#087e7a';
const STILL = { animate: false };
const USER_MARK =
  '<span data-location-dot class="app-transport-location-dot"></span><span data-location-arrow class="app-transport-location-arrow" hidden></span>';

export type TileStatus = 'loading' | 'ready' | 'error';

export type BasemapOptions = {
  tiles?: string | undefined;
  onStatus?(status: TileStatus): void;
  onManualPan?(): void;
  onPoint?(point: GeoPoint): void;
};

export type TransportBasemap = ReturnType<typeof createTransportBasemap>;

const latLngOf = ({ latitude, longitude }: GeoPoint): L.LatLngTuple => [latitude, longitude];

function createTiles(address: string, onStatus: BasemapOptions['onStatus']): L.TileLayer {
  let batch = { loaded: 0, failed: 0 };
  return L.tileLayer(address, {
    minZoom: ZOOM.min,
    maxZoom: ZOOM.max,
    keepBuffer: 0,
    updateWhenIdle: true,
    updateWhenZooming: false,
    detectRetina: false,
  }).on({
    loading() {
      batch = { loaded: 0, failed: 0 };
      onStatus?.('loading');
    },
    tileload() {
      batch.loaded += 1;
      onStatus?.('ready');
    },
    tileerror() {
      batch.failed += 1;
    },
    load() {
      if (!batch.loaded && batch.failed) onStatus?.('error');
    },
  });
}

/** The street map with the route and the user on it. It keeps still unless something new arrives. */
export function createTransportBasemap(
  element: HTMLElement,
  { tiles: address = STREET_MAP_TILES, onStatus, onManualPan, onPoint }: BasemapOptions = {},
) {
  const taiwan = L.latLngBounds(taiwanMapView.bounds);
  const map = L.map(element, {
    zoomControl: false,
    attributionControl: false,
    zoomAnimation: false,
    fadeAnimation: false,
    markerZoomAnimation: false,
    inertia: true,
    minZoom: ZOOM.min,
    maxZoom: ZOOM.max,
    maxBounds: taiwan,
    maxBoundsViscosity: 1,
    scrollWheelZoom: false,
    preferCanvas: false,
  }).setView(taiwanMapView.center, taiwanMapView.zoom, STILL);
  const tiles = createTiles(address, onStatus).addTo(map);
  const route = L.layerGroup().addTo(map);

  let airport = '';
  let fitPoints: L.LatLngTuple[] = [];
  let fitKey = '';
  let paused = false;
  let disposed = false;
  let fitWaits = false;
  let following = false;
  let zoomsIn = false; // on the followed user, once the map can: it was not in use, or showed the route while they were lost
  let userMoved = false;
  let userShown = false; // without an airport the map goes to the user, once
  let user: { fix: PositionFix; marker: L.Marker; circle: L.Circle } | undefined;
  let centred: GeoPoint | undefined;
  let bearing: number | null = null;

  const styleOf = (name: string) =>
    getComputedStyle(element.closest('.app-transport-content') ?? element)
      .getPropertyValue(name)
      .trim();

  /** Between the controls at the top and the sheet, in pixels from the top. */
  function visiblePart(): { from: number; to: number; height: number } {
    const height = element.clientHeight || 400;
    const from = Number.parseFloat(styleOf('--transport-top-height')) || MARGIN_PX.usualTop;
    const to = Number.parseFloat(styleOf('--transport-map-visible-bottom')) || height;
    return { from, to: Math.min(to, height), height };
  }

  /** What a fit keeps free at the top, and at the bottom more than usual where the sheet reaches higher. */
  function covered(): { top: number; bottom: number } {
    const { from, to, height } = visiblePart();
    const bottom = Math.max(
      Math.min(height * BOTTOM_SHARE.usual, MARGIN_PX.maxBottom),
      Math.min(height - to + MARGIN_PX.aboveSheet, height * BOTTOM_SHARE.max),
    );
    return { top: from + MARGIN_PX.belowTop, bottom };
  }

  function margins(): L.FitBoundsOptions {
    const { top, bottom } = covered();
    return { paddingTopLeft: [MARGIN_PX.left, top], paddingBottomRight: [MARGIN_PX.right, bottom] };
  }

  /** That many pixels further south on the map as it is zoomed out furthest. */
  function southOf(place: L.LatLngExpression, pixels: number): L.LatLng {
    const zoom = map.getMinZoom();
    return map.unproject(map.project(place, zoom).add([0, pixels]), zoom);
  }

  /** In the middle of what is not covered. */
  function showTaiwan(): void {
    const { top, bottom } = covered();
    map.setView(southOf(taiwanMapView.center, (bottom - top) / 2), map.getMinZoom(), STILL);
  }

  function centreOn({ coords }: PositionFix, forced: boolean): void {
    if (paused || (!forced && centred && Math.hypot(...flatOffset(centred, coords)) < RECENTRE_M)) return;
    centred = coords;
    zoomsIn = false;
    const zoom = forced ? ZOOM.user : map.getZoom();
    const below = map
      .project(latLngOf(coords), zoom)
      .add([0, Math.round((element.clientHeight || 500) * USER_ABOVE_MIDDLE)]);
    map.setView(map.unproject(below, zoom), zoom, STILL);
  }

  function fitView(): void {
    if (!fitPoints.length) return;
    fitWaits = paused;
    if (paused) return;
    zoomsIn = following && (zoomsIn || !user);
    if (following && user) centreOn(user.fix, zoomsIn);
    else if (airport)
      map.fitBounds(fitPoints, { ...STILL, ...margins(), maxZoom: fitPoints.length > 1 ? ZOOM.route : ZOOM.onePoint });
    else if (!userShown && !userMoved) showTaiwan();
  }

  function update({ airport: shown, sections, stops }: TransportMapUpdate): void {
    airport = shown;
    route.clearLayers();
    const stroke = { color: styleOf('--accent') || USUAL_ACCENT, className: 'app-transport-map-stroke' };
    for (const { points } of sections)
      L.polyline(points.map(latLngOf), { ...stroke, weight: 5, opacity: 0.95, interactive: false }).addTo(route);
    for (const stop of stops)
      L.circleMarker(latLngOf(stop), { ...stroke, radius: 5, weight: 2, fillColor: '#fff', fillOpacity: 1 })
        .bindTooltip(escapeHtml(stop.name || stop.id), { direction: 'top' }) // a text is read as markup
        .addTo(route);

    const points = [...sections.flatMap((section) => section.points), ...stops].map(latLngOf);
    const centre = airportCentres[airport];
    fitPoints = points.length ? points : [centre ? latLngOf(centre) : taiwanMapView.center];
    const key = JSON.stringify([airport, sections.map(({ id }) => id), fitPoints[0], fitPoints.at(-1)]);
    if (key === fitKey) return;
    fitKey = key;
    fitView();
  }

  function heading(degrees: number | null): void {
    bearing = degrees;
    const [dot, arrow] = (user?.marker.getElement()?.children ?? []) as Iterable<HTMLElement>;
    if (!dot || !arrow) return;
    dot.hidden = bearing !== null;
    arrow.hidden = bearing === null;
    arrow.style.transform = `rotate(${normalizeHeading(bearing ?? 0)}deg)`; // the map itself never turns
  }

  function position(fix: PositionFix, state: FollowState): void {
    const place = latLngOf(fix.coords);
    const icon = () =>
      L.divIcon({
        className: 'app-transport-user-location',
        html: USER_MARK,
        iconSize: [32, 32],
        iconAnchor: [16, 16],
      });
    user = {
      fix,
      circle:
        user?.circle ??
        L.circle(place, {
          radius: 1,
          color: USER_COLOR,
          weight: 1,
          fillColor: USER_COLOR,
          fillOpacity: 0.12,
          interactive: false,
        }).addTo(map),
      marker: user?.marker ?? L.marker(place, { icon: icon(), interactive: false, keyboard: false }).addTo(map),
    };
    user.circle.setLatLng(place).setRadius(fix.coords.accuracy);
    user.marker.setLatLng(place);
    heading(bearing);
    following = state.following;
    if (following) {
      zoomsIn ||= state.initial;
      centreOn(fix, zoomsIn);
    } else if (!userShown && !userMoved && !airport) {
      userShown = true;
      centreOn(fix, true);
    }
  }

  function clearPosition(): void {
    user?.circle.remove();
    user?.marker.remove();
    user = undefined;
    centred = undefined;
  }

  /** What one looks at keeps its place: the followed user, or else the middle of what is visible. */
  function zoomBy(levels: number): void {
    const { from, to } = visiblePart();
    const middle = L.point((MARGIN_PX.left + map.getSize().x - MARGIN_PX.right) / 2, (from + to) / 2);
    const zoom = Math.min(Math.max(map.getZoom() + levels, map.getMinZoom()), map.getMaxZoom()); // beyond, it would pan
    map.setZoomAround(following && user ? latLngOf(user.fix.coords) : middle, zoom, STILL);
  }

  function zoom(action: ZoomAction): void {
    userMoved = true;
    if (action !== 'fit') {
      zoomBy(action === 'in' ? 1 : -1);
      return;
    }
    following = false;
    if (airport) fitView();
    else showTaiwan(); // which a map that was moved is not brought back to by itself
  }

  function resize(): void {
    if (paused) {
      fitWaits = true;
      return;
    }
    map.setMaxBounds(); // the library glides back into them, and would end that after the fit
    map.invalidateSize(STILL);
    map.setMinZoom(ZOOM.min); // the zoom that fits is never reckoned below the present minimum
    map.setMinZoom(Math.max(ZOOM.min, map.getBoundsZoom(taiwan)));
    fitView();
    const { top, bottom } = covered();
    map.setMaxBounds(L.latLngBounds(southOf(taiwan.getSouthWest(), bottom - top), taiwan.getNorthEast()));
  }

  function pause(): void {
    if (paused) return;
    paused = true;
    map.stop();
    tiles.remove();
  }

  function resume(): void {
    if (!paused) return;
    paused = false;
    map.invalidateSize(STILL);
    if (fitWaits) fitView();
    tiles.addTo(map); // last, so that no tile of the view before is asked for
  }

  map.on('click', ({ latlng }) => paused || onPoint?.({ latitude: latlng.lat, longitude: latlng.lng }));
  map.on('dragstart', () => {
    userMoved = true;
    following = false;
    onManualPan?.();
  });

  const alive =
    <Arguments extends unknown[]>(operation: (...given: Arguments) => void) =>
    (...given: Arguments): void => {
      if (!disposed) operation(...given);
    };

  return {
    update: alive(update),
    position: alive(position),
    clearPosition: alive(clearPosition),
    heading: alive(heading),
    zoom: alive(zoom),
    resize: alive(resize),
    pause: alive(pause),
    resume: alive(resume),
    dispose: alive(() => {
      disposed = true;
      map.remove();
    }),
  };
}
