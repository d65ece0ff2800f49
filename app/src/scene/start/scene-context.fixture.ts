/*
 * Builds a scene context for tests without a graphics context. It resets the page, turns the given
 * features into simple meshes and passes them with minimal data to the real `createSceneContext`.
 * The page is shared by the whole test file, so a new scene replaces the elements of the previous
 * one.
 */
import { Group, Mesh, type Object3D, PerspectiveCamera, PlaneGeometry, Scene } from 'three';
import { SCENE_CAPABILITIES } from '../../airports/facts';
import { airport as kaohsiung } from '../../airports/kaohsiung/airport';
import { airport as songshan } from '../../airports/songshan/airport';
import { airport as taichung } from '../../airports/taichung/airport';
import { airport as taoyuan } from '../../airports/taoyuan/airport';
import type { AirportCode } from '../../core/capabilities';
import { SceneControls } from '../camera/orbit-controls';
import { createSceneContext } from '../composition/create-context';
import type { SceneFeature } from '../contracts/scene-data';
import type { SceneContext } from './scene-context';

/**
 * The keys must match the `scene_builder` names in the capabilities, which select the definition
 * below.
 */
const AIRPORT_DEFINITIONS = { taoyuan, songshan, kaohsiung, taichung };
const GROUPS = ['terrain', 'airfield', 'roads', 'buildings', 'gates', 'bus'] as const;

const PAGE = `<canvas></canvas><div id="labels"></div><strong id="view-name"></strong>
  <button id="compass"><svg></svg></button><span class="scale"><i></i><small id="scale-label"></small></span>
  <div id="follow-status" hidden><span id="follow-target"></span><button id="stop-follow"></button></div>
  <div id="operations-bar"></div><div id="toast"></div><section id="detail" hidden></section>
  <button data-scenario="current"></button><button data-scenario="planned"></button>`;

/**
 * A scene for tests: the real context over a small page, its camera 1000 m south of the origin and looking at it.
 * Every feature stands at its centre as a wall of 40 × 40 m, which faces the camera.
 */
export function openTestScene(features: SceneFeature[], airport: AirportCode = 'RCTP'): SceneContext {
  document.body.innerHTML = PAGE;
  const canvas = document.querySelector('canvas')!;
  // The aspect 1.5 matches the 1200 × 800 viewport below. At 1000 m, a field of view of 38° covers
  // about 689 m of height, so a wall at the origin is about 46 pixels high.
  const camera = new PerspectiveCamera(38, 1.5, 5, 22_000);
  // A new camera looks along negative z, so it faces the origin from here without being turned.
  camera.position.set(0, 0, 1000);
  const objects = new Map<string, Object3D>();
  const root = new Group();
  for (const { id, center } of features) {
    const wall = new Mesh(new PlaneGeometry(40, 40));
    // The second coordinate of a centre becomes z, not y: [100, -50] is placed at (100, 0, -50).
    wall.position.set(center[0], 0, center[1]);
    wall.userData['featureId'] = id;
    objects.set(id, wall);
    root.add(wall);
  }
  const { scene_builder } = SCENE_CAPABILITIES[airport];
  const context = createSceneContext({
    airport,
    airportDefinition: AIRPORT_DEFINITIONS[scene_builder],
    capabilities: { airport, scenarios: ['current', 'planned'], default_scenario: 'current', scene_builder },
    data: { meta: { icao: airport, name: '測試機場', bearing: 90 }, features },
    metroData: { stations: [], sources: [] },
    busNetwork: { stops: [], sources: [] },
    featureIndex: new Map(features.map((feature) => [feature.id, feature])),
    scene: new Scene(),
    model: {
      root,
      groups: Object.fromEntries(GROUPS.map((name) => [name, new Group()])),
      features: objects,
      selectables: [...objects.values()],
      // The simple walls look the same in both scenarios, so there is nothing to switch.
      scenario() {},
    },
    renderer: { domElement: canvas },
    viewport: { width: 1200, height: 800 },
    framingPoints: [
      [-2000, 0, -1000],
      [2000, 0, 1000],
    ],
    camera,
    controls: new SceneControls(camera, canvas),
  } as never);
  // Rendering normally updates these matrices. No frame is drawn here, so without these calls
  // positions and projections would be computed from outdated values.
  context.scene.updateMatrixWorld(true);
  camera.updateMatrixWorld(true);
  return context;
}
