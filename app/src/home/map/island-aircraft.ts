import { ctaIcon, setText } from '../../runtime/page/page-utilities';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { startFeed } from '../../runtime/requests/feed';
import { type PageClock, pageClock } from '../../runtime/requests/page-clock';
import { readStored } from '../../runtime/settings/storage';
import type { Point } from './boxes';
import { type IslandAircraft, type Pose, readIslandFlights, trailPath, writePoseIfCurrent } from './island-tracks';

const SETTING_KEY = 'airport-home-aircraft';
const DISPLAY_DELAY_S = 20; // shows aircraft where they were 20 s ago, because reports arrive late and irregularly
const FEED_TIMING = { intervalMs: 15_000, timeoutMs: 18_000 };
const DRAW_INTERVAL_S = 0.1;
const MIN_PLANE_MOVE = 0.1; // In map units. The icon is not redrawn for less, because that is below a pixel.
const MIN_TRAIL_MOVE = 2; // In map units. The trail is not extended for less, because the icon covers its end.
const ICON_HEADING_DEG = 45;
const ICON_ATTRIBUTES = { x: '-10', y: '-10', width: '20', height: '20' };
const UPDATE_EVENTS = ['airport-home-page-change', 'airport-home-preferences-change'];
const SVG = 'http://www.w3.org/2000/svg';

export type IslandAircraftOptions = {
  document?: Document;
  events?: EventTarget;
  fetcher?: typeof fetch;
  clock?: PageClock;
  reducedMotion?: () => boolean;
};

type AircraftElements = {
  plane: SVGGElement;
  trail: SVGPathElement;
  /** The record that was drawn last. Each response with new reports creates new records. */
  drawnAircraft?: IslandAircraft;
  /** Where the plane's icon was drawn last. */
  drawnPose: Point & { heading: number };
  trailEnd: Point;
};

const distance = (one: Point, other: Point): number => Math.hypot(one.x - other.x, one.y - other.y);

