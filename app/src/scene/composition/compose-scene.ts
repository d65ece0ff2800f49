/*
 * Takes a page from its loaded inputs to a scene that can be drawn. First the model is built and
 * completed, then a shared context is created around it, and the following steps add their layers
 * to `context.layers`, from where others look them up. Controls and panels come next, then the
 * frame loop and its scheduler, and finally large surroundings and the national railway. Slow
 * downloads are awaited just before the step that needs them. Most work is sliced or separated by
 * pauses, so that the page can respond in between.
 */
import type { AmbienceController } from '../../audio/ambience/player';
import { AMBIENCE_TRACK } from '../../audio/ambience/track';
import { createPovLiveAudio } from '../../audio/pov/live-audio';
import type { ATCPreparationSession } from '../../audio/tower/preparation';
import { preparePavementInSlices } from '../../ground/routing/pavement-map';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import { currentRuntime } from '../../runtime/runtime-object';
import { bindBusPanel } from '../../transit/buses/panel';
import { finishInSlices } from '../blocks/geometry/sliced-build';
import { createApronFloodlights } from '../blocks/lights/apron-floodlights';
import { bindCameraButtons, bindEscapeKey } from '../camera/controls';
import type { SceneLoadStatus } from '../contracts/load-status';
import { selectSceneAudio } from '../contracts/providers';
import type { AirportSceneData, SceneFeature } from '../contracts/scene-data';
import type { SceneModel } from '../contracts/scene-model';
import { createEnvironmentController } from '../environment/environment-controller';
import { createFrameLoop, type FrameLoop } from '../frame/loop';
import { createFrameScheduler, type FrameScheduler } from '../frame/scheduler';
import { addFeatureLabels } from '../labels/feature-labels';
import { createMapLabelPass } from '../labels/map-labels';
import { bindSourcesDialog } from '../panels/sources-dialog';
import { showToast } from '../panels/toast';
import { addPerimeterWallSwitch, bindSceneToolbar } from '../panels/toolbar';
import { compileForPreview } from '../render/programs-ahead';
import { createSceneRender } from '../render/render-scene';
import type { SceneStage } from '../render/renderer';
import { instanceStaticBoxes } from '../render/static-boxes';
import { bindScenePicking } from '../selection/picking';
import { bindSceneSearch, createFeatureSearchItems } from '../selection/search-items';
import { bindPageLifecycle } from '../start/page-lifecycle';
import type { SceneContext } from '../start/scene-context';
import type { SceneInputs } from '../start/scene-inputs';
import { addAircraft, addBoardingBridges } from './aircraft-layers';
import { addFacadesAndSurroundings, addLampsAndBusStops, addPerimeterWall } from './attachments';
import { createSceneContext } from './create-context';
import { addDetailLevels } from './detail-levels';
import type { SimulatedKaohsiungTraffic } from './kaohsiung-preview';
import { addNationalRail } from './national-rail';
import { buildTaoyuanSurroundings } from './surroundings-stage';
import { addTaichungActivity } from './taichung-activity';
import { addCoaches, addMetro, addPeopleMover } from './transit-layers';
import {
  addAircraftTour,
  addDeviceLocation,
  bindArrowKeys,
  bindSavedViews,
  connectLayerSettings,
  stopCameraOnUserInput,
} from './view-features';

/**
 * What the caller has prepared. `featureIndex` is filled further here, as the model brings
 * features that the airport's data lacks.
 */
export type ComposeOptions = {
  inputs: SceneInputs;
  stage: SceneStage;
  featureIndex: Map<string, SceneFeature>;
  build(): Promise<SceneModel>;
  status: SceneLoadStatus;
  towerSoundPreparation: ATCPreparationSession | null | undefined;
};

/**
 * What the caller needs to show the scene. The frame loop is narrowed to its preparation, because
 * its frames are run by the scheduler. `renderScene` draws a frame outside that schedule.
 */
export type ComposedScene = {
  context: SceneContext;
  frameLoop: Pick<FrameLoop, 'prepareInSlices'>;
  renderScene(): void;
  scheduler: FrameScheduler;
};

/**
 * Builds the airport and creates every layer, panel and control of its page. Do not reorder the steps: later ones use
 * what earlier ones put into `context`, and the order also decides how objects and page elements follow one another and
 * what is disposed first.
 */
