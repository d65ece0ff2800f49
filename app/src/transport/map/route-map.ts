/*
 * Builds the transport page's map from two interchangeable views: a simple drawing that is there
 * from the start, and a street map that is loaded on demand and replaces it. Planner states and
 * previews are turned into one picture in `redraw`, and its content is kept so that a street map
 * that loads later can catch up. Positions arrive separately from the location follower and are
 * kept until they expire. Whether the map is visible decides if the street map, the compass and
 * the location watch run, so each event that may change this leads to `startOrPauseUpdates`. The
 * note line shows either a problem with the position or one with the map.
 */
import { FIX_AGE_MS, type GeoPoint, isPositionFixUsable } from '../../core/geo-frame';
import { EXTERNAL_PAGES } from '../../core/sources';
import type { PositionFix } from '../../runtime/location/device-location';
import { ctaIcon, setText } from '../../runtime/page/page-utilities';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { currentRuntime } from '../../runtime/runtime-object';
import { elementFromMarkup, setHidden } from '../page/elements';
import type { createTransportBasemap, TileStatus, TransportBasemap } from './basemap';
import { createDrawingView, type ZoomAction } from './drawing-view';
import { createHeadingFollower } from './heading-follower';
import { createLocationFollower, type LocationReport } from './location-follower';
import type { FollowState, RouteMapPreview, RouteMapState, TransportMapUpdate, TransportRouteMap } from './map-types';
import { contentKeyOf, createRoutePicture, NO_AIRPORT_TEXT, NOT_LIVE_TEXT } from './route-picture';
import './map.css';

const FOLLOW_LABEL = '跟隨目前位置';

/**
 * The arguments go into the markup unescaped, so pass only fixed texts. `more` is put inside the
 * opening tag and must begin with a space. `onClick` reads the action back from `data-map-action`.
 */
const controlMarkup = (action: string, label: string, content: string, more = ''): string =>
  `<button type="button" data-map-action="${action}" aria-label="${label}"${more}>${content}</button>`;

/**
 * The street map's element must stay the first child of the canvas, because it is looked up by
 * that position.
 */
const MARKUP = `<div class="app-transport-map-heading"><h2>路線地圖</h2><span data-map-kind>交通部 TDX 路線參考</span></div>
<div class="app-transport-map-canvas" data-map-canvas><div class="app-transport-basemap" role="group" aria-label="街道地圖"></div><div data-map-drawing></div><p data-map-empty role="status">${NO_AIRPORT_TEXT}</p>
<div class="app-transport-map-zoom">${controlMarkup('in', '放大路線地圖', '＋')}${controlMarkup('out', '縮小路線地圖', '−')}${controlMarkup('locate', FOLLOW_LABEL, ctaIcon('locate'), ' aria-pressed="false"')}${controlMarkup('fit', '顯示完整路線', '全')}</div></div>
<p class="app-transport-map-source" data-map-source>${NOT_LIVE_TEXT}</p>`;

export type RouteMapOptions = { tiles?: string | undefined; loadBasemap?: () => Promise<typeof import('./basemap')> };

/**
 * The map of the transport page. It loads the street map when it becomes visible. Until then, or if this fails, it
 * shows a simple drawing.
 */
