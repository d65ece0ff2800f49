/*
 * Connects the location switch and the browser-like position watches of a page to one native
 * tracking session. The settings hold the switch, store it and ask for confirmation and
 * permission, while the geolocation passes native position events on to its watches. Control also
 * flows back: a denied position makes the geolocation switch the settings off, and the settings'
 * subscription then clears the watches. Answers from the system can arrive late, so the settings
 * number their requests and let an outdated one leave the state alone. Both parts release their
 * listeners at pagehide.
 */
import { type PluginEvents, registerPlugin } from '../native/native-bridge';
import { MapPackages, type MapPackagesPlugin } from '../packages/map-packages';
import { isAppForeground, onVisibilityChange } from '../page/page-visibility';
import { readStored, writeStored } from '../settings/storage';

export type PositionFix = {
  coords: {
    latitude: number;
    longitude: number;
    accuracy: number;
    speed?: number | null;
    heading?: number | null;
    accuracyAuthorization?: string;
  };
  timestamp: number;
};

export type LocationSwitchState = { enabled: boolean; busy: boolean; error: string };

export type LocationSettings = {
  readonly state: LocationSwitchState;
  /** Calls the listener immediately and on every change. Returns a function that unsubscribes. */
  subscribe(listener: (state: LocationSwitchState) => void): () => void;
  /** Switches tracking on. Asks the user for confirmation unless it is on already. */
  requestTracking(): Promise<{ confirmed: boolean; enabled: boolean }>;
  /**
   * Switches tracking on for station recognition. Resolves with false if the user refuses, or allows only an
   * approximate location.
   */
  requestGuidanceTracking(): Promise<boolean>;
  /** Resolves with whether tracking is on afterwards. */
  setEnabled(on: boolean): Promise<boolean>;
  /** Call when the system has denied a position. Switches tracking off. */
  permissionDenied(): void;
};

/**
 * Codes of failures, as in the browser's `GeolocationPositionError`. `denied` is also reported while tracking is off.
 */
export const FAILURE_CODES = { denied: 1, unavailable: 2, timeout: 3 } as const;

/**
 * A plain number, because codes from the native side are passed on unchanged.
 */
export type PositionFailure = { code: number };

/**
 * Of the options, `createGeolocation` reads just `timeout`.
 */
export type AppGeolocation = {
  watchPosition(
    success: (fix: PositionFix) => void,
    failure?: (failure: PositionFailure) => void,
    options?: { timeout?: number; enableHighAccuracy?: boolean; maximumAge?: number },
  ): number;
  clearWatch(id: number): void;
};

/** A fix, an error, or `session_enabled: false` when the user has ended the session in the system's notification. */
type PositionEvent = Partial<PositionFix> & { error?: number; session_enabled?: boolean };

/** The native location session, which continues during page changes and while the screen is locked. */
export type AppLocationPlugin = PluginEvents<{ position: PositionEvent }> & {
  setEnabled(options: { enabled: boolean }): Promise<{ error?: number } | undefined>;
  status(): Promise<{
    initialized: boolean;
    enabled: boolean;
    background: boolean;
    position?: PositionFix;
    error?: number;
  }>;
};

type Permissions = { location: string; coarseLocation: string };
export type LocationPermissionPlugin = {
  checkPermissions(): Promise<Permissions>;
  requestPermissions(options: { permissions: ['location'] }): Promise<Permissions>;
};

const appLocation = registerPlugin<AppLocationPlugin>('AppLocation');
const permissionService = registerPlugin<LocationPermissionPlugin>('Geolocation');

/**
 * Holds 'true' or 'false'. Under another key, the choices already stored on devices would no
 * longer be found.
 */
const ENABLED_KEY = 'airport-app-location-enabled-v1';
const DENIED_MESSAGE = '未允許位置存取，請在 Android 的 App 權限設定中允許定位。';
const SESSION_FAILED_MESSAGE = '無法開始持續定位，請回到 App 檢查位置權限。';
const NOT_PRECISE_MESSAGE = '自動辨識車站需要精確位置，請開啟精確定位或使用手動修正。';
const NOT_ENABLED_MESSAGE = '無法開啟定位，請確認裝置定位服務及 App 權限。';
/**
 * Texts for the error codes of the permission plugin. `errorMessage` uses a general text for other
 * codes.
 */
