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
  /** The orbit target. */
  focus: Vector3;
  profile(): RenderProfile;
  /** Measures in the plan from the focus, where the profile has a distance for surroundings. */
  surroundings?: boolean;
  /** Whether what lies around a low camera may be thinned. */
  trimCloseContext?(): boolean;
  terrainHeight?: GroundHeight;
};
export type DistanceCulling = ReturnType<typeof createDistanceCulling>;

/** A road's paint spans kilometres and lies flat: its box tells how near the camera is. */
type Entry = { mesh: Object3D; flags: DistanceFlags; sphere: Sphere; box: Box3; hidden: boolean };

const USUAL_INTERVAL_MS = 100;
/** A shown mesh stays for this much longer, so that none flickers at its limit. */
const LINGER = 0.1;
const NEAR_FACTOR = 1.35;
/** The thinning fades out while height above ground or distance to the target grows from one to the other. */
const THINNING_M = { full: 650, none: 1550 };
const CLOSE_CONTEXT_M = 1500;
const ROAD_FURNITURE_M = { low: 1900, high: 26_000 };

/** Hides flagged meshes that are too far away to matter. What its builder had hidden is left alone. */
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

  /** Takes in the meshes that were added since. */
  function refresh(): void {
    root.updateWorldMatrix(true, true);
    root.traverse((object) => {
      const flags = object.userData as DistanceFlags;
      if (!('geometry' in object) || known.has(object)) return;
      if (!flags.maxDistance && !flags.qualityContext && !flags.closeContextRoad && !isBounded(flags)) return;
      const sphere = worldSphere(object as Mesh);
      if (!sphere) return;
      known.add(object);
      if (!object.visible && !flags.minCameraDistance) return;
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

  /** 0: only what is close shows; 1: nothing is thinned. */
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

/** What stands in for something from afar comes just as the other goes, and the other way round. */
function isOutOfBounds({ flags: { maxCameraDistance, minCameraDistance }, hidden }: Entry, away: number): boolean {
  return Boolean(
    (maxCameraDistance && isBeyond(maxCameraDistance, away, hidden)) ||
      (minCameraDistance && !isBeyond(minCameraDistance, away, !hidden)),
  );
}

const isBeyond = (metres: number, away: number, wasBeyond: boolean): boolean =>
  away > metres * (wasBeyond ? 1 : 1 + LINGER);

const isBounded = ({ maxCameraDistance, minCameraDistance }: DistanceFlags): boolean =>
  Boolean(maxCameraDistance || minCameraDistance);

function worldBox(mesh: Mesh): Box3 {
  const bounded = mesh instanceof InstancedMesh ? mesh : mesh.geometry;
  if (!bounded.boundingBox) bounded.computeBoundingBox();
  return new Box3().copy(bounded.boundingBox!).applyMatrix4(mesh.matrixWorld);
}

function worldSphere(mesh: Mesh): Sphere | undefined {
  const bounded = mesh instanceof InstancedMesh ? mesh : mesh.geometry; // instances stand far from their one shape
  if (!bounded.boundingSphere) bounded.computeBoundingSphere();
  const sphere = bounded.boundingSphere;
  return sphere && sphere.radius >= 0 ? new Sphere().copy(sphere).applyMatrix4(mesh.matrixWorld) : undefined;
}
