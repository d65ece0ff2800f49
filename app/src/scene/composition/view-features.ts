/*
 * Connects the camera and the page's controls to the features around viewing: arrow keys, the
 * device's location, saved views, layer settings and the aircraft tour. The functions mostly pass
 * callbacks that act on the shared `motion`, `session` and `layers`. An animated camera movement
 * is the object in `session.cameraTween`, and setting that to null ends it. Layers may be created
 * later or not at all, so callbacks look them up when they run.
 */
import { MOUSE } from 'three';
import { currentRuntime } from '../../runtime/runtime-object';
import { createAircraftViewPresets } from '../../traffic/tour/aircraft-views';
import { createFlightCarousel } from '../../traffic/tour/flight-carousel';
import { bindKeyboardPanning } from '../camera/arrow-keys';
import { updateGestureHint } from '../camera/gestures';
import { bindCameraPresets } from '../camera/presets';
import { createDeviceLocationLayer } from '../location/scene-location';
import { bindLayerSettings } from '../panels/layer-settings';
import { showToast } from '../panels/toast';
import type { SceneContext } from '../start/scene-context';
import { createTerrainHeightLookup } from './attachments';
import { followTargetAircraft } from './detail-levels';

const AIRPORT_VIEW_MS = 1200;

/** Ends all automatic camera movements once the user moves the camera, except for following an entity. */
export function stopCameraOnUserInput({ controls, layers, intro, overview, session }: SceneContext): void {
  // `motion.stopFollow` is deliberately absent here: the user can turn the view around a followed
  // entity without losing it.
  controls.addEventListener('start', () => {
    layers.deviceLocation?.pauseFollow();
    overview.cancel();
    intro.cancel();
    session.cameraTween = null;
  });
}

export function bindArrowKeys({ camera, controls, layers }: SceneContext): void {
  const mouseQuery = bindKeyboardPanning(camera, controls, { onManipulate: () => layers.aircraftViews?.manual() });
  // The hint depends on whether the left button pans, so it is updated when the media query
  // changes.
  mouseQuery.addEventListener('change', () => updateGestureHint(controls.mouseButtons.LEFT === MOUSE.PAN));
}

export function addDeviceLocation(context: SceneContext, taoyuanSurroundings: unknown): void {
  const { data, model, kaohsiung, scene, camera, viewport, layers, motion, selection } = context;
  const mappedSurroundings = kaohsiung?.files?.city ?? taoyuanSurroundings; // the user's position is shown there, too
  layers.deviceLocation = createDeviceLocationLayer({
    geolocation: currentRuntime()?.geolocation,
    data,
    context: mappedSurroundings,
    scene,
    camera,
    height: createTerrainHeightLookup(model),
    viewport: () => viewport,
    toast: showToast,
    onOpen: selection.closeDetail,
    // Showing the user's position replaces whatever was followed or selected. Following, selection
    // and card are ended first, and only then does the camera move. `keepLocationFollow` marks the
    // movement as the location layer's own, so that it need not end the following of the location.
    onFocus(point, distance) {
      motion.stopFollow();
      context.entitySelection.clearSelection();
      selection.closeDetail();
      motion.moveCamera(point, distance, { keepLocationFollow: true });
      motion.setViewName('目前位置');
    },
  });
}

export function bindSavedViews({ airport, camera, controls, motion, selection }: SceneContext): void {
  bindCameraPresets({
    airport,
    // `toArray` copies the vectors into plain arrays, so a view that was read does not change when
    // the camera moves on.
    read: () => ({ position: camera.position.toArray(), target: controls.target.toArray(), fov: camera.fov }),
    apply: motion.applyCameraView,
    toast: showToast,
    onOpen: selection.closeDetail,
  });
}

export function connectLayerSettings({ airport, capabilities, session, layers, selection }: SceneContext): void {
  // The call returns the label categories, while `onLabels` reports separately whether any labels
  // are shown.
  session.labelCategories = bindLayerSettings({
    airport,
    scenario: session.scenario,
    scenarios: capabilities.scenarios,
    onScenario: selection.setScenario,
    onLabels(anyShown) {
      session.labelsShown = anyShown;
    },
    // Does nothing while there is no environment layer.
    onLighting: (on) => layers.environment?.setLightingEnabled(on),
    onStorageError() {
      const statusElement = document.getElementById('layer-storage-status');
      if (statusElement) statusElement.textContent = '此瀏覽器無法儲存圖層設定，重新整理後可能還原。';
    },
  });
}

/** Adds the automatic tour from flight to flight, and the choice of angles for a followed aircraft. */
export function addAircraftTour(context: SceneContext): void {
  const { camera, controls, viewport, gestures, follow, motion, session, layers } = context;
  layers.flightCarousel = createFlightCarousel({
    candidates: motion.listFollowCandidates,
    select: motion.selectCarouselCandidate,
    // Stops following only if the camera still follows the tour's own candidate. If the user has
    // meanwhile chosen another aircraft, that one stays followed.
    release({ kind, id }) {
      if (follow.isFollowing(kind, id)) motion.asRuntimeChange(motion.stopFollow);
    },
    onChange: motion.updateFollowStatus,
  });
  layers.aircraftViews = createAircraftViewPresets({
    camera,
    controls,
    airportCentre: [0, 0, 0],
    viewport: () => viewport,
    // Target and aircraft are looked up on each call, because the followed entity changes while
    // the presets stay the same.
    getTarget: () => follow.target,
    getAircraft: () => followTargetAircraft(context),
    apply: motion.applyAircraftView,
    // Leaves the top view, including its button's active state, before starting the tween.
    // Positions are cloned because the camera and the controls change their own vectors in place:
    // without copies, the starting point would move along with the camera.
    applyAirport({ position, target }) {
      session.topView = false;
      document.getElementById('top-view')?.classList.remove('active');
      session.cameraTween = {
        start: performance.now(),
        duration: AIRPORT_VIEW_MS,
        from: camera.position.clone(),
        targetFrom: controls.target.clone(),
        to: position.clone(),
        targetTo: target.clone(),
        airportView: true,
      };
    },
    // After a manual movement the user's gesture is still under way, so it must not be cancelled.
    // Otherwise gestures and the controls' interaction are ended, too. The tween ends in both
    // cases.
    onFree({ manual }) {
      if (!manual) {
        gestures.cancel();
        controls.cancelInteraction();
      }
      session.cameraTween = null;
    },
  });
}
