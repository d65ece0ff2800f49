import {
  Color,
  type DirectionalLight,
  Fog,
  HemisphereLight,
  MathUtils,
  type PerspectiveCamera,
  type Scene,
  Vector3,
  type WebGLRenderer,
} from 'three';
import type { FogRange } from '../contracts/airport';
import type { SceneModel } from '../contracts/scene-model';
import { currentShadowProfile } from '../render/shadow-settings';
import { fitSunShadow } from '../render/sun-shadow';
import type { SceneLightLevels } from './light-levels';
import { createSky } from './sky';
import { applyToneMapping } from './tone-mapping';
import type { WindVector } from './weather';

// Distance that the clouds move in a second for each km/h of wind, in coordinates of the sky shader's `cloudNoise`.
// Chosen by eye.
const CLOUD_DRIFT = 25e-6;
const SKY = {
  night: { top: new Color(0x080e20), horizon: new Color(0x162438) },
  clear: { top: new Color(0x4d87c0), horizon: new Color(0xc2d5e4) },
  overcast: { top: new Color(0x8f9dac), horizon: new Color(0xb9bfc7), topShare: 0.75 },
};
const LIGHT = {
  ambient: { high: new Color(0xd7e7fc), low: new Color(0xb6c9e5), ground: 0x8e9399 },
  sun: { high: new Color(0xfff7ee), low: new Color(0xffbc73) },
};
/**
 * Additional light from the sky at dusk. The low sun hardly lights the ground then, which would look as dark as at
 * night.
 */
const AFTERGLOW = { sky: 0xd4d0e2, ground: 0x77747c, intensity: 1 }; // chosen by eye
export const MAX_VISIBILITY_M = 50_000;
const FOG = { usualVisibilityM: 16_000, near: { share: 0.5, min: 200 }, far: { share: 1.6, min: 1800 } };

/** Minimum visibility at which clouds, sun and stars are visible. Below it, fog hides them. */
const MIN_SKY_VISIBILITY_M = 5000;

/**
 * Sine of the angle below which the sky dome has only the colour of the fog, like the scene's background: 9 degrees
 * below the horizon. The dome is hidden while the camera sees only that part of it.
 */
const MIN_SKY_ELEVATION_SINE = -0.15;

export type DaylightOptions = {
  scene: Scene;
  renderer: Pick<WebGLRenderer, 'shadowMap' | 'toneMappingExposure'>;
  camera: PerspectiveCamera;
  /** Light from the sky. */
  ambient: HemisphereLight;
  sun: DirectionalLight;
  airport: SceneModel;
  /** Point that the camera looks at. */
  focus: Vector3;
  /** Heading of the scene's +x, degrees. */
  bearing: number;
  fogRange?: FogRange | undefined;
};

export type DaylightView = {
  levels: SceneLightLevels;
  /** Altitude of the sun, degrees. */
  altitude: number;
  /** Compass direction in which the sun stands, degrees clockwise from north. */
  azimuth: number;
  /** Reported visibility, or null if it is unknown. */
  visibilityM: number | null;
  /** Whether the user simulates a clear sky. The airport's `fogRange` is then ignored, so that the view is clear. */
  isClearSkySimulated: boolean;
};

