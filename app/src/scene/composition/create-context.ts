import { Group } from 'three';
import { busStopDetailMarkup } from '../../transit/buses/stop-card';
import { createCameraChangeDetector } from '../camera/change';
import { createFollowController } from '../camera/follow';
import { createGestureAdapter } from '../camera/gestures';
import { createIntroCamera } from '../camera/intro';
import { createCameraMotion } from '../camera/motion';
import { createOverviewCamera } from '../camera/overview';
import { createLabelLayout } from '../labels/layout';
import type { SceneStage } from '../render/renderer';
import { createDetailCard } from '../selection/detail-card';
import { createEntitySelection } from '../selection/entity-selection';
import { createSelection } from '../selection/selection';
import type { SceneBeforeFollow, SceneContext, SceneLayers, SceneSession } from '../start/scene-context';
import type { RetainedInputs } from '../start/scene-inputs';

type Foundation = RetainedInputs & SceneStage & Pick<SceneContext, 'model' | 'featureIndex' | 'towerSoundPreparation'>;

/**
 * Creates the context that all modules of the page share: the scene's state, and functions that move the camera and
 * change the selection.
 */
export function createSceneContext(foundation: Foundation): SceneContext {
  const { capabilities, camera, controls, renderer, framingPoints, scene, model } = foundation;
  const layers: SceneLayers = {};
  const session: SceneSession = {
    scenario: capabilities.default_scenario,
    selection: null,
    cameraTween: null,
    topView: false,
    isAutomaticAction: false,
    savedMinDistance: null,
    labelsShown: true,
    labelCategories: {},
    towerSoundPlayer: null,
    railBoard: null,
  };
  const aircraftGroup = new Group();
  aircraftGroup.name = 'Observed ADS-B aircraft';
  aircraftGroup.matrixAutoUpdate = false;
  scene.add(model.root, aircraftGroup);
  model.groups.aircraft = aircraftGroup;

  const nightLights = new Group();
  nightLights.name = 'Real lights that are lent at night';
  // Marks the group as lamps. three.js compiles shader programs for a certain number of lights, so `programs-ahead.ts`
  // looks for lamps and compiles the programs for the night in advance.
  nightLights.userData['runtimeLighting'] = true;
  scene.add(nightLights);

  const focus = controls.target;
  const cameraChange = createCameraChangeDetector({ camera, focus });
  const baseContext: SceneBeforeFollow = {
    ...foundation,
    aircraftGroup,
    nightLights,
    layers,
    session,
    entitySources: [],
    searchItems: [],
    mapLabels: [],
    gestures: createGestureAdapter({
      element: renderer.domElement,
      controls,
      labelRoot: document.getElementById('labels'),
      onManipulate: () => layers.aircraftViews?.manual(),
    }),
    intro: createIntroCamera({
      camera,
      controls,
      reducedMotion: matchMedia('(prefers-reduced-motion: reduce)').matches,
    }),
    overview: createOverviewCamera({ camera, controls, points: framingPoints }),
    labelLayout: createLabelLayout({ camera, canvas: renderer.domElement, focus }),
    cameraChange,
    requestLabelUpdate: cameraChange.invalidate,
  };

  // From here on, members are added to `baseContext` itself instead of to a copy. Functions that were created above
  // have a reference to it and need the later members, too.
  const follow = createFollowController({
    camera,
    controls,
    onChange() {
      if (!session.isAutomaticAction) layers.flightCarousel?.pause();
    },
  });
  const contextWithFollow = Object.assign(baseContext, { follow });
  const motion = createCameraMotion(contextWithFollow, () => context);
  const contextWithMotion = Object.assign(contextWithFollow, {
    motion,
    entitySelection: createEntitySelection({
      sources: baseContext.entitySources,
      motion,
      card: createDetailCard(),
      session,
      onClose: () => context.selection.closeDetail(),
    }),
  });
  const context: SceneContext = Object.assign(contextWithMotion, {
    selection: createSelection(contextWithMotion, (stop) => busStopDetailMarkup(stop, foundation.busNetwork)),
  });
  return context;
}
