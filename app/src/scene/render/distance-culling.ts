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
   * Whether objects are hidden by their horizontal distance from `focus` instead of their distance from the camera.
   * Applies only if the profile has a `surroundingsDistance`.
   */
  surroundings?: boolean;
  /**
   * Returns true if distant city buildings and roadside objects may be hidden while the camera is low and close to
   * `focus`.
   */
  trimCloseContext?(): boolean;
  terrainHeight?: GroundHeight;
};
export type DistanceCulling = ReturnType<typeof createDistanceCulling>;

/**
 * A mesh that is hidden by its distance. `minCameraDistance` and `maxCameraDistance` apply to its `box`, not to its
 * `sphere`: road markings are flat and kilometres long, so their sphere would nearly always contain the camera.
 */
type CullableMesh = { mesh: Object3D; flags: DistanceFlags; sphere: Sphere; box: Box3; isHidden: boolean };

const DEFAULT_INTERVAL_MS = 100;
/**
 * A mesh is hidden at this multiple of the distance at which it appears again. Otherwise it could flicker at its limit.
 */
const HYSTERESIS = 1.1;
/**
 * The city's mapped buildings are drawn at least this far, as a multiple of the distance from the camera to `focus`.
 */
const MIN_CONTEXT_FACTOR = 1.35;
/**
 * The surroundings are drawn less far while the camera is low, which means at most `low` metres from the ground and
 * from `focus`. From `high` metres on, the limits for a high camera apply. In between they change gradually.
 */