/** Shows the aircraft around Taiwan on the island map, and their number in the info strip. */
export function bindIslandAircraft({
  document = globalThis.document,
  events = window,
  fetcher,
  clock = pageClock,
  reducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches,
}: IslandAircraftOptions = {}): void {
  const root = document.documentElement;
  const layer = document.getElementById('island-aircraft');
  if (!layer) return;
  const stateElement = document.getElementById('island-traffic-state');
  const noteElement = document.getElementById('island-source-note');
  const elementsById = new Map<string, AircraftElements>();
  /** Filled for one aircraft after the other, so that no frame creates objects. */
  const reusedPose: Pose = { x: 0, y: 0, heading: 0, at: 0 };
  let isLayerSwitchedOn = readStored(SETTING_KEY) !== 'false';
  let aircraftList: readonly IslandAircraft[] = [];
  let isDelayed = false;
  let frame = 0;
  let drawnAt = 0;

  const isLayerVisible = () =>
    isLayerSwitchedOn && isPageVisible(document) && (root.dataset['homePage'] ?? 'map') === 'map';

  function feedStateText(): string {
    if (!isLayerSwitchedOn) return '航機顯示已關閉';
    if (elementsById.size) return `${elementsById.size} 架接收中${isDelayed ? ' · 更新延遲' : ''}`;
    if (isDelayed) return '航機位置暫時無法取得';
    return feed.response ? '目前無可用航機位置' : '正在讀取航機位置…';
  }
  function showFeedState(): void {
    setText(stateElement, feedStateText());
  }

  function draw(): void {
    const now = clock.nowS();
    drawnAt = now;
    if (isLayerSwitchedOn) {
      const shownAt = now - (reducedMotion() ? 0 : DISPLAY_DELAY_S);
      for (const aircraft of aircraftList) {
        const isCurrent = writePoseIfCurrent(aircraft, now, shownAt, reusedPose);
        if (isCurrent) drawAircraft(aircraft, reusedPose, now);
        else removeElements(aircraft.id);
      }
    }
    showFeedState();
  }

  /** Updates an aircraft's icon and trail, but only if the change is visible. */
  function drawAircraft(aircraft: IslandAircraft, pose: Pose, now: number): void {
    const elements = elementsById.get(aircraft.id) ?? createElements(aircraft.id);
    const { drawnPose, trailEnd } = elements;
    const hasNewReports = elements.drawnAircraft !== aircraft;
    const hasTurned = pose.heading !== drawnPose.heading;
    if (hasNewReports || hasTurned || distance(pose, drawnPose) > MIN_PLANE_MOVE) movePlane(elements, pose);
    if (hasNewReports || distance(pose, trailEnd) > MIN_TRAIL_MOVE) {
      elements.trail.setAttribute('d', trailPath(aircraft, now, pose));
      trailEnd.x = pose.x;
      trailEnd.y = pose.y;
    }
    if (hasNewReports) elements.plane.dataset['source'] = aircraft.source;
    elements.drawnAircraft = aircraft;
  }

  function movePlane({ plane, drawnPose }: AircraftElements, { x, y, heading }: Pose): void {
    const rotation = (heading - ICON_HEADING_DEG).toFixed(2);
    plane.setAttribute('transform', `translate(${x.toFixed(3)} ${y.toFixed(3)}) rotate(${rotation})`);
    drawnPose.x = x;
    drawnPose.y = y;
    drawnPose.heading = heading;
  }

  function createElements(id: string): AircraftElements {
    const trail = document.createElementNS(SVG, 'path');
    trail.setAttribute('class', 'island-flight-trail');
    const plane = document.createElementNS(SVG, 'g');
    plane.setAttribute('class', 'island-plane');
    plane.dataset['aircraft'] = id;
    plane.innerHTML = ctaIcon('plane');
    for (const [name, value] of Object.entries(ICON_ATTRIBUTES)) plane.firstElementChild?.setAttribute(name, value);
    layer!.append(trail, plane);
    const element: AircraftElements = { plane, trail, drawnPose: { x: 0, y: 0, heading: 0 }, trailEnd: { x: 0, y: 0 } };
    elementsById.set(id, element);
    return element;
  }

  function removeElements(id: string): void {
    const element = elementsById.get(id);
    element?.plane.remove();
    element?.trail.remove();
    elementsById.delete(id);
  }

  const feed = startFeed({
    ...FEED_TIMING,
    url: '/api/island-flights',
    read: readIslandFlights,
    serverTime: ({ serverTime }) => serverTime,
    clock,
    fetcher,
    isNeeded: isLayerVisible,
    onChange({ response, hasFailed }) {
      isDelayed = hasFailed || !response?.isLive;
      // After a failed request, the previous aircraft stay on the map until their last reports are too old.
      if (response && !hasFailed) {
        const reportedIds = new Set(response.aircraft.map(({ id }) => id));
        for (const id of elementsById.keys()) if (!reportedIds.has(id)) removeElements(id);
        aircraftList = response.aircraft;
        if (noteElement) noteElement.textContent = response.sourceNote;
      }
      if (isLayerVisible()) draw();
      else showFeedState();
    },
  });

  function drawFrame(): void {
    if (!isLayerVisible()) return;
    if (Math.abs(clock.nowS() - drawnAt) >= DRAW_INTERVAL_S) draw();
    frame = requestAnimationFrame(drawFrame);
  }

  function startOrStopDrawing(): void {
    isLayerSwitchedOn = readStored(SETTING_KEY) !== 'false';
    layer!.toggleAttribute('hidden', !isLayerSwitchedOn);
    cancelAnimationFrame(frame);
    if (!isLayerVisible()) {
      showFeedState();
      return;
    }
    draw();
    void feed.refresh();
    frame = requestAnimationFrame(drawFrame);
  }

  const listeners = new AbortController();
  const { signal } = listeners;
  for (const name of UPDATE_EVENTS) document.addEventListener(name, startOrStopDrawing, { signal });
  onVisibilityChange(startOrStopDrawing, signal, document);
  const dispose = () => {
    listeners.abort();
    feed.dispose();
    cancelAnimationFrame(frame);
  };
  events.addEventListener('pagehide', dispose, { once: true });
  startOrStopDrawing();
}
