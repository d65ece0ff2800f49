import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import './marker.css';
import type { Group, PerspectiveCamera, Scene, Vector3 } from 'three';
import type { AppGeolocation, LocationSettings } from '../../runtime/location/device-location';
import {
  createLocationTracker,
  type LocationState,
  type LocationStatus,
  type LocationTracker,
  locationBoundsOf,
} from '../../runtime/location/tracker';
import { hidePanels } from '../../runtime/page/panel-registry';
import { currentRuntime } from '../../runtime/runtime-object';
import { readStored, writeStored } from '../../runtime/settings/storage';
import type { SceneControls } from '../camera/orbit-controls';
import type { AirportSceneData } from '../contracts/scene-data';
import type { GroundHeight } from '../contracts/scene-model';
import { createLocationMarker } from './marker';
import { createLocationPanel, STATUS_TEXTS } from './panel';

export type DeviceLocationLayer = {
  readonly controller: LocationTracker;
  readonly root: Group;
  readonly marker: HTMLElement;
  pauseFollow(): void;
  readonly following: boolean;
  followCamera(controls: Pick<SceneControls, 'target'>, dt: number): void;
  update(): void;
  dispose(): void;
};

export type DeviceLocationOptions = {
  /** Positions from the app. By default those of the browser. */
  geolocation: AppGeolocation | undefined;
  /** The app's location switch and its permission dialog. Undefined in a browser. */
  service?: LocationSettings | undefined;
  data: Pick<AirportSceneData, 'meta'>;
  /** Map data of the airport's surroundings. The user's position is also shown there, not only at the airport. */
  context: unknown;
  scene: Scene;
  camera: PerspectiveCamera;
  height: GroundHeight;
  viewport(): { width: number; height: number };
  toast(text: string): void;
  onOpen(): void;
  onFocus(point: readonly [number, number, number], distance: number): void;
  secure?: boolean;
  document?: Document;
  events?: EventTarget;
  session?: Storage | (() => Storage);
  clock?: () => number;
};

const TRACKING_KEY = 'airport-location-enabled-session-v1';
const ABOVE_GROUND_M = 1;
const FOCUS_DISTANCE_M = { min: 240, max: 3000, ofAccuracy: 3 };
const CAMERA_SMOOTHING = { perS: 6, maxStepS: 0.1 };
const FINAL_STATUSES: ReadonlySet<LocationStatus> = new Set(['denied', 'insecure', 'unsupported']);
/** States in which the marker is hidden although tracking is switched on. A message then tells the user why. */
const HIDDEN_STATUSES: ReadonlySet<LocationStatus> = new Set(['outside', 'stale', 'timeout', 'unavailable']);

