import { ctaIcon } from '../../runtime/page/page-utilities';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { startFeed } from '../../runtime/requests/feed';
import { type PageClock, pageClock } from '../../runtime/requests/page-clock';
import { readStored } from '../../runtime/settings/storage';
import type { Point } from './boxes';
import { type IslandAircraft, type Report, readIslandFlights, trailPath, writePose } from './island-tracks';

const SETTING = 'airport-home-aircraft';
const DELAY_S = 20; // reports arrive late and unevenly: the map shows a moment that is already known
const POLL = { intervalMs: 15_000, timeoutMs: 18_000 };
const DRAW_S = 0.1;
// Map units, far less than a pixel of the screen, and than what the plane hides of its trail.
const PLANE_STEP = 0.1;
const TRAIL_STEP = 2;
const ICON_HEADING_DEG = 45;
const ICON = { x: '-10', y: '-10', width: '20', height: '20' };
const EVENTS = ['airport-home-page-change', 'airport-home-preferences-change'];
const SVG = 'http://www.w3.org/2000/svg';

export type IslandAircraftOptions = {
  document?: Document;
  events?: EventTarget;
  fetcher?: typeof fetch;
  clock?: PageClock;
  reducedMotion?: () => boolean;
};

type Drawn = {
  plane: SVGGElement;
  trail: SVGPathElement;
  of?: IslandAircraft;
  shown: Point & { heading: number };
  trailEnd: Point;
};

/** The aircraft around Taiwan on the island map, and the line that says how many there are. */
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
  const state = document.getElementById('island-traffic-state');
  const note = document.getElementById('island-source-note');
  const drawn = new Map<string, Drawn>();
  const pose: Report = { x: 0, y: 0, heading: 0, at: 0, source: '' };
  let on = readStored(SETTING) !== 'false';
  let aircraft: readonly IslandAircraft[] = [];
  let delayed = false;
  let frame = 0;
  let drawnAt = 0;

  const isActive = () => on && isPageVisible(document) && (root.dataset['homePage'] ?? 'map') === 'map';

  function stateText(): string {
    if (!on) return '航機顯示已關閉';
    if (drawn.size) return `${drawn.size} 架接收中${delayed ? ' · 更新延遲' : ''}`;
    if (delayed) return '航機位置暫時無法取得';
    return feed.response ? '目前無可用航機位置' : '正在讀取航機位置…';
  }
  function tellState(): void {
    const text = stateText();
    if (state && state.textContent !== text) state.textContent = text; // it is read aloud at each change
  }

  function draw(): void {
    const now = clock.nowS();
    drawnAt = now;
    if (on) {
      const at = now - (reducedMotion() ? 0 : DELAY_S);
      for (const one of aircraft) {
        if (writePose(one, now, at, pose)) place(one, now);
        else remove(one.id);
      }
    }
    tellState();
  }

  /** A plane crawls over the map: its elements are touched only when somebody could see the difference. */
  function place(one: IslandAircraft, now: number): void {
    const element = drawn.get(one.id) ?? create(one.id);
    const { plane, trail, shown } = element;
    const told = element.of !== one;
    if (told) plane.dataset['source'] = one.source;
    if (told || Math.hypot(pose.x - shown.x, pose.y - shown.y) > PLANE_STEP || pose.heading !== shown.heading) {
      const turn = (pose.heading - ICON_HEADING_DEG).toFixed(2);
      plane.setAttribute('transform', `translate(${pose.x.toFixed(3)} ${pose.y.toFixed(3)}) rotate(${turn})`);
      shown.x = pose.x;
      shown.y = pose.y;
      shown.heading = pose.heading;
    }
    if (told || Math.hypot(pose.x - element.trailEnd.x, pose.y - element.trailEnd.y) > TRAIL_STEP) {
      trail.setAttribute('d', trailPath(one, now, pose));
      element.trailEnd.x = pose.x;
      element.trailEnd.y = pose.y;
    }
    element.of = one;
  }

  function create(id: string): Drawn {
    const trail = document.createElementNS(SVG, 'path');
    trail.setAttribute('class', 'island-flight-trail');
    const plane = document.createElementNS(SVG, 'g');
    plane.setAttribute('class', 'island-plane');
    plane.dataset['aircraft'] = id;
    plane.innerHTML = ctaIcon('plane');
    for (const [name, value] of Object.entries(ICON)) plane.firstElementChild?.setAttribute(name, value);
    layer!.append(trail, plane);
    const element: Drawn = { plane, trail, shown: { x: 0, y: 0, heading: 0 }, trailEnd: { x: 0, y: 0 } };
    drawn.set(id, element);
    return element;
  }

  function remove(id: string): void {
    const element = drawn.get(id);
    element?.plane.remove();
    element?.trail.remove();
    drawn.delete(id);
  }

  const feed = startFeed({
    ...POLL,
    url: '/api/island-flights',
    read: readIslandFlights,
    serverTime: ({ serverTime }) => serverTime,
    clock,
    fetcher,
    isNeeded: isActive,
    onChange({ response, hasFailed }) {
      delayed = hasFailed || !response?.live; // the last aircraft stay until they are too old
      if (response && !hasFailed) {
        const still = new Set(response.aircraft.map(({ id }) => id));
        for (const id of drawn.keys()) if (!still.has(id)) remove(id);
        aircraft = response.aircraft;
        if (note) note.textContent = response.note;
      }
      if (isActive()) draw();
      else tellState();
    },
  });

  function step(): void {
    if (!isActive()) return;
    if (Math.abs(clock.nowS() - drawnAt) >= DRAW_S) draw();
    frame = requestAnimationFrame(step);
  }

  function activate(): void {
    on = readStored(SETTING) !== 'false';
    layer!.toggleAttribute('hidden', !on);
    cancelAnimationFrame(frame);
    if (!isActive()) {
      tellState();
      return;
    }
    draw();
    void feed.refresh();
    frame = requestAnimationFrame(step);
  }

  const leaving = new AbortController();
  const { signal } = leaving;
  for (const name of EVENTS) document.addEventListener(name, activate, { signal });
  onVisibilityChange(activate, signal, document);
  const leave = () => {
    leaving.abort();
    feed.dispose();
    cancelAnimationFrame(frame);
  };
  events.addEventListener('pagehide', leave, { once: true });
  activate();
}