const ERROR_MESSAGES: Readonly<Record<string, string>> = {
  'OS-PLUG-GLOC-0003': DENIED_MESSAGE,
  'OS-PLUG-GLOC-0007': '裝置定位服務已關閉，請開啟 Android 定位服務後重試。',
};

export type LocationSettingsOptions = {
  plugin?: AppLocationPlugin;
  permissions?: LocationPermissionPlugin;
  maps?: Pick<MapPackagesPlugin, 'confirmLocationTracking' | 'confirmRailGuidanceTracking'>;
};

/**
 * Manages the app's location switch. Stores the user's choice on this device, and keeps it consistent with the native
 * app's tracking session.
 */
export function createLocationSettings({
  plugin = appLocation,
  permissions = permissionService,
  maps = MapPackages,
}: LocationSettingsOptions = {}): LocationSettings {
  const listeners = new Set<(state: LocationSwitchState) => void>();
  // Anything but a stored 'true' means off. The value is provisional until `syncWithNativeSession`
  // has compared it with the native session.
  let state: LocationSwitchState = { enabled: readStored(ENABLED_KEY) === 'true', busy: false, error: '' };
  let latestRequestNumber = 0; // Increases with each request. Results of older requests are ignored.
  // While set, further callers wait for this same attempt instead of starting a second permission
  // request.
  let pendingEnabling: Promise<boolean> | undefined;
  let pendingConfirmation: Promise<{ confirmed: boolean; enabled: boolean }> | undefined;

  function updateState(next: Partial<LocationSwitchState>): void {
    const { enabled } = state;
    // Replaces the object instead of changing it, and listeners get copies, so a listener cannot
    // alter the switch. The loop runs over a copy of the set because a listener may unsubscribe
    // while it is called.
    state = { ...state, ...next };
    if (state.enabled !== enabled) writeStored(ENABLED_KEY, String(state.enabled));
    for (const listener of [...listeners]) listener({ ...state });
  }

  /** Returns a function that checks whether another request has begun since this call. */
  function watchForNewerRequest(): () => boolean {
    // If the number is 3 now and the user then switches off, it becomes 4 and the returned
    // function answers true.
    const numberBefore = latestRequestNumber;
    return () => latestRequestNumber !== numberBefore;
  }

  function ignorePendingRequests(): void {
    // Also forgets the pending promises. Otherwise, switching on again would join an attempt whose
    // result is going to be ignored.
    latestRequestNumber += 1;
    pendingEnabling = undefined;
    pendingConfirmation = undefined;
  }

  // Changes the page's side only. Callers that must also stop the native session call
  // `sendEnabledToPlugin` afterwards, when the state already says off.
  function switchOff(error = ''): void {
    ignorePendingRequests();
    updateState({ enabled: false, busy: false, error });
  }

  async function sendEnabledToPlugin(): Promise<void> {
    const isSuperseded = watchForNewerRequest();
    // Remembers what was sent, because the state can change during the wait. Failures count only
    // when switching on: a denial makes this function run again with false, and reacting to that
    // call too could repeat without end.
    const { enabled } = state;
    try {
      const response = await plugin.setEnabled({ enabled });
      const isDenied = response?.error === FAILURE_CODES.denied;
      if (enabled && isDenied && !isSuperseded()) switchOffAfterDenial();
    } catch (cause) {
      console.warn('Cannot switch the native location session', cause);
      if (enabled && !isSuperseded()) switchOff(SESSION_FAILED_MESSAGE);
    }
  }

  async function obtainPermission(): Promise<boolean> {
    const isGranted = (permission: Permissions) =>
      permission.location === 'granted' || permission.coarseLocation === 'granted';
    // The user is asked only if the check finds neither permission. An approximate position is
    // enough here; `requestGuidanceTracking` checks for the precise one itself.
    return (
      isGranted(await permissions.checkPermissions()) ||
      isGranted(await permissions.requestPermissions({ permissions: ['location'] }))
    );
  }

  async function enableTracking(): Promise<boolean> {
    // The number must increase before the snapshot in the next line. The other way round, this
    // request would regard itself as outdated.
    latestRequestNumber += 1;
    const isSuperseded = watchForNewerRequest();
    updateState({ busy: true, error: '' });
    try {
      const isPermitted = await obtainPermission();
      // A newer request now owns the state, including `busy`, so this one only reports it.
      if (isSuperseded()) return state.enabled;
      if (!isPermitted) {
        switchOff(DENIED_MESSAGE);
        return false;
      }
      // Must come before the call below, which sends whatever the state says.
      updateState({ enabled: true });
      await sendEnabledToPlugin();
    } catch (cause) {
      console.warn('Cannot switch location on', cause);
      if (!isSuperseded()) switchOff(errorMessage(cause));
    }
    // If switching on failed, `switchOff` has already increased the number, cleared `busy` and set
    // the error, so this block is skipped.
    if (!isSuperseded()) {
      pendingEnabling = undefined;
      updateState({ busy: false });
    }
    return state.enabled;
  }

  async function ensureTracking(): Promise<boolean> {
    // Must be checked before the state, which already says enabled while the native session is
    // still starting.
    if (pendingEnabling) return pendingEnabling;
    if (!state.enabled) {
      pendingEnabling = enableTracking();
      return pendingEnabling;
    }
    await sendEnabledToPlugin(); // restarts the native session if it has ended
    return state.enabled;
  }

  async function askUserAndEnable(): Promise<{ confirmed: boolean; enabled: boolean }> {
    const isSuperseded = watchForNewerRequest();
    try {
      const { confirmed } = await maps.confirmLocationTracking();
      if (!confirmed) return { confirmed: false, enabled: false };
      // If the user switched off while the dialog was open, the late confirmation must not switch
      // tracking on again.
      return { confirmed: true, enabled: isSuperseded() ? state.enabled : await ensureTracking() };
    } catch (cause) {
      console.warn('Cannot ask the user to confirm location tracking', cause);
      if (!isSuperseded()) updateState({ error: NOT_ENABLED_MESSAGE });
      return { confirmed: false, enabled: false };
    }
  }

  async function requestTracking(): Promise<{ confirmed: boolean; enabled: boolean }> {
    // With the switch already on there is no dialog, but a session that has ended is started
    // again.
    if (state.enabled) return { confirmed: true, enabled: await ensureTracking() };
    if (pendingConfirmation) return pendingConfirmation;
    const request = askUserAndEnable();
    pendingConfirmation = request;
    const result = await request;
    // Switching off may have cleared this variable, and a later request may have stored its own
    // promise in it. The comparison keeps that one.
    if (pendingConfirmation === request) pendingConfirmation = undefined;
    return result;
  }

  async function requestGuidanceTracking(): Promise<boolean> {
    try {
      const { confirmed } = await maps.confirmRailGuidanceTracking();
      // Calls `ensureTracking` directly, because `requestTracking` would show a second dialog
      // after the one for guidance.
      if (!confirmed || !(await ensureTracking())) return false;
      const { location: precisePermission } = await permissions.checkPermissions();
      // Reads the state again, since tracking may have been switched off during the permission
      // check.
      if (precisePermission === 'granted') return state.enabled;
      // Tracking stays on with the approximate position. Just the guidance request fails.
      updateState({ error: NOT_PRECISE_MESSAGE });
    } catch (cause) {
      console.warn('Cannot enable location for station recognition', cause);
      updateState({ error: errorMessage(cause) });
    }
    return false;
  }

  async function setEnabled(on: boolean): Promise<boolean> {
    if (on) return (await requestTracking()).enabled;
    // The switch shows off at once, without waiting for the native side. It also makes a pending
    // attempt to switch on outdated.
    switchOff();
    await sendEnabledToPlugin();
    return state.enabled;
  }

  function switchOffAfterDenial(): void {
    switchOff(DENIED_MESSAGE);
    // Not awaited, so that the caller can continue. `sendEnabledToPlugin` catches a failure of the
    // plugin itself.
    void sendEnabledToPlugin();
  }

  /**
   * Brings the switch and the native tracking session into line. Switches tracking off if the session has ended, for
   * example while no page was open. Otherwise sends the switch's state to the plugin again if the page has just started
   * or the session has lost its background mode. That restarts the session if tracking is on.
   */
  async function syncWithNativeSession({ isPageStart = false } = {}): Promise<void> {
    const isSuperseded = watchForNewerRequest();
    // If the status cannot be read, `session` is undefined. That counts neither as ended nor as
    // lost, so at page start the stored choice is still sent.
    const session = await plugin
      .status()
      .catch((cause) => console.warn('Cannot read the state of the location session', cause));
    if (isSuperseded()) return;
    // A session that was not initialized has not ended. With the switch stored as on,
    // `initialized: false` therefore leads to a start, while `initialized: true` with `enabled:
    // false` switches off.
    const hasSessionEnded = session?.initialized === true && !session.enabled;
    if (hasSessionEnded) {
      if (state.enabled) switchOff();
      return;
    }
    const isBackgroundTrackingLost = state.enabled && session?.background === false;
    if (isPageStart || isBackgroundTrackingLost) await sendEnabledToPlugin();
  }

  const disposal = new AbortController();
  onVisibilityChange((isVisible) => {
    if (isVisible && state.enabled) void syncWithNativeSession();
  }, disposal.signal);
  // Errors in these events are left to the geolocation, which reports a denial through
  // `permissionDenied`.
  const sessionListener = plugin.addListener('position', (event) => {
    if (state.enabled && event.session_enabled === false) switchOff();
  });
  sessionListener.catch((cause) => console.warn('Cannot listen for the end of the location session', cause));
  window.addEventListener(
    'pagehide',
    () => {
      disposal.abort();
      // Waits for the registration, so the listener is removed even if the page goes away before
      // the plugin has answered.
      sessionListener.then((handle) => handle.remove()).catch(() => undefined);
    },
    { once: true },
  );
  void syncWithNativeSession({ isPageStart: true });

  return {
    // Each read returns a new copy. A copy that is kept does not follow later changes; use
    // `subscribe` for those.
    get state() {
      return { ...state };
    },
    subscribe(listener) {
      listeners.add(listener);
      listener({ ...state });
      return () => listeners.delete(listener);
    },
    requestTracking,
    requestGuidanceTracking,
    setEnabled,
    permissionDenied: switchOffAfterDenial,
  };
}

