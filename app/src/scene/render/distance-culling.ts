import {
  Box3,
  InstancedMesh,
  MathUtils,
  type Mesh,
  type Object3D,
  type PerspectiveCamera,
  Sphere,
  type Vector3,
} from 'three';
import { createCameraChangeDetector } from '../camera/change';
import type { DistanceFlags } from '../contracts/drawing';
import type { RenderProfile } from '../contracts/render-profile';
import type { GroundHeight } from '../contracts/scene-model';
import { createNumberWatch } from '../frame/number-watch';

export type DistanceCullingOptions = {
  root: Object3D;
  camera: PerspectiveCamera;
  /** The point that the camera orbits. */
  focus: Vector3;
  profile(): RenderProfile;
  /**
   * Measures distances in plan from `focus`, instead of from the camera, if the profile has a `surroundingsDistance`.
   */
  surroundings?: boolean;
  /**
   * Whether to draw context buildings and roadside objects only nearby while the camera is low and close to `focus`.
   */
  trimCloseContext?(): boolean;
  terrainHeight?: GroundHeight;
};
export type DistanceCulling = ReturnType<typeof createDistanceCulling>;

/**
 * A mesh that is hidden by its distance. `minCameraDistance` and `maxCameraDistance` apply to its `box`, not to its
 * `sphere`: road markings are flat and kilometres long, so their sphere would nearly always contain the camera.
 */
type Entry = { mesh: Object3D; flags: DistanceFlags; sphere: Sphere; box: Box3; isHidden: boolean };

const DEFAULT_INTERVAL_MS = 100;
/**
 * A visible mesh is hidden only when it is farther away than its limit by this share. Otherwise it could flicker at the
 * limit.
 */
const HYSTERESIS = 0.1;
/** Context buildings are always drawn up to this multiple of the camera's distance from `focus`. */
const MIN_CONTEXT_FACTOR = 1.35;
/**
 * With `trimCloseContext`, how far the camera must be from the ground or from `focus`, whichever is larger: up to
 * `full`, context is drawn only nearby, and from `none` on at its normal distances.
 */
const CONTEXT_TRIM_M = { full: 650, none: 1550 };
/** Maximum distance of context buildings while the camera is low, metres. */
const LOW_CAMERA_CONTEXT_M = 1500;
/** Maximum distance of roadside objects while the camera is low and while it is high, metres. */
const ROADSIDE_M = { low: 1900, high: 26_000 };

/**
 * Hides meshes that have `DistanceFlags` while they are too far away to matter. Meshes that their builder has hidden
 * stay hidden.
 */
