/*
 * Takes the page from its loading screen to a running scene. Capabilities are read from the
 * document, the data are loaded, the scene is composed on an empty stage, and once the first frame
 * is prepared, the loading screen goes and the scheduler starts. Ground services and shader
 * programs follow without being awaited. The `start` object is shared with the caller and filled
 * along the way, so a rejection halfway still leaves its members within reach.
 */
import type { ATCPreparationSession } from '../../audio/tower/preparation';
import { validateSceneCapabilities } from '../../core/capabilities';
import { dismissLoadingOverlay } from '../../runtime/page/loading-overlay';
import { isPageVisible } from '../../runtime/page/page-visibility';
import { appFetch } from '../../runtime/requests/app-fetch';
import { currentRuntime } from '../../runtime/runtime-object';
import { getDisplaySettings } from '../../runtime/settings/display-settings';
import { finishInSlices } from '../blocks/geometry/sliced-build';
import { sceneFramingPoints } from '../camera/framing';
import { updateGestureHint } from '../camera/gestures';
import { createModelBuilder } from '../composition/builders';
import { composeScene } from '../composition/compose-scene';
import { disposeOnLeave } from '../composition/leaving';
import { createSceneLoadStatus, type SceneLoadStatus, withTimeout } from '../contracts/load-status';
import { renderProfileFor } from '../contracts/render-profile';
import { fillSourcesDialog } from '../panels/sources-dialog';
import { compileForUpcomingLighting, compileWholeScene } from '../render/programs-ahead';
import { createSceneStage, type SceneStage } from '../render/renderer';
import { prepareFirstFrame } from './first-frame';
import type { SceneContext } from './scene-context';
import { createSceneDataLoader } from './scene-data-loader';
import { publishSceneDiagnostics } from './scene-diagnostics';
import { indexSceneFeatures, loadSceneInputs, type SceneInputs } from './scene-inputs';
import { applyStartView } from './start-view';

const FONT_TIMEOUT_MS = 5_000;

/** What must be released or informed if the start fails. */
export type SceneStart = { status?: SceneLoadStatus; towerSoundPreparation?: ATCPreparationSession | null | undefined };

/**
 * Starts the scene and removes the loading screen. Rejects with an error message for the user. Fills `start` on the
 * way, so that the caller can release its members after a failure.
 */
export async function startAirportScene(start: SceneStart = {}): Promise<void> {
  const { body } = document;
  // A page that is already marked as failed is not started, and nothing is requested. `||` also
  // replaces an empty message with the default.
  if (body.dataset['sceneLoadState'] === 'error')
    throw new Error(body.dataset['sceneLoadMessage'] || '場景程式載入已中止，請重新載入。');
  // Not awaited yet, so that the font loads alongside the data. It handles its own failure, so an
  // error before the await below leaves no unhandled rejection.
  const font = loadInterfaceFont();
  const declaredCapabilities: unknown = JSON.parse(
    document.getElementById('scene-capabilities')?.textContent ?? 'null',
  );
  const capabilities = validateSceneCapabilities(declaredCapabilities, body.dataset['airport'] ?? '');
  const { airport } = capabilities;

  const status = createSceneLoadStatus();
  start.status = status;
  const load = createSceneDataLoader({
    airport,
    profile: capabilities,
    fetch: appFetch,
    persistent: false,
    onCache: status.usedCache,
  });
  await status.stage('data', '讀取機場地圖資料…');
  const inputs = await loadSceneInputs({ capabilities, load, status });
  // Declared before the session because `onReset` reads it when called. Until the scene is
  // composed it is undefined, and a reset then only hides the section.
  let context: SceneContext | undefined;
  start.towerSoundPreparation = inputs.towerSound?.createATCPreparationSession({
    airport,
    onReset: () => removeTowerSound(context),
  });
  // Labels are measured with this font, so it must settle before the scene is composed. Its 5 s
  // began with the request: if the data took 2 s, this waits 3 s at most.
  await font;
  const buildAirport = createModelBuilder(inputs);
  const featureIndex = indexSceneFeatures(inputs);
  const flightCount = document.getElementById('flight-count');
  if (flightCount) flightCount.textContent = '讀取位置觀測…';
  fillSourcesDialog(inputs);

  await status.stage('scene', '建立航廈、空橋與跑滑道…');
  const stage = createEmptyScene(inputs);
  const composed = await composeScene({
    inputs,
    stage,
    featureIndex,
    build: buildAirport,
    status,
    towerSoundPreparation: start.towerSoundPreparation,
  });
  context = composed.context;
  const { renderScene, scheduler } = composed;

  await status.stage('render', '準備畫面，完成後即可操作…');
  await prepareFirstFrame(composed);
  await dismissLoadingOverlay(document.getElementById('loading'), () => {
    const { controls, intro } = composed.context;
    controls.enabled = true;
    status.ready();
    updateGestureHint();
    // `applyStartView` comes first in the condition, so it runs on hidden pages too. The intro
    // plays only if it returned false and the page is visible.
    if (!applyStartView(composed.context) && isPageVisible()) intro.start(performance.now());
    controls.update();
    renderScene();
    scheduler.start();
  });

  context.layers.coaches?.openRoads(); // not awaited, because coaches may appear later
  window.addEventListener('pagehide', status.dispose, { once: true });
  if (context.layers.trainLabels) disposeOnLeave(context.layers.trainLabels);
  if (currentRuntime()?.native) focusRequestedRunways(context);
  publishSceneDiagnostics(context);
  // The chain is not awaited, so the ready event below does not wait for it. The services come
  // first, so that they exist when the whole scene is compiled. A failure skips the remaining
  // steps and is only logged.
  prepareGroundServices(context)
    .then(() => compileWholeScene(context))
    .then(() => compileForUpcomingLighting(context))
    .catch((cause) => console.warn('Could not compile shader programs in advance', cause));
  window.dispatchEvent(new CustomEvent('airport-scene-ready', { detail: { airport } }));
}