const errorMessage = (cause: unknown): string =>
  ERROR_MESSAGES[(cause as { code?: string } | null)?.code ?? ''] ?? NOT_ENABLED_MESSAGE;

/**
 * The request numbers and pending promises live inside one instance, so features of a page must
 * share it for their requests to take account of each other.
 */
let pageSettings: LocationSettings | undefined;

/** Returns the page's shared settings, created on first use. */
export const getLocationSettings = (): LocationSettings => (pageSettings ??= createLocationSettings());

type Watch = {
  success: (fix: PositionFix) => void;
  failure: ((failure: PositionFailure) => void) | undefined;
  timeoutMs: number;
  timer: ReturnType<typeof setTimeout> | undefined;
};

export type GeolocationOptions = {
  settings?: LocationSettings;
  plugin?: AppLocationPlugin;
  isForeground?: () => boolean;
};

const WATCH_TIMEOUT_MS = 10_000;

/** Has the interface of `navigator.geolocation`, but gets the positions from the native app's location tracking. */
export function createGeolocation({
  settings = getLocationSettings(),
  plugin = appLocation,
  isForeground = isAppForeground,
}: GeolocationOptions = {}): AppGeolocation {
  const watches = new Map<number, Watch>();
  // Ids start at 1 and are not reused, so clearing an old watch twice cannot hit a newer one.
  let lastId = 0;
  let isDisposed = false;
  let positionListener: ReturnType<AppLocationPlugin['addListener']> | undefined;

  function restartTimeout(watch: Watch): void {
    clearTimeout(watch.timer);
    // Fires once and is not repeated until a fix restarts it. With 10 s, a fix at 4 s moves the
    // timeout to 14 s. In the background it passes without a report.
    watch.timer = setTimeout(() => {
      if (isForeground()) watch.failure?.({ code: FAILURE_CODES.timeout });
    }, watch.timeoutMs);
  }

  function clearWatch(id: number): void {
    clearTimeout(watches.get(id)?.timer);
    watches.delete(id);
  }

  function handlePositionEvent({ coords, timestamp, error }: PositionEvent): void {
    // Events that arrive in the background are dropped, not kept for later.
    if (isDisposed || !settings.state.enabled || !isForeground()) return;
    // An error takes precedence over a position. An event with neither, such as the end of the
    // session, does nothing here.
    if (error) deliverFailure(error);
    else if (coords) deliverFix({ coords, timestamp: timestamp! });
  }

  function deliverFailure(code: number): void {
    forEachWatch((watch) => {
      // After a failure the watch remains, but its timeout stays stopped until the next fix.
      clearTimeout(watch.timer);
      watch.failure?.({ code });
    });
    // Must follow the loop: switching off clears the watches through the subscription below, and
    // they would then not hear of the denial.
    if (code === FAILURE_CODES.denied) settings.permissionDenied(); // switches tracking off
  }

  function deliverFix(fix: PositionFix): void {
    forEachWatch((watch) => {
      // Must come before the callback. If the callback clears its own watch, the new timer is
      // stopped with it; restarted afterwards, it would run on for a removed watch.
      restartTimeout(watch);
      watch.success(fix);
    });
  }

  /** Calls back for each watch. Skips watches that an earlier callback has cleared. */
  function forEachWatch(callback: (watch: Watch) => void): void {
    // Because of the copy, a watch that a callback adds is not called in this round.
    for (const [id, watch] of [...watches]) if (watches.has(id)) callback(watch);
  }

  function listenForPositions(): ReturnType<AppLocationPlugin['addListener']> {
    // The watches share one native listener. Keeping the promise, not its result, lets watches
    // that start together wait for the same registration.
    positionListener ??= plugin.addListener('position', handlePositionEvent).catch((cause) => {
      positionListener = undefined; // so that the next watch tries again
      throw cause;
    });
    return positionListener;
  }

  async function startWatch(id: number): Promise<void> {
    try {
      // Listening starts before the status is read, so that a position arriving in between is not
      // missed.
      await listenForPositions();
      const { position, error } = await plugin.status();
      // The known position gives a new watch a quick first fix. It goes to the other watches as
      // well, so they can receive the same fix twice.
      if (watches.has(id)) handlePositionEvent(position ?? { error });
    } catch (cause) {
      console.warn('Cannot start to watch the position', cause);
      watches.get(id)?.failure?.({ code: FAILURE_CODES.unavailable });
    }
  }

  function watchPosition(
    success: Watch['success'],
    failure?: Watch['failure'],
    { timeout = WATCH_TIMEOUT_MS }: { timeout?: number } = {},
  ): number {
    const id = ++lastId;
    const watch: Watch = { success, failure, timeoutMs: timeout, timer: undefined };
    watches.set(id, watch);
    const isTrackingAllowed = settings.state.enabled && !isDisposed;
    if (isTrackingAllowed) {
      restartTimeout(watch);
      void startWatch(id);
    } else {
      // Deferred so that the caller has the id before the failure arrives. If it clears the watch
      // first, `delete` returns false and nothing is reported.
      queueMicrotask(() => {
        if (watches.delete(id)) failure?.({ code: FAILURE_CODES.denied });
      });
    }
    return id;
  }

  const clearAllWatches = () => {
    for (const id of [...watches.keys()]) clearWatch(id);
  };
  // Watches cleared here get no failure call and do not come back when tracking is switched on
  // again; callers have to start new ones.
  const unsubscribe = settings.subscribe(({ enabled }) => {
    if (!enabled) clearAllWatches();
  });
  window.addEventListener(
    'pagehide',
    () => {
      // Removing the native listener takes time. The flag blocks events until then, and later
      // watches are answered as denied.
      isDisposed = true;
      clearAllWatches();
      unsubscribe();
      positionListener?.then((handle) => handle.remove()).catch(() => undefined);
    },
    { once: true },
  );

  return { watchPosition, clearWatch };
}