const CAMERA_DISTANCE_M = { low: 650, high: 1550 };
/** While the camera is low, the city's mapped buildings are drawn up to this distance, metres. */
const LOW_CAMERA_CONTEXT_M = 1500;
/** Roadside objects are drawn up to these distances while the camera is low and while it is high, metres. */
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
  surroundings: canMeasureFromFocus = false,
  trimCloseContext: allowsReducedViewRange = () => false,
  terrainHeight = () => 0,
}: DistanceCullingOptions) {
  const knownMeshes = new Set<Object3D>();
  const cullables: CullableMesh[] = [];
  const cameraChange = createCameraChangeDetector({ camera, focus });
  const profileWatch = createNumberWatch(6);
  let lastUpdate = -Infinity;

  /** Registers the meshes with `DistanceFlags` that were added since the last call. */
  function registerNewMeshes(): void {
    root.updateWorldMatrix(true, true);
    root.traverse((object) => {
      const flags = object.userData as DistanceFlags;
      if (!canBeHidden(flags) || !('geometry' in object) || knownMeshes.has(object)) return;
      const sphere = worldSphere(object as Mesh);
      if (!sphere) return;
      knownMeshes.add(object);
      // Meshes that are drawn only from afar start hidden. Other hidden meshes stay so.
      const isDrawnOnlyFromAfar = Boolean(flags.minCameraDistance);
      if (object.visible || isDrawnOnlyFromAfar) {
        cullables.push({ mesh: object, flags, sphere, box: worldBox(object as Mesh), isHidden: !object.visible });
      }
    });
    lastUpdate = -Infinity;
    cameraChange.invalidate();
  }

  function update(now: number): void {
    const currentProfile = profile();
    if (checkForChange(now, currentProfile)) cullMeshes(currentProfile);
  }

  /** Returns whether the profile has changed or, checked less often, whether the camera has moved. */
  function checkForChange(now: number, currentProfile: RenderProfile): boolean {
    const hasProfileChanged = checkForChangedProfile(currentProfile);
    const isCameraCheckDue = now - lastUpdate >= (currentProfile.detailInterval ?? DEFAULT_INTERVAL_MS);
    if (!hasProfileChanged && !isCameraCheckDue) return false;
    lastUpdate = now;
    const hasCameraMoved = cameraChange.changed();
    return hasProfileChanged || hasCameraMoved;
  }

  /** Returns whether a setting that affects how far objects are drawn has changed since the last call. */
  function checkForChangedProfile(currentProfile: RenderProfile): boolean {
    const { detailScale, contextDistance = 0, detailInterval = 0, surroundingsDistance = 0 } = currentProfile;
    profileWatch.compareWithPrevious(detailScale);
    profileWatch.compareWithPrevious(contextDistance);
    profileWatch.compareWithPrevious(detailInterval);
    profileWatch.compareWithPrevious(Number(currentProfile.detailCulling !== false));
    profileWatch.compareWithPrevious(surroundingsDistance);
    profileWatch.compareWithPrevious(Number(isViewRangeReducible(currentProfile)));
    return profileWatch.endRoundAndCheckForChange();
  }

  /** Whether the surroundings may be drawn less far while the camera is low. */
  const isViewRangeReducible = ({ detailCulling, contextDistance }: RenderProfile): boolean =>
    allowsReducedViewRange() && detailCulling !== false && Boolean(contextDistance);

  /** Returns how far the surroundings are drawn, from 0 (shortest range, for a low camera) to 1 (full range). */
  function getViewRangeShare(currentProfile: RenderProfile): number {
    if (!isViewRangeReducible(currentProfile)) return 1;
    const { x, y, z } = camera.position;
    const distance = Math.max(camera.position.distanceTo(focus), y - terrainHeight(x, z));
    return MathUtils.smoothstep(distance, CAMERA_DISTANCE_M.low, CAMERA_DISTANCE_M.high);
  }

  function cullMeshes(currentProfile: RenderProfile): void {
    const { detailCulling, detailScale, contextDistance, surroundingsDistance } = currentProfile;
    const viewRangeShare = getViewRangeShare(currentProfile);
    const isCulling = detailCulling !== false;
    const measuresFromFocus = canMeasureFromFocus && Boolean(surroundingsDistance);
    const minContextM = camera.position.distanceTo(focus) * MIN_CONTEXT_FACTOR;
    const contextM = Math.max(contextDistance ?? 0, minContextM);
    const maxBuildingM = MathUtils.lerp(Math.min(LOW_CAMERA_CONTEXT_M, contextM), contextM, viewRangeShare);
    const maxRoadsideM = MathUtils.lerp(ROADSIDE_M.low, ROADSIDE_M.high, viewRangeShare ** 2);

    const maxDistanceOf = ({
      closeContextRoad: isRoadsideObject,
      qualityContext: isContextBuilding,
      maxDistance,
    }: DistanceFlags): number => {
      if (isRoadsideObject) return viewRangeShare < 1 ? maxRoadsideM : Infinity;
      if (isContextBuilding) return contextDistance ? maxBuildingM : Infinity;
      return maxDistance ? maxDistance * detailScale : Infinity;
    };
    const distanceTo = (centre: Vector3): number =>
      measuresFromFocus ? Math.hypot(centre.x - focus.x, centre.z - focus.z) : camera.position.distanceTo(centre);

    const isTooFarAway = ({ flags, sphere, isHidden }: CullableMesh): boolean => {
      const maxDistance = maxDistanceOf(flags);
      if (maxDistance === Infinity) return false;
      return distanceTo(sphere.center) > maxDistance * (isHidden ? 1 : HYSTERESIS) + sphere.radius;
    };

    for (const cullable of cullables) {
      // Without culling, the distance counts as 0, so that detailed meshes are drawn instead of their simple
      // replacements.
      const cameraDistance =
        isCulling && hasVisibleRange(cullable.flags) ? cullable.box.distanceToPoint(camera.position) : 0;
      setHidden(cullable, isOutsideVisibleRange(cullable, cameraDistance) || (isCulling && isTooFarAway(cullable)));
    }
  }

  registerNewMeshes();
  return {
    refresh: registerNewMeshes,
    update,
    dispose(): void {
      for (const cullable of cullables) setHidden(cullable, false);
      cullables.length = 0;
      knownMeshes.clear();
    },
  };
}

function setHidden(cullable: CullableMesh, hidden: boolean): void {
  if (cullable.isHidden === hidden) return;
  cullable.isHidden = hidden;
  cullable.mesh.visible = !hidden;
}

/**
 * Whether the camera is too far away for a detailed mesh (`maxCameraDistance`), or too near for its simple replacement
 * (`minCameraDistance`). Both switch at the same distance, so that one appears when the other disappears.
 */
function isOutsideVisibleRange({ flags, isHidden }: CullableMesh, cameraDistance: number): boolean {
  const { maxCameraDistance, minCameraDistance } = flags;
  const isTooFar = maxCameraDistance && cameraDistance > maxCameraDistance * (isHidden ? 1 : HYSTERESIS);
  const isTooNear = minCameraDistance && cameraDistance <= minCameraDistance * (isHidden ? HYSTERESIS : 1);
  return Boolean(isTooFar || isTooNear);
}

function canBeHidden(flags: DistanceFlags): boolean {
  const { maxDistance, qualityContext: isContextBuilding, closeContextRoad: isRoadsideObject } = flags;
  return Boolean(maxDistance || isContextBuilding || isRoadsideObject) || hasVisibleRange(flags);
}

/** Whether the mesh is drawn only while the camera is near enough, or far enough away. */
const hasVisibleRange = ({ maxCameraDistance, minCameraDistance }: DistanceFlags): boolean =>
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