export async function composeScene({
  inputs,
  stage,
  featureIndex,
  build,
  status,
  towerSoundPreparation,
}: ComposeOptions): Promise<ComposedScene> {
  // The downloads are taken out so that the context, which is made from `keptInputs`, does not
  // carry them along.
  const { pendingDownloads, ...keptInputs } = inputs;
  const { capabilities, data } = inputs;
  const { scene, camera, controls, renderer, viewport } = stage;
  const runtime = currentRuntime();
  const audioFactories = { ambience: createAmbience, livePOV: createPovLiveAudio };
  // Sound is on unless a flag is explicitly `false`, also without a runtime. For live sound
  // `povMediaEnabled` decides if it is set: `true` there outweighs a `liveMediaEnabled` of
  // `false`, which counts only when the first is missing.
  const { terminalAmbience } = selectSceneAudio(capabilities, audioFactories, data, {
    enabled: runtime?.mediaEnabled !== false,
    liveEnabled: (runtime?.povMediaEnabled ?? runtime?.liveMediaEnabled) !== false,
  });
  const ambience = await terminalAmbience;

  const model = await build();
  const foundation = { ...keptInputs, ...stage, model, featureIndex, towerSoundPreparation };
  // Runs before the context exists, so it gets the plain parts. It registers the features of the
  // model and its surroundings in `featureIndex`.
  await addFacadesAndSurroundings(foundation);
  await yieldToMain(); // pauses like this one keep the page responsive: the work between two of them takes up to 100 ms
  const context = createSceneContext(foundation);
  const { layers, session, motion, selection } = context;
  if (ambience) layers.ambience = ambience;
  // Sets `model.roadSurface` and appends the bus stops to `data.features`, where later steps find
  // them.
  await addLampsAndBusStops(context);
  await yieldToMain();
  addCoaches(context);
  // If the wall's plan cannot be loaded, this throws and the whole composition fails with it. A
  // wall that the builder has made is kept.
  await addPerimeterWall(context);
  // Devices whose main pointer is coarse, such as phones, get a budget of 4 instead of 6.
  layers.floodlights = createApronFloodlights({
    airport: model,
    camera,
    nightLights: context.nightLights,
    focus: controls.target,
    budget: matchMedia('(pointer: coarse)').matches ? 4 : 6,
  });
  layers.environment = createEnvironmentController({
    scene,
    renderer,
    camera,
    ambient: stage.ambient,
    sun: stage.sun,
    nightLights: context.nightLights,
    airport: model,
    data,
    fogRange: inputs.airportDefinition.fog,
    focus: controls.target,
    onOpen: selection.closeDetail,
    prepareForPreview: (half) => compileForPreview(half, stage),
  });
  addPerimeterWallSwitch(context);
  await yieldToMain();
  // The traffic layer does not exist yet. The bridges therefore get a function that lists the
  // aircraft when called, not a list.
  addBoardingBridges(context);
  model.scenario(session.scenario);
  model.staticBatches = instanceStaticBoxes(model);

  await yieldToMain();
  // Made well before the scheduler, which takes its frame rate from the governor's profile.
  const governor = addDetailLevels(context);
  await yieldToMain();
  // Must precede `addAircraft`, which hands the simulation's sources to the traffic layer while
  // creating it. At other airports the result is undefined and the layer goes without them.
  const simulatedTraffic = await loadSimulatedKaohsiungTraffic(context);
  // Never runs together with the simulated traffic, which is loaded only where `ground` is not
  // ready.
  if (capabilities.ready.includes('ground')) await finishInSlices(preparePavementInSlices(data));
  addAircraft(context, simulatedTraffic);
  await yieldToMain();
  const taoyuanSurroundings = await pendingDownloads.taoyuanSurroundings;
  // Computed once and used twice: by the metro here and by the large surroundings at the end.
  const terrainPair = taoyuanSurroundings?.taoyuanTerrainPair(taoyuanSurroundings.data);
  await addMetro(context, terrainPair);
  await addPeopleMover(context);

  window.addEventListener('pagehide', context.labelLayout.dispose, { once: true });
  addFeatureLabels(context);
  stopCameraOnUserInput(context);
  bindArrowKeys(context);
  addDeviceLocation(context, taoyuanSurroundings?.data);
  bindScenePicking(context);
  bindCameraButtons(context);
  bindSceneToolbar(context);
  bindSavedViews(context);
  // Imported on demand, so that pages other than Taichung's preview do not load it.
  if (inputs.taichung && capabilities.preview) {
    const { bindTerminalReview } = await import('../../airports/taichung/terminal-review');
    bindTerminalReview({ model, apply: motion.applyCameraView, aspect: camera.aspect });
  }
  connectLayerSettings(context);
  await bindTransportPanels(context);
  await addTaichungActivity(context);
  simulatedTraffic?.addEstimatedParkedAircraft();
  // Comes after the steps that register features and bus stops, and before the search is bound to
  // the list.
  context.searchItems.push(...createFeatureSearchItems(context));
  layers.searchDialog = bindSceneSearch(context);
  addAircraftTour(context);
  bindEscapeKey(context);
  layers.sourcesDialog = bindSourcesDialog(context);

  const { offscreenFrame } = stage;
  const drawScene = createSceneRender({
    ...context,
    viewport: () => viewport,
    taichungSurroundings: inputs.taichung?.surroundings !== undefined,
  });
  const frameLoop = createFrameLoop({
    ...context,
    governor,
    ...motion,
    labelCategories: session.labelCategories,
    invalidateLabels: context.requestLabelUpdate,
    layoutMapLabels: createMapLabelPass(context),
    renderScene: drawScene,
    areFramesShownWithDelay: offscreenFrame !== undefined,
    canvas: renderer.domElement,
    showToast,
  });
  const scheduler = createFrameScheduler({
    render: frameLoop.renderFrame,
    fps: governor.profile.fps,
    offscreenFrame: offscreenFrame && {
      waitUntilDrawn: offscreenFrame.waitUntilDrawn,
      // With an offscreen frame, drawing and showing are separate moments. The labels are placed
      // right after the picture appears, so that they match it and do not run ahead.
      show() {
        offscreenFrame.show();
        frameLoop.placeLabels();
      },
    },
  });
  // Closes a circle: the scheduler needed the governor's frame rate, and the governor needs the
  // finished scheduler.
  governor.bindFrameBudget(scheduler);
  bindPageLifecycle(context, governor, frameLoop);

  const towerPrepared = towerSoundPreparation?.prepared;
  if (towerPrepared) {
    // Deliberately not awaited. Tower sound may come late or fail, which leaves a warning in the
    // console while the scene goes on loading.
    inputs.towerSound
      ?.waitForATCPreparation(towerPrepared)
      .catch((cause) => console.warn('No live tower sound', cause));
  }
  if (inputs.airportDefinition.hasLargeSurroundings) {
    // Falsy if the download brought nothing. The builder is called all the same and gets `status`
    // to report to.
    const loadedSurroundings = taoyuanSurroundings && terrainPair && { inputs: taoyuanSurroundings, terrainPair };
    await buildTaoyuanSurroundings(context, pendingDownloads.contextBuildings, loadedSurroundings, status);
  }
  await addNationalRail(context, await pendingDownloads.nationalRail);
  // Draws and shows in one go, without the scheduler's wait for the offscreen frame and without
  // placing labels.
  const renderScene = () => {
    drawScene();
    offscreenFrame?.show();
  };
  return { context, frameLoop, renderScene, scheduler };
}

