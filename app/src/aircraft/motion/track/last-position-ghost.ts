import { Group, type Material, MathUtils, Mesh, type MeshStandardMaterial, type Object3D } from 'three';
import { cloneWithShaderPatch } from '../../../scene/blocks/geometry/shader-patch';
import { type AircraftPose, copyAircraftPose, createAircraftPose } from '../aircraft-pose';
import { isNumber, yawOfHeading } from '../motion-units';
import type { ObservedAircraft } from './observed-aircraft';

const GHOST_OPACITY = 0.35;

// ── The pose of an aircraft that is no longer reported ──

/** Keeps the last drawn pose when a modelled motion ends. `time` is on the page clock, in seconds. */
export function rememberLastPosition(aircraft: ObservedAircraft, time: number): void {
  if (aircraft.renderState) aircraft.lastPositionPose = freezePose(aircraft.renderState, aircraft.observed_at);
  aircraft.continuationEndedAt = time;
}

export function clearLastPosition(aircraft: Pick<ObservedAircraft, 'lastPositionPose' | 'continuationEndedAt'>): void {
  aircraft.lastPositionPose = undefined;
  aircraft.continuationEndedAt = undefined;
}

/**
 * Returns where an aircraft without reports stays: at its last drawn position, or at the reported one if it was never
 * drawn.
 */
export function lastPositionPoseOf(aircraft: ObservedAircraft, bearing: number): AircraftPose {
  aircraft.lastPositionPose ??= aircraft.renderState
    ? freezePose(aircraft.renderState, aircraft.observed_at)
    : reportedPose(aircraft, bearing);
  return aircraft.lastPositionPose;
}

function ghostPose(pose: AircraftPose): AircraftPose {
  const { predicted, modelLanding, modelTakeoff, inferredGround, inferredArrival } = pose;
  return Object.assign(copyAircraftPose(pose), {
    speed: 0,
    waiting: true,
    lastObserved: true,
    positionEstimated: Boolean(predicted || modelLanding || modelTakeoff || inferredGround || inferredArrival),
    predicted: false,
    modelLanding: false,
    modelTakeoff: false,
    inferredGround: false,
    inferredArrival: false,
    runwayTransition: false,
  });
}

const freezePose = (pose: AircraftPose, time: number): AircraftPose => Object.assign(ghostPose(pose), { time });

function reportedPose(aircraft: ObservedAircraft, bearing: number): AircraftPose {
  const { position, heading, track, on_ground, observed_at } = aircraft;
  const course = heading ?? track;
  return Object.assign(createAircraftPose(), {
    position: [...position],
    yaw: isNumber(course) ? yawOfHeading(course, bearing) : null,
    ground: on_ground === true,
    time: observed_at,
    lastObserved: true,
  });
}

// ── The translucent model ──

type Ghost = {
  materials: ({ material: Material } & Pick<Material, 'opacity' | 'transparent' | 'depthWrite' | 'forceSinglePass'>)[];
  meshes: { mesh: Mesh; castShadow: boolean }[];
};
const ghosts = new WeakMap<Object3D, Ghost>();

/** A single pass, because separate ones for back and front would need two more shader programs each. */
const TRANSLUCENT = { transparent: true, depthWrite: false, forceSinglePass: true };

/**
 * Makes a model translucent while its aircraft has no reports, and restores it afterwards. Called every frame;
 * `opacity` fades the model out. The model must have its own materials, because otherwise other models would fade with
 * it.
 */
export function setLastPositionGhost(object: Object3D, lost: boolean, opacity = 1): void {
  object.userData.visualLastPosition = lost;
  let ghost = ghosts.get(object);
  if (!lost) {
    if (!ghost) return;
    restore(ghost);
    ghosts.delete(object);
    return;
  }
  if (!ghost) {
    ghost = makeTranslucent(object);
    ghosts.set(object, ghost);
  }
  const share = GHOST_OPACITY * MathUtils.clamp(opacity, 0, 1);
  for (const saved of ghost.materials) saved.material.opacity = saved.opacity * share;
}

function makeTranslucent(object: Object3D): Ghost {
  const ghost: Ghost = { materials: [], meshes: [] };
  const seen = new Set<Material>();
  object.traverse((part) => {
    const mesh = part as Mesh;
    if (!mesh.isMesh || mesh === object.userData.positionMarker) return;
    ghost.meshes.push({ mesh, castShadow: mesh.castShadow });
    mesh.castShadow = false;
    for (const material of [mesh.material].flat()) {
      if (seen.has(material)) continue;
      seen.add(material);
      const { opacity, transparent, depthWrite, forceSinglePass } = material;
      ghost.materials.push({ material, opacity, transparent, depthWrite, forceSinglePass });
      Object.assign(material, TRANSLUCENT, { needsUpdate: true });
    }
  });
  return ghost;
}

function restore({ materials, meshes }: Ghost): void {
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