/** Loads the font that the labels are measured with. If that fails, the sizes of labels are only less exact. */
async function loadInterfaceFont(): Promise<void> {
  try {
    await withTimeout(document.fonts.load('600 16px Inter'), { timeout: FONT_TIMEOUT_MS });
  } catch (cause) {
    console.warn('Could not load the interface font in time', cause);
  }
}

/** Prepares the ground services in time slices after the start. Doing so in one frame would take too long. */
async function prepareGroundServices({ layers }: SceneContext): Promise<void> {
  // Without a traffic layer or services there is nothing to build, and this resolves at once.
  const build = layers.traffic?.services?.prepareInSlices();
  if (build) await finishInSlices(build);
}

/** Creates the renderer, and a camera that shows the whole airport. */
function createEmptyScene(inputs: SceneInputs): SceneStage {
  const canvas = document.getElementById('viewport') as HTMLCanvasElement;
  const framingPoints = [
    ...sceneFramingPoints(inputs.data),
    ...(inputs.airportDefinition.framingPoints?.(inputs) ?? []),
  ];
  return createSceneStage({
    canvas,
    framingPoints,
    // A function, so that the display mode, pixel ratio and pointer type are read anew at each
    // call. Members of `viewport` win over those of the same name.
    profileFor: (viewport) =>
      renderProfileFor(getDisplaySettings().mode, {
        pixelRatio: devicePixelRatio,
        coarse: matchMedia('(pointer: coarse)').matches,
        ...viewport,
      }),
  });
}

/**
 * Runs when the preparation session is reset, possibly before there is a context. The player is
 * set to null after its disposal, so a second call does not dispose it again.
 */
function removeTowerSound(context: SceneContext | undefined): void {
  if (context) {
    context.session.towerSoundPlayer?.dispose();
    context.session.towerSoundPlayer = null;
  }
  const section = document.getElementById('atc-live');
  if (section) section.hidden = true;
}

/** Moves the camera to a runway when the user has chosen it on the home page. */
function focusRequestedRunways({ airport, featureIndex, motion, selection }: SceneContext): void {
  window.addEventListener('airport-app-focus-runway', (event) => {
    const request = (event as CustomEvent<{ airport?: string; id?: string } | null>).detail;
    const id = request?.id ?? '';
    // A request for another airport, without details, or with the id of something other than a
    // runway leaves the camera and the selection alone.
    if (request?.airport !== airport || featureIndex.get(id)?.kind !== 'runway') return;
    motion.stopFollow();
    selection.closeDetail();
    selection.focusFeature(id);
  });
}
