import { isPositionFixUsable } from '../../core/geo-frame';
import type { AppGeolocation, LocationSettings, PositionFix } from '../../runtime/location/device-location';
import { isPageVisible } from '../../runtime/page/page-visibility';
import { WATCH_OPTIONS } from '../guidance/common';
import { createHeadingFollower } from '../map/heading-follower';
import type { NativeTransportMapPlugin, TransportMapPosition } from './records';

const LOCATING_TEXT = '正在取得目前位置…';
const LOCATION_OFF_TEXT = '定位未開啟';
const DEVICE_PERMISSION_TEXT = '請允許使用位置';

export type PositionForwardingOptions = {
  api: NativeTransportMapPlugin;
  session: string;
  settings: LocationSettings;
  geolocation: AppGeolocation;
  /** Whether the transport page is open. */
  isActive(): boolean;
};

/** Errors are ignored, because the next position follows soon. */
const ignoreError = () => undefined;

/** Sends the user's position and compass heading to the native map. If there is no position, sends the reason. */
export function createPositionForwarding({ api, session, settings, geolocation, isActive }: PositionForwardingOptions) {
  let watch: number | undefined;
  let lastFix: PositionFix | null = null;
  let isAskingUser = false;

  const isInUse = () => isActive() && isPageVisible();
  const currentPosition = () => (isPositionFixUsable(lastFix) ? lastFix : null);
  const sendPositionToMap = (message: Omit<TransportMapPosition, 'session'>) =>
    void api.positionTransportMap({ session, ...message }).catch(ignoreError);
  const sendHeadingToMap = (heading: number | null) =>
    void api.headingTransportMap({ session, heading }).catch(ignoreError);
  const compass = createHeadingFollower({ isActive: isInUse, onHeading: sendHeadingToMap });

  function showPosition({ coords, timestamp }: PositionFix): void {
    sendPositionToMap({ status: '', position: { ...coords, timestamp } });
  }

  /** Removes the position from the map, which shows the reason instead. */
  function showNoPosition(reason: string): void {
    lastFix = null;
    sendPositionToMap({ clear: true, status: reason });
  }

  function onFix(fix: PositionFix): void {
    if (!isInUse() || !settings.state.enabled) return;
    compass.sync(fix);
    if (!isPositionFixUsable(fix)) {
      showNoPosition('定位訊號較弱，請重試或搜尋地點');
      return;
    }
    lastFix = fix;
    showPosition(fix);
  }

  function onFailure(): void {
    if (isInUse()) showNoPosition(settings.state.error || '暫時無法取得位置，請重試或搜尋地點');
  }

  function stop(): void {
    compass.sync(null);
    if (watch !== undefined) geolocation.clearWatch(watch);
    watch = undefined;
  }

  /** Returns the text that the map shows while the position is not watched. */
  function describeMissingPosition(): string {
    if (!isPageVisible()) return '';
    const { busy, error } = settings.state;
    if (error) return error;
    const maySoonBeSwitchedOn = busy || isAskingUser;
    return maySoonBeSwitchedOn ? LOCATING_TEXT : LOCATION_OFF_TEXT;
  }

  function startOrStopWatch(): void {
    if (isPageVisible() && settings.state.enabled) {
      watch ??= geolocation.watchPosition(onFix, onFailure, WATCH_OPTIONS);
      return;
    }
    stop();
    showNoPosition(describeMissingPosition());
  }

  /**
   * Shows the user's position, or the reason why there is none. If location is off, the app first asks the user whether
   * to switch it on, and then the device asks for its permission.
   */
  async function requestPosition(): Promise<void> {
    sendPositionToMap({ status: LOCATING_TEXT });
    const { enabled, confirmed: hasUserAgreed } = await settings.requestTracking();
    if (!isInUse()) return;
    const isLocationOn = enabled && settings.state.enabled; // it may be off again by now
    if (!isLocationOn) {
      const reason = hasUserAgreed ? DEVICE_PERMISSION_TEXT : LOCATION_OFF_TEXT;
      showNoPosition(settings.state.error || reason);
      return;
    }
    startOrStopWatch();
    const fix = currentPosition();
    if (fix) showPosition(fix);
  }

  return {
    startOrStopWatch,
    stop,
    currentPosition,
    /**
     * Called when the user presses the map's location button. Does nothing while the user is still being asked for
     * permission.
     */
    async request(): Promise<void> {
      if (isAskingUser) return;
      isAskingUser = true;
      try {
        await requestPosition();
      } catch {
        if (isActive()) showNoPosition('無法開啟定位，請確認位置權限後重試');
      }
      isAskingUser = false;
    },
    dispose(): void {
      stop();
      compass.dispose();
    },
  };
}
