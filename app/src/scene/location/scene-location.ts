/*
 * Connects the location tracker with the marker, the settings panel, the camera and, inside the
 * app, the app's location switch. Changes reported by the tracker run `render`, which updates the
 * panel and either places the marker or hides it; `update` then draws it, and `followCamera` moves
 * the view after it. Whether the camera follows is kept in the follow switch's `checked` value,
 * and nowhere else. Starting and stopping may have to wait for the app, so the code checks
 * `isDisposed` after such a wait before it touches the tracker.
 */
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
  /**
   * True only while the follow switch is on and the user is inside the map.
   */
  readonly following: boolean;
  /**
   * `dt` is in seconds.
   */
  followCamera(controls: Pick<SceneControls, 'target'>, dt: number): void;
  /**
   * Projects the marker with the camera's current matrices, so within a frame it belongs after the
   * camera's movement.
   */
  update(): void;
  dispose(): void;
};

export type DeviceLocationOptions = {
  /** Positions from the app. By default those of the browser. */
  geolocation: AppGeolocation | undefined;
  /** The app's location switch and its permission dialog. Undefined in a browser. */
  service?: LocationSettings | undefined;
  data: Pick<AirportSceneData, 'meta'>;
  /**
   * Map data of the airport's surroundings, whose `meta.bounds` are read. The user's position is shown there as well,
   * not only at the airport.
   */
  context: unknown;
  scene: Scene;
  camera: PerspectiveCamera;
  height: GroundHeight;
  viewport(): { width: number; height: number };
  toast(text: string): void;
  onOpen(): void;
  onFocus(point: readonly [number, number, number], distance: number): void;
  /**
   * Browsers offer geolocation only in secure contexts.
   */
  secure?: boolean;
  document?: Document;
  events?: EventTarget;
  /**
   * A function puts off the access to `sessionStorage`, which can itself throw where storage is
   * blocked.
   */
  session?: Storage | (() => Storage);
  clock?: () => number;
};

const TRACKING_KEY = 'airport-location-enabled-session-v1';
const ABOVE_GROUND_M = 1;
/**
 * The viewing distance is three times the accuracy within these limits: 10 m gives 30, raised to
 * 240; 500 m gives 1500; 2000 m gives 6000, lowered to 3000.
 */
const FOCUS_DISTANCE_M = { min: 240, max: 3000, ofAccuracy: 3 };
const CAMERA_SMOOTHING = { perS: 6, maxStepS: 0.1 };
/**
 * With these statuses `render` also clears the stored flag, so the next page does not start
 * tracking by itself.
 */
const FINAL_STATUSES: ReadonlySet<LocationStatus> = new Set(['denied', 'insecure', 'unsupported']);
/** States in which the marker is hidden although tracking is switched on. A toast then tells the user why. */
const STATUSES_SHOWN_AS_TOAST: ReadonlySet<LocationStatus> = new Set(['outside', 'stale', 'timeout', 'unavailable']);

