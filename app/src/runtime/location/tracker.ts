import { type GeoPoint, geoToScene, type SceneGeoFrame } from '../../core/geo-frame';
import type { AppGeolocation, PositionFix } from './device-location';

export type LocationStatus =
  | 'idle'
  | 'insecure'
  | 'unsupported'
  | 'locating'
  | 'inside'
  | 'outside'
  | 'stale'
  | 'paused'
  | 'denied'
  | 'timeout'
  | 'unavailable';

/** Degrees clockwise from north, as the receiver reports it or as two fixes show it. */
export type Course = { bearing: number; source: 'gps' | 'movement' };

export type TrackerFix = GeoPoint & {
  accuracy: number;
  timestamp: number;
  speed: number | undefined;
  heading: number | undefined;
  course: Course | undefined;
};

export type LocationState = {
  status: LocationStatus;
  active: boolean;
  fix?: TrackerFix;
  /** [x, z], scene metres. */
  point?: [number, number];
  /** The newest fix failed; the last good one is still shown. */
  waiting?: boolean;
};

/** [minX, maxX, minZ, maxZ], scene metres. */
export type SceneBounds = [number, number, number, number];

const CURRENT_MS = 120_000;
const MAX_AHEAD_MS = 5000; // clocks of receivers differ a little
const WATCH = { enableHighAccuracy: true, maximumAge: 0, timeout: 15_000 };
const MOVEMENT = { minMs: 500, maxMs: 30_000, minM: 3, ofAccuracy: 1.5 };
const HEADING_FROM_MPS = 0.5; // a receiver that stands still reports any heading
const METRES_PER_DEGREE = 111320;

const STATUS_OF_FAILURE: Readonly<Record<number, LocationStatus>> = { 1: 'denied', 3: 'timeout' };

export type LocationTrackerOptions = {
  frame: SceneGeoFrame;
  bounds: SceneBounds;
  geolocation?: AppGeolocation | undefined;
  secure?: boolean;
  now?: () => number;
  schedule?: (callback: () => void, delayMs: number) => unknown;
  cancel?: (timer: never) => void;
  onChange?: (state: LocationState) => void;
};

export type LocationTracker = ReturnType<typeof createLocationTracker>;

/** Turns the device's positions into places in the scene, and says how far they can be trusted. */
export function createLocationTracker({
  frame,
  bounds: [minX, maxX, minZ, maxZ],
  geolocation = globalThis.navigator?.geolocation,
  secure = globalThis.isSecureContext,
  now = Date.now,
  schedule = (callback, delayMs) => setTimeout(callback, delayMs),
  cancel = clearTimeout,
  onChange,
}: LocationTrackerOptions) {
  let state: LocationState = { status: 'idle', active: false };
  let generation = 0; // answers to an older watch are ignored
  let watch: number | undefined;
  let ageing: unknown;

  function change(next: LocationState): void {
    state = next;
    onChange?.(state);
  }

  function endWatch(): void {
    generation += 1;
    if (watch !== undefined) geolocation?.clearWatch(watch);
    watch = undefined;
    cancel(ageing as never);
  }

  function start(): void {
    endWatch();
    if (secure && geolocation) locate(geolocation);
    else change({ status: secure ? 'unsupported' : 'insecure', active: false });
  }

  function locate(geolocation: AppGeolocation): void {
    change({ status: 'locating', active: true });
    const current = generation;
    const id = geolocation.watchPosition(
      (position) => {
        if (current === generation) take(position);
      },
      ({ code }) => {
        if (current === generation) fail(code);
      },
      WATCH,
    );
    if (current === generation) watch = id;
    else geolocation.clearWatch(id);
  }

  function take(position: PositionFix): void {
    const { coords, timestamp } = position;
    const point = geoToSceneOrNull(coords, frame);
    const isTimely = Number.isFinite(timestamp) && timestamp <= now() + MAX_AHEAD_MS;
    if (!point || !isTimely || !isWithin(coords.accuracy, Infinity)) fail(2);
    else if (!state.fix || timestamp >= state.fix.timestamp) show(readFix(position, state.fix), point);
  }

  function show(fix: TrackerFix, point: [number, number]): void {
    cancel(ageing as never);
    const leftMs = fix.timestamp + CURRENT_MS - now();
    if (leftMs > 0) ageing = schedule(() => change({ ...state, status: 'stale', waiting: false }), leftMs);
    const [x, z] = point;
    const place = x >= minX && x <= maxX && z >= minZ && z <= maxZ ? 'inside' : 'outside';
    change({ status: leftMs > 0 ? place : 'stale', active: true, fix, point });
  }

  function fail(code: number): void {
    const isCurrent = state.fix && now() - state.fix.timestamp < CURRENT_MS;
    if (isCurrent && code !== 1) {
      change({ ...state, waiting: true });
      return;
    }
    if (code === 1) endWatch();
    cancel(ageing as never);
    change({ status: STATUS_OF_FAILURE[code] ?? 'unavailable', active: code !== 1 });
  }

  function pause(): void {
    if (!state.active) return;
    endWatch();
    change({ ...state, status: 'paused', active: false, waiting: false });
  }

  function stop(): void {
    endWatch();
    change({ status: 'idle', active: false });
  }

  return {
    get state() {
      return state;
    },
    start,
    stop,
    pause,
    resume() {
      if (state.status === 'paused') start();
    },
    dispose: stop,
  };
}

