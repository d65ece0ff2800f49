import {
  Color,
  DirectionalLight,
  Fog,
  HemisphereLight,
  type PerspectiveCamera,
  PMREMGenerator,
  Scene,
  Vector3,
  type WebGLRenderer,
} from 'three';
import { smoothstep } from '../../../app/src/core/plan';
import { createSky } from '../../../app/src/scene/environment/sky';
import { applyToneMapping } from '../../../app/src/scene/environment/tone-mapping';
import { sunDirection } from '../../../app/src/scene/render/sun-shadow';

export type LightName = 'day' | 'sunset' | 'night';

type Light = {
  sunAltitudeDeg: number;
  cloud: number;
  golden: number;
  /** Brightness of the sky, from 0 at night to 1 by day. */
  day: number;
  top: number;
  horizon: number;
  sun: { color: number; intensity: number };
  ambient: { sky: number; ground: number; intensity: number };
  reflections: number;
  exposure: number;
  hazeM: readonly [near: number, far: number];
};

// All pictures share one style: a warm, low sun, a clear sky that is paler near the horizon, and a blue hour instead of
// a dark night.
const LIGHTS: Record<LightName, Light> = {
  day: {
    sunAltitudeDeg: 33,
    cloud: 0.34,
    golden: 0.12,
    day: 1,
    top: 0x2a6cb4,
    horizon: 0xc4d9e6,
    sun: { color: 0xfff0d8, intensity: 2.5 },
    ambient: { sky: 0xcfe2f8, ground: 0x8d8a7c, intensity: 0.75 },
    reflections: 0.4,
    exposure: 0.95,
    hazeM: [3500, 17_000],
  },
  sunset: {
    sunAltitudeDeg: 7,
    cloud: 0.42,
    golden: 1,
    day: 0.94,
    top: 0x2c5a98,
    horizon: 0xf0b482,
    sun: { color: 0xffb26b, intensity: 3.5 },
    ambient: { sky: 0xb7c3e0, ground: 0x8a6f62, intensity: 0.8 },
    reflections: 0.55,
    exposure: 1.04,
    hazeM: [2200, 14_000],
  },
  night: {
    sunAltitudeDeg: -5,
    cloud: 0.3,
    golden: 0.5,
    day: 0.2,
    top: 0x0f2547,
    horizon: 0x4f5f86,
    sun: { color: 0x93a9d8, intensity: 0.3 },
    ambient: { sky: 0x6d86bd, ground: 0x2c3446, intensity: 0.55 },
    reflections: 0.5,
    exposure: 1.12,
    hazeM: [2500, 15_000],
  },
};

const MOON_ALTITUDE_DEG = 35; // height of the moon, which replaces the sun as light source at night
const SUN_DISTANCE_M = 6000;

/** Creates the sky and lights for photographs. Returns a function that sets them for a picture. */
export function createStudioLight(scene: Scene, renderer: WebGLRenderer) {
  const sky = createSky();
  const sun = new DirectionalLight();
  const ambient = new HemisphereLight();
  const fog = new Fog(0);
  const reflections = new PMREMGenerator(renderer);
  sun.castShadow = true;
  sun.shadow.mapSize.set(4096, 4096);
  sun.shadow.normalBias = 0.35;
  sun.shadow.bias = -0.00008;
  scene.add(sky.dome, sun, sun.target, ambient);
  scene.fog = fog;

  /**
   * Sets the light for a picture. `azimuthDeg` is the sun's direction in the scene: 0 is +x, 90 is +z. Shadows are
   * drawn up to `reachM` from `focus`.
   */
  return function light(
    name: LightName,
    {
      camera,
      azimuthDeg,
      focus,
      reachM,
    }: { camera: PerspectiveCamera; azimuthDeg: number; focus: Vector3; reachM: number },
  ): void {
    const settings = LIGHTS[name];
    const { uniforms } = sky;
    renderer.toneMappingExposure = settings.exposure;
    sunDirection(settings.sunAltitudeDeg, azimuthDeg, 0, uniforms.sunDir.value);
    uniforms.day.value = settings.day;
    uniforms.coverage.value = settings.cloud;
    uniforms.golden.value = settings.golden;
    uniforms.top.value.set(settings.top);
    uniforms.horizon.value.set(settings.horizon);
    sky.dome.position.copy(camera.position);

    const isUp = settings.sunAltitudeDeg > 0;
    const lightDirection = sunDirection(
      isUp ? settings.sunAltitudeDeg : MOON_ALTITUDE_DEG,
      azimuthDeg,
      0,
      new Vector3(),
    );
    sun.color.set(settings.sun.color);
    sun.intensity = settings.sun.intensity * (isUp ? smoothstep(0, 5, settings.sunAltitudeDeg) : 1);
    sun.position.copy(lightDirection).multiplyScalar(SUN_DISTANCE_M).add(focus);
    sun.target.position.copy(focus);
    const { camera: shadowCamera } = sun.shadow;
    Object.assign(shadowCamera, {
      left: -reachM,
      right: reachM,
      top: reachM,
      bottom: -reachM,
      near: 100,
      far: 2 * SUN_DISTANCE_M,
    });
    shadowCamera.updateProjectionMatrix();
    ambient.color.set(settings.ambient.sky);
    ambient.groundColor.set(settings.ambient.ground);
    ambient.intensity = settings.ambient.intensity;

    const viewDirection = camera.getWorldDirection(new Vector3());
    sky.horizonTowards(viewDirection.x, viewDirection.z, fog.color);
    applyToneMapping(fog.color, settings.exposure); // the renderer applies tone mapping to the sky, but not to the fog
    [fog.near, fog.far] = settings.hazeM;
    scene.background = new Color().copy(fog.color);

    const reflectedScene = new Scene();
    const copy = sky.dome.clone();
    copy.position.set(0, 0, 0);
    reflectedScene.add(copy);
    scene.environment?.dispose();
    scene.environment = reflections.fromScene(reflectedScene, 0, 1, 50_000).texture;
    scene.environmentIntensity = settings.reflections;
  };
}
