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
/** Margins between the fitted route and the edges of the map, the controls at its top, and the sheet at its bottom. */
const MARGIN_PX = { left: 30, right: 40, belowControls: 24, aboveSheet: 24 };
/** Height of the controls at the top of the map before the page has measured them. */
const DEFAULT_CONTROLS_PX = 100;
/**
 * Space that is kept free at the bottom of the map when it shows the whole route: as much as the sheet covers, within
 * two limits. The lower limit is 330 px or 48 % of the map's height, whichever is less. The upper limit is 62 %.
 */
const SHEET_SPACE = { minShare: 0.48, minPx: 330, maxShare: 0.62 };
/**
 * When the map follows the user, it shows them this far above its centre, because the sheet covers the lower half. A
 * share of the map's height.
 */
const USER_OFFSET_SHARE = 0.18;
const MIN_RECENTRE_M = 5;
const USER_COLOR = '#217aff';
const DEFAULT_ACCENT = '#087e7a';
const WITHOUT_ANIMATION = { animate: false };
const USER_MARKUP =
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

/** Adds a marker for the user's position and a circle for its accuracy. */
function addUserMark(map: L.Map, position: L.LatLngTuple) {
  const icon = L.divIcon({
    className: 'app-transport-user-location',
    html: USER_MARKUP,
    iconSize: [32, 32],
    iconAnchor: [16, 16],
  });
  const circleStyle = { color: USER_COLOR, weight: 1, fillColor: USER_COLOR, fillOpacity: 0.12 };
  return {
    circle: L.circle(position, { ...circleStyle, radius: 1, interactive: false }).addTo(map),
    marker: L.marker(position, { icon, interactive: false, keyboard: false }).addTo(map),
  };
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
  let pointsToShow: L.LatLngTuple[] = []; // the route or, without one, the airport; empty until the first update
  let routeKey = '';
  let paused = false;
  let disposed = false;
  let isViewOutdated = false; // the route or the map's size has changed while the map was paused
  let isFollowing = false;
  let isZoomInPending = false; // zoom in on the followed user when their next position is shown
  /**
   * Whether the map still has its first view, which shows all of Taiwan. False after the user has moved the map, or
   * after it has moved to their first position. Only used while no airport is chosen.
   */
  let isAtStartView = true;
  let userFix: PositionFix | undefined;
  let userMark: ReturnType<typeof addUserMark> | undefined;
  let lastCentre: GeoPoint | undefined; // the user's position on which the map was last centred
  let heading: number | null = null;

  const readCssVariable = (name: string) =>
    getComputedStyle(element.closest('.app-transport-content') ?? element)
      .getPropertyValue(name)
      .trim();

  /**
   * Returns the part of the map that is visible between the controls at the top and the sheet at the bottom. In pixels
   * from the top of the map.
   */
  function getVisibleRange(): { top: number; bottom: number; height: number } {
    const height = element.clientHeight || 400;
    const top = Number.parseFloat(readCssVariable('--transport-top-height')) || DEFAULT_CONTROLS_PX;
    const bottom = Number.parseFloat(readCssVariable('--transport-map-visible-bottom')) || height;
    return { top, bottom: Math.min(bottom, height), height };
  }

  /** Returns how many pixels the fitted route leaves free for the controls at the top and the sheet at the bottom. */
  function getPadding(): { top: number; bottom: number } {
    const { top, bottom, height } = getVisibleRange();
    const wantedSheetSpace = height - bottom + MARGIN_PX.aboveSheet;
    const minSheetSpace = Math.min(height * SHEET_SPACE.minShare, SHEET_SPACE.minPx);
    const maxSheetSpace = height * SHEET_SPACE.maxShare;
    return {
      top: top + MARGIN_PX.belowControls,
      bottom: Math.min(Math.max(wantedSheetSpace, minSheetSpace), maxSheetSpace),
    };
  }

  /** Returns the place that is `pixels` farther south on the map at the lowest zoom level. */
  function shiftSouth(place: L.LatLngExpression, pixels: number): L.LatLng {
    const zoom = map.getMinZoom();
    return map.unproject(map.project(place, zoom).add([0, pixels]), zoom);
  }

  /** Centres Taiwan in the part of the map that is not covered. */
  function moveToTaiwan(): void {
    const { top, bottom } = getPadding();
    map.setView(shiftSouth(taiwanMapView.center, (bottom - top) / 2), map.getMinZoom(), WITHOUT_ANIMATION);
  }

  function moveToRoute(): void {
    const { top, bottom } = getPadding();
    map.fitBounds(pointsToShow, {
      ...WITHOUT_ANIMATION,
      paddingTopLeft: [MARGIN_PX.left, top],
      paddingBottomRight: [MARGIN_PX.right, bottom],
      maxZoom: pointsToShow.length > 1 ? ZOOM.route : ZOOM.singlePoint,
    });
  }

  function centreOnUser({ coords }: PositionFix, zoom: number): void {
    if (paused) return;
    lastCentre = coords;
    isZoomInPending = false;
    const userOffsetPx = Math.round((element.clientHeight || 500) * USER_OFFSET_SHARE);
    const pointBelowUser = map.project(toLatLng(coords), zoom).add([0, userOffsetPx]);
    map.setView(map.unproject(pointBelowUser, zoom), zoom, WITHOUT_ANIMATION);
  }

  /** Moves the map to the user's new position. Small movements are ignored, so that the map stays calm. */
  function keepUserCentred(fix: PositionFix): void {
    const hasMoved = !lastCentre || Math.hypot(...flatOffset(lastCentre, fix.coords)) >= MIN_RECENTRE_M;
    if (isZoomInPending) centreOnUser(fix, ZOOM.user);
    else if (hasMoved) centreOnUser(fix, map.getZoom());
  }

  /** Moves the map to the followed user or else to the route. Until an airport is chosen, moves it to Taiwan. */
  function moveToUserOrRoute(): void {
    const hasReceivedUpdate = pointsToShow.length > 0;
    if (!hasReceivedUpdate) return;
    const isPositionMissing = isFollowing && !userFix;
    if (isPositionMissing) isZoomInPending = true;
    if (isFollowing && userFix) keepUserCentred(userFix);
    else if (airport) moveToRoute();
    else if (isAtStartView) moveToTaiwan();
  }

  function drawRoute({ sections, stops }: TransportMapUpdate): void {
    route.clearLayers();
    const stroke = { color: readCssVariable('--accent') || DEFAULT_ACCENT, className: 'app-transport-map-stroke' };
    for (const { points } of sections)
      L.polyline(points.map(toLatLng), { ...stroke, weight: 5, opacity: 0.95, interactive: false }).addTo(route);
    for (const stop of stops)
      L.circleMarker(toLatLng(stop), { ...stroke, radius: 5, weight: 2, fillColor: '#fff', fillOpacity: 1 })
        .bindTooltip(escapeHtml(stop.name || stop.id), { direction: 'top' }) // Leaflet reads tooltips as HTML
        .addTo(route);
  }

  /**
   * Draws the route. If the route has changed, moves the map to it or to the followed user. Otherwise the view stays
   * where the user has moved it.
   */
  function update(next: TransportMapUpdate): void {
    const { sections, stops } = next;
    airport = next.airport;
    drawRoute(next);

    const routePoints = [...sections.flatMap(({ points }) => points), ...stops];
    const airportCentre = airportCentres[airport];
    const defaultPoint = airportCentre ? toLatLng(airportCentre) : taiwanMapView.center;
    pointsToShow = routePoints.length ? routePoints.map(toLatLng) : [defaultPoint];

    const key = JSON.stringify([airport, sections.map(({ id }) => id), pointsToShow[0], pointsToShow.at(-1)]);
    if (key === routeKey) return;
    routeKey = key;
    if (paused) isViewOutdated = true;
    else moveToUserOrRoute();
  }

  /** Turns the user's marker into an arrow in the direction of the heading, or into a dot if the heading is unknown. */
  function showHeading(degrees: number | null): void {
    heading = degrees;
    const marker = userMark?.marker.getElement();
    const dot = marker?.querySelector<HTMLElement>('[data-location-dot]');
    const arrow = marker?.querySelector<HTMLElement>('[data-location-arrow]');
    if (!dot || !arrow) return;
    dot.hidden = heading !== null;
    arrow.hidden = heading === null;
    // the map always has north at the top, so the compass heading is also the angle on the screen
    arrow.style.transform = `rotate(${normalizeHeading(heading ?? 0)}deg)`;
  }

  function showPosition(fix: PositionFix, state: FollowState): void {
    const latLng = toLatLng(fix.coords);
    userFix = fix;
    userMark ??= addUserMark(map, latLng);
    userMark.circle.setLatLng(latLng).setRadius(fix.coords.accuracy);
    userMark.marker.setLatLng(latLng);
    showHeading(heading);
    moveToUserIfNeeded(fix, state);
  }

  /** Moves the map to the user if it follows them, or if it still shows all of Taiwan. */
  function moveToUserIfNeeded(fix: PositionFix, { following, shouldZoomIn }: FollowState): void {
    isFollowing = following;
    const showsAllOfTaiwan = !airport && isAtStartView;
    if (isFollowing) {
      if (shouldZoomIn) isZoomInPending = true;
      keepUserCentred(fix);
    } else if (showsAllOfTaiwan) {
      isAtStartView = false;
      centreOnUser(fix, ZOOM.user);
    }
  }

  function clearPosition(): void {
    userMark?.circle.remove();
    userMark?.marker.remove();
    userMark = undefined;
    userFix = undefined;
    lastCentre = undefined;
  }

  /**
   * Zooms in or out around a point that keeps its place on the screen. This is the position of the user if the map
   * follows them, otherwise the centre of the map's visible part.
   */
  function zoomBy(levels: number): void {
    const { top, bottom } = getVisibleRange();
    const right = map.getSize().x - MARGIN_PX.right;
    const visibleCentre = L.point((MARGIN_PX.left + right) / 2, (top + bottom) / 2);
    const fixedPoint = isFollowing && userFix ? toLatLng(userFix.coords) : visibleCentre;
    // keep the zoom within its limits, because setZoomAround would otherwise move the map
    const zoom = Math.min(Math.max(map.getZoom() + levels, map.getMinZoom()), map.getMaxZoom());
    map.setZoomAround(fixedPoint, zoom, WITHOUT_ANIMATION);
  }

  function onZoomButton(action: ZoomAction): void {
    isAtStartView = false;
    switch (action) {
      case 'in':
        zoomBy(1);
        break;
      case 'out':
        zoomBy(-1);
        break;
      case 'fit':
        isFollowing = false;
        if (airport) moveToRoute();
        else moveToTaiwan();
    }
  }

  /** Adapts the map to the size of its element, and moves it to the user or the route again. */
  function resizeAndMove(): void {
    if (paused) {
      isViewOutdated = true;
      return;
    }
    removePanningLimit(); // otherwise Leaflet would animate the map back into the old bounds
    map.invalidateSize(WITHOUT_ANIMATION);
    limitZoomToTaiwan();
    moveToUserOrRoute();
    limitPanningToTaiwan();
  }

  function limitZoomToTaiwan(): void {
    map.setMinZoom(ZOOM.min); // reset it first, because getBoundsZoom never returns less than the minimum zoom
    map.setMinZoom(Math.max(ZOOM.min, map.getBoundsZoom(taiwan)));
  }

  const removePanningLimit = () => map.setMaxBounds();

  /**
   * Prevents the user from moving the map away from Taiwan. The allowed area is larger in the south, so that the user
   * can move the island's southern end out from under the sheet, which covers more of the map than the controls at the
   * top.
   */
  function limitPanningToTaiwan(): void {
    const { top: hiddenByControlsPx, bottom: hiddenBySheetPx } = getPadding();
    const extraSouthPx = hiddenBySheetPx - hiddenByControlsPx;
    const southWest = shiftSouth(taiwan.getSouthWest(), extraSouthPx);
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
    if (isViewOutdated) resizeAndMove();
    else map.invalidateSize(WITHOUT_ANIMATION);
    isViewOutdated = false;
    tiles.addTo(map); // last, so that no tiles of the previous view are requested
  }

  map.on('click', ({ latlng }) => {
    if (!paused) onPoint?.({ latitude: latlng.lat, longitude: latlng.lng });
  });
  map.on('dragstart', () => {
    isAtStartView = false;
    isFollowing = false;
    onManualPan?.();
  });

  const unlessDisposed =
    <Arguments extends unknown[]>(operation: (...given: Arguments) => void) =>
    (...given: Arguments): void => {
      if (!disposed) operation(...given);
    };

  return {
    update: unlessDisposed(update),
    position: unlessDisposed(showPosition),
    clearPosition: unlessDisposed(clearPosition),
    heading: unlessDisposed(showHeading),
    zoom: unlessDisposed(onZoomButton),
    resize: unlessDisposed(resizeAndMove),
    pause: unlessDisposed(pause),
    resume: unlessDisposed(resume),
    dispose: unlessDisposed(() => {
      disposed = true;
      map.remove();
    }),
  };
}
