import { ctaIcon } from '../../runtime/page/page-utilities';
import { appFetch } from '../../runtime/requests/app-fetch';
import { createPageClock } from '../../runtime/requests/page-clock';
import { readStored } from '../../runtime/settings/storage';
import type { Point } from './boxes';
import { type IslandAircraft, type Report, readIslandFlights, trailPath, writePose } from './island-tracks';

const ADDRESS = '/api/island-flights';
const SETTING = 'airport-home-aircraft';
const DELAY_S = 20; // reports arrive late and unevenly: the map shows a moment that is already known
const POLL_MS = 15_000;
const TIMEOUT_MS = 18_000;
const DRAW_MS = 100;
// Map units, far less than a pixel of the screen, and than what the plane hides of its trail.
const PLANE_STEP = 0.1;
const TRAIL_STEP = 2;
const ICON_HEADING_DEG = 45;
const ICON = { x: '-10', y: '-10', width: '20', height: '20' };
const EVENTS = ['visibilitychange', 'airport-home-page-change', 'airport-home-preferences-change'];
const SVG = 'http://www.w3.org/2000/svg';

export type IslandAircraftOptions = {
  document?: Document;
  events?: EventTarget;
  fetcher?: typeof fetch;
  clock?: () => number;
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
  fetcher = appFetch,
  clock = Date.now,
  reducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches,
}: IslandAircraftOptions = {}): void {
  const root = document.documentElement;
  const layer = document.getElementById('island-aircraft');
  if (!layer) return;
  const state = document.getElementById('island-traffic-state');
  const note = document.getElementById('island-source-note');
  const drawn = new Map<string, Drawn>();
  const pose: Report = { x: 0, y: 0, heading: 0, at: 0, source: '' };
  const pageClock = createPageClock(() => clock() / 1000, Infinity); // the device's may be wrong by minutes
  let on = true;
  let aircraft: IslandAircraft[] = [];
  let delayed = false;
  let loaded = false;
  let disposed = false;
  let running: AbortController | undefined;
  let frame = 0;
  let drawnAt = 0;

  const isActive = () => on && !document.hidden && (root.dataset['homePage'] ?? 'map') === 'map';

  function stateText(): string {
    if (!on) return '航機顯示已關閉';
    if (drawn.size) return `${drawn.size} 架接收中${delayed ? ' · 更新延遲' : ''}`;
    if (delayed) return '航機位置暫時無法取得';
    return loaded ? '目前無可用航機位置' : '正在讀取航機位置…';
  }
  function tellState(): void {
    const text = stateText();
    if (state && state.textContent !== text) state.textContent = text; // it is read aloud at each change
  }

  function draw(): void {
    drawnAt = clock();
    if (on) {
      const now = pageClock.now();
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

  async function request(): Promise<void> {
    if (disposed || running || !isActive()) return;
    const own = new AbortController();
    running = own;
    const limit = setTimeout(() => own.abort(), TIMEOUT_MS);
    const askedAt = pageClock.now();
    try {
      const response = await fetcher(ADDRESS, { cache: 'no-store', signal: own.signal });
      if (!response.ok) throw new Error(`the aircraft answered ${response.status}`);
      const answer = readIslandFlights(await response.json());
      own.signal.throwIfAborted();
      pageClock.follow(answer.serverTime, pageClock.now() - askedAt);
      const still = new Set(answer.aircraft.map(({ id }) => id));
      for (const id of drawn.keys()) if (!still.has(id)) remove(id);
      aircraft = answer.aircraft;
      delayed = !answer.live;
      loaded = true;
      if (note) note.textContent = answer.note;
    } catch {
      delayed = true; // said in the state line; the last aircraft stay until they are too old
    } finally {
      clearTimeout(limit);
      if (running === own) running = undefined;
      if (!disposed) {
        if (isActive()) draw();
        else tellState();
      }
    }
  }

  function step(): void {
    if (disposed || !isActive()) return;
    if (clock() - drawnAt >= DRAW_MS) draw();
    frame = requestAnimationFrame(step);
  }

  function activate(): void {
    on = readStored(SETTING) !== 'false';
    layer!.toggleAttribute('hidden', !on);
    cancelAnimationFrame(frame);
    if (!isActive()) {
      running?.abort();
      running = undefined; // whoever comes back at once asks anew
      tellState();
      return;
    }
    draw();
    void request();
    frame = requestAnimationFrame(step);
  }

  const timer = setInterval(() => void request(), POLL_MS);
  for (const name of EVENTS) document.addEventListener(name, activate);
  events.addEventListener(
    'pagehide',
    () => {
      disposed = true;
      running?.abort();
      clearInterval(timer);
      cancelAnimationFrame(frame);
      for (const name of EVENTS) document.removeEventListener(name, activate);
    },
    { once: true },
  );
  activate();
}
