import { type Camera, Group, MathUtils, type Object3D, SpotLight, Vector3 } from 'three';
import { isShown } from '../../contracts/drawing';
import type { SceneModel } from '../../contracts/scene-model';
import type { ApronFloodlightPool } from './apron-floodlight-pools';

export type FloodlightSource = {
  /** Carries the pool; the pool is measured in its frame. */
  node: Object3D;
  index: number;
  pool: ApronFloodlightPool;
};
export type FloodlightSlot = { light: SpotLight; source: FloodlightSource | null };

export type ApronFloodlights = {
  root: Group;
  slots: readonly FloodlightSlot[];
  sources: readonly FloodlightSource[];
  update(dt: number, light?: { night?: boolean; enabled?: boolean }): void;
  dispose(): void;
};

const MAX_SPOTS = 6;
const SPOT = { color: 0xffedcf, intensity: 6000, distance: 240, angle: 1.03, penumbra: 0.85, decay: 2 };
const LOOK_AGAIN_S = 0.2;
const MAX_STEP_S = 0.1;
const FADES_PER_S = 7;
const MAX_DISTANCE_M = { fromFocus: 850, fromCamera: 2400 };
/** The pool of a farther mast is as bright, but the aircraft in it would stay black: its light shines from this near. */
const FARTHEST_LAMP_M = 60;
/** On the squared distance of a pool that is lit already: no light flickers between two gates. */
const SERVED_ADVANTAGE = 0.8;

/** One pool with its places in the scene, filled anew each time. */
type Candidate = { source: FloodlightSource; lamp: Vector3; aim: Vector3; rank: number };

/**
 * A few real lights that follow the view over the apron, from mast to mast. Their number never changes, since a new light
 * would have every material of the scene compiled again.
 */
export function createApronFloodlights({
  airport,
  nightLights = airport.root,
  camera,
  focus,
  budget = MAX_SPOTS,
}: {
  airport: Pick<SceneModel, 'root'>;
  /** Takes the lights. */
  nightLights?: Object3D;
  camera: Camera;
  focus: Vector3;
  budget?: number;
}): ApronFloodlights {
  const candidates = findSources(airport.root).map(
    (source): Candidate => ({ source, lamp: new Vector3(), aim: new Vector3(), rank: 0 }),
  );
  const root = new Group();
  root.name = 'Bounded apron floodlights';
  nightLights.add(root);
  const slots = Array.from({ length: Math.max(0, Math.min(MAX_SPOTS, budget, candidates.length)) }, () => {
    const { color, distance, angle, penumbra, decay } = SPOT;
    const light = new SpotLight(color, 0, distance, angle, penumbra, decay);
    root.add(light, light.target);
    return { light, source: null } as FloodlightSlot;
  });
  const chosen: Candidate[] = [];
  let sinceLook = LOOK_AGAIN_S;
  let disposed = false;

  function rankCandidate(candidate: Candidate): boolean {
    const { source, lamp, aim } = candidate;
    if (!isShown(source.node)) return false;
    locate(candidate);
    const distance = aim.distanceTo(focus);
    if (distance > MAX_DISTANCE_M.fromFocus || lamp.distanceTo(camera.position) > MAX_DISTANCE_M.fromCamera)
      return false;
    candidate.rank = distance * distance * (slotOf(source) ? SERVED_ADVANTAGE : 1);
    return true;
  }

  function slotOf(source: FloodlightSource | null): FloodlightSlot | undefined {
    for (const slot of slots) if (slot.source === source) return slot;
    return undefined;
  }

  function reassign(): void {
    chosen.length = 0;
    for (const candidate of candidates) if (rankCandidate(candidate)) chosen.push(candidate);
    chosen.sort(byRank);
    chosen.length = Math.min(chosen.length, slots.length);
    for (const slot of slots) if (slot.source && !isChosen(slot.source)) slot.source = null;
    for (const { source, lamp, aim } of chosen) {
      let slot = slotOf(source);
      if (!slot) {
        slot = slotOf(null)!;
        slot.source = source;
        slot.light.intensity = 0;
      }
      root.worldToLocal(slot.light.position.copy(lamp));
      root.worldToLocal(slot.light.target.position.copy(aim));
    }
  }

  function isChosen(source: FloodlightSource): boolean {
    for (const candidate of chosen) if (candidate.source === source) return true;
    return false;
  }

  function update(dt: number, { night = false, enabled = true }: { night?: boolean; enabled?: boolean } = {}): void {
    if (disposed) return;
    if (!night || !enabled) {
      for (const { light } of slots) light.intensity = 0;
      sinceLook = LOOK_AGAIN_S;
      return;
    }
    const step = Math.min(MAX_STEP_S, Math.max(0, dt || 0));
    sinceLook += step;
    if (sinceLook >= LOOK_AGAIN_S) {
      sinceLook = 0;
      reassign();
    }
    const fade = 1 - Math.exp(-FADES_PER_S * step);
    for (const slot of slots) {
      if (slot.source && !isShown(slot.source.node)) {
        slot.source = null;
        slot.light.intensity = 0;
      }
      slot.light.intensity += ((slot.source ? SPOT.intensity : 0) - slot.light.intensity) * fade;
    }
  }

  function dispose(): void {
    disposed = true;
    root.removeFromParent();
    for (const { light } of slots) light.dispose();
  }

  return { root, slots, sources: candidates.map(({ source }) => source), update, dispose };
}

function locate({ source: { node, pool }, lamp, aim }: Candidate): void {
  node.updateWorldMatrix(true, false);
  node.localToWorld(lamp.set(...pool.source));
  node.localToWorld(aim.set(pool.x, 0, pool.z));
  const nearer = Math.min(1, FARTHEST_LAMP_M / Math.hypot(lamp.x - aim.x, lamp.z - aim.z));
  lamp.x = MathUtils.lerp(aim.x, lamp.x, nearer);
  lamp.z = MathUtils.lerp(aim.z, lamp.z, nearer);
}

const byRank = (a: Candidate, b: Candidate): number => a.rank - b.rank;

function findSources(root: Object3D): FloodlightSource[] {
  const sources: FloodlightSource[] = [];
  root.traverse((node) => {
    const pools: readonly ApronFloodlightPool[] = node.userData.apronFloodlightPools ?? [];
    pools.forEach((pool, index) => {
      sources.push({ node, index, pool });
    });
  });
  return sources;
}
