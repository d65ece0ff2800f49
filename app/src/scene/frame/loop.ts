import { MathUtils, Matrix4, type PerspectiveCamera } from 'three';
import { advanceInSteps, MAX_STEP_S } from '../../runtime/page/frame-time';
import { isPageVisible } from '../../runtime/page/page-visibility';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import type { SlicedBuild } from '../blocks/geometry/sliced-build';
import type { SceneControls } from '../camera/orbit-controls';
import { type CameraTween, moveCameraTween, stepCameraTween } from '../camera/tween';
import type { SceneModel } from '../contracts/scene-model';
import { type FollowCamera, type FrameLayers, type FrameSession, RESUMED_LAYERS } from './layers';
import { createUpdateGuard, logUpdateFailure } from './update-guard';

const FPS_WINDOW_MS = 1000;
/**
 * Maximum time between two frames that is simulated in full. After a longer one, everything jumps to its present
 * position instead of racing there. The second limit is for a visible page that was blocked: there jumps are more
 * noticeable, but simulating even more would block the page again.
 */
const MAX_SIMULATED_S = { afterHidden: 2, whileVisible: 5 };
/**
 * No object moves faster than this. From this speed, the frame loop computes how long a distant object stays within one
 * pixel on the screen and needs no update.
 */
const MAX_OBJECT_SPEED_M_S = 75;
const MAX_UPDATE_INTERVAL_S = 0.04; // shorter than a flash of the aircraft's strobe lights, so that none is missed
const UPDATE_GROUPS = { air: 0, rails: 1, services: 2 };
const GROUP_COUNT = Object.keys(UPDATE_GROUPS).length;
/** While the camera follows one of these, the view is inside a station or a train, where no ambient sound is played. */
const INDOOR_TARGETS = new Set(['apm', 'apmStation', 'metro', 'metroStation', 'metroEntrance']);

/** The layers that show aircraft with labels. */
type FlightLayer = 'observations' | 'traffic' | 'apronContext' | 'apronEstimates' | 'simulation';

export type FrameLoopOptions = {
  camera: PerspectiveCamera;
  controls: SceneControls;
  model: Pick<SceneModel, 'update'>;
  layers: FrameLayers;
  session: FrameSession;
  /** False for categories that the user has switched off. */
  labelCategories: Partial<Record<string, boolean>>;
  intro: { update(now: number): void };
  overview: { update(now: number): void };
  follow: FollowCamera;
  labelLayout: { prepare(now: number): void; labels(now: number): void };
  /** Makes the next label pass update all labels. */
  invalidateLabels(): void;
  layoutMapLabels(): void;
  entitySelection: { update(now: number): void };
  updateFollowStatus(): void;
  renderScene(): void;
  /**
   * Whether there is a delay between drawing a frame and showing it on the screen. Then the caller places the labels
   * when it shows the frame, because they would otherwise move before the image does.
   */
  areFramesShownWithDelay?: boolean;
  governor: { observe(cpuMs: number, now: number): void };
  /** A change of its size clears it. The frame loop then draws the frame again. */
  canvas: { width: number; height: number };
  /** Runs an action that moves the camera automatically, so that its movements do not count as the user's. */
  asRuntimeChange<Result>(action: () => Result): Result;
  showToast(text: string): void;
  document?: Document;
  clock?: () => number;
  /** Lets the page respond before the next long step. */
  yieldControl?(): Promise<void>;
};
export type FrameLoop = ReturnType<typeof createFrameLoop>;

/**
 * Creates the function that advances the whole scene by one frame: layers, camera, drawing, labels. Do not reorder its
 * steps.
 */
