import { type DirectionalLight, MathUtils, type PerspectiveCamera, Vector3 } from 'three';
import type { ShadowProfile } from '../contracts/render-profile';
import type { SceneModel } from '../contracts/scene-model';
import { createArchitectureReceiverBias } from './shadow-bias';
import {
  createAircraftCasters,
  createArchitectureCasters,
  enableArchitectureShadows,
  hasMovingAircraftNear,
} from './shadow-casters';

const DEFAULT_PROFILE = { maxRadius: 8500, updateHz: 30, staticHz: 15, cityCasters: true };
const MIN_SUN_DEG = 0.5;
const SUN_DISTANCE_M = 24_000;
const DEFAULT_FOV_DEG = 38;

/** The radius of the ground that the shadow map covers changes in steps, so that slight zooming does not redraw it. */
const STEP_M = 25;
const MIN_RADIUS_M = 160;
/** The shadow map covers this many times the radius that the camera sees around `focus`. */
const VIEW_MARGIN = 1.35;
/** Height up to which mapped city buildings can cast shadows. */
const CITY_HEIGHT_M = 650;
/**
 * Height up to which objects cast shadows if the city casts none, metres. The largest of three counts: `min`,
 * `radiusShare` of the radius of the shadowed ground, and `aboveFocus` above the point that the camera orbits.
 */
const HEIGHT_M = { min: 100, radiusShare: 0.25, aboveFocus: 80 };
const BELOW_GROUND_M = 1;
const MARGIN_M = 20;
const FOCUS_TOLERANCE_M = 0.5;

const BIAS = { depth: -2e-6, normal: 0.04 };
/**
 * How many of the buildings' objects are checked for new materials in a second. Checking all of them in one frame would
 * take too long.
 */
const BIAS_CHECKS_PER_S = 2400;

export type SunShadowOptions = {
  sun: DirectionalLight;
  camera: PerspectiveCamera;
  /** The point that the camera orbits. */
  focus?: Vector3;
  airport?: SceneModel;
  enabled?(): boolean;
  quality?(): SunShadowProfile | undefined;
};

type SunShadowProfile = Omit<ShadowProfile, 'style' | 'mapSize'>;

/** Returns the direction to the sun in scene coordinates. `sceneBearingDeg` is the heading of the scene's +x. */
export function sunDirection(
  altitudeDeg: number,
  azimuthDeg: number,
  sceneBearingDeg: number,
  target = new Vector3(),
): Vector3 {
  const up = MathUtils.degToRad(altitudeDeg);
  const angle = MathUtils.degToRad(azimuthDeg - sceneBearingDeg);
  return target.set(Math.cos(angle) * Math.cos(up), Math.sin(up), Math.sin(angle) * Math.cos(up));
}

