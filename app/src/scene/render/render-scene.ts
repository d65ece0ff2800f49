import { type Fog, MathUtils, type PerspectiveCamera, type Scene, type WebGLRenderer } from 'three';
import { keepCameraAboveTerrain } from '../camera/controls';
import type { SceneControls } from '../camera/orbit-controls';
import { type SceneModel, terrainHeightAt } from '../contracts/scene-model';
import type { FollowCamera, FrameLayers } from '../frame/layers';

/**
 * Beyond this distance between the camera and the point that it orbits, the fog is moved back, so that it does not hide
 * the airport. Thick fog is moved back earlier: as soon as it would half hide that point.
 */
const FOG_SHIFT_FROM_M = 6000;
/**
 * Minimum distance between `near` and `far` of fog that is moved back. In thick fog the two are so close together that
 * it would look like a wall in the middle of the airport.
 */
const MIN_FOG_DEPTH_M = 8000; // twice the longest runway, chosen by eye
/**
 * At Taichung, the camera can move so far away that the fog would hide the city. Beyond `fromM` metres from the point
 * that it orbits, the fog starts only behind that point. `near` and `far` are multiples of the distance to it.
 */
const TAICHUNG_FOG = { fromM: 18_000, near: 1.05, far: 1.8 };

export type RenderSceneOptions = {
  renderer: WebGLRenderer;
  scene: Scene;
  camera: PerspectiveCamera;
  controls: SceneControls;
  model: SceneModel;
  layers: FrameLayers;
  intro: { readonly heightLift: number };
  follow: Pick<FollowCamera, 'target'>;
  /** The canvas in CSS pixels, as last measured. Measuring it in each frame would force layouts. */
  viewport(): { height: number };
  /** Whether this is Taichung's page and its surroundings are loaded. */
  taichungSurroundings?: boolean;
  clock?: () => number;
};

/** Returns `renderScene`, which draws one frame without advancing any animation. */
export function createSceneRender({
  renderer,
  scene,
  camera,
  controls,
  model,
  layers,
  intro,
  follow,
  viewport,
  taichungSurroundings = false,
  clock = () => performance.now(),
}: RenderSceneOptions): () => void {
  const heightAt = (x: number, z: number) => terrainHeightAt(model, x, z);
  const clampOptions = { clampTarget: true }; // reused, so that a frame allocates no memory

  function drawFrame(): void {
    const now = clock();
    layers.distantMeshMerger?.update(camera, viewport().height, now);
    layers.distantObjectSimplifier?.update(now);
    layers.nationalRail?.setNight(layers.environment?.isNight() ?? false);
    renderer.render(scene, camera);
    layers.metro?.network.render(renderer, camera);
    layers.nationalRail?.render(renderer, camera);
  }

  return function renderScene() {
    clampOptions.clampTarget = !follow.target;
    keepCameraAboveTerrain(camera, controls, heightAt, clampOptions);

    const fog = scene.fog as Fog;
    const { near, far } = fog;
    const distance = camera.position.distanceTo(controls.target);
    const halfHiddenAtM = (near + far) / 2;
    const cameraShift = Math.max(0, distance - Math.min(FOG_SHIFT_FROM_M, halfHiddenAtM));
    const shift = intro.heightLift + cameraShift;
    const widening = MathUtils.clamp((MIN_FOG_DEPTH_M - (far - near)) / 2, 0, cameraShift);
    fog.near = near + shift - widening;
    fog.far = far + shift + widening;
    if (taichungSurroundings && distance > TAICHUNG_FOG.fromM) {
      fog.near = Math.max(fog.near, distance * TAICHUNG_FOG.near);
      fog.far = Math.max(fog.far, distance * TAICHUNG_FOG.far);
    }
    try {
      drawFrame();
    } finally {
      layers.sceneBatcher?.restoreScene();
      fog.near = near;
      fog.far = far;
    }
  };
}