export function createTransportRouteMap(
  element: HTMLElement,
  { tiles, loadBasemap = () => import('./basemap') }: RouteMapOptions = {},
): TransportRouteMap {
  element.classList.add('app-transport-route-map');
  element.innerHTML = MARKUP;
  const findPart = (name: string) => element.querySelector<HTMLElement>(`[data-map-${name}]`)!;
  const canvas = findPart('canvas');
  const fallbackElement = findPart('drawing');
  const noteLine = findPart('empty');
  const locateButton = element.querySelector<HTMLElement>('[data-map-action="locate"]')!;
  const basemapElement = canvas.firstElementChild as HTMLElement;
  // The credit is placed in the map sheet, outside `element`, so `dispose` has to remove it
  // separately.
  const credit = elementFromMarkup(
    `<a class="app-transport-basemap-credit" href="${EXTERNAL_PAGES.openStreetMap}" target="_blank" rel="noopener">© OpenStreetMap contributors</a>`,
  );
  element.closest('.app-transport-content')?.querySelector('.app-transport-map-sheet')?.append(credit);

  // Aborting this removes the listeners registered with `signal`. It also makes `isActive` false
  // and `redraw` do nothing, so late callbacks have no effect.
  const listeners = new AbortController();
  const { signal } = listeners;
  const fallbackMap = createDrawingView(canvas, fallbackElement, signal);
  let state: RouteMapState | undefined;
  let drawnContentKey: string | undefined; // undefined if the map must be redrawn
  let preview: RouteMapPreview | null = null;
  // What the street map should show. Kept even while there is no street map, so that `showBasemap`
  // can pass it on.
  let mapContent: TransportMapUpdate | undefined;
  let onPointPicked: ((point: GeoPoint) => void) | null = null;
  let user: { fix: PositionFix; followState: FollowState } | undefined;
  let positionExpiryTimer: ReturnType<typeof setTimeout> | undefined;
  let basemap: TransportBasemap | undefined;
  let isBasemapLoading = false;
  // Once set, it stays set: this map does not try to load the street map again.
  let hasBasemapFailed = false;
  let shouldZoomInOnceLoaded = false; // the basemap must zoom in on the user as soon as it is loaded
  let mapNote = NO_AIRPORT_TEXT;
  let isPositionNoteAllowed = false; // only after the user has pressed the location button
  let positionNote = ''; // why the map does not show the user's position
  let isFollowing = false;

  // An inert or hidden ancestor counts as invisible, and so does a canvas without a size. The
  // followers use the same check, so they stop together with the street map.
  const isActive = () =>
    !signal.aborted &&
    isPageVisible() &&
    !element.closest('[inert], [hidden]') &&
    canvas.clientWidth > 0 &&
    canvas.clientHeight > 0;
  // Checks the age again at the time of the call, instead of relying on the expiry timer having
  // run.
  const currentPosition = () => (user && isPositionFixUsable(user.fix) ? user.fix : null);

  // A position note hides the map note but does not replace it: the map note returns when the
  // position note is cleared.
  function showNote(): void {
    const text = positionNote || mapNote;
    setText(noteLine, text);
    setHidden(noteLine, !text);
  }

  function setMapNote(text: string): void {
    mapNote = text;
    showNote();
  }

  // A text that is not allowed is dropped, not stored, so a later press of the location button
  // can't reveal an outdated one.
  function setPositionNote(text: string): void {
    positionNote = isPositionNoteAllowed ? text : '';
    showNote();
  }

  /**
   * Removes the note about the user's missing position. A new one is only shown after the user has pressed the location
   * button.
   */
  function dismissPositionNote(): void {
    isPositionNoteAllowed = false;
    setPositionNote('');
  }

  // ── The user's position ──

  function forgetUserPosition(): void {
    clearTimeout(positionExpiryTimer);
    user = undefined;
    shouldZoomInOnceLoaded = false;
    compass.sync(null);
    basemap?.clearPosition();
  }

  // The follower is not told, so the map goes on following and shows the user again at the next
  // usable position. The button's label changes even if the note is not allowed.
  function onPositionExpired(): void {
    forgetUserPosition();
    locateButton.setAttribute('aria-label', '等待可靠位置');
    setPositionNote('等待可靠位置');
  }

  // Without a street map, a request to zoom in is remembered, and later positions that don't ask
  // for it leave it in place. The timer counts from the time of the fix, not from its arrival:
  // with a limit of 15 s, a fix that is already 4 s old expires after 11 s.
  function onFix(fix: PositionFix, followState: FollowState): void {
    user = { fix, followState };
    if (basemap) basemap.position(fix, followState);
    else if (followState.shouldZoomIn) shouldZoomInOnceLoaded = true;
    compass.sync(fix);
    clearTimeout(positionExpiryTimer);
    positionExpiryTimer = setTimeout(onPositionExpired, Math.max(0, fix.timestamp + FIX_AGE_MS.max - Date.now()));
  }

  /**
   * Returns why the map does not show the user's position. If location is off because of an error, this is that error,
   * otherwise the given `status`.
   */
  function describeLocationProblem(status: string): string {
    const { enabled, error } = currentRuntime()?.location?.state ?? {};
    return enabled || !error ? status : error;
  }

  // A status replaces the label even while the map follows the user. The pressed state still tells
  // whether it follows.
  function updateLocateButton(following: boolean, status: string): void {
    const labelWithoutStatus = following ? '正在跟隨目前位置' : FOLLOW_LABEL;
    locateButton.setAttribute('aria-pressed', String(following));
    locateButton.setAttribute('aria-label', status || labelWithoutStatus);
    locateButton.title = status;
  }

  // An empty status has two meanings. While following, the position is shown, so the note is
  // cleared but later ones, such as that of an expired position, stay allowed. When not following,
  // the user no longer needs the position, so further notes are blocked until the next press of
  // the location button.
  function onLocationReport({ following, status, isLocationOff }: LocationReport): void {
    if (isLocationOff) forgetUserPosition();
    isFollowing = following;
    updateLocateButton(following, status);
    if (status) setPositionNote(describeLocationProblem(status));
    else if (following) setPositionNote('');
    else dismissPositionNote();
  }

  // Created before the location follower, because a report that location is off reaches
  // `forgetUserPosition`, which uses the compass. Headings are dropped while there is no street
  // map.
  const compass = createHeadingFollower({ isActive, onHeading: (heading) => basemap?.heading(heading) });
  const locationFollower = createLocationFollower({ isActive, onFix, onState: onLocationReport });
  const { manualPan: stopFollowing, guidance: setGuidanceShown } = locationFollower;

  // ── The street map ──

  function onTileStatus(status: TileStatus): void {
    // Only called once the street map exists. A status other than `error` removes the note.
    setMapNote(status === 'error' ? '街道底圖暫時無法載入，請確認網路；已取得的路線與車站仍可查看。' : '');
  }

  function onMapTap(point: GeoPoint): void {
    if (isActive()) onPointPicked?.(point);
  }

  async function startBasemap(): Promise<void> {
    isBasemapLoading = true;
    try {
      const { createTransportBasemap } = await loadBasemap();
      // The map may have been hidden or disposed of during loading. Then nothing is created, and
      // since this is not a failure, the next call of `startOrPauseBasemap` while the map is
      // visible tries again.
      if (isActive()) showBasemap(createTransportBasemap);
    } catch (error) {
      hasBasemapFailed = true;
      console.warn('transport_basemap_unavailable', (error as Error).message);
      // The error may also come from `showBasemap`, after `basemap` was set. Without this reset,
      // later updates would go to a broken street map instead of the drawing.
      basemap = undefined;
      basemapElement.hidden = true;
      fallbackElement.hidden = false;
      setMapNote('街道底圖目前無法啟動，仍可查看已取得的路線；請重新開啟交通頁。');
    }
    isBasemapLoading = false;
  }

  /** Shows the street map instead of the simple drawing, which was shown while the street map was loading. */
  function showBasemap(createBasemap: typeof createTransportBasemap): void {
    basemap = createBasemap(basemapElement, {
      tiles,
      onStatus: onTileStatus,
      onManualPan: stopFollowing,
      onPoint: onMapTap,
    });
    if (mapContent) basemap.update(mapContent);
    basemap.resize();
    const isUserPositionUsable = currentPosition() !== null;
    // The latest fix may no longer ask for zooming in although an earlier one did. With two fixes
    // during loading, the first has `shouldZoomIn` true and the second false, so the remembered
    // flag is used.
    if (user && isUserPositionUsable)
      basemap.position(user.fix, { ...user.followState, shouldZoomIn: shouldZoomInOnceLoaded });
    fallbackElement.hidden = true;
    setMapNote('');
  }

  // Can be called at any time and any number of times: `isBasemapLoading` prevents a second load
  // while one is running.
  function startOrPauseBasemap(): void {
    if (!isActive()) basemap?.pause();
    else if (basemap) basemap.resume();
    else if (!isBasemapLoading && !hasBasemapFailed) void startBasemap();
  }

  /**
   * Shows the route that the user has opened in the bus card or in the card for taxis and walks. If there is none,
   * shows the planned route.
   */
  function redraw(): void {
    // A preview that is set before the first state is only stored, and is drawn when that state
    // arrives.
    if (signal.aborted || !state) return;
    const picture = createRoutePicture(state, preview);
    mapContent = picture.mapContent;
    setText(findPart('kind'), picture.caption);
    setText(findPart('source'), picture.source);
    basemap?.update(mapContent);
    // Loading is asynchronous, so on the first redraw `basemap` is still undefined below and the
    // drawing fills the time until the street map is ready.
    startOrPauseBasemap();
    if (!basemap) {
      fallbackMap.show(picture.fallbackDrawing);
      setMapNote(picture.note);
    }
  }

  function showRouteState(next: RouteMapState): void {
    // Stored even if the content is the same, so that a later `redraw` uses the newest state.
    // Returning early then keeps the drawing's current zoom.
    state = next;
    const contentKey = contentKeyOf(next);
    if (contentKey === drawnContentKey) return;
    drawnContentKey = contentKey;
    // The note about the user's missing position belongs to the previous trip. Keep it only if the user still wants the
    // map to follow them.
    if (!isFollowing) dismissPositionNote();
    fallbackMap.zoom('fit');
    redraw();
  }

  /** Starts the compass, the street map and the location watch while the map is visible. Otherwise pauses them. */
  function startOrPauseUpdates(): void {
    compass.sync(user?.fix);
    startOrPauseBasemap();
    locationFollower.startOrStopWatch();
  }

  // The street map is resized even while the map is hidden. Otherwise it would still use its old
  // size when shown again.
  function onResize(): void {
    startOrPauseUpdates();
    basemap?.resize();
  }

  // The page sends this event for other changes too. Repeating the same value is harmless: the
  // follower begins to follow only when guidance changes from off to on.
  function onPageStateChange(): void {
    const page = element.closest<HTMLElement>('.app-transport-drawer-page');
    const isGuidanceShown = page?.dataset.transportGuidance === 'true';
    setGuidanceShown(isGuidanceShown);
    startOrPauseUpdates();
  }

  function onClick(event: MouseEvent): void {
    const button = (event.target as Element).closest<HTMLElement>('[data-map-action]');
    const action = button?.dataset.mapAction as ZoomAction | 'locate' | undefined;
    if (!action) return;
    if (action === 'locate') {
      // Must come before `follow`, which reports its first status at once. That note would be
      // dropped otherwise.
      isPositionNoteAllowed = true;
      void locationFollower.follow();
      return;
    }
    // Showing the whole route and following the user exclude each other, whereas zooming in or out
    // keeps the map following.
    if (action === 'fit') stopFollowing();
    (basemap ?? fallbackMap).zoom(action);
  }

  element.addEventListener('click', onClick, { signal });
  document.addEventListener('airport-transport-context-change', onPageStateChange, { signal });
  document.addEventListener('airport-context-page-visibility', onResize, { signal });
  document.addEventListener('airport-transport-sheet-change', startOrPauseUpdates, { signal });
  onVisibilityChange(startOrPauseUpdates, signal);
  // Some environments have no `ResizeObserver`. There, size changes are noticed only through the
  // events above.
  const observer = globalThis.ResizeObserver && new ResizeObserver(onResize);
  observer?.observe(canvas);

  return {
    currentPosition,
    update: showRouteState,
    pickPoint(callback) {
      onPointPicked = callback;
    },
    preview(next) {
      preview = next;
      redraw();
    },
    clear(airport = '') {
      preview = null;
      onPointPicked = null;
      // The key covers the state but not the preview. Without this reset, clearing to the airport
      // that is already drawn would leave the removed preview on the map.
      drawnContentKey = undefined;
      showRouteState({ airport });
    },
    dispose() {
      // Comes first, so that a street map that is still loading is not created after the map is
      // gone.
      listeners.abort();
      observer?.disconnect();
      clearTimeout(positionExpiryTimer);
      for (const one of [locationFollower, compass, basemap]) one?.dispose();
      credit.remove();
    },
  };
}
