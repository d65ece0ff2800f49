import { type Camera, Group, MathUtils, type Object3D, SpotLight, Vector3 } from 'three';
import { clampTimeStep } from '../../../aircraft/motion/motion-units';
import { isVisibleWithParents } from '../../contracts/drawing';
import type { SceneModel } from '../../contracts/scene-model';
import type { ApronFloodlightPool } from './apron-floodlight-pools';

export type FloodlightSource = {
  /** The group that contains the floodlight mast. */
  node: Object3D;
  index: number;
  /** The floodlight's pool of light on the ground. Its coordinates are relative to `node`. */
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

const MAX_LIGHTS = 6;
const SPOT_LIGHT = { color: 0xffedcf, intensity: 6000, distance: 240, angle: 1.03, penumbra: 0.85, decay: 2 };
const REASSIGN_INTERVAL_S = 0.2;
const MAX_STEP_S = 0.1;
const FADE_RATE = 7;
const MAX_DISTANCE_M = { fromFocus: 850, fromCamera: 2400 };
/**
 * Maximum horizontal distance from a spotlight to the point at which it shines. If the mast stands farther away, the
 * spotlight is moved closer. Otherwise the aircraft parked there would stay dark.
 */
const MAX_LAMP_DISTANCE_M = 60;
/**
 * Only the floodlights nearest to the view get a spotlight. The squared distance of those that already have one is
 * multiplied by this factor. Otherwise a spotlight could jump back and forth between two gates.
 */
const ALREADY_LIT_FACTOR = 0.8;

/**
 * A floodlight with the present scene positions of its lamp and of the point on the ground at which it shines (`aim`).
 * The floodlights with the lowest `rank` get a spotlight.
 */
type Candidate = { floodlight: FloodlightSource; lamp: Vector3; aim: Vector3; rank: number };

/**
 * Lights the apron near the view with a few `SpotLight`s, which move from mast to mast. Farther away, the light is only
 * painted on the ground. The number of spotlights never changes, because three.js compiles all materials of the scene
 * again when a light is added.
 */
export function createApronFloodlights({
  airport,
  nightLights = airport.root,
  camera,
  focus,
  budget = MAX_LIGHTS,
}: {
  airport: Pick<SceneModel, 'root'>;
  /** The group to which the lights are added. */
  nightLights?: Object3D;
  camera: Camera;
  focus: Vector3;
  budget?: number;
}): ApronFloodlights {
  const candidates = findFloodlights(airport.root).map(
    (floodlight): Candidate => ({ floodlight, lamp: new Vector3(), aim: new Vector3(), rank: 0 }),
  );
  const root = new Group();
  root.name = 'Bounded apron floodlights';
  nightLights.add(root);
  const slots = Array.from({ length: Math.max(0, Math.min(MAX_LIGHTS, budget, candidates.length)) }, () => {
    const { color, distance, angle, penumbra, decay } = SPOT_LIGHT;
    const light = new SpotLight(color, 0, distance, angle, penumbra, decay);
    root.add(light, light.target);
    return { light, source: null } as FloodlightSlot;
  });
  const chosenCandidates: Candidate[] = [];
  let secondsSinceReassignment = REASSIGN_INTERVAL_S;
  let disposed = false;

  /**
   * Fills `chosenCandidates` with the floodlights that get a spotlight: those that shine nearest to `focus`, the point
   * around which the camera moves. Chooses at most as many as there are spotlights.
   */
  function chooseFloodlightsToLight(): void {
    chosenCandidates.length = 0;
    for (const candidate of candidates) {
      const { floodlight, lamp, aim } = candidate;
      if (!isVisibleWithParents(floodlight.node)) continue;
      updateLampAndAimPositions(candidate);
      const distanceToFocus = aim.distanceTo(focus);
      if (distanceToFocus > MAX_DISTANCE_M.fromFocus) continue;
      if (lamp.distanceTo(camera.position) > MAX_DISTANCE_M.fromCamera) continue;
      const isLit = findSlot(floodlight) !== undefined;
      candidate.rank = distanceToFocus * distanceToFocus * (isLit ? ALREADY_LIT_FACTOR : 1);
      chosenCandidates.push(candidate);
    }
    chosenCandidates.sort(compareRanks);
    chosenCandidates.length = Math.min(chosenCandidates.length, slots.length);
  }

  function findSlot(floodlight: FloodlightSource | null): FloodlightSlot | undefined {
    for (const slot of slots) if (slot.source === floodlight) return slot;
    return undefined;
  }

  const findFreeSlot = () => findSlot(null)!;

  function reassignLights(): void {
    chooseFloodlightsToLight();
    for (const slot of slots) if (slot.source && !isChosen(slot.source)) slot.source = null;
    for (const { floodlight, lamp, aim } of chosenCandidates) {
      const slot = findSlot(floodlight) ?? findFreeSlot();
      if (slot.source !== floodlight) {
        slot.source = floodlight;
        slot.light.intensity = 0;
      }
      root.worldToLocal(slot.light.position.copy(lamp));
      root.worldToLocal(slot.light.target.position.copy(aim));
    }
  }

  function isChosen(floodlight: FloodlightSource): boolean {
    for (const candidate of chosenCandidates) if (candidate.floodlight === floodlight) return true;
    return false;
  }

  function update(dt: number, { night = false, enabled = true }: { night?: boolean; enabled?: boolean } = {}): void {
    if (disposed) return;
    if (!night || !enabled) {
      for (const { light } of slots) light.intensity = 0;
      secondsSinceReassignment = REASSIGN_INTERVAL_S;
      return;
    }
    const step = clampTimeStep(dt, MAX_STEP_S);
    secondsSinceReassignment += step;
    if (secondsSinceReassignment >= REASSIGN_INTERVAL_S) {
      secondsSinceReassignment = 0;
      reassignLights();
    }
    const fade = 1 - Math.exp(-FADE_RATE * step);
    for (const slot of slots) {
      if (slot.source && !isVisibleWithParents(slot.source.node)) {
        slot.source = null;
        slot.light.intensity = 0;
      }
      slot.light.intensity += ((slot.source ? SPOT_LIGHT.intensity : 0) - slot.light.intensity) * fade;
    }
  }

  function dispose(): void {
    disposed = true;
    root.removeFromParent();
    for (const { light } of slots) light.dispose();
  }

  return { root, slots, sources: candidates.map(({ floodlight }) => floodlight), update, dispose };
}

/** Computes where a floodlight's lamp is in the scene now, and at which point on the ground it shines. */
function updateLampAndAimPositions({ floodlight, lamp, aim }: Candidate): void {
  const { node: mastGroup, pool: lightPool } = floodlight;
  mastGroup.updateWorldMatrix(true, false);
  mastGroup.localToWorld(lamp.set(...lightPool.source));
  mastGroup.localToWorld(aim.set(lightPool.x, 0, lightPool.z));
  const lampDistance = Math.hypot(lamp.x - aim.x, lamp.z - aim.z);
  const keptShareOfDistance = Math.min(1, MAX_LAMP_DISTANCE_M / lampDistance);
  lamp.x = MathUtils.lerp(aim.x, lamp.x, keptShareOfDistance);
  lamp.z = MathUtils.lerp(aim.z, lamp.z, keptShareOfDistance);
}

const compareRanks = (a: Candidate, b: Candidate): number => a.rank - b.rank;

function findFloodlights(root: Object3D): FloodlightSource[] {
  const sources: FloodlightSource[] = [];
  root.traverse((node) => {
    const pools: readonly ApronFloodlightPool[] = node.userData.apronFloodlightPools ?? [];
    pools.forEach((pool, index) => {
      sources.push({ node, index, pool });
    });
  });
  return sources;
}
