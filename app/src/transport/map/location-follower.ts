import { isInTaiwan, isPositionFixUsable } from '../../core/geo-frame';
import {
  type AppGeolocation,
  getLocationSettings,
  type LocationSettings,
  type PositionFix,
} from '../../runtime/location/device-location';
import { currentRuntime } from '../../runtime/runtime-object';
import type { FollowState } from './map-types';

const WATCH_TIMEOUT_MS = 10_000;
const LOCATING_TEXT = '正在取得位置';
const UNRELIABLE_TEXT = '暫時無法取得可靠位置';
const NOT_PRECISE_TEXT = '地圖定位需要精確位置，請在 Android 設定開啟精確位置。';

export type LocationReport = {
  /** Whether the map follows the user. */
  following: boolean;
  /** Why the map does not show the user's position yet. Empty if it shows the position or does not need it. */
  status: string;
  /** Whether location is switched off, so that the map must remove the user's position. */
  isLocationOff: boolean;
};

export type LocationFollowerOptions = {
  /** Whether the map is shown. */
  isActive(): boolean;
  onFix(fix: PositionFix, state: FollowState): void;
  onState?(report: LocationReport): void;
  geolocation?: AppGeolocation;
  settings?: Pick<LocationSettings, 'state' | 'subscribe' | 'requestTracking'>;
  now?: () => number;
};

/** Watches the user's position while a map is shown, and decides whether the map follows the user. */
export function createLocationFollower({
  isActive,
  onFix,
  onState,
  geolocation = currentRuntime()!.geolocation,
  settings = currentRuntime()?.location ?? getLocationSettings(),
  now = Date.now,
}: LocationFollowerOptions) {
  let watch: { id?: number } | undefined;
  let lastFix: PositionFix | undefined;
  let following = false;
  let awaitsFirstFix = false; // true from the start of following until the first position
  let isGuidanceActive = false;
  let isAskingForLocation = false;
  let disposed = false;

  const reportStatus = (status: string) => onState?.({ following, status, isLocationOff: false });
  const clearStatus = () => reportStatus('');
  /**
   * Whether the guidance is still waiting for the first position. It may be asking the user to switch location on.
   * Meanwhile, `following` stays true, so that the map follows the user as soon as there is a position.
   */
  const isGuidanceAwaitingFirstFix = () => isGuidanceActive && awaitsFirstFix;

  function showFix(fix: PositionFix): void {
    const shouldZoomIn = following && awaitsFirstFix;
    awaitsFirstFix = false;
    onFix(fix, { following, shouldZoomIn });
    clearStatus();
  }

  /** Shows the last position at once when the map begins to follow the user. The next one may take some seconds. */
  function showLastFix(): void {
    if (lastFix && isPositionFixUsable(lastFix, now())) showFix(lastFix);
  }

  function onNewFix(fix: PositionFix): void {
    const isOlderThanLastFix = lastFix !== undefined && fix.timestamp < lastFix.timestamp;
    if (isOlderThanLastFix) return;
    if (!isPositionFixUsable(fix, now())) {
      // The position is too old or too inaccurate. The location watch does not count this as an error, so the user is
      // told here, unless the map can still show the last position.
      const isLastFixShown = isPositionFixUsable(lastFix, now());
      if (!isLastFixShown)
        reportStatus(fix.coords.accuracyAuthorization === 'reduced' ? NOT_PRECISE_TEXT : UNRELIABLE_TEXT);
      return;
    }
    if (!isInTaiwan(fix.coords)) {
      reportStatus('目前位置不在地圖支援範圍');
      return;
    }
    lastFix = fix;
    showFix(fix);
  }

  function stopWatch(): void {
    if (watch?.id !== undefined) geolocation.clearWatch(watch.id);
    watch = undefined;
  }

  function startWatch(): void {
    const thisWatch: typeof watch = {};
    const isStopped = () => watch !== thisWatch;
    watch = thisWatch;
    reportStatus(following ? LOCATING_TEXT : '');
    thisWatch.id = geolocation.watchPosition(
      (fix) => {
        if (!isStopped() && isActive()) onNewFix(fix);
      },
      () => {
        if (!isStopped()) reportStatus(UNRELIABLE_TEXT);
      },
      { timeout: WATCH_TIMEOUT_MS },
    );
  }

  function stopAndReportLocationOff(): void {
    stopWatch();
    lastFix = undefined;
    const maySoonBeSwitchedOn = isAskingForLocation || isGuidanceAwaitingFirstFix();
    if (!maySoonBeSwitchedOn) following = false;
    onState?.({ following, status: '定位未開啟', isLocationOff: true });
  }

  function startOrStopWatch(): void {
    if (disposed) return;
    if (!settings.state.enabled) stopAndReportLocationOff();
    else if (!isActive()) stopWatch();
    else if (!watch) startWatch();
  }

  function beginFollowing(): void {
    following = true;
    awaitsFirstFix = true;
    reportStatus(LOCATING_TEXT);
  }

  /** Asks the user to switch location on. */
  async function askForLocation(): Promise<void> {
    isAskingForLocation = true;
    await settings.requestTracking().catch((cause) => console.warn('Location was not asked for', cause));
    isAskingForLocation = false;
  }

  const unsubscribe = settings.subscribe(startOrStopWatch);

  return {
    startOrStopWatch,
    /** Call this when the guidance starts or ends. When it starts, the map begins to follow the user. */
    guidance(active: boolean): void {
      const hasStarted = active && !isGuidanceActive;
      isGuidanceActive = active;
      if (hasStarted) {
        beginFollowing();
        showLastFix();
      }
      startOrStopWatch();
    },
    /** Call this when the user presses the location button. */
    async follow(): Promise<void> {
      beginFollowing();
      if (!settings.state.enabled) await askForLocation();
      if (!settings.state.enabled) {
        if (!isGuidanceAwaitingFirstFix()) following = false;
        reportStatus('請允許使用位置');
        return;
      }
      startOrStopWatch();
      showLastFix();
    },
    /** Call this when the user moves the map. The map then stops following them. */
    manualPan(): void {
      following = false;
      clearStatus();
    },
    dispose(): void {
      disposed = true;
      // `follow` may still be waiting for the user's permission. Without `lastFix`, it can't report an old position
      // afterwards.
      lastFix = undefined;
      stopWatch();
      unsubscribe();
    },
  };
}
