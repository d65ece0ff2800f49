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
import { type AirportSet, buildAirportSet, parkAircraft, placeAircraft } from './airport-set';
import { createStudioLight } from './light';
import { props } from './props/index';
import type { Shot, View } from './shots';

// Runs in the browser: builds an airport once and photographs it as often as asked.

declare global {
  var photographScene:
    | ((shot: Shot, view: View, size: { width: number; height: number }) => Promise<string>)
    | undefined;
}

const renderer = new WebGLRenderer({ antialias: true, logarithmicDepthBuffer: true, preserveDrawingBuffer: true });
renderer.toneMapping = ACESFilmicToneMapping;
renderer.shadowMap.enabled = true;
renderer.shadowMap.type = PCFShadowMap;
const scene = new Scene();
const light = createStudioLight(scene, renderer);

let stage: (AirportSet & { icao: AirportCode; data: Awaited<ReturnType<typeof buildAirportSet>>['data'] }) | undefined;
let guests: Group | undefined; // aircraft and what else only one shot shows
let guestsOf: Shot['name'] | undefined;

globalThis.photographScene = async (shot, { from, to, fovDeg }, { width, height }) => {
  if (stage?.icao !== shot.airport) {
    if (stage) scene.remove(stage.root);
    stage = { ...(await buildAirportSet(shot.airport)), icao: shot.airport };
    stage.root.traverse((part) => {
      if (part instanceof Mesh && part.material.transparent !== true) part.receiveShadow = true;
    });
    scene.add(stage.root);
  }
  const lamps = shot.lamps ?? shot.light === 'night';
  if (guestsOf !== shot.name) {
    if (guests) scene.remove(guests);
    guests = await parkAircraft(stage.data, shot.parked ?? { near: [to[0], to[2]], count: 16 }, lamps);
    for (const { name, at = [0, 0, 0], yawDeg = 0 } of shot.props ?? []) {
      const prop = props[name]();
      if (shot.props) prop.position.add(new Vector3(...at));
      prop.rotation.y += MathUtils.degToRad(yawDeg);
      guests.add(prop);
    }
    for (const guest of shot.aircraft ?? []) guests.add(await placeAircraft(guest, lamps));
    scene.add(guests);
    guestsOf = shot.name;
  }
  stage.night(lamps);

  const camera = new PerspectiveCamera(fovDeg, width / height, 0.5, 60_000);
  camera.position.set(...from);
  camera.lookAt(...to);
  camera.updateMatrixWorld();
  const focus = new Vector3(...(shot.focus ?? to));
  light(shot.light, { camera, azimuthDeg: shot.sunAzimuthDeg, focus, reachM: shot.shadowReachM ?? 450 });
  renderer.setSize(width, height, false);
  renderer.render(scene, camera);
  return renderer.domElement.toDataURL('image/png');
};