async function createAmbience(options: { data: AirportSceneData }): Promise<AmbienceController | undefined> {
  // Returns before the import, so a page without playback does not load the player either. The
  // import at the top is a type and loads nothing.
  if (!AMBIENCE_TRACK.playbackEnabled) return undefined;
  const { createTerminalAmbience } = await import('../../audio/ambience/player');
  return createTerminalAmbience(options);
}

/**
 * Loads the simulated traffic of Kaohsiung's preview page. Returns undefined on the public page, which shows real
 * flights and the vehicles that serve them.
 */
async function loadSimulatedKaohsiungTraffic(context: SceneContext): Promise<SimulatedKaohsiungTraffic | undefined> {
  const hasGroundServices = context.capabilities.ready.includes('ground');
  // Both conditions matter: Kaohsiung with ground services shows real traffic, and other airports
  // have no such simulation.
  if (!context.kaohsiung || hasGroundServices) return undefined;
  const { addSimulatedKaohsiungTraffic } = await import('./kaohsiung-preview');
  return addSimulatedKaohsiungTraffic(context);
}

/** Binds the panels for buses and, at Taichung, the official flight board and the transport guide. */
async function bindTransportPanels(context: SceneContext): Promise<void> {
  // The flight board depends on a capability and the guide on Taichung's inputs, so each can be
  // missing without the other. The bus panel is bound in every case.
  const { airport, capabilities, busNetwork, busStops, taichung: taichungInputs, layers, selection } = context;
  if (capabilities.ready.includes('flight-board')) {
    const { bindFlightBoard } = await import('../../traffic/panels/official-board');
    layers.flightBoard = bindFlightBoard({ panel: document.getElementById('flight-list')! });
  }
  const tools = document.querySelector<HTMLElement>('.scene-tools');
  bindBusPanel({
    airport,
    tools,
    network: busNetwork,
    stops: busStops,
    onSelect: selection.selectFeature,
    // Looks up the coaches when the user refreshes. Without a coach layer the promise resolves
    // with nothing to do.
    onRefresh: async () => layers.coaches?.refresh(),
  });
  if (taichungInputs?.guide) {
    const { bindTransportGuide, guide: data } = taichungInputs;
    const guide = bindTransportGuide({ tools, data, onFocus: selection.focusFeature });
    // The binder may return nothing, and the layer then stays unset.
    if (guide) layers.transportGuide = guide;
  }
}