/** Fits the sun's shadow map to the ground that the camera sees, and redraws it no more often than necessary. */
export function fitSunShadow({
  sun,
  camera,
  focus = new Vector3(),
  airport: model,
  enabled = () => true,
  quality = () => undefined,
}: SunShadowOptions) {
  if (model) enableArchitectureShadows(model);
  const bias = model && createArchitectureReceiverBias(model);
  const architecture = model && createArchitectureCasters(model);
  const aircraft = model && createAircraftCasters(model);
  const { shadow } = sun;
  shadow.autoUpdate = false;

  const direction = new Vector3(0, 1, 0);
  let isSunUp = true;
  let secondsSinceDraw = 0;

  let isShadowMapFitted = false;
  /** The settings for which the shadow map was last fitted, and those that this frame needs. */
  let fittedSettings = createMapSettings();
  let neededSettings = createMapSettings();

  const right = new Vector3();
  const up = new Vector3();

  function requestRedraw(): void {
    shadow.needsUpdate = true;
    secondsSinceDraw = 0;
  }

  function placeSun(): void {
    sun.position.copy(sun.target.position).addScaledVector(direction, SUN_DISTANCE_M);
  }

  /**
   * Fits the shadow map to the settings that this frame needs, and redraws it. Its centre moves by whole texels, so
   * that shadow edges do not flicker while the camera moves.
   */
  function fitShadowMap(): void {
    const previousSettings = fittedSettings;
    fittedSettings = neededSettings;
    neededSettings = previousSettings; // the next frame overwrites this object instead of allocating another one
    const { radius, height } = fittedSettings;
    right.set(direction.z, 0, -direction.x);
    if (right.lengthSq() < 1e-12) right.set(1, 0, 0);
    right.normalize();
    up.crossVectors(direction, right).normalize();

    const reachRight = radius * (Math.abs(right.x) + Math.abs(right.z)) + MARGIN_M;
    const reachUp = radius * (Math.abs(up.x) + Math.abs(up.z)) + MARGIN_M;
    const shadowCamera = shadow.camera;
    shadowCamera.left = -reachRight;
    shadowCamera.right = reachRight;
    shadowCamera.bottom = -reachUp - BELOW_GROUND_M * up.y;
    shadowCamera.top = reachUp + height * up.y;
    shadowCamera.near = 1;
    shadowCamera.far = 2 * SUN_DISTANCE_M;
    shadowCamera.updateProjectionMatrix();

    const texelRight = (shadowCamera.right - shadowCamera.left) / shadow.mapSize.width;
    const texelUp = (shadowCamera.top - shadowCamera.bottom) / shadow.mapSize.height;
    const centre = sun.target.position.copy(focus).setY(0);
    const alongRight = centre.dot(right);
    const alongUp = centre.dot(up);
    centre.addScaledVector(right, Math.round(alongRight / texelRight) * texelRight - alongRight);
    centre.addScaledVector(up, Math.round(alongUp / texelUp) * texelUp - alongUp);
    placeSun();

    shadow.bias = BIAS.depth;
    shadow.normalBias = BIAS.normal;
    bias?.setTexel(Math.max(texelRight, texelUp));
    isShadowMapFitted = true;
    requestRedraw();
  }

  /**
   * Redraws the shadow map if that is due. With `force`, it is redrawn even if nothing has changed. With `canWait`, an
   * existing one stays as it is, because the frame has much other work.
   */
  function update(dt: number, { force = false, canWait = false } = {}): void {
    bias?.refresh(force ? Infinity : BIAS_CHECKS_PER_S * dt);
    if (!enabled()) {
      isShadowMapFitted = false;
      secondsSinceDraw = 0;
      return;
    }
    if (!isSunUp) return;

    const profile = quality() ?? DEFAULT_PROFILE;
    architecture?.update(dt, profile.cityCasters, force);
    aircraft?.update(dt, force);
    secondsSinceDraw += dt;
    if (canWait && isShadowMapFitted) return;

    updateNeededSettings(profile);
    const mapUpdate = force ? 'fit-and-redraw' : chooseShadowMapUpdate();
    if (mapUpdate === 'redraw') requestRedraw();
    if (mapUpdate === 'fit-and-redraw') fitShadowMap();
  }

  function updateNeededSettings({ maxRadius, updateHz, staticHz, cityCasters }: SunShadowProfile): void {
    const visibleRadius =
      camera.position.distanceTo(focus) * Math.tan(MathUtils.degToRad(camera.fov || DEFAULT_FOV_DEG) / 2);
    const reach = visibleRadius * Math.max(1, camera.aspect) * VIEW_MARGIN;
    const radius = roundUpToStep(MathUtils.clamp(reach, MIN_RADIUS_M, maxRadius));
    const height = Math.max(HEIGHT_M.min, HEIGHT_M.radiusShare * radius, focus.y + HEIGHT_M.aboveFocus);
    neededSettings.radius = radius;
    neededSettings.height = cityCasters ? CITY_HEIGHT_M : roundUpToStep(Math.min(height, CITY_HEIGHT_M));
    neededSettings.focus.copy(focus);
    neededSettings.maxRadius = maxRadius;
    neededSettings.updateHz = updateHz;
    neededSettings.staticUpdateHz = staticHz;
    neededSettings.mapSize = shadow.mapSize.width;
  }

  function chooseShadowMapUpdate(): 'fit-and-redraw' | 'redraw' | 'keep' {
    const { updateHz, staticUpdateHz } = neededSettings;
    const hasSameProfile =
      neededSettings.maxRadius === fittedSettings.maxRadius &&
      updateHz === fittedSettings.updateHz &&
      staticUpdateHz === fittedSettings.staticUpdateHz &&
      neededSettings.mapSize === fittedSettings.mapSize;
    if (!isShadowMapFitted || !hasSameProfile) return 'fit-and-redraw';

    const isSameView =
      neededSettings.radius === fittedSettings.radius &&
      neededSettings.height === fittedSettings.height &&
      neededSettings.focus.distanceTo(fittedSettings.focus) < FOCUS_TOLERANCE_M;
    // This limit also applies while the camera moves, because redrawing the shadow map in every frame would take too
    // long.
    const mayRedraw = secondsSinceDraw >= 1 / updateHz;
    if (!isSameView) return mayRedraw ? 'fit-and-redraw' : 'keep';
    if (secondsSinceDraw >= 1 / staticUpdateHz) return 'redraw';
    return mayRedraw && hasMovingAircraftNear(model?.groups.aircraft, camera.position) ? 'redraw' : 'keep';
  }

  return {
    /** Sets the position of the sun, see `sunDirection`. Returns the direction to the sun. */
    set(altitudeDeg: number, azimuthDeg: number, sceneBearingDeg: number): Vector3 {
      sunDirection(altitudeDeg, azimuthDeg, sceneBearingDeg, direction);
      isSunUp = altitudeDeg > MIN_SUN_DEG;
      sun.castShadow = isSunUp;
      if (isSunUp) update(0, { force: true });
      else sun.target.position.copy(focus).setY(0);
      placeSun();
      return direction.clone();
    },
    update,
    dispose: () => bias?.dispose(),
  };
}

/** Creates settings of the shadow map: the ground that it covers, how often it is redrawn, and its size in texels. */
const createMapSettings = () => ({
  /** Up to this distance from `focus`, and up to this height, objects cast shadows, metres. */
  radius: 0,
  height: 0,
  focus: new Vector3(),
  maxRadius: 0,
  updateHz: 0,
  staticUpdateHz: 0,
  mapSize: 0,
});

const roundUpToStep = (metres: number): number => Math.ceil(metres / STEP_M) * STEP_M;
