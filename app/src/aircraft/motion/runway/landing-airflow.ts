import { type Camera, Group, type Object3D, Vector3 } from 'three';
import { POSE_GROUND_Y } from '../aircraft-pose';
import { KMH_PER_MPS } from '../motion-units';
import type { ObservedAircraft } from '../track/observed-aircraft';
import { isGoAroundActive } from './go-around';
import { createTyreSmoke, createTyreSmokeMaterial, type TyreSmoke } from './tyre-smoke';
import { createTrailMaterial, createWingTipTrail, type WingTipTrail } from './wing-tip-trail';

export type LandingAirflow = {
  root: Object3D;
  update(
    aircraft: Iterable<ObservedAircraft>,
    dt: number,
    options?: { lost?(aircraft: ObservedAircraft): boolean; night?: boolean },
  ): void;
  dispose(): void;
  readonly activeCount: number;
};

type Quality = { aircraft: number; trails: boolean; perGear: number };
const QUALITIES: Readonly<Record<string, Quality>> = {
  low: { aircraft: 1, trails: false, perGear: 24 },
  medium: { aircraft: 3, trails: true, perGear: 48 },
  high: { aircraft: 6, trails: true, perGear: 72 },
};
const HIGH = QUALITIES['high']!;

const MAX_STEP_S = 0.5;
const MAX_VISIBLE_M = { trails: 2400, smoke: 4000 };
const TRAIL_SPEED_KMH = 90;
const TRAIL_HEIGHT_M = 180;
const TRAIL_PHASES: readonly unknown[] = ['approach', 'flare', 'nose-lowering'];
/**
 * Trails begin again after `silenceS` without reports, or after a jump: a movement in one frame of more than `jumpM`,
 * and of more than the aircraft covers in `jumpS`.
 */
const BREAK = { silenceS: 60, jumpM: 80, jumpS: 0.4 };

/** Whether the aircraft is drawn at an observed position and is not going around. */
function canHaveLandingEffects(aircraft: ObservedAircraft, isSignalLost: boolean): boolean {
  const { object, renderState: lastDrawn } = aircraft;
  const isVisible = object?.visible === true && !object.userData.modelOccluded;
  const isHeldAtLastReport = lastDrawn?.lastObserved === true;
  const isReported = lastDrawn !== undefined && !isHeldAtLastReport && !isSignalLost;
  return isVisible && isReported && !isGoAroundActive(aircraft);
}

/** Whether an aircraft leaves trails behind its wing tips. `distance` is that from the camera, in metres. */
export function showsLandingAirflow(
  aircraft: ObservedAircraft,
  { lost = false, distance = 0 }: { lost?: boolean; distance?: number } = {},
): boolean {
  return canHaveLandingEffects(aircraft, lost) && hasWingTipTrails(aircraft, distance);
}

function hasWingTipTrails({ renderState: pose }: ObservedAircraft, cameraDistanceM: number): boolean {
  if (!pose || cameraDistanceM >= MAX_VISIBLE_M.trails) return false;
  // A simulated landing has trails, because it continues an observed approach. Simulated taxiing has none.
  const isTaxiingSimulated = pose.inferredGround || (pose.inferredArrival && !pose.modelLanding);
  const isLowAndFast = pose.speed > TRAIL_SPEED_KMH && pose.position[1] - POSE_GROUND_Y < TRAIL_HEIGHT_M;
  return !isTaxiingSimulated && isLowAndFast && TRAIL_PHASES.includes(pose.attitudePhase);
}

/**
 * Whether the tyres smoke. They do not if the aircraft is only assumed to be on the ground, without a reported or
 * simulated touchdown.
 */
function hasTyreSmoke(
  { renderState: pose }: ObservedAircraft,
  cameraDistanceM: number,
  isAlreadySmoking: boolean,
): boolean {
  if (!pose?.ground || pose.inferredGround || cameraDistanceM >= MAX_VISIBLE_M.smoke) return false;
  if (!pose.touchdown && !isAlreadySmoking) return false;
  const { inferredArrival: isArrivalSimulated } = pose;
  if (!isArrivalSimulated) return true;
  const isTouchdownSimulated = pose.modelLanding && pose.touchdownEstimated;
  return Boolean(pose.touchdownVerified || isTouchdownSimulated);
}

type LandingEffects = {
  id: string;
  group: Group;
  trails: readonly [left: WingTipTrail, right: WingTipTrail];
  smoke: TyreSmoke;
  hasSmoke: boolean;
  position: Vector3;
  source: unknown;
  observedAt: number;
  /** Time of the touchdown for which smoke was added. */
  smokeTouchdownAt: unknown;
  /** Number of the frame in which the effects were last drawn. */
  lastShownFrame: number;
};

/**
 * Shows the air around the nearest landing aircraft: trails behind the wing tips, and smoke where the tyres touch down.
 */
