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
const LOCATING = '正在取得位置';
const UNRELIABLE = '暫時無法取得可靠位置';
const NOT_PRECISE = '地圖定位需要精確位置，請在 Android 設定開啟精確位置。';

/** `clear`: location is switched off, so no position may stay on the map. */
export type FollowerReport = { following: boolean; status: string; clear?: boolean };

export type LocationFollowerOptions = {
  /** Whether the map may use the position now. */
  isActive(): boolean;
  onFix(fix: PositionFix, state: FollowState): void;
  onState?(report: FollowerReport): void;
  geolocation?: AppGeolocation;
  settings?: Pick<LocationSettings, 'state' | 'subscribe' | 'requestTracking'>;
  now?: () => number;
};

/** Watches the position while a map is in use, and decides when the map keeps it in view. */
export function createLocationFollower({
  isActive,
  onFix,
  onState,
  geolocation = currentRuntime()!.geolocation,
  settings = currentRuntime()?.location ?? getLocationSettings(),
  now = Date.now,
}: LocationFollowerOptions) {
  let watch: { id?: number } | undefined;
  let last: PositionFix | undefined;
  let following = false;
  let initial = false;
  let guided = false;
  let asking = false;
  let disposed = false;

  const report = (status = '') => onState?.({ following, status });

  function accept(fix: PositionFix | undefined): void {
    if (!fix || (last && fix.timestamp < last.timestamp)) return;
    if (!isPositionFixUsable(fix, now())) {
      // As long as such positions come, the watch doesn't time out.
      if (fix !== last && !isPositionFixUsable(last, now()))
        report(fix.coords.accuracyAuthorization === 'reduced' ? NOT_PRECISE : UNRELIABLE);
      return;
    }
    if (!isInTaiwan(fix.coords)) {
      report('目前位置不在地圖支援範圍');
      return;
    }
    last = fix;
    const state = { following, initial: initial && following };
    initial = false;
    onFix(fix, state);
    report();
  }

  function stop(): void {
    if (watch?.id !== undefined) geolocation.clearWatch(watch.id);
    watch = undefined;
  }

  function start(): void {
    const own: typeof watch = {};
    watch = own;
    report(following ? LOCATING : '');
    own.id = geolocation.watchPosition(
      (fix) => watch === own && isActive() && accept(fix),
      () => watch === own && report(UNRELIABLE),
      { timeout: WATCH_TIMEOUT_MS },
    );
  }

  function sync(): void {
    if (disposed) return;
    if (!settings.state.enabled) {
      stop();
      last = undefined;
      following &&= asking || (guided && initial); // the user is being asked, or a guidance is about to ask
      onState?.({ following, status: '定位未開啟', clear: true });
    } else if (!isActive()) stop();
    else if (!watch) start();
  }

  function beginFollowing(): void {
    following = true;
    initial = true;
    report(LOCATING);
  }

  const unsubscribe = settings.subscribe(sync);

  return {
    sync,
    /** The start of a guidance starts following; its end does not end it. */
    guidance(active: boolean): void {
      const starts = active && !guided;
      guided = active;
      if (starts) {
        beginFollowing();
        accept(last);
      }
      sync();
    },
    async follow(): Promise<void> {
      beginFollowing();
      if (!settings.state.enabled) {
        asking = true;
        await settings.requestTracking().catch((cause) => console.warn('Location was not asked for', cause));
        asking = false;
        if (!settings.state.enabled) {
          following &&= guided && initial;
          return report('請允許使用位置');
        }
      }
      sync();
      accept(last);
    },
    manualPan(): void {
      following = false;
      report();
    },
    dispose(): void {
      disposed = true;
      last = undefined; // the user may still be answering a question
      stop();
      unsubscribe();
    },
  };
}
