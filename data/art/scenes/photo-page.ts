/*
 * Installs a global function that turns one view of a shot into a PNG data URL. The airport is
 * rebuilt only when its code changes, and the parked aircraft and props only when the shot's name
 * changes, while camera, light and canvas size are set for every picture. The renderer, the scene
 * and these kept objects are shared across awaits, so calls must run one after another.
 */
import {
  ACESFilmicToneMapping,
  type Group,
  MathUtils,
  Mesh,
  PCFShadowMap,
  PerspectiveCamera,
  Scene,
  Vector3,
  WebGLRenderer,
} from 'three';
import type { AirportCode } from '../../../app/src/core/capabilities';
import { type AirportScene, buildAirportScene, parkAircraft, placeAircraft } from './airport-set';
import { createStudioLight } from './light';
import { props } from './props/index';
import type { Shot, View } from './shots';

// Runs in the browser. Keeps an airport's scene, so that several pictures can be rendered from it.

declare global {
  var photographScene:
    | ((shot: Shot, view: View, size: { width: number; height: number }) => Promise<string>)
    | undefined;
}

/**
 * The camera sees from 0.5 to 60,000, a range in which distant surfaces could flicker with an
 * ordinary depth buffer.
 */
const renderer = new WebGLRenderer({ antialias: true, logarithmicDepthBuffer: true, preserveDrawingBuffer: true });
renderer.toneMapping = ACESFilmicToneMapping;
renderer.shadowMap.enabled = true;
renderer.shadowMap.type = PCFShadowMap;
const scene = new Scene();
const light = createStudioLight(scene, renderer);

let currentAirport:
  | (AirportScene & { icao: AirportCode; data: Awaited<ReturnType<typeof buildAirportScene>>['data'] })
  | undefined;
let shotObjects: Group | undefined; // aircraft and props that belong to a single shot
let currentShot: Shot['name'] | undefined;

globalThis.photographScene = async (shot, { from, to, fovDeg }, { width, height }) => {
  if (currentAirport?.icao !== shot.airport) {
    if (currentAirport) scene.remove(currentAirport.root);
    currentAirport = { ...(await buildAirportScene(shot.airport)), icao: shot.airport };
    currentAirport.root.traverse((part) => {
      if (part instanceof Mesh && part.material.transparent !== true) part.receiveShadow = true;
    });
    scene.add(currentAirport.root);
  }
  const lampsOn = shot.lamps ?? shot.light === 'night';
  if (currentShot !== shot.name) {
    if (shotObjects) scene.remove(shotObjects);
    // By default, aircraft park around the target of whichever view is rendered first. Later views
    // of the same shot reuse them.
    shotObjects = await parkAircraft(currentAirport.data, shot.parked ?? { near: [to[0], to[2]], count: 16 }, lampsOn);
    for (const { name, at = [0, 0, 0], yawDeg = 0 } of shot.props ?? []) {
      const prop = props[name]();
      // Added to the prop's own position, not set, because a builder may already have moved it.
      if (shot.props) prop.position.add(new Vector3(...at));
      prop.rotation.y += MathUtils.degToRad(yawDeg);
      shotObjects.add(prop);
    }
    for (const guest of shot.aircraft ?? []) shotObjects.add(await placeAircraft(guest, lampsOn));
    scene.add(shotObjects);
    currentShot = shot.name;
  }
  currentAirport.night(lampsOn);

  const camera = new PerspectiveCamera(fovDeg, width / height, 0.5, 60_000);
  camera.position.set(...from);
  camera.lookAt(...to);
  // render() would do this too, but the light gets the camera before that.
  camera.updateMatrixWorld();
  const focus = new Vector3(...(shot.focus ?? to));
  light(shot.light, { camera, azimuthDeg: shot.sunAzimuthDeg, focus, reachM: shot.shadowReachM ?? 450 });
  renderer.setSize(width, height, false);
  renderer.render(scene, camera);
  return renderer.domElement.toDataURL('image/png');
};
