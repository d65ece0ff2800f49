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
  /** Measures distances in plan from `focus`, not from the camera, if the profile has a distance for surroundings. */
  surroundings?: boolean;
  /** Whether to hide context buildings and roadside objects at shorter distances while the camera is low and near. */
  trimCloseContext?(): boolean;
  terrainHeight?: GroundHeight;
};
export type DistanceCulling = ReturnType<typeof createDistanceCulling>;

/**
 * `box` is used for `seenWithin` and `seenBeyond`: road markings are flat and kilometres long, so that their sphere
 * would nearly always contain the camera.
 */
type Entry = { mesh: Object3D; flags: DistanceFlags; sphere: Sphere; box: Box3; hidden: boolean };

const USUAL_INTERVAL_MS = 100;
/** A visible mesh is hidden only 10 % beyond its limit, so that it does not flicker. */
const LINGER = 0.1;
const NEAR_FACTOR = 1.35;
/**
 * The shorter distances apply fully up to `full`, and no longer from `none`. Compared with the camera's height above
 * the ground or its distance from the focus, whichever is larger.
 */
const THINNING_M = { full: 650, none: 1550 };
const CLOSE_CONTEXT_M = 1500;
const ROAD_FURNITURE_M = { low: 1900, high: 26_000 };

/**
 * Hides meshes that have `DistanceFlags` while they are too far away to matter. Leaves meshes alone that their builder
 * has hidden.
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
  const known = new Set<Object3D>();
  const entries: Entry[] = [];
  const view = createCameraChangeDetector({ camera, focus });
  const settings = createNumberWatch(6);
  let lastUpdate = -Infinity;

  /** Registers the meshes that were added since the last call. */
  function refresh(): void {
    root.updateWorldMatrix(true, true);
    root.traverse((object) => {
      const flags = object.userData as DistanceFlags;
      if (!('geometry' in object) || known.has(object)) return;
      if (!flags.maxDistance && !flags.qualityContext && !flags.closeContextRoad && !isBounded(flags)) return;
      const sphere = worldSphere(object as Mesh);
      if (!sphere) return;
      known.add(object);
      if (!object.visible && !flags.seenBeyond) return;
      entries.push({ mesh: object, flags, sphere, box: worldBox(object as Mesh), hidden: !object.visible });
    });
    lastUpdate = -Infinity;
    view.invalidate();
  }

  function update(now: number): void {
    const current = profile();
    const { detailScale, contextDistance, detailInterval, detailCulling, surroundingsDistance } = current;
    const thins = trimCloseContext() && detailCulling !== false && Boolean(contextDistance);
    settings.note(detailScale);
    settings.note(contextDistance ?? 0);
    settings.note(detailInterval ?? 0);
    settings.note(detailCulling === false ? 0 : 1);
    settings.note(surroundingsDistance ?? 0);
    settings.note(thins ? 1 : 0);
    const changed = settings.changed();
    if (!changed && now - lastUpdate < (detailInterval ?? USUAL_INTERVAL_MS)) return;
    lastUpdate = now;
    const moved = view.changed();
    if (changed || moved) cull(current, thins ? thinningAt() : 1);
  }

  /** Returns 0 while the camera is low and near, and 1 when all context is drawn up to its normal distance. */
  function thinningAt(): number {
    const { x, y, z } = camera.position;
    const away = Math.max(camera.position.distanceTo(focus), y - terrainHeight(x, z));
    return MathUtils.smoothstep(away, THINNING_M.full, THINNING_M.none);
  }

  function cull({ detailCulling, detailScale, contextDistance, surroundingsDistance }: RenderProfile, open: number) {
    const inPlan = surroundings && Boolean(surroundingsDistance);
    const near = camera.position.distanceTo(focus) * NEAR_FACTOR;
    const contextM = Math.max(contextDistance ?? 0, near);
    const buildingsM = MathUtils.lerp(Math.min(CLOSE_CONTEXT_M, contextM), contextM, open);
    const furnitureM = MathUtils.lerp(ROAD_FURNITURE_M.low, ROAD_FURNITURE_M.high, open ** 2);

    for (const entry of entries) {
      const { flags, sphere } = entry;
      const lingers = entry.hidden ? 1 : 1 + LINGER;
      if (isBounded(flags)) {
        const away = detailCulling === false ? 0 : entry.box.distanceToPoint(camera.position);
        if (isOutOfBounds(entry, away)) {
          setHidden(entry, true);
          continue;
        }
      }
      const always =
        detailCulling === false ||
        (flags.closeContextRoad && open === 1) ||
        (flags.qualityContext && !contextDistance) ||
        (!flags.maxDistance && !flags.qualityContext && !flags.closeContextRoad);
      if (always) {
        setHidden(entry, false);
        continue;
      }
      const seenM = flags.closeContextRoad
        ? furnitureM
        : flags.qualityContext
          ? buildingsM
          : flags.maxDistance! * detailScale;
      const limit = seenM * lingers + sphere.radius;
      const distance = inPlan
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
      known.clear();
    },
  };
}

function setHidden(entry: Entry, hidden: boolean): void {
  if (entry.hidden === hidden) return;
  entry.hidden = hidden;
  entry.mesh.visible = !hidden;
}

/**
 * A detailed object (`seenWithin`) and its distant replacement (`seenBeyond`) switch at the same distance, so that one
 * appears when the other disappears.
 */
function isOutOfBounds({ flags: { seenWithin, seenBeyond }, hidden }: Entry, away: number): boolean {
  return Boolean(
    (seenWithin && isBeyond(seenWithin, away, hidden)) || (seenBeyond && !isBeyond(seenBeyond, away, !hidden)),
  );
}

const isBeyond = (metres: number, away: number, wasBeyond: boolean): boolean =>
  away > metres * (wasBeyond ? 1 : 1 + LINGER);

const isBounded = ({ seenWithin, seenBeyond }: DistanceFlags): boolean => Boolean(seenWithin || seenBeyond);

function worldBox(mesh: Mesh): Box3 {
  const bounded = mesh instanceof InstancedMesh ? mesh : mesh.geometry;
  if (!bounded.boundingBox) bounded.computeBoundingBox();
  return new Box3().copy(bounded.boundingBox!).applyMatrix4(mesh.matrixWorld);
}

function worldSphere(mesh: Mesh): Sphere | undefined {
  // an InstancedMesh has bounds around all its instances
  const bounded = mesh instanceof InstancedMesh ? mesh : mesh.geometry;
  if (!bounded.boundingSphere) bounded.computeBoundingSphere();
  const sphere = bounded.boundingSphere;
  return sphere && sphere.radius >= 0 ? new Sphere().copy(sphere).applyMatrix4(mesh.matrixWorld) : undefined;
}