const isWithin = (value: number | null | undefined, end: number): value is number =>
  typeof value === 'number' && value >= 0 && value < end;

function readFix({ coords, timestamp }: PositionFix, previous: TrackerFix | undefined): TrackerFix {
  const { latitude, longitude, accuracy } = coords;
  const speed = isWithin(coords.speed, Infinity) ? coords.speed : undefined;
  const heading = isWithin(coords.heading, 360) ? coords.heading : undefined;
  const fix: TrackerFix = { latitude, longitude, accuracy, timestamp, speed, heading, course: undefined };
  fix.course = courseOf(fix, previous);
  return fix;
}

function courseOf(fix: TrackerFix, previous: TrackerFix | undefined): Course | undefined {
  const { heading, speed, latitude, longitude, timestamp, accuracy } = fix;
  if (heading !== undefined && (speed === undefined || speed >= HEADING_FROM_MPS))
    return { bearing: heading, source: 'gps' };
  if (!previous) return undefined;
  const elapsedMs = timestamp - previous.timestamp;
  if (elapsedMs < MOVEMENT.minMs || elapsedMs > MOVEMENT.maxMs) return undefined;
  const east = (longitude - previous.longitude) * METRES_PER_DEGREE * Math.cos((latitude * Math.PI) / 180);
  const north = (latitude - previous.latitude) * METRES_PER_DEGREE;
  const minM = MOVEMENT.ofAccuracy * Math.max(MOVEMENT.minM, accuracy, previous.accuracy);
  if (Math.hypot(east, north) < minM) return undefined;
  return { bearing: ((Math.atan2(east, north) * 180) / Math.PI + 360) % 360, source: 'movement' };
}

export function geoToSceneOrNull(point: GeoPoint, frame: SceneGeoFrame): [number, number] | null {
  try {
    return geoToScene(point, frame);
  } catch {
    return null; // a place or frame that cannot be converted has no point in the scene
  }
}

type Mapped = {
  meta?: { bounds?: unknown; airport_boundary?: { points?: readonly (readonly [number, number])[] } };
  context_meta?: { bounds?: unknown };
};

/** Where a position counts as on the map: the modelled land of the airport and round it. */
export function locationBoundsOf(scene: unknown, context?: unknown): SceneBounds {
  const { meta, context_meta: surroundings } = (scene ?? {}) as Mapped;
  const wider = (context as Mapped | null | undefined)?.meta?.bounds;
  const boxes = (isBox(wider) ? [wider] : [meta?.bounds, surroundings?.bounds]).filter(isBox);
  const points = meta?.airport_boundary?.points ?? [];
  const areas = boxes.length > 0 ? boxes : points.map(([x, z]): SceneBounds => [x, x, z, z]);
  if (areas.length === 0) throw new Error('目前場景沒有可用的定位範圍');
  return areas.reduce((all, box) => [
    Math.min(all[0], box[0]),
    Math.max(all[1], box[1]),
    Math.min(all[2], box[2]),
    Math.max(all[3], box[3]),
  ]);
}

function isBox(value: unknown): value is SceneBounds {
  if (!Array.isArray(value) || value.length !== 4 || !value.every(Number.isFinite)) return false;
  return value[0] < value[1] && value[2] < value[3];
}
