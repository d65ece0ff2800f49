import { Group, type Material, MathUtils, Mesh, type MeshStandardMaterial, type Object3D } from 'three';
import { cloneWithShaderPatch } from '../../../scene/blocks/geometry/shader-patch';
import { type AircraftPose, copyAircraftPose, createAircraftPose } from '../aircraft-pose';
import { isNumber, yawOfHeading } from '../motion-units';
import type { ObservedAircraft } from './observed-aircraft';

const GHOST_OPACITY = 0.35;

// ── The pose of an aircraft that is no longer reported ──

/**
 * Keeps the last drawn pose when the simulated movement of an aircraft ends. `time` is in seconds of the server's
 * clock.
 */
export function rememberLastPosition(aircraft: ObservedAircraft, time: number): void {
  if (aircraft.renderState) aircraft.lastPositionPose = ghostPose(aircraft.renderState, aircraft.observed_at);
  aircraft.continuationEndedAt = time;
}

export function clearLastPosition(aircraft: Pick<ObservedAircraft, 'lastPositionPose' | 'continuationEndedAt'>): void {
  aircraft.lastPositionPose = undefined;
  aircraft.continuationEndedAt = undefined;
}

/**
 * Returns the pose in which an aircraft stays after its reports have ended: the one drawn last, or the one reported
 * last if it was never drawn.
 */
export function lastPositionPoseOf(aircraft: ObservedAircraft, sceneBearing: number): AircraftPose {
  aircraft.lastPositionPose ??= aircraft.renderState
    ? ghostPose(aircraft.renderState, aircraft.observed_at)
    : reportedPose(aircraft, sceneBearing);
  return aircraft.lastPositionPose;
}

/** Copies a pose for an aircraft that no longer moves. */
function ghostPose(pose: AircraftPose, time: number): AircraftPose {
  const { predicted, modelLanding, modelTakeoff, inferredGround, inferredArrival } = pose;
  const wasSimulated = modelLanding || modelTakeoff || inferredGround || inferredArrival;
  return Object.assign(copyAircraftPose(pose), {
    time,
    speed: 0,
    waiting: true,
    lastObserved: true,
    positionEstimated: Boolean(predicted || wasSimulated),
    predicted: false,
    modelLanding: false,
    modelTakeoff: false,
    inferredGround: false,
    inferredArrival: false,
    runwayTransition: false,
  });
}

function reportedPose(aircraft: ObservedAircraft, sceneBearing: number): AircraftPose {
  const { position, heading, track, on_ground, observed_at } = aircraft;
  const course = heading ?? track;
  return Object.assign(createAircraftPose(), {
    position: [...position],
    yaw: isNumber(course) ? yawOfHeading(course, sceneBearing) : null,
    ground: on_ground === true,
    time: observed_at,
    lastObserved: true,
  });
}

// ── The translucent model ──

type OriginalLook = {
  materials: ({ material: Material } & Pick<Material, 'opacity' | 'transparent' | 'depthWrite' | 'forceSinglePass'>)[];
  meshes: { mesh: Mesh; castShadow: boolean }[];
};
const originalLooks = new WeakMap<Object3D, OriginalLook>();

/**
 * Without `forceSinglePass`, back and front are drawn separately, which takes two more shader programs per material.
 */
const TRANSLUCENT = { transparent: true, depthWrite: false, forceSinglePass: true };

/**
 * Makes a model translucent while its aircraft has no reports, and restores it afterwards. Called every frame;
 * `opacity` fades the model out. The model must have its own materials, because otherwise other models would fade with
 * it.
 */
export function setLastPositionGhost(object: Object3D, isTranslucent: boolean, opacity = 1): void {
  object.userData.visualLastPosition = isTranslucent;
  if (!isTranslucent) {
    restoreOriginalLook(object);
    return;
  }
  const { materials } = originalLooks.get(object) ?? makeTranslucent(object);
  const share = GHOST_OPACITY * MathUtils.clamp(opacity, 0, 1);
  for (const original of materials) original.material.opacity = original.opacity * share;
}

/** Returns the original look, which is also stored for `restoreOriginalLook`. */
function makeTranslucent(object: Object3D): OriginalLook {
  const originalLook: OriginalLook = { materials: [], meshes: [] };
  originalLooks.set(object, originalLook);
  const seen = new Set<Material>();
  object.traverse((part) => {
    const mesh = part as Mesh;
    if (!mesh.isMesh || mesh === object.userData.positionMarker) return;
    originalLook.meshes.push({ mesh, castShadow: mesh.castShadow });
    mesh.castShadow = false;
    for (const material of [mesh.material].flat()) {
      if (seen.has(material)) continue;
      seen.add(material);
      const { opacity, transparent, depthWrite, forceSinglePass } = material;
      originalLook.materials.push({ material, opacity, transparent, depthWrite, forceSinglePass });
      Object.assign(material, TRANSLUCENT, { needsUpdate: true });
    }
  });
  return originalLook;
}

function restoreOriginalLook(object: Object3D): void {
  const originalLook = originalLooks.get(object);
  if (!originalLook) return;
  originalLooks.delete(object);
  const { materials, meshes } = originalLook;
  for (const { material, ...look } of materials) Object.assign(material, look, { needsUpdate: true });
  for (const { mesh, castShadow } of meshes) mesh.castShadow = castShadow;
}

/**
 * Creates a hidden mesh for each kind of material that the models have when they are translucent, so that their shader
 * programs can be compiled ahead.
 */
export function createShaderWarmUpMeshes(models: Object3D): Group {
  const meshesByMaterialKind = new Map<string, Mesh>();
  models.traverse((part) => {
    const { isMesh, geometry, material } = part as Mesh;
    if (!isMesh) return;
    for (const original of [material].flat()) {
      const { type, side, vertexColors, map } = original as MeshStandardMaterial;
      const materialKind = [type, side, vertexColors, !map, original.customProgramCacheKey()].join();
      if (meshesByMaterialKind.has(materialKind)) continue;
      const translucentMaterial = Object.assign(cloneWithShaderPatch(original), TRANSLUCENT);
      meshesByMaterialKind.set(materialKind, new Mesh(geometry, translucentMaterial));
    }
  });
  const hiddenMeshes = new Group().add(...meshesByMaterialKind.values());
  hiddenMeshes.visible = false;
  return hiddenMeshes;
}
