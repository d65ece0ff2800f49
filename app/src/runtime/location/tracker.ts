import { type GeoPoint, geoToScene, normalizeHeading, type SceneGeoFrame } from '../../core/geo-frame';
import { type AppGeolocation, FAILURE_CODES, type PositionFix } from './device-location';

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

/** Direction of movement in degrees clockwise from north, reported by the receiver or derived from two fixes. */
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
  /** [x, z] in scene metres. */
  point?: [number, number];
  /** The latest attempt to get a position has failed, and `fix` is an older one. */
  waiting?: boolean;
};

/** [minX, maxX, minZ, maxZ] in scene metres. */
export type SceneBounds = [number, number, number, number];

const MAX_FIX_AGE_MS = 120_000;
const MAX_CLOCK_LEAD_MS = 5000; // The receiver's clock may be ahead by this much.
const WATCH_OPTIONS = { enableHighAccuracy: true, maximumAge: 0, timeout: 15_000 };
/**
 * A course can be derived from two fixes if their times differ by `minMs` to `maxMs`. Their distance must also be at
 * least `accuracyFactor` times the worse accuracy of the two. An accuracy below `minAccuracyM` counts as
 * `minAccuracyM`.
 */
const MOVEMENT = { minMs: 500, maxMs: 30_000, minAccuracyM: 3, accuracyFactor: 1.5 };
const MIN_HEADING_SPEED_MPS = 0.5; // a receiver at rest reports random headings
const METRES_PER_DEGREE = 111320;

const STATUS_OF_FAILURE: Readonly<Record<number, LocationStatus>> = {
  [FAILURE_CODES.denied]: 'denied',
  [FAILURE_CODES.timeout]: 'timeout',
};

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