export function createLandingAirflow({ group, camera }: { group: Object3D; camera: Camera }): LandingAirflow {
  const root = new Group();
  root.name = 'Landing airflow · visual illustration';
  root.userData['visualOnly'] = true;
  group.add(root);
  const trailMaterial = createTrailMaterial();
  const smokeMaterial = createTyreSmokeMaterial();
  // An invisible cloud, so that the shader program is compiled before the first aircraft lands.
  root.add(createTyreSmoke(smokeMaterial).cloud);
  const effectsById = new Map<string, LandingEffects>();
  let clock = 0;
  let frameNumber = 0;

  // The aircraft that are nearest to the camera in the current frame. The lists are reused in each frame.
  const chosen: ObservedAircraft[] = [];
  const distances: number[] = [];
  let chosenCount = 0;
  const tip = new Vector3();

  function addEffects(id: string): LandingEffects {
    const trails = [createWingTipTrail(-1, trailMaterial), createWingTipTrail(1, trailMaterial)] as const;
    const smoke = createTyreSmoke(smokeMaterial);
    const parts = new Group();
    parts.name = `Landing airflow ${id}`;
    parts.add(trails[0].ribbon, trails[1].ribbon, smoke.cloud);
    root.add(parts);
    const effects: LandingEffects = {
      id,
      group: parts,
      trails,
      smoke,
      hasSmoke: false,
      position: new Vector3(),
      source: undefined,
      observedAt: Number.NaN,
      smokeTouchdownAt: undefined,
      lastShownFrame: frameNumber,
    };
    effectsById.set(id, effects);
    return effects;
  }

  function removeEffects({ id, group: parts, trails, smoke }: LandingEffects): void {
    parts.removeFromParent();
    for (const trail of trails) trail.dispose();
    smoke.dispose();
    effectsById.delete(id);
  }

  /** Inserts an aircraft into the list of the nearest, which is sorted by distance. */
  function insertByDistance(aircraft: ObservedAircraft, distance: number, max: number): void {
    let index = chosenCount;
    while (index > 0 && distances[index - 1]! > distance) index -= 1;
    if (index >= max) return;
    chosenCount = Math.min(chosenCount + 1, max);
    for (let slot = chosenCount - 1; slot > index; slot -= 1) {
      chosen[slot] = chosen[slot - 1]!;
      distances[slot] = distances[slot - 1]!;
    }
    chosen[index] = aircraft;
    distances[index] = distance;
  }

  /** Clears the effects if the aircraft has not moved here continuously. */
  function clearAfterJump(
    effects: LandingEffects,
    { source, observed_at, object, renderState }: ObservedAircraft,
  ): void {
    const { position } = object!;
    const maxMovementM = Math.max(BREAK.jumpM, (BREAK.jumpS * renderState!.speed) / KMH_PER_MPS);
    const hasJumped =
      source !== effects.source ||
      observed_at - effects.observedAt >= BREAK.silenceS ||
      position.distanceTo(effects.position) > maxMovementM;
    if (hasJumped) {
      for (const trail of effects.trails) trail.clear();
      effects.smoke.clear();
    }
    effects.source = source;
    effects.observedAt = observed_at;
    effects.position.copy(position);
  }

  function draw(aircraft: ObservedAircraft, { trails, perGear }: Quality, night: boolean): void {
    const effects = effectsById.get(aircraft.id) ?? addEffects(aircraft.id);
    effects.lastShownFrame = frameNumber;
    clearAfterJump(effects, aircraft);
    const model = aircraft.object!;
    const pose = aircraft.renderState!;
    const yaw = pose.yaw ?? 0;
    model.updateWorldMatrix(true, false);

    for (let side = 0; side < 2; side += 1) {
      const trail = effects.trails[side]!;
      if (!trails) {
        trail.clear();
        continue;
      }
      if (!pose.ground) {
        tip.fromArray(model.userData.wingTips[side]!).applyMatrix4(model.matrixWorld);
        trail.emit(tip.x, tip.y, tip.z, clock);
      }
      trail.draw(clock, yaw, night);
    }
    if (pose.touchdown && pose.touchdownAt !== effects.smokeTouchdownAt) {
      effects.smokeTouchdownAt = pose.touchdownAt;
      effects.smoke.burst(model, { perGear, time: clock, yaw, speed: pose.speed / KMH_PER_MPS });
    }
    effects.hasSmoke = effects.smoke.update(clock);
  }

  return {
    root,
    update(aircraft, dt, { lost, night = false } = {}) {
      clock += Math.min(MAX_STEP_S, Math.max(0, dt));
      frameNumber += 1;
      root.visible = group.visible;
      smokeMaterial.update(clock, night);
      const quality = QUALITIES[group.userData['effectQuality']] ?? HIGH;

      chosenCount = 0;
      for (const candidate of aircraft) {
        if (!canHaveLandingEffects(candidate, lost?.(candidate) ?? false)) continue;
        const distance = candidate.object!.position.distanceTo(camera.position);
        const isShown =
          hasWingTipTrails(candidate, distance) ||
          hasTyreSmoke(candidate, distance, effectsById.get(candidate.id)?.hasSmoke ?? false);
        if (isShown) insertByDistance(candidate, distance, quality.aircraft);
      }
      for (let slot = 0; slot < chosenCount; slot += 1) draw(chosen[slot]!, quality, night);
      for (const effects of effectsById.values()) if (effects.lastShownFrame !== frameNumber) removeEffects(effects);
    },
    dispose() {
      for (const effects of effectsById.values()) removeEffects(effects);
      trailMaterial.dispose();
      smokeMaterial.material.dispose();
      root.removeFromParent();
    },
    get activeCount() {
      return effectsById.size;
    },
  };
}
