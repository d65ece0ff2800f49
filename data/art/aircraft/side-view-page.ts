/*
 * Renders one aircraft at a time in the browser and returns the picture as a PNG data URL. The
 * renderer, scene and lights are created once when the module loads and are shared by later calls.
 * A call builds a model, reshapes it, fits a camera to its outline, renders, and takes the model
 * out again so that it does not appear in the next picture.
 */
import {
  ACESFilmicToneMapping,
  Box3,
  DirectionalLight,
  HemisphereLight,
  OrthographicCamera,
  PMREMGenerator,
  Scene,
  WebGLRenderer,
} from 'three';
import { RoomEnvironment } from 'three/addons/environments/RoomEnvironment.js';
import { buildAircraftModel } from '../../../app/src/aircraft/aircraft-model';
import { addExtra } from './extra-parts';
import { flattenHierarchy, meshesOf, removeLamps, stretchFuselage } from './reshape';
import type { Variant } from './variants';

// Runs in the browser. Renders an aircraft from its left side, with the nose to the left, on a transparent background.

export type Frame = {
  width: number;
  height: number;
  /** Minimum distance in pixels between the aircraft and the image's edges. */
  margin: { side: number; top: number; bottom: number };
  /** Rendered pixels per pixel of the final image, in each direction. */
  oversampling: number;
};

declare global {
  var photographAircraft: ((variant: Variant, frame: Frame) => string) | undefined;
}

const FAR_M = 200;

const renderer = new WebGLRenderer({ antialias: true, alpha: true, preserveDrawingBuffer: true });
renderer.toneMapping = ACESFilmicToneMapping;
renderer.toneMappingExposure = 1.12;
renderer.setClearAlpha(0);
const scene = new Scene();
scene.environment = new PMREMGenerator(renderer).fromScene(new RoomEnvironment(), 0.04).texture;
scene.environmentIntensity = 0.42;
const sun = new DirectionalLight(0xfff3e2, 1.9);
sun.position.set(0.35, 1, -0.8);
scene.add(sun, new HemisphereLight(0xe4eef8, 0x56636f, 0.9));

globalThis.photographAircraft = ({ type, lengthM, extra }, { width, height, margin, oversampling }) => {
  const model = buildAircraftModel(type);
  removeLamps(model);
  // Flattening has to come before the next two steps. They move vertices in the model's
  // coordinates, and the high wing finds the old landing gear by the `isGear` mark set here.
  flattenHierarchy(model);
  if (lengthM) stretchFuselage(model, lengthM - model.userData.profile.length);
  if (extra) addExtra[extra](model);
  scene.add(model);

  const { min, max } = new Box3().setFromObject(model, true);
  // The smaller scale wins, so both directions fit. With 1564 × 488 free pixels, an aircraft of 60
  // × 18 m gets 26.1 pixels per metre, not 27.1.
  const pixelsPerM = Math.min(
    (width - 2 * margin.side) / (max.x - min.x),
    (height - margin.top - margin.bottom) / (max.y - min.y),
  );
  const x = (min.x + max.x) / 2;
  // Unequal margins shift the camera: with 37 below and 8 above, the aircraft sits 14.5 pixels
  // above the middle.
  const y = (min.y + max.y) / 2 - (margin.bottom - margin.top) / 2 / pixelsPerM;
  const [right, top] = [width / 2 / pixelsPerM, height / 2 / pixelsPerM];
  const camera = new OrthographicCamera(-right, right, top, -top, 1, 2 * FAR_M);
  // From negative z, the model's positive x, where the nose is, points to the left of the image.
  camera.position.set(x, y, -FAR_M);
  camera.lookAt(x, y, 0);
  renderer.setSize(width * oversampling, height * oversampling, false);
  renderer.render(scene, camera);
  const picture = renderer.domElement.toDataURL('image/png');
  scene.remove(model);
  // Removing a model from the scene does not free its buffers on the graphics card.
  for (const mesh of meshesOf(model)) mesh.geometry.dispose();
  return picture;
};