export function createFrameLoop({
  camera,
  controls,
  model,
  layers,
  session,
  labelCategories,
  intro,
  overview,
  follow,
  labelLayout,
  invalidateLabels,
  layoutMapLabels,
  entitySelection,
  updateFollowStatus,
  renderScene,
  areFramesShownWithDelay = false,
  governor,
  canvas,
  asRuntimeChange: runWithoutCountingAsUserAction,
  showToast,
  document = globalThis.document,
  clock = () => performance.now(),
  yieldControl = yieldToMain,
}: FrameLoopOptions) {
  const guard = createUpdateGuard({
    clock,
    onError(name, error) {
      logUpdateFailure(name, error);
      showToast('部分動態暫停，正在重試');
    },
  });

  let now = 0;
  /**
   * Seconds since the previous frame, for moving objects and the camera that follows them. A long time is simulated in
   * several steps. Clouds and lamps use `dt`, which is limited.
   */
  let elapsedS = 0;
  let dt = 0;
  /** Seconds by which objects move in the present step. Less than `elapsedS` if that is too long for one step. */
  let simulatedS = 0;
  let lastFrameAt = clock();
  /** How long the page was hidden before this frame. 0 if it was so short that it is simulated in full. */
  let hiddenPauseS = 0;
  let fpsStartedAt = lastFrameAt;
  let frameCount = 0;

  // These objects are reused, so that a frame allocates no memory.
  const coachOptions = { night: false, lightingEnabled: false };
  const floodlightOptions = { night: false, enabled: false };
  const aircraftViewOptions = { busy: false };
  /** Tells the traffic layer which of its work the frame loop does (see `CallersWork`). */
  const workDoneByLoop = {
    services: false,
    betweenFrames: (step: () => void) => void yieldControl().then(createSceneTask('traffic-refreshers', step)),
  };
  const shadowOptions = { canWait: false };
  const metroLabelOptions = { stations: false, trains: false };

  /**
   * Seen from afar, moving objects are divided into groups, and each frame updates only one of them. This is the number
   * of frames until all were updated.
   */
  let framesPerUpdate = 1;
  let groupToUpdate = 0;

  function chooseGroupToUpdate(): void {
    const distanceM = Math.min(camera.position.y, camera.position.distanceTo(controls.target));
    const pixelSizeM = (2 * distanceM * Math.tan(MathUtils.degToRad(camera.fov) / 2)) / canvas.height;
    const secondsToCrossPixel = pixelSizeM / MAX_OBJECT_SPEED_M_S;
    const updateIntervalS = Math.min(secondsToCrossPixel, MAX_UPDATE_INTERVAL_S);
    const canSpreadUpdates = dt > 0 && !follow.target;
    framesPerUpdate = canSpreadUpdates ? 1 + Math.floor(updateIntervalS / dt) : 1;
    // not `% framesPerUpdate`, because the count varies and no group may be skipped
    groupToUpdate = groupToUpdate + 1 < framesPerUpdate ? groupToUpdate + 1 : 0;
  }

  /**
   * Time since this frame's timestamp, milliseconds. It can be long, because after a long task browsers can pass a
   * timestamp from before the task.
   */
  const frameAgeMs = () => clock() - now;
  const simulate = (seconds: number, step: (dt: number) => void) => advanceInSteps(seconds, step, frameAgeMs);

  const isNight = () => layers.environment?.isNight() ?? false;
  const isLightingEnabled = () => layers.environment?.isLightingEnabled() ?? true;
  const isCategoryShown = (category: string) => labelCategories[category] !== false;
  const areFlightsShown = () => session.labelsShown && isCategoryShown('flight');
  const isDetailOpen = () => document.getElementById('detail')?.hidden === false;

  function updateOrCloseRailBoard(): void {
    const board = session.railBoard;
    if (!board) return;
    const isBoardVisible =
      isPageVisible(document) &&
      document.contains(board.container) &&
      session.selection?.id === board.id &&
      isDetailOpen() &&
      layers.nationalRail?.root.visible === true;
    if (isBoardVisible) {
      board.controller.tick(now, dt);
      invalidateLabels();
    } else {
      session.railBoard = null;
      board.controller.close();
    }
  }

  function updateCoaches(): void {
    coachOptions.night = isNight();
    coachOptions.lightingEnabled = isLightingEnabled();
    layers.coaches?.update(coachOptions);
  }

  function updateEnvironment(): void {
    const isFrameBusyWithAircraft = framesPerUpdate > 1 && groupToUpdate === UPDATE_GROUPS.air;
    shadowOptions.canWait = isFrameBusyWithAircraft; // the shadows are then redrawn in the next frame
    layers.environment?.update(dt, shadowOptions);
  }

  /**
   * Switches the headlights of coaches together with all other lamps. Otherwise they would switch some frames later,
   * when it is their group's turn.
   */
  function updateCoachesAtDusk(): void {
    if (coachOptions.night !== isNight()) coachTask();
  }

  const hasEachGroupOwnFrame = () => framesPerUpdate >= GROUP_COUNT;

  /** Updates the aircraft, and also the ground services unless `updateServices` does this in another frame. */
  function updateTraffic(sinceLastRunS: number): void {
    workDoneByLoop.services = hasEachGroupOwnFrame();
    layers.traffic?.update(sinceLastRunS, workDoneByLoop);
  }

  function updateServices(): void {
    if (hasEachGroupOwnFrame()) layers.traffic?.updateServices?.();
  }

  function updateMetro(sinceLastRunS: number): void {
    if (!layers.metro) return;
    layers.metro.update(sinceLastRunS);
    layers.cullTrainOverlaps?.(layers.metro.trains);
    layers.metro.drawTrains?.();
  }

  /** Moves the camera along with the followed entity. A running camera movement then ends where the entity is now. */
  function followTargetAndAdjustTween(): void {
    const targetMovement = follow.update();
    const tween = session.cameraTween;
    if (!targetMovement || !tween) return;
    if (tween.airportView) retargetTweenToAirportPose(tween);
    else moveCameraTween(tween, targetMovement);
  }

  /** Lets the camera movement end where it sees the aircraft with the airport behind it. */
  function retargetTweenToAirportPose(tween: CameraTween): void {
    const pose = layers.aircraftViews?.airportPose();
    if (!pose) return;
    tween.to.copy(pose.position);
    tween.targetTo.copy(pose.target);
  }

  function stepTween(): void {
    const tween = session.cameraTween;
    if (tween && stepCameraTween(tween, now, camera, controls.target)) session.cameraTween = null;
  }

  function updateAircraftView(stepS: number): void {
    aircraftViewOptions.busy = session.cameraTween !== null;
    layers.aircraftViews?.update(stepS, aircraftViewOptions);
  }

  function followDevice(stepS: number): void {
    if (!session.cameraTween && !follow.target) layers.deviceLocation?.followCamera(controls, stepS);
  }

  function updateAmbientSound(): void {
    if (!layers.ambience) return;
    const isIndoors =
      INDOOR_TARGETS.has(follow.target?.kind ?? '') ||
      (INDOOR_TARGETS.has(session.selection?.kind ?? '') && isDetailOpen());
    layers.ambience.update(controls.target, camera.position, isIndoors);
  }

  function updateFloodlights(): void {
    floodlightOptions.night = isNight();
    floodlightOptions.enabled = isLightingEnabled();
    layers.floodlights?.update(dt, floodlightOptions);
  }

  function updateMetroLabels(): void {
    metroLabelOptions.stations = isCategoryShown('metroStation');
    metroLabelOptions.trains = isCategoryShown('metroTrain');
    layers.metro?.updateLabels(session.labelsShown, metroLabelOptions);
  }

  function countFrame(): void {
    frameCount += 1;
    const elapsed = now - fpsStartedAt;
    if (elapsed <= FPS_WINDOW_MS) return;
    const fpsElement = document.getElementById('fps');
    if (fpsElement) fpsElement.textContent = `${Math.round((frameCount * 1000) / elapsed)} FPS`;
    frameCount = 0;
    fpsStartedAt = now;
  }

  function restartTiming(startAt: number): void {
    lastFrameAt = fpsStartedAt = startAt;
    frameCount = 0;
  }

  /**
   * Returns a function that runs a step of the frame, so that camera movements by this step do not count as the user's.
   * If the step throws, it is paused for a while, and the rest of the frame goes on. `name` identifies it in error
   * messages.
   */
  function createSceneTask(name: string, step: () => void): () => void {
    const automaticStep = () => runWithoutCountingAsUserAction(step);
    return function runSceneTask() {
      guard.run(name, automaticStep);
    };
  }

  /**
   * Creates a task for a step that moves objects. It runs only in frames in which it is the group's turn. `step` gets
   * the seconds since it last ran, and advances its objects by that many seconds.
   */
  function createGroupTask(
    groupName: keyof typeof UPDATE_GROUPS,
    name: string,
    step: (sinceLastRunS: number) => void,
  ): () => void {
    let sinceLastRunS = 0;
    const runStep = createSceneTask(name, () => step(sinceLastRunS));
    return () => {
      sinceLastRunS += simulatedS;
      const frameOfGroup = UPDATE_GROUPS[groupName] % framesPerUpdate; // groups share frames if there are too few
      if (frameOfGroup !== groupToUpdate) return;
      runStep();
      sinceLastRunS = 0;
    };
  }

  const coachTask = createSceneTask('buses', updateCoaches);

  const firstSteps: readonly (() => void)[] = [
    chooseGroupToUpdate,
    () => layers.trainLabels?.tick(now),
    updateOrCloseRailBoard,
  ];

  const movementSteps: readonly (() => void)[] = [
    createGroupTask('rails', 'buses', updateCoaches),
    createGroupTask('air', 'aircraft', updateTraffic),
    createGroupTask('services', 'ground-services', updateServices),
    createGroupTask('air', 'presence', (sinceLastRunS) => layers.apronContext?.update(sinceLastRunS)),
    createGroupTask('air', 'scheduled-apron', () => layers.apronEstimates?.update()),
    createGroupTask('air', 'taichung-simulation', (sinceLastRunS) => layers.simulation?.update(sinceLastRunS)),
    createGroupTask('air', 'parking', (sinceLastRunS) => layers.parkingPreview?.update(sinceLastRunS)),
    createGroupTask('air', 'boarding-bridges', (sinceLastRunS) => layers.boardingBridges?.update(sinceLastRunS)),
    createGroupTask('rails', 'metro', updateMetro),
    createGroupTask('rails', 'apm', () => layers.apm?.update()),
  ];
  function runMovementSteps(stepS: number): void {
    simulatedS = stepS;
    for (const step of movementSteps) step();
  }

  const viewAndDrawSteps: readonly (() => void)[] = [
    createSceneTask('card', () => entitySelection.update(now)),

    () => intro.update(now),
    () => overview.update(now),
    createSceneTask('flight-carousel', () => layers.flightCarousel?.update()),
    followTargetAndAdjustTween,
    updateFollowStatus,
    stepTween,
    createSceneTask('aircraft-view', () => simulate(elapsedS, updateAircraftView)),
    () => simulate(elapsedS, followDevice),
    () => controls.update(),
    () => labelLayout.prepare(now),

    createSceneTask('terminal-ambience', updateAmbientSound),
    createSceneTask('environment', updateEnvironment),
    updateCoachesAtDusk,
    createSceneTask('apron-floodlights', updateFloodlights),
    createSceneTask('airport', () => model.update?.(dt)),
    () => layers.culling?.update(now),
    createSceneTask('surroundings-lod', () => layers.peripheralBuildings?.update(now)),
    () => layers.visualLod?.update(now),
    renderScene,
  ];

  const moveObservedAircraft = () => layers.observations?.update();

  const createFlightLabelTask = (name: string, layer: FlightLayer) =>
    createSceneTask(name, () => layers[layer]?.updateLabels(areFlightsShown()));

  const stepsAfterDrawing: readonly (() => void)[] = [
    createSceneTask('labels', layoutMapLabels),
    // must run before the next step, which moves the aircraft
    createFlightLabelTask('observation-labels', 'observations'),
    createSceneTask('observation-preview', () => simulate(elapsedS, moveObservedAircraft)),
    createSceneTask('device-location', () => layers.deviceLocation?.update()),
    createFlightLabelTask('aircraft-labels', 'traffic'),
    createFlightLabelTask('presence-labels', 'apronContext'),
    createFlightLabelTask('scheduled-apron-labels', 'apronEstimates'),
    createFlightLabelTask('taichung-simulation-labels', 'simulation'),
    createSceneTask('bus-labels', () => layers.coaches?.updateLabels(session.labelsShown && isCategoryShown('bus'))),
    createSceneTask('metro-labels', updateMetroLabels),
    createSceneTask('apm-labels', () => layers.apm?.updateLabels(session.labelsShown && isCategoryShown('apm'))),
    createSceneTask('label-presentation', () => labelLayout.labels(now)),
    countFrame,
  ];

  function resumeLayers(pauseS: number): void {
    for (const name of RESUMED_LAYERS) {
      const layer = layers[name];
      if (layer?.resume)
        guard.run(`${name} after a pause`, () => runWithoutCountingAsUserAction(() => layer.resume?.(pauseS)));
    }
  }

  function runStepsAfterDrawing(): void {
    for (const step of stepsAfterDrawing) step();
  }

  /**
   * The camera with which the latest frame was drawn. When that frame is shown, the user may have moved the camera
   * since.
   */
  const drawnCamera = { view: new Matrix4(), projection: new Matrix4() };
  function saveDrawnCamera(): void {
    drawnCamera.view.copy(camera.matrixWorldInverse);
    drawnCamera.projection.copy(camera.projectionMatrix);
  }
  function placeLabelsAsInDrawnFrame(): void {
    camera.matrixWorldInverse.copy(drawnCamera.view);
    camera.projectionMatrix.copy(drawnCamera.projection);
    // Otherwise the labels could stay where they are, because the camera has not moved since they were last placed.
    invalidateLabels();
    runStepsAfterDrawing();
    // Restores the camera's own projection. three.js restores `matrixWorldInverse` before it draws the next frame.
    camera.updateProjectionMatrix();
  }

  /** After a long time without a frame, lets everything jump to its present position. */
  function skipLongPause(): void {
    const sinceLastFrameS = (now - lastFrameAt) / 1000;
    const wasPageBlocked = sinceLastFrameS > MAX_SIMULATED_S.whileVisible;
    const pauseS = Math.max(hiddenPauseS, wasPageBlocked ? sinceLastFrameS : 0);
    hiddenPauseS = 0;
    if (pauseS > 0) jumpToPresent(pauseS);
  }

  function jumpToPresent(pauseS: number): void {
    restartTiming(now);
    // `simulate` sets `frameNowS`, the clock that the layers read, to this frame's time.
    simulate(0, () => resumeLayers(pauseS));
  }

  function measureElapsedTime(): void {
    elapsedS = Math.max(0, (now - lastFrameAt) / 1000);
    dt = Math.min(elapsedS, MAX_STEP_S);
    lastFrameAt = now;
  }

  /** `timestamp` is the one that the browser passes to animation frames, ms. */
  function renderFrame(timestamp: number): void {
    const startedAt = clock();
    now = timestamp;
    skipLongPause();
    measureElapsedTime();
    for (const step of firstSteps) step();
    simulate(elapsedS, runMovementSteps);
    for (const step of viewAndDrawSteps) step();
    if (areFramesShownWithDelay) saveDrawnCamera();
    else runStepsAfterDrawing();

    const { width, height } = canvas;
    governor.observe(clock() - startedAt, now);
    // If the governor has changed the pixel ratio, the canvas is empty now. The frame is drawn again, so that the
    // screen does not flash.
    const hasGovernorResizedCanvas = canvas.width !== width || canvas.height !== height;
    if (hasGovernorResizedCanvas) renderScene();
  }

  return {
    renderFrame,
    /**
     * Places the labels where their objects are in the latest drawn frame. Must be called when that frame appears on
     * the screen if `areFramesShownWithDelay` is true. Otherwise `renderFrame` places them.
     */
    placeLabels: placeLabelsAsInDrawnFrame,
    /**
     * Updates everything as for the first frame, but does not draw it. Then the shader programs that it needs can be
     * compiled in advance.
     */
    *prepareInSlices(): SlicedBuild<void> {
      now = lastFrameAt = clock();
      elapsedS = dt = simulatedS = 0;
      for (const step of [...firstSteps, ...movementSteps, ...viewAndDrawSteps, ...stepsAfterDrawing]) {
        if (step === renderScene) camera.updateMatrixWorld();
        else step();
        yield;
      }
      invalidateLabels(); // until their objects are drawn for the first time, labels are in a wrong position
    },
    /**
     * Called when the page becomes visible again after `seconds`. After a long time everything jumps to its present
     * position, after a short one it goes on from where it was.
     */
    resume(seconds: number): void {
      if (seconds <= MAX_SIMULATED_S.afterHidden) return;
      hiddenPauseS = seconds;
      restartTiming(clock());
    },
    /** Names of the steps that are paused because they throw errors. */
    get failed() {
      return guard.failed;
    },
  };
}