/** Shows where the user is, and lets the camera follow if the user wants it. */
export function createDeviceLocationLayer({
  geolocation,
  service: appSettings = currentRuntime()?.location,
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
  // `render` uses `panel` and `marker`, which are declared below, so the tracker must not report a
  // change before both exist.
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
    sceneBearingDeg: data.meta.bearing,
    ...(clock && { clock }),
  });
  const { followSwitch } = panel;
  const settingsDialog = document.getElementById('display-settings') as HTMLDialogElement | null;
  const abortController = new AbortController();
  let isDisposed = false;
  let hasShownFix = false; // since tracking was last started
  let isLocating = false;
  let lastStatus: LocationStatus = 'idle';
  // In the app its switch decides, in a browser the flag left by an earlier page of this session.
  let mustStartWhenVisible = appSettings ? appSettings.state.enabled : readStored(TRACKING_KEY, session) === 'true';

  /** Stores whether tracking starts by itself on the next page of this session. */
  const storeAutomaticStart = (on: boolean) => writeStored(TRACKING_KEY, String(on), session);
  const isUserOnMap = () => tracker.state.status === 'inside';
  // A remaining fix or a pause counts as well, so that switching off also ends tracking that is
  // not active at the moment.
  const canStopTracking = ({ active, fix, status }: LocationState) =>
    active || fix !== undefined || status === 'paused';

  function preventAutomaticStart(): void {
    mustStartWhenVisible = false;
    storeAutomaticStart(false);
  }

  function showAppError(): void {
    if (appSettings?.state.error) toast(appSettings.state.error);
  }

  // Without an argument it repeats the tracker's current state, for when only the app's switch has
  // changed.
  function render(state = tracker.state): void {
    const { status, fix, point } = state;
    panel.render(state, appSettings?.state);
    if (FINAL_STATUSES.has(status)) preventAutomaticStart();
    if (status === 'inside' && fix && point) showPosition(point, fix.accuracy);
    else marker.hide();
    // Only a change of status causes a toast, so several fixes in a row outside the map are
    // reported once.
    if (status !== lastStatus && STATUSES_SHOWN_AS_TOAST.has(status)) toast(STATUS_TEXTS[status]);
    lastStatus = status;
  }

  function showPosition([x, z]: [number, number], accuracyM: number): void {
    const isFirst = !hasShownFix;
    hasShownFix = true;
    marker.setPosition([x, height(x, z) + ABOVE_GROUND_M, z], accuracyM, isFirst);
    // Must come after `setPosition`, because `moveCameraToUser` reads the marker's target. Later
    // fixes leave the view to `followCamera`.
    if (isFirst && followSwitch.checked) moveCameraToUser();
  }

  function moveCameraToUser(): void {
    const { fix } = tracker.state;
    if (!isUserOnMap() || !fix) return;
    // Takes the newest position, not the shown one, which may still be gliding towards it.
    const { x, y, z } = marker.target;
    onFocus(
      [x, y, z],
      Math.min(FOCUS_DISTANCE_M.max, Math.max(FOCUS_DISTANCE_M.min, FOCUS_DISTANCE_M.ofAccuracy * fix.accuracy)),
    );
  }

  async function startTracking(): Promise<void> {
    if (isDisposed) return;
    if (appSettings && !appSettings.state.enabled) {
      const isEnabled = await appSettings.setEnabled(true);
      if (isDisposed) return;
      if (!isEnabled) {
        render();
        showAppError();
        return;
      }
      const isAlreadyTracking = tracker.state.active; // `setEnabled` has called `onTrackingEnabledInApp`
      if (isAlreadyTracking) return;
    }
    // On a hidden page the start is only noted. The stored flag and the tracker stay as they are
    // until the page is visible.
    mustStartWhenVisible = !isPageVisible();
    if (mustStartWhenVisible) return; // `onVisibilityChanged` starts it then
    storeAutomaticStart(true);
    // Makes the first fix of the new run jump to its place and move the camera again.
    hasShownFix = false;
    tracker.start();
  }

  async function stopTracking(): Promise<void> {
    // Comes before the wait, so that a page that becomes visible meanwhile does not start tracking
    // again.
    preventAutomaticStart();
    if (appSettings) {
      followSwitch.checked = false;
      await appSettings.setEnabled(false);
    }
    // The app's listener may already have stopped the tracker during the wait, in which case there
    // is nothing left to stop.
    if (!isDisposed && canStopTracking(tracker.state)) tracker.stop();
  }

  function closeAllPanels(): void {
    closeDetail();
    hidePanels();
  }

  async function locateInApp(appSettings: LocationSettings): Promise<void> {
    if (!appSettings.state.enabled) {
      const { confirmed: hasUserAgreed, enabled: isTrackingAllowed } = await appSettings.requestTracking();
      // A refusal ends here silently, with the panels and the follow switch untouched. Only a
      // consent that did not lead to tracking shows an error.
      if (isDisposed || !hasUserAgreed) return;
      if (!isTrackingAllowed) {
        showAppError();
        return;
      }
    }
    closeAllPanels();
    // Must be set before the start, because the first fix moves the camera only if this switch is
    // on. That is also why nothing more is needed while the status is `locating`.
    followSwitch.checked = true;
    const { status } = tracker.state;
    if (status === 'inside') moveCameraToUser();
    else if (status === 'outside') toast(STATUS_TEXTS.outside);
    else if (status !== 'locating') await startTracking();
  }

  async function onLocateClickInApp(appSettings: LocationSettings): Promise<void> {
    // Ignores further clicks while the permission dialog or the switch is still pending.
    if (isLocating) return;
    isLocating = true;
    panel.locateButton.disabled = true;
    try {
      await locateInApp(appSettings);
    } catch (cause) {
      console.warn('The position could not be shown', cause);
      if (!isDisposed) toast('暫時無法啟用定位，請稍後重試。');
    } finally {
      isLocating = false;
      panel.locateButton.disabled = false;
    }
  }

  function onLocateClickInBrowser(): void {
    followSwitch.checked = true;
    closeAllPanels();
    if (isUserOnMap()) {
      moveCameraToUser();
      settingsDialog?.close();
      return;
    }
    // `showModal` can throw on a dialog that is already open.
    if (settingsDialog && !settingsDialog.open) settingsDialog.showModal();
    panel.element.scrollIntoView({ block: 'start' });
    if (tracker.state.status !== 'locating') void startTracking();
  }

  /** Called when tracking is switched on or off in the app's settings. `busy` is true until the switch has settled. */
  function onAppSettingChange({ enabled, busy: isStillSwitching }: { enabled: boolean; busy: boolean }): void {
    if (enabled) onTrackingEnabledInApp();
    else onTrackingDisabledInApp({ isStillSwitching });
  }

  function onTrackingEnabledInApp(): void {
    const isVisible = isPageVisible();
    // `onVisibilityChanged` starts it once the page is visible.
    if (!isVisible) mustStartWhenVisible = true;
    if (isVisible && !tracker.state.active) void startTracking();
    else render();
  }

  function onTrackingDisabledInApp({ isStillSwitching }: { isStillSwitching: boolean }): void {
    preventAutomaticStart();
    // While the app is still switching tracking on, the camera's follow switch stays as the user has set it.
    if (!isStillSwitching) followSwitch.checked = false;
    if (canStopTracking(tracker.state)) tracker.stop();
    else render();
  }

  function onVisibilityChanged(): void {
    if (!isPageVisible()) tracker.pause();
    else if (mustStartWhenVisible) void startTracking();
    else tracker.resume();
  }

  // All listeners share one signal, so a single `abort` in `dispose` removes them.
  const listen = (target: EventTarget, name: string, listener: () => void) =>
    target.addEventListener(name, listener, { signal: abortController.signal });
  listen(panel.locateButton, 'click', () => {
    if (appSettings) void onLocateClickInApp(appSettings);
    else onLocateClickInBrowser();
  });
  listen(panel.focusButton, 'click', () => {
    followSwitch.checked = true;
    moveCameraToUser();
    settingsDialog?.close();
  });
  listen(panel.trackingSwitch, 'click', () => {
    // Reads the same source as the panel's switch, so a click reverses what the user sees.
    const isOn = appSettings ? appSettings.state.enabled : tracker.state.active;
    void (isOn ? stopTracking() : startTracking());
  });
  listen(followSwitch, 'change', () => {
    if (followSwitch.checked) moveCameraToUser();
  });
  onVisibilityChange(onVisibilityChanged, abortController.signal);
  // Handed over as a bare function, so `pause` must not rely on `this`.
  listen(events, 'pagehide', tracker.pause);
  // Also fires when the browser restores the page from its back/forward cache, and then undoes the
  // pause from `pagehide`.
  listen(events, 'pageshow', () => {
    if (isPageVisible()) onVisibilityChanged();
  });

  // In the app, following starts switched off and is turned on by the locate button or by the
  // user. In a browser the switch keeps the state it has in the page.
  if (appSettings) followSwitch.checked = false;
  render();
  const unsubscribe = appSettings?.subscribe(onAppSettingChange);
  // `subscribe` may already have called the listener and started tracking, hence the check of
  // `active`.
  if (mustStartWhenVisible && isPageVisible() && !tracker.state.active) void startTracking();

  return {
    controller: tracker,
    root: marker.root,
    marker: marker.element,
    get following() {
      return followSwitch.checked && isUserOnMap();
    },
    pauseFollow() {
      // Before tracking runs, moving the map leaves the follow switch as it is, so the first fix
      // can still move the camera.
      if (tracker.state.active) followSwitch.checked = false;
    },
    followCamera({ target }, dt) {
      if (!followSwitch.checked || !isUserOnMap()) return;
      // Advances the marker first, so that the camera heads for this frame's position and not the
      // previous one.
      marker.moveTowardsTarget();
      // A negative `dt` counts as 0. From 0.1 s on, the share stays at 1 - e^-0.6, about 45 % of
      // the remaining way.
      const share = 1 - Math.exp(-CAMERA_SMOOTHING.perS * Math.min(CAMERA_SMOOTHING.maxStepS, Math.max(0, dt)));
      moveCameraAndTarget(camera.position, target, marker.shownPosition, share);
    },
    update() {
      // Outside the map the element must stay hidden, as `render` has left it, and drawing could
      // show it again.
      if (isUserOnMap()) marker.draw(tracker.state.fix?.course);
    },
    dispose() {
      // Set first, so that a start or stop still waiting for the app does nothing more when it
      // continues.
      isDisposed = true;
      unsubscribe?.();
      tracker.dispose();
      abortController.abort();
      marker.dispose();
    },
  };
}

/** Moves the target towards `goal`, and the camera by the same distance, so that the view's angle stays the same. */
function moveCameraAndTarget(position: Vector3, target: Vector3, goal: Vector3, share: number): void {
  // Adds share * (goal - target) to the camera, so it must run before the next line changes
  // `target`. With a target at 0, a goal at 100 and a share of 0.45, both move by 45.
  position.addScaledVector(goal, share).addScaledVector(target, -share);
  target.lerp(goal, share);
}
