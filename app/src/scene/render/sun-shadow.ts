import { type DirectionalLight, MathUtils, type PerspectiveCamera, Vector3 } from 'three';
import type { ShadowProfile } from '../contracts/render-profile';
import type { SceneModel } from '../contracts/scene-model';
import { createArchitectureReceiverBias } from './shadow-bias';
import {
  createAircraftCasters,
  createArchitectureCasters,
  enableArchitectureShadows,
  isMovingAircraftNear,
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
 * Height up to which objects cast shadows if the city casts none. The largest value counts: `min`, a share of the map's
 * radius, or a height above `focus`.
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
  quality?(): CoverageProfile | undefined;
};

type CoverageProfile = Omit<ShadowProfile, 'style' | 'mapSize'>;

/**
 * Returns the direction to the sun in scene coordinates. `bearing` is the heading of the scene's +x. All angles are in
 * degrees.
 */
export function sunDirection(altitude: number, azimuth: number, bearing: number, target = new Vector3()): Vector3 {
  const up = MathUtils.degToRad(altitude);
  const angle = MathUtils.degToRad(azimuth - bearing);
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

  let isMapFitted = false;
  /** What the shadow map was last fitted to, and what this frame needs. */
  let drawnCoverage = createCoverage();
  let neededCoverage = createCoverage();

  const right = new Vector3();
  const up = new Vector3();

  function requestDraw(): void {
    shadow.needsUpdate = true;
    secondsSinceDraw = 0;
  }

  function placeSun(): void {
    sun.position.copy(sun.target.position).addScaledVector(direction, SUN_DISTANCE_M);
  }

  /**
   * Makes the shadow map cover what this frame needs. Its centre moves by whole texels, so that shadow edges do not
   * flicker while the camera moves.
   */
  function fitMap(): void {
    const previousCoverage = drawnCoverage;
    drawnCoverage = neededCoverage;
    neededCoverage = previousCoverage; // reused for the next frame
    const { radius, height } = drawnCoverage;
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
    isMapFitted = true;
    requestDraw();
  }

  /**
   * Redraws the shadow map if it is due. `force` redraws it even if nothing has changed. `canWait` leaves an existing
   * map as it is, because the frame has much other work.
   */
  function update(dt: number, { force = false, canWait = false } = {}): void {
    bias?.refresh(force ? Infinity : BIAS_CHECKS_PER_S * dt);
    if (!enabled()) {
      isMapFitted = false;
      secondsSinceDraw = 0;
      return;
    }
    if (!isSunUp) return;

    const profile = quality() ?? DEFAULT_PROFILE;
    architecture?.update(dt, profile.cityCasters, force);
    aircraft?.update(dt, force);
    secondsSinceDraw += dt;
    if (canWait && isMapFitted) return;

    measureNeededCoverage(profile);
    const action = force ? 'fit' : chooseAction();
    if (action === 'redraw') requestDraw();
    if (action === 'fit') fitMap();
  }

  /** Finds out how far from `focus`, and up to which height, the shadow map must reach. */
  function measureNeededCoverage({ maxRadius, updateHz, staticHz, cityCasters }: CoverageProfile): void {
    const visibleRadius =
      camera.position.distanceTo(focus) * Math.tan(MathUtils.degToRad(camera.fov || DEFAULT_FOV_DEG) / 2);
    const reach = visibleRadius * Math.max(1, camera.aspect) * VIEW_MARGIN;
    const radius = roundUpToStep(MathUtils.clamp(reach, MIN_RADIUS_M, maxRadius));
    const height = Math.max(HEIGHT_M.min, HEIGHT_M.radiusShare * radius, focus.y + HEIGHT_M.aboveFocus);
    neededCoverage.radius = radius;
    neededCoverage.height = cityCasters ? CITY_HEIGHT_M : roundUpToStep(Math.min(height, CITY_HEIGHT_M));
    neededCoverage.focus.copy(focus);
    neededCoverage.maxRadius = maxRadius;
    neededCoverage.updateHz = updateHz;
    neededCoverage.staticHz = staticHz;
    neededCoverage.mapSize = shadow.mapSize.width;
  }

  /** Decides whether this frame fits the shadow map to a new view, redraws it for the same view, or keeps it. */
  function chooseAction(): 'fit' | 'redraw' | 'keep' {
    const { updateHz, staticHz } = neededCoverage;
    const hasSameProfile =
      neededCoverage.maxRadius === drawnCoverage.maxRadius &&
      updateHz === drawnCoverage.updateHz &&
      staticHz === drawnCoverage.staticHz &&
      neededCoverage.mapSize === drawnCoverage.mapSize;
    if (!isMapFitted || !hasSameProfile) return 'fit';

    const isSameView =
      neededCoverage.radius === drawnCoverage.radius &&
      neededCoverage.height === drawnCoverage.height &&
      neededCoverage.focus.distanceTo(drawnCoverage.focus) < FOCUS_TOLERANCE_M;
    // The limit also applies while the camera moves, because redrawing the map in every frame would take too long.
    const mayRedraw = secondsSinceDraw >= 1 / updateHz;
    if (!isSameView) return mayRedraw ? 'fit' : 'keep';
    if (secondsSinceDraw >= 1 / staticHz) return 'redraw';
    return mayRedraw && isMovingAircraftNear(model?.groups.aircraft, camera.position) ? 'redraw' : 'keep';
  }

  return {
    /** Sets the position of the sun, angles in degrees. Returns the direction to the sun. */
    set(altitude: number, azimuth: number, bearing: number): Vector3 {
      sunDirection(altitude, azimuth, bearing, direction);
      isSunUp = altitude > MIN_SUN_DEG;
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

/** The ground that a shadow map covers, and the settings with which it was drawn. */
const createCoverage = () => ({
  radius: 0,
  height: 0,
  focus: new Vector3(),
  maxRadius: 0,
  updateHz: 0,
  staticHz: 0,
  mapSize: 0,
});

const roundUpToStep = (metres: number): number => Math.ceil(metres / STEP_M) * STEP_M;