/** Shows where the user is, and lets the camera follow if the user wants it. */
export function createDeviceLocationLayer({
  geolocation,
  service = currentRuntime()?.location,
  data,
  context,
  scene,
  camera,
  height,
  viewport,
  toast,
  onOpen: closeDetail,
  onFocus,
  secure = isSecureContext,
  document = globalThis.document,
  events = window,
  session = () => sessionStorage,
  clock,
}: DeviceLocationOptions): DeviceLocationLayer {
  const tracker = createLocationTracker({
    frame: data.meta,
    bounds: locationBoundsOf(data, context),
    geolocation,
    secure,
    onChange: render,
  });
  const panel = createLocationPanel(document);
  const marker = createLocationMarker({
    document,
    scene,
    camera,
    viewport,
    frameBearingDeg: data.meta.bearing,
    ...(clock && { clock }),
  });
  const { follow: followSwitch } = panel;
  const settings = document.getElementById('display-settings') as HTMLDialogElement | null;
  const listeners = new AbortController();
  let isDisposed = false;
  let hasShownFix = false; // since tracking was last started
  let isLocating = false;
  let lastStatus: LocationStatus = 'idle';
  let startsWhenVisible = service ? service.state.enabled : readStored(TRACKING_KEY, session) === 'true';

  const rememberTracking = (on: boolean) => writeStored(TRACKING_KEY, String(on), session);
  const isUserOnMap = () => tracker.state.status === 'inside';
  const hasTrackingToStop = ({ active, fix, status }: LocationState) =>
    active || fix !== undefined || status === 'paused';

  function forgetTracking(): void {
    startsWhenVisible = false;
    rememberTracking(false);
  }

  function showServiceError(): void {
    if (service?.state.error) toast(service.state.error);
  }

  function render(state = tracker.state): void {
    const { status, fix, point } = state;
    panel.render(state, service?.state);
    if (FINAL_STATUSES.has(status)) forgetTracking();
    if (status === 'inside' && fix && point) showPosition(point, fix.accuracy);
    else marker.hide();
    if (status !== lastStatus && HIDDEN_STATUSES.has(status)) toast(STATUS_TEXTS[status]);
    lastStatus = status;
  }

  function showPosition([x, z]: [number, number], accuracyM: number): void {
    const isFirst = !hasShownFix;
    hasShownFix = true;
    marker.setPosition([x, height(x, z) + ABOVE_GROUND_M, z], accuracyM, isFirst);
    if (isFirst && followSwitch.checked) moveCameraToUser();
  }

  function moveCameraToUser(): void {
    const { fix } = tracker.state;
    if (!isUserOnMap() || !fix) return;
    const { x, y, z } = marker.target;
    onFocus(
      [x, y, z],
      Math.min(FOCUS_DISTANCE_M.max, Math.max(FOCUS_DISTANCE_M.min, FOCUS_DISTANCE_M.ofAccuracy * fix.accuracy)),
    );
  }

  async function startTracking(): Promise<void> {
    if (isDisposed) return;
    if (service && !service.state.enabled) {
      const isEnabled = await service.setEnabled(true);
      if (isDisposed) return;
      if (!isEnabled) {
        render();
        showServiceError();
        return;
      }
      const hasSettingStartedTracker = tracker.state.active; // see `onEnabledInApp`
      if (hasSettingStartedTracker) return;
    }
    startsWhenVisible = !isPageVisible();
    if (startsWhenVisible) return; // `onVisibilityChanged` starts it then
    rememberTracking(true);
    hasShownFix = false;
    tracker.start();
  }

  async function stopTracking(): Promise<void> {
    forgetTracking();
    if (service) {
      followSwitch.checked = false;
      await service.setEnabled(false);
    }
    if (!isDisposed && hasTrackingToStop(tracker.state)) tracker.stop();
  }

  function closeAllPanels(): void {
    closeDetail();
    hidePanels();
  }

  async function locateInApp(app: LocationSettings): Promise<void> {
    if (!app.state.enabled) {
      const { confirmed, enabled } = await app.requestTracking();
      if (isDisposed || !confirmed) return;
      if (!enabled) {
        showServiceError();
        return;
      }
    }
    closeAllPanels();
    followSwitch.checked = true;
    const { status } = tracker.state;
    if (status === 'inside') moveCameraToUser();
    else if (status === 'outside') toast(STATUS_TEXTS.outside);
    else if (status !== 'locating') await startTracking();
  }

  async function onLocateClickInApp(app: LocationSettings): Promise<void> {
    if (isLocating) return;
    isLocating = true;
    panel.locate.disabled = true;
    try {
      await locateInApp(app);
    } catch (cause) {
      console.warn('The position could not be shown', cause);
      if (!isDisposed) toast('暫時無法啟用定位，請稍後重試。');
    } finally {
      isLocating = false;
      panel.locate.disabled = false;
    }
  }

  function onLocateClickInBrowser(): void {
    followSwitch.checked = true;
    closeAllPanels();
    if (isUserOnMap()) {
      moveCameraToUser();
      settings?.close();
      return;
    }
    if (settings && !settings.open) settings.showModal();
    panel.element.scrollIntoView({ block: 'start' });
    if (tracker.state.status !== 'locating') void startTracking();
  }

  /** `busy` means that the app has not finished changing the setting yet. */
  function onAppSettingChange({ enabled, busy: isStillChanging }: { enabled: boolean; busy: boolean }): void {
    if (enabled) onEnabledInApp();
    else onDisabledInApp({ isStillChanging });
  }

  function onEnabledInApp(): void {
    const isVisible = isPageVisible();
    if (!isVisible) startsWhenVisible = true;
    if (isVisible && !tracker.state.active) void startTracking();
    else render();
  }

  function onDisabledInApp({ isStillChanging }: { isStillChanging: boolean }): void {
    forgetTracking();
    // While the app is still switching tracking on, the camera's follow switch stays as the user has set it.
    if (!isStillChanging) followSwitch.checked = false;
    if (hasTrackingToStop(tracker.state)) tracker.stop();
    else render();
  }

  function onVisibilityChanged(): void {
    if (!isPageVisible()) tracker.pause();
    else if (startsWhenVisible) void startTracking();
    else tracker.resume();
  }

  const listen = (target: EventTarget, name: string, listener: () => void) =>
    target.addEventListener(name, listener, { signal: listeners.signal });
  listen(panel.locate, 'click', () => (service ? void onLocateClickInApp(service) : onLocateClickInBrowser()));
  listen(panel.focus, 'click', () => {
    followSwitch.checked = true;
    moveCameraToUser();
    settings?.close();
  });
  listen(panel.trackingSwitch, 'click', () => {
    const isOn = service ? service.state.enabled : tracker.state.active;
    void (isOn ? stopTracking() : startTracking());
  });
  listen(followSwitch, 'change', () => {
    if (followSwitch.checked) moveCameraToUser();
  });
  onVisibilityChange(onVisibilityChanged, listeners.signal);
  listen(events, 'pagehide', tracker.pause);
  listen(events, 'pageshow', () => {
    if (isPageVisible()) onVisibilityChanged();
  });

  if (service) followSwitch.checked = false;
  render();
  const unsubscribe = service?.subscribe(onAppSettingChange);
  if (startsWhenVisible && isPageVisible() && !tracker.state.active) void startTracking();

  return {
    controller: tracker,
    root: marker.root,
    marker: marker.element,
    get following() {
      return followSwitch.checked && isUserOnMap();
    },
    pauseFollow() {
      if (tracker.state.active) followSwitch.checked = false;
    },
    followCamera({ target }, dt) {
      if (!followSwitch.checked || !isUserOnMap()) return;
      marker.moveTowardsTarget();
      const share = 1 - Math.exp(-CAMERA_SMOOTHING.perS * Math.min(CAMERA_SMOOTHING.maxStepS, Math.max(0, dt)));
      moveCameraAndTarget(camera.position, target, marker.shownPosition, share);
    },
    update() {
      if (isUserOnMap()) marker.draw(tracker.state.fix?.course);
    },
    dispose() {
      isDisposed = true;
      unsubscribe?.();
      tracker.dispose();
      listeners.abort();
      marker.dispose();
    },
  };
}

/** Moves the target towards `goal`, and the camera by the same distance, so that the view's angle stays the same. */
function moveCameraAndTarget(position: Vector3, target: Vector3, goal: Vector3, share: number): void {
  position.addScaledVector(goal, share).addScaledVector(target, -share);
  target.lerp(goal, share);
}