export function createDistanceCulling({
  root,
  camera,
  focus,
  profile,
  surroundings = false,
  trimCloseContext = () => false,
  terrainHeight = () => 0,
}: DistanceCullingOptions) {
  const knownMeshes = new Set<Object3D>();
  const entries: Entry[] = [];
  const cameraChange = createCameraChangeDetector({ camera, focus });
  const profileChange = createNumberWatch(6);
  let lastUpdate = -Infinity;

  /** Finds the meshes with `DistanceFlags` that were added since the last call. */
  function refresh(): void {
    root.updateWorldMatrix(true, true);
    root.traverse((object) => {
      const flags = object.userData as DistanceFlags;
      if (!('geometry' in object) || knownMeshes.has(object)) return;
      if (!flags.maxDistance && !flags.qualityContext && !flags.closeContextRoad && !hasCameraLimits(flags)) return;
      const sphere = worldSphere(object as Mesh);
      if (!sphere) return;
      knownMeshes.add(object);
      if (!object.visible && !flags.minCameraDistance) return;
      entries.push({ mesh: object, flags, sphere, box: worldBox(object as Mesh), isHidden: !object.visible });
    });
    lastUpdate = -Infinity;
    cameraChange.invalidate();
  }

  function update(now: number): void {
    const currentProfile = profile();
    const { detailScale, contextDistance, detailInterval, detailCulling, surroundingsDistance } = currentProfile;
    const trimsContext = trimCloseContext() && detailCulling !== false && Boolean(contextDistance);
    profileChange.note(detailScale);
    profileChange.note(contextDistance ?? 0);
    profileChange.note(detailInterval ?? 0);
    profileChange.note(detailCulling === false ? 0 : 1);
    profileChange.note(surroundingsDistance ?? 0);
    profileChange.note(trimsContext ? 1 : 0);
    const hasProfileChanged = profileChange.changed();
    if (!hasProfileChanged && now - lastUpdate < (detailInterval ?? DEFAULT_INTERVAL_MS)) return;
    lastUpdate = now;
    const hasCameraMoved = cameraChange.changed();
    if (hasProfileChanged || hasCameraMoved) cullMeshes(currentProfile, trimsContext ? computeContextReach() : 1);
  }

  /** Returns 0 while the camera is low and near `focus`, and 1 when context is drawn at its normal distances. */
  function computeContextReach(): number {
    const { x, y, z } = camera.position;
    const distance = Math.max(camera.position.distanceTo(focus), y - terrainHeight(x, z));
    return MathUtils.smoothstep(distance, CONTEXT_TRIM_M.full, CONTEXT_TRIM_M.none);
  }

  function cullMeshes(
    { detailCulling, detailScale, contextDistance, surroundingsDistance }: RenderProfile,
    contextReach: number,
  ) {
    const measuresInPlan = surroundings && Boolean(surroundingsDistance);
    const minContextM = camera.position.distanceTo(focus) * MIN_CONTEXT_FACTOR;
    const contextM = Math.max(contextDistance ?? 0, minContextM);
    const buildingsM = MathUtils.lerp(Math.min(LOW_CAMERA_CONTEXT_M, contextM), contextM, contextReach);
    const furnitureM = MathUtils.lerp(ROADSIDE_M.low, ROADSIDE_M.high, contextReach ** 2);

    for (const entry of entries) {
      const { flags, sphere } = entry;
      const hysteresis = entry.isHidden ? 1 : 1 + HYSTERESIS;
      if (hasCameraLimits(flags)) {
        const cameraDistance = detailCulling === false ? 0 : entry.box.distanceToPoint(camera.position);
        if (isOutsideCameraLimits(entry, cameraDistance)) {
          setHidden(entry, true);
          continue;
        }
      }
      const isAlwaysVisible =
        detailCulling === false ||
        (flags.closeContextRoad && contextReach === 1) ||
        (flags.qualityContext && !contextDistance) ||
        (!flags.maxDistance && !flags.qualityContext && !flags.closeContextRoad);
      if (isAlwaysVisible) {
        setHidden(entry, false);
        continue;
      }
      const maxDistanceM = flags.closeContextRoad
        ? furnitureM
        : flags.qualityContext
          ? buildingsM
          : flags.maxDistance! * detailScale;
      const limit = maxDistanceM * hysteresis + sphere.radius;
      const distance = measuresInPlan
        ? Math.hypot(sphere.center.x - focus.x, sphere.center.z - focus.z)
        : camera.position.distanceTo(sphere.center);
      setHidden(entry, distance > limit);
    }
  }

  refresh();
  return {
    refresh,
    update,
    dispose(): void {
      for (const entry of entries) setHidden(entry, false);
      entries.length = 0;
      knownMeshes.clear();
    },
  };
}

function setHidden(entry: Entry, hidden: boolean): void {
  if (entry.isHidden === hidden) return;
  entry.isHidden = hidden;
  entry.mesh.visible = !hidden;
}

/**
 * Whether the camera is too far away for a detailed mesh (`maxCameraDistance`), or too near for its simple replacement
 * (`minCameraDistance`). Both switch at the same distance, so that one appears when the other disappears.
 */
function isOutsideCameraLimits(
  { flags: { maxCameraDistance, minCameraDistance }, isHidden }: Entry,
  cameraDistance: number,
): boolean {
  return Boolean(
    (maxCameraDistance && isBeyond(maxCameraDistance, cameraDistance, isHidden)) ||
      (minCameraDistance && !isBeyond(minCameraDistance, cameraDistance, !isHidden)),
  );
}

const isBeyond = (limit: number, distance: number, wasBeyond: boolean): boolean =>
  distance > limit * (wasBeyond ? 1 : 1 + HYSTERESIS);

const hasCameraLimits = ({ maxCameraDistance, minCameraDistance }: DistanceFlags): boolean =>
  Boolean(maxCameraDistance || minCameraDistance);

function worldBox(mesh: Mesh): Box3 {
  const boundsOwner = mesh instanceof InstancedMesh ? mesh : mesh.geometry;
  if (!boundsOwner.boundingBox) boundsOwner.computeBoundingBox();
  return new Box3().copy(boundsOwner.boundingBox!).applyMatrix4(mesh.matrixWorld);
}

function worldSphere(mesh: Mesh): Sphere | undefined {
  // The bounds of an InstancedMesh enclose all its instances, those of its geometry only a single one.
  const boundsOwner = mesh instanceof InstancedMesh ? mesh : mesh.geometry;
  if (!boundsOwner.boundingSphere) boundsOwner.computeBoundingSphere();
  const sphere = boundsOwner.boundingSphere;
  return sphere && sphere.radius >= 0 ? new Sphere().copy(sphere).applyMatrix4(mesh.matrixWorld) : undefined;
}