/** Converts the device's positions to scene coordinates and tracks whether they are inside the map and up to date. */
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
  let watchNumber = 0; // Increases with each watch. Callbacks of older watches are ignored.
  let watchId: number | undefined;
  let expiryTimer: unknown;

  function setState(next: LocationState): void {
    state = next;
    onChange?.(state);
  }

  /** Cancels the timer that marks the shown fix as stale. */
  const cancelExpiryTimer = () => cancel(expiryTimer as never);

  function endWatch(): void {
    watchNumber += 1;
    if (watchId !== undefined) geolocation?.clearWatch(watchId);
    watchId = undefined;
    cancelExpiryTimer();
  }

  function start(): void {
    endWatch();
    if (!secure) setState({ status: 'insecure', active: false });
    else if (!geolocation) setState({ status: 'unsupported', active: false });
    else startWatch(geolocation);
  }

  function startWatch(geolocation: AppGeolocation): void {
    setState({ status: 'locating', active: true });
    const ownNumber = watchNumber;
    const isCurrentWatch = () => ownNumber === watchNumber;
    const id = geolocation.watchPosition(
      (position) => {
        if (isCurrentWatch()) acceptPosition(position);
      },
      ({ code }) => {
        if (isCurrentWatch()) handleFailure(code);
      },
      WATCH_OPTIONS,
    );
    if (isCurrentWatch()) watchId = id;
    else geolocation.clearWatch(id); // a callback has already ended this watch
  }

  function acceptPosition(position: PositionFix): void {
    const { coords, timestamp } = position;
    const point = geoToSceneOrNull(coords, frame);
    const hasValidTime = Number.isFinite(timestamp) && timestamp <= now() + MAX_CLOCK_LEAD_MS;
    const hasValidAccuracy = isInRange(coords.accuracy, Infinity);
    if (!point || !hasValidTime || !hasValidAccuracy) {
      handleFailure(FAILURE_CODES.unavailable);
      return;
    }
    const isOlderThanShownFix = state.fix !== undefined && timestamp < state.fix.timestamp;
    if (!isOlderThanShownFix) showFix(readFix(position, state.fix), point);
  }

  function showFix(fix: TrackerFix, point: [number, number]): void {
    cancelExpiryTimer();
    const msUntilStale = fix.timestamp + MAX_FIX_AGE_MS - now();
    if (msUntilStale <= 0) {
      setState({ status: 'stale', active: true, fix, point });
      return;
    }
    expiryTimer = schedule(() => setState({ ...state, status: 'stale', waiting: false }), msUntilStale);
    const [x, z] = point;
    const isInside = x >= minX && x <= maxX && z >= minZ && z <= maxZ;
    setState({ status: isInside ? 'inside' : 'outside', active: true, fix, point });
  }

  function handleFailure(code: number): void {
    const hasRecentFix = state.fix && now() - state.fix.timestamp < MAX_FIX_AGE_MS;
    const isDenied = code === FAILURE_CODES.denied;
    if (hasRecentFix && !isDenied) {
      setState({ ...state, waiting: true });
      return;
    }
    if (isDenied) endWatch();
    cancelExpiryTimer();
    setState({ status: STATUS_OF_FAILURE[code] ?? 'unavailable', active: !isDenied });
  }

  function pause(): void {
    if (!state.active) return;
    endWatch();
    setState({ ...state, status: 'paused', active: false, waiting: false });
  }

  function stop(): void {
    endWatch();
    setState({ status: 'idle', active: false });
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

const isInRange = (value: number | null | undefined, end: number): value is number =>
  typeof value === 'number' && value >= 0 && value < end;

function readFix({ coords, timestamp }: PositionFix, previous: TrackerFix | undefined): TrackerFix {
  const { latitude, longitude, accuracy } = coords;
  const speed = isInRange(coords.speed, Infinity) ? coords.speed : undefined;
  const heading = isInRange(coords.heading, 360) ? coords.heading : undefined;
  const fix: TrackerFix = { latitude, longitude, accuracy, timestamp, speed, heading, course: undefined };
  fix.course = findCourse(fix, previous);
  return fix;
}

function findCourse(fix: TrackerFix, previous: TrackerFix | undefined): Course | undefined {
  const { heading, speed, latitude, longitude, timestamp, accuracy } = fix;
  if (heading !== undefined && (speed === undefined || speed >= MIN_HEADING_SPEED_MPS))
    return { bearing: heading, source: 'gps' };
  if (!previous) return undefined;
  const elapsedMs = timestamp - previous.timestamp;
  if (elapsedMs < MOVEMENT.minMs || elapsedMs > MOVEMENT.maxMs) return undefined;
  const east = (longitude - previous.longitude) * METRES_PER_DEGREE * Math.cos((latitude * Math.PI) / 180);
  const north = (latitude - previous.latitude) * METRES_PER_DEGREE;
  const minDistanceM = MOVEMENT.accuracyFactor * Math.max(MOVEMENT.minAccuracyM, accuracy, previous.accuracy);
  if (Math.hypot(east, north) < minDistanceM) return undefined;
  return { bearing: normalizeHeading((Math.atan2(east, north) * 180) / Math.PI), source: 'movement' };
}

export function geoToSceneOrNull(point: GeoPoint, frame: SceneGeoFrame): [number, number] | null {
  try {
    return geoToScene(point, frame);
  } catch {
    return null; // invalid coordinates, or a frame that is not supported
  }
}

type MappedScene = {
  meta?: { bounds?: unknown; airport_boundary?: { points?: readonly (readonly [number, number])[] } };
  context_meta?: { bounds?: unknown };
};

/**
 * Returns the area in which the user's position counts as inside the map: the airport and its surroundings. Some
 * airports have the surroundings in a file of their own, whose bounds include the airport.
 */
export function locationBoundsOf(airportScene: unknown, surroundingsFile?: unknown): SceneBounds {
  const combinedBounds = (surroundingsFile as MappedScene | null | undefined)?.meta?.bounds;
  if (isValidBounds(combinedBounds)) return combinedBounds;

  const { meta: airport, context_meta: surroundings } = (airportScene ?? {}) as MappedScene;
  const boxes = [airport?.bounds, surroundings?.bounds].filter(isValidBounds);
  if (boxes.length > 0) return boundsAround(boxes);

  const airportBoundary = airport?.airport_boundary?.points ?? [];
  if (airportBoundary.length === 0) throw new Error('目前場景沒有可用的定位範圍');
  const pointsAsBoxes = airportBoundary.map(([x, z]): SceneBounds => [x, x, z, z]);
  return boundsAround(pointsAsBoxes);
}

const boundsAround = (boxes: readonly SceneBounds[]): SceneBounds => [
  Math.min(...boxes.map(([minX]) => minX)),
  Math.max(...boxes.map(([, maxX]) => maxX)),
  Math.min(...boxes.map(([, , minZ]) => minZ)),
  Math.max(...boxes.map(([, , , maxZ]) => maxZ)),
];

function isValidBounds(value: unknown): value is SceneBounds {
  if (!Array.isArray(value) || value.length !== 4 || !value.every(Number.isFinite)) return false;
  return value[0] < value[1] && value[2] < value[3];
}
