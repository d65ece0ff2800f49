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

const ZOOM = { min: 6, max: 19, singlePoint: 14, route: 15, user: 17 };
const MARGIN_PX = { left: 30, right: 40, belowTop: 24, aboveSheet: 24, maxUsualBottom: 330, defaultTop: 100 };
/**
 * Height of the area at the bottom of the map in which no route is shown, because the sheet covers it. It is a share of
 * the map's height: usually `usual`, but up to `max` if the sheet is higher.
 */
const BOTTOM_SHARE = { usual: 0.48, max: 0.62 };
// The sheet covers the lower half of the map, so the user's position is shown above the centre. This is the distance as
// a share of the map's height.
const USER_OFFSET_SHARE = 0.18;
const MIN_RECENTRE_M = 5;
const USER_COLOR = '#217aff';
const DEFAULT_ACCENT = '#087e7a';
const WITHOUT_ANIMATION = { animate: false };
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

const toLatLng = ({ latitude, longitude }: GeoPoint): L.LatLngTuple => [latitude, longitude];

function createTiles(urlTemplate: string, onStatus: BasemapOptions['onStatus']): L.TileLayer {
  let batch = { loaded: 0, failed: 0 };
  return L.tileLayer(urlTemplate, {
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

/**
 * The street map with the route and the user's position. It only moves by itself after a new route, a new position or a
 * change of its size.
 */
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
  }).setView(taiwanMapView.center, taiwanMapView.zoom, WITHOUT_ANIMATION);
  const tiles = createTiles(address, onStatus).addTo(map);
  const route = L.layerGroup().addTo(map);

  let airport = '';
  let fitPoints: L.LatLngTuple[] = [];
  let fitKey = '';
  let paused = false;
  let disposed = false;
  let isFitPending = false;
  let isFollowing = false;
  let shouldZoomIn = false; // zoom in on the followed user as soon as the map has a position and is not paused
  let hasUserMovedMap = false;
  let hasShownUser = false; // if no airport is chosen, the map moves to the user's first position only
  let user: { fix: PositionFix; marker: L.Marker; circle: L.Circle } | undefined;
  let lastCentre: GeoPoint | undefined;
  let bearing: number | null = null;

  const readCssVariable = (name: string) =>
    getComputedStyle(element.closest('.app-transport-content') ?? element)
      .getPropertyValue(name)
      .trim();

  /**
   * Returns the part of the map that is not covered by the controls at the top and the sheet at the bottom. In pixels
   * from the top.
   */
  function getVisibleRange(): { from: number; to: number; height: number } {
    const height = element.clientHeight || 400;
    const from = Number.parseFloat(readCssVariable('--transport-top-height')) || MARGIN_PX.defaultTop;
    const to = Number.parseFloat(readCssVariable('--transport-map-visible-bottom')) || height;
    return { from, to: Math.min(to, height), height };
  }

  /**
   * Returns the height in pixels at the top and bottom of the map where no route should be shown, because controls and
   * the sheet cover it.
   */
  function getPadding(): { top: number; bottom: number } {
    const { from: visibleTop, to: visibleBottom, height } = getVisibleRange();
    const usualBottom = Math.min(height * BOTTOM_SHARE.usual, MARGIN_PX.maxUsualBottom);
    const bottomAboveSheet = Math.min(height - visibleBottom + MARGIN_PX.aboveSheet, height * BOTTOM_SHARE.max);
    return { top: visibleTop + MARGIN_PX.belowTop, bottom: Math.max(usualBottom, bottomAboveSheet) };
  }

  function createFitPadding(): L.FitBoundsOptions {
    const { top, bottom } = getPadding();
    return { paddingTopLeft: [MARGIN_PX.left, top], paddingBottomRight: [MARGIN_PX.right, bottom] };
  }

  /** Returns the place that is `pixels` farther south on the map at the lowest zoom level. */
  function shiftSouth(place: L.LatLngExpression, pixels: number): L.LatLng {
    const zoom = map.getMinZoom();
    return map.unproject(map.project(place, zoom).add([0, pixels]), zoom);
  }

  /** Centres Taiwan in the part of the map that is not covered. */
  function showTaiwan(): void {
    const { top, bottom } = getPadding();
    map.setView(shiftSouth(taiwanMapView.center, (bottom - top) / 2), map.getMinZoom(), WITHOUT_ANIMATION);
  }

  function centreOnUser({ coords }: PositionFix, isForced: boolean): void {
    if (paused || (!isForced && lastCentre && Math.hypot(...flatOffset(lastCentre, coords)) < MIN_RECENTRE_M)) return;
    lastCentre = coords;
    shouldZoomIn = false;
    const zoom = isForced ? ZOOM.user : map.getZoom();
    const centrePixel = map
      .project(toLatLng(coords), zoom)
      .add([0, Math.round((element.clientHeight || 500) * USER_OFFSET_SHARE)]);
    map.setView(map.unproject(centrePixel, zoom), zoom, WITHOUT_ANIMATION);
  }

  function fitRouteOrUser(): void {
    if (!fitPoints.length) return;
    isFitPending = paused;
    if (paused) return;
    if (isFollowing && user) {
      centreOnUser(user.fix, shouldZoomIn);
      return;
    }
    const isAwaitingPosition = isFollowing;
    shouldZoomIn = isAwaitingPosition;
    fitRoute();
  }

  function fitRoute(): void {
    if (airport)
      map.fitBounds(fitPoints, {
        ...WITHOUT_ANIMATION,
        ...createFitPadding(),
        maxZoom: fitPoints.length > 1 ? ZOOM.route : ZOOM.singlePoint,
      });
    else if (!hasShownUser && !hasUserMovedMap) showTaiwan();
  }

  function drawRoute({ airport: newAirport, sections, stops }: TransportMapUpdate): void {
    airport = newAirport;
    route.clearLayers();
    const stroke = { color: readCssVariable('--accent') || DEFAULT_ACCENT, className: 'app-transport-map-stroke' };
    for (const { points } of sections)
      L.polyline(points.map(toLatLng), { ...stroke, weight: 5, opacity: 0.95, interactive: false }).addTo(route);
    for (const stop of stops)
      L.circleMarker(toLatLng(stop), { ...stroke, radius: 5, weight: 2, fillColor: '#fff', fillOpacity: 1 })
        .bindTooltip(escapeHtml(stop.name || stop.id), { direction: 'top' }) // Leaflet reads tooltips as HTML
        .addTo(route);

    const points = [...sections.flatMap((section) => section.points), ...stops].map(toLatLng);
    const centre = airportCentres[airport];
    fitPoints = points.length ? points : [centre ? toLatLng(centre) : taiwanMapView.center];
    const key = JSON.stringify([airport, sections.map(({ id }) => id), fitPoints[0], fitPoints.at(-1)]);
    if (key === fitKey) return;
    fitKey = key;
    fitRouteOrUser();
  }

  function showHeading(degrees: number | null): void {
    bearing = degrees;
    const [dot, arrow] = (user?.marker.getElement()?.children ?? []) as Iterable<HTMLElement>;
    if (!dot || !arrow) return;
    dot.hidden = bearing !== null;
    arrow.hidden = bearing === null;
    // the map always has north at the top, so the compass heading is also the angle on the screen
    arrow.style.transform = `rotate(${normalizeHeading(bearing ?? 0)}deg)`;
  }

  function showPosition(fix: PositionFix, state: FollowState): void {
    const latLng = toLatLng(fix.coords);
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
        L.circle(latLng, {
          radius: 1,
          color: USER_COLOR,
          weight: 1,
          fillColor: USER_COLOR,
          fillOpacity: 0.12,
          interactive: false,
        }).addTo(map),
      marker: user?.marker ?? L.marker(latLng, { icon: icon(), interactive: false, keyboard: false }).addTo(map),
    };
    user.circle.setLatLng(latLng).setRadius(fix.coords.accuracy);
    user.marker.setLatLng(latLng);
    showHeading(bearing);
    isFollowing = state.following;
    if (isFollowing) {
      shouldZoomIn ||= state.shouldZoomIn;
      centreOnUser(fix, shouldZoomIn);
    } else if (!hasShownUser && !hasUserMovedMap && !airport) {
      hasShownUser = true;
      centreOnUser(fix, true);
    }
  }

  function clearPosition(): void {
    user?.circle.remove();
    user?.marker.remove();
    user = undefined;
    lastCentre = undefined;
  }

  /**
   * Zooms in or out. If the map follows the user, their position stays at the same point of the screen. Otherwise the
   * centre of the map's visible part stays there.
   */
  function zoomBy(levels: number): void {
    const { from: visibleTop, to: visibleBottom } = getVisibleRange();
    const visibleRight = map.getSize().x - MARGIN_PX.right;
    const middle = L.point((MARGIN_PX.left + visibleRight) / 2, (visibleTop + visibleBottom) / 2);
    // keep the zoom within its limits, because setZoomAround would otherwise move the map
    const zoom = Math.min(Math.max(map.getZoom() + levels, map.getMinZoom()), map.getMaxZoom());
    const fixedPoint = isFollowing && user ? toLatLng(user.fix.coords) : middle;
    map.setZoomAround(fixedPoint, zoom, WITHOUT_ANIMATION);
  }

  function zoom(action: ZoomAction): void {
    hasUserMovedMap = true;
    if (action !== 'fit') {
      zoomBy(action === 'in' ? 1 : -1);
      return;
    }
    isFollowing = false;
    if (airport) fitRouteOrUser();
    else showTaiwan(); // `fitRouteOrUser` does nothing if the user has moved the map
  }

  function resize(): void {
    if (paused) {
      isFitPending = true;
      return;
    }
    removeLimits();
    map.invalidateSize(WITHOUT_ANIMATION);
    limitZoomToTaiwan();
    fitRouteOrUser();
    limitPanningToTaiwan();
  }

  function removeLimits(): void {
    map.setMaxBounds(); // otherwise Leaflet animates the map back into the bounds after the fit
    map.setMinZoom(ZOOM.min); // getBoundsZoom never returns less than the minimum zoom
  }

  function limitZoomToTaiwan(): void {
    map.setMinZoom(Math.max(ZOOM.min, map.getBoundsZoom(taiwan)));
  }

  /**
   * Prevents the user from moving the map away from Taiwan. There is more space in the south, because the sheet would
   * otherwise always cover the southern end of the island.
   */
  function limitPanningToTaiwan(): void {
    const { top: coveredByControlsPx, bottom: coveredBySheetPx } = getPadding();
    const extraSpacePx = coveredBySheetPx - coveredByControlsPx;
    const southWest = shiftSouth(taiwan.getSouthWest(), extraSpacePx);
    map.setMaxBounds(L.latLngBounds(southWest, taiwan.getNorthEast()));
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
    map.invalidateSize(WITHOUT_ANIMATION);
    if (isFitPending) fitRouteOrUser();
    tiles.addTo(map); // last, so that no tiles of the previous view are requested
  }

  map.on('click', ({ latlng }) => paused || onPoint?.({ latitude: latlng.lat, longitude: latlng.lng }));
  map.on('dragstart', () => {
    hasUserMovedMap = true;
    isFollowing = false;
    onManualPan?.();
  });

  const unlessDisposed =
    <Arguments extends unknown[]>(operation: (...given: Arguments) => void) =>
    (...given: Arguments): void => {
      if (!disposed) operation(...given);
    };

  return {
    update: unlessDisposed(drawRoute),
    position: unlessDisposed(showPosition),
    clearPosition: unlessDisposed(clearPosition),
    heading: unlessDisposed(showHeading),
    zoom: unlessDisposed(zoom),
    resize: unlessDisposed(resize),
    pause: unlessDisposed(pause),
    resume: unlessDisposed(resume),
    dispose: unlessDisposed(() => {
      disposed = true;
      map.remove();
    }),
  };
}