/** Creates the sky, the sun with its shadows, and the fog. */
export function createDaylight({
  scene,
  renderer,
  camera,
  ambient,
  sun,
  airport,
  focus,
  bearing,
  fogRange,
}: DaylightOptions) {
  const shadow = fitSunShadow({
    sun,
    camera,
    focus,
    airport,
    enabled: () => renderer.shadowMap.enabled,
    quality: () => currentShadowProfile(renderer),
  });
  const sky = createSky();
  const afterglow = new HemisphereLight(AFTERGLOW.sky, AFTERGLOW.ground, 0);
  scene.add(sky.dome, afterglow);
  const fog = (scene.fog = new Fog(0));
  const background = (scene.background = new Color());

  function paintSky({ day, cloud, golden }: SceneLightLevels): void {
    const { uniforms } = sky;
    uniforms.day.value = day;
    uniforms.coverage.value = cloud;
    uniforms.golden.value = golden;
    const top = uniforms.top.value.lerpColors(SKY.clear.top, SKY.overcast.top, cloud * SKY.overcast.topShare);
    top.lerpColors(SKY.night.top, top, day);
    const horizon = uniforms.horizon.value.lerpColors(SKY.clear.horizon, SKY.overcast.horizon, cloud);
    horizon.lerpColors(SKY.night.horizon, horizon, day);
    updateFogColour();
  }

  /**
   * Gives the fog the colour of the sky behind it, so that distant ground blends into the horizon. Near a low sun that
   * colour is warmer.
   */
  function updateFogColour(): void {
    const backwards = cameraBack.setFromMatrixColumn(camera.matrixWorld, 2); // cameras look along their −z
    sky.horizonTowards(-backwards.x, -backwards.z, fog.color);
    // three.js applies the tone mapping to the sky, but not to the fog
    applyToneMapping(fog.color, renderer.toneMappingExposure);
    background.copy(fog.color);
  }

  function setFog({ visibilityM, isClearSkySimulated }: DaylightView): void {
    const visibility = Math.min(visibilityM ?? FOG.usualVisibilityM, MAX_VISIBILITY_M);
    fog.near = Math.max(FOG.near.min, visibility * FOG.near.share);
    fog.far = Math.max(FOG.far.min, visibility * FOG.far.share);
    if (fogRange && !isClearSkySimulated) {
      fog.near = MathUtils.clamp(fog.near, ...fogRange.near);
      fog.far = MathUtils.clamp(fog.far, ...fogRange.far);
    }
    sky.uniforms.fogCover.value = 1 - MathUtils.smoothstep(fog.far, FOG.far.min, MIN_SKY_VISIBILITY_M);
  }

  return {
    show(view: DaylightView): void {
      const { levels, altitude, azimuth } = view;
      renderer.toneMappingExposure = levels.exposure;
      sky.uniforms.sunDir.value.copy(shadow.set(altitude, azimuth, bearing));
      paintSky(levels);
      setFog(view);
      ambient.color.lerpColors(LIGHT.ambient.high, LIGHT.ambient.low, levels.golden * 0.5);
      ambient.groundColor.set(LIGHT.ambient.ground);
      ambient.intensity = levels.ambient;
      sun.color.lerpColors(LIGHT.sun.high, LIGHT.sun.low, levels.golden);
      sun.intensity = levels.direct;
      afterglow.intensity = AFTERGLOW.intensity * levels.day * levels.golden;
    },
    update(dt: number, wind: WindVector, shadows?: { canWait: boolean }): void {
      sky.dome.position.copy(camera.position);
      sky.dome.visible = isSkyVisible(camera);
      shadow.update(dt, shadows);
      const drift = dt * wind.speed * CLOUD_DRIFT;
      const cloudOffset = sky.uniforms.drift.value;
      cloudOffset.set(cloudOffset.x + drift * wind.x, cloudOffset.y + drift * wind.z);
      if (sky.uniforms.golden.value > 0) updateFogColour();
    },
    dispose: shadow.dispose,
  };
}

/**
 * Whether the view reaches above the angle of `MIN_SKY_ELEVATION_SINE`. The highest visible direction is always in one
 * of the screen's upper corners.
 */
function isSkyVisible(camera: PerspectiveCamera): boolean {
  camera.updateMatrixWorld();
  const highestSine = Math.max(getCornerElevationSine(camera, 'left'), getCornerElevationSine(camera, 'right'));
  return highestSine > MIN_SKY_ELEVATION_SINE;
}

/** Returns the sine of the angle between the horizon and the line of sight through an upper corner of the screen. */
function getCornerElevationSine(camera: PerspectiveCamera, side: 'left' | 'right'): number {
  const pointInCorner = cornerPoint.set(side === 'left' ? -1 : 1, 1, 0.5).unproject(camera);
  const direction = pointInCorner.sub(camera.position).normalize();
  return direction.y;
}

// reused, so that a frame allocates no memory
const cameraBack = new Vector3();
const cornerPoint = new Vector3();
