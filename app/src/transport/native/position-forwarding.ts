import { isPositionFixUsable } from '../../core/geo-frame';
import type { AppGeolocation, LocationSettings, PositionFix } from '../../runtime/location/device-location';
import { isPageVisible } from '../../runtime/page/page-visibility';
import { WATCH_OPTIONS } from '../guidance/common';
import { createHeadingFollower } from '../map/heading-follower';
import type { NativeTransportMapPlugin, TransportMapPosition } from './records';

const LOCATING_TEXT = '正在取得目前位置…';
const LOCATION_OFF_TEXT = '定位未開啟';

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
  const send = (message: Omit<TransportMapPosition, 'session'>) =>
    void api.positionTransportMap({ session, ...message }).catch(ignoreError);
  const sendFix = ({ coords, timestamp }: PositionFix) => send({ status: '', position: { ...coords, timestamp } });
  const compass = createHeadingFollower({
    isActive: isInUse,
    onHeading: (heading) => void api.headingTransportMap({ session, heading }).catch(ignoreError),
  });

  function clear(status: string): void {
    lastFix = null;
    send({ clear: true, status });
  }

  function onFix(fix: PositionFix): void {
    if (!isInUse() || !settings.state.enabled) return;
    compass.sync(fix);
    lastFix = fix;
    if (isPositionFixUsable(fix)) sendFix(fix);
    else clear('定位訊號較弱，請重試或搜尋地點');
  }

  function onFailure(): void {
    if (isInUse()) clear(settings.state.error || '暫時無法取得位置，請重試或搜尋地點');
  }

  function stop(): void {
    compass.sync(null);
    if (watch !== undefined) geolocation.clearWatch(watch);
    watch = undefined;
  }

  function startOrStopWatch(): void {
    const { enabled, busy, error } = settings.state;
    if (isPageVisible() && enabled) {
      watch ??= geolocation.watchPosition(onFix, onFailure, WATCH_OPTIONS);
      return;
    }
    stop();
    const isAwaitingPermission = busy || isAskingUser;
    const reason = error || (isAwaitingPermission ? LOCATING_TEXT : LOCATION_OFF_TEXT);
    clear(isPageVisible() ? reason : '');
  }

  async function requestPosition(): Promise<void> {
    send({ status: LOCATING_TEXT });
    const { enabled, confirmed } = await settings.requestTracking();
    if (!isInUse()) return;
    if (!enabled || !settings.state.enabled)
      return clear(settings.state.error || (confirmed ? '請允許使用位置' : LOCATION_OFF_TEXT));
    startOrStopWatch();
    const fix = currentPosition();
    if (fix) sendFix(fix);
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
      await requestPosition().catch(() => isActive() && clear('無法開啟定位，請確認位置權限後重試'));
      isAskingUser = false;
    },
    dispose(): void {
      stop();
      compass.dispose();
    },
  };
}
