/*
 * Keeps a small set of 3D models in step with the observed aircraft. `sync` ranks the entries,
 * drops models that are no longer wanted and builds missing ones within a shared budget, one per
 * task, while `update` poses only the models that already exist. The two meet in `models` and in
 * each model's `userData`, where `sync` leaves the entry that `update` reads, so changes to an
 * entry show without another `sync`. After `dispose`, neither touches a model, even if a `sync`
 * was still waiting.
 */
import { type BufferGeometry, MathUtils, type Mesh, type Object3D } from 'three';
import { updateAircraftLights } from '../../aircraft/aircraft-lights';
import { type AircraftModel, buildAircraftModel } from '../../aircraft/aircraft-model';
import { updateAircraftEngines } from '../../aircraft/engines/fans';
import { applyTailLivery } from '../../aircraft/livery/tail-livery';
import { clampTimeStep, yawOfHeading } from '../../aircraft/motion/motion-units';
import { observedPitch } from '../../aircraft/motion/track/attitude';
import { attitudeProfileFor } from '../../aircraft/motion/track/attitude-profiles';
import { setLastPositionGhost } from '../../aircraft/motion/track/last-position-ghost';
import { disposeAircraftModel, settleAircraftOnGround } from '../../aircraft/placement/model-placement';
import { type AircraftFamily, aircraftFamilyOf, resolveAircraftType } from '../../aircraft/types/families';
import { TAICHUNG_FRAME } from '../../airports/taichung/frame';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import type { ObservationRow } from '../../traffic/feed/taichung-observations';
import { markAsPickableOverlay, PAVEMENT_HEIGHT_M, setModelAttitude } from '../overlay-aircraft';
import type { ObservationEntry } from './entry';

type ModelCost = { bytes: number; triangles: number; meshes: number };

type ObservedAirframesOptions = {
  bearing?: number;
  isNight?(): boolean;
  isLightingEnabled?(): boolean;
  pause?(): Promise<void>;
};

const MAX_MODELS = 8;
const BUDGET: ModelCost = { bytes: 12_000_000, triangles: 280_000, meshes: 280 };
/** Below this height, an aircraft in the air is raised if its wheels would otherwise sink into the runway. */
const NEAR_GROUND_M = 10;
/** Height of the runway. An aircraft in the air below `NEAR_GROUND_M` is always above it. */
const RUNWAY_Y = 0;
const CLIMB_DEG_PER_M = 0.1;

/**
 * Counts a geometry's bytes and triangles once even if several meshes share it, but counts each
 * mesh. Two meshes that share a geometry with 300 index entries cost 2 meshes and 100 triangles.
 * Lines and points add only their bytes.
 */
function measureOverlayCost(model: Object3D): ModelCost {
  const cost = { bytes: 0, triangles: 0, meshes: 0 };
  const counted = new Set<BufferGeometry>();
  model.traverse((part) => {
    const { isMesh, geometry } = part as Mesh;
    if (isMesh) cost.meshes++;
    if (!geometry || counted.has(geometry)) return;
    counted.add(geometry);
    const { index, attributes } = geometry;
    for (const buffer of [index, ...Object.values(attributes)]) cost.bytes += buffer?.array.byteLength ?? 0;
    if (isMesh) cost.triangles += ((index ?? attributes['position'])?.count ?? 0) / 3;
  });
  return cost;
}

const isDrawnOnGround = ({ motion }: ObservationEntry) => motion?.ground === true;
const isLandingOrTakingOff = ({ motion }: ObservationEntry) =>
  motion?.mode === 'arrival' || motion?.mode === 'departure';

/**
 * Orders aircraft by how much they need a model: first the selected one, then those on the ground, then those that land
 * or take off. Returns 0 if both need it equally.
 */
function comparePriority(a: ObservationEntry, b: ObservationEntry, selected: string | null): number {
  // Negative if only `a` is preferred, which sorts it first; 0 passes the decision on to the next
  // criterion.
  const prefer = (isPreferred: (entry: ObservationEntry) => boolean) => Number(isPreferred(b)) - Number(isPreferred(a));
  return prefer(({ row }) => row.id === selected) || prefer(isDrawnOnGround) || prefer(isLandingOrTakingOff);
}

/** Returns the aircraft that should have a model, the most important first. */
function chooseAircraftToModel(
  entries: ReadonlyMap<string, ObservationEntry>,
  selected: string | null,
  models: ReadonlyMap<string, AircraftModel>,
): ObservationEntry[] {
  // A model needs a direction to face. Without a reported one, an aircraft in the air qualifies
  // only while it has both a motion and a model already.
  function canBeOriented({ motion, row }: ObservationEntry): boolean {
    const isDirectionReported = (row.heading ?? row.track) !== undefined;
    const canFaceTerminal = motion?.ground === true; // as parked aircraft do
    const canKeepDirection = motion !== null && models.has(row.id);
    return isDirectionReported || canFaceTerminal || canKeepDirection;
  }
  function compareCandidates(a: ObservationEntry, b: ObservationEntry): number {
    const newestFirst = b.row.observed_at - a.row.observed_at;
    // Comparing ids last gives a fixed order to otherwise equal aircraft, so they do not swap
    // places at the limit of `MAX_MODELS` from one call to the next.
    return comparePriority(a, b, selected) || newestFirst || (a.row.id < b.row.id ? -1 : 1);
  }
  return [...entries.values()]
    .filter((entry) => entry.visible && canBeOriented(entry))
    .sort(compareCandidates)
    .slice(0, MAX_MODELS);
}

/**
 * Pitch in radians, rising with height from the type's lift-off angle up to its climb angle. At 30
 * m, it is 3 degrees above the lift-off angle, unless the maximum is lower.
 */
function estimatedClimbPitch(heightM: number, type: string): number {
  const { nearGround: liftOffDeg, climb: maxDeg } = attitudeProfileFor(type);
  return MathUtils.degToRad(Math.min(liftOffDeg + heightM * CLIMB_DEG_PER_M, maxDeg));
}

/** Builds 3D models for as many observed aircraft as `BUDGET` allows. The remaining aircraft are shown as points. */
export function createObservedAirframes(
  group: Object3D,
  {
    bearing = TAICHUNG_FRAME.bearing,
    isNight = () => false,
    isLightingEnabled = () => true,
    pause: yieldToBrowser = yieldToMain,
  }: ObservedAirframesOptions = {},
) {
  const models = new Map<string, AircraftModel>();
  // Cost last measured for each family, so that a model that cannot fit is refused without
  // building it.
  const knownCosts = new Map<AircraftFamily, ModelCost>();
  let updatedAt: number | undefined;
  let disposed = false;
  let syncCount = 0;

  function remove(id: string): void {
    const model = models.get(id);
    if (!model) return;
    models.delete(id);
    model.removeFromParent();
    disposeAircraftModel(model);
  }

  /** Whether a model of this cost could be added if the models of the aircraft `removableIds` were removed. */
  function fitsBudget(cost: ModelCost, removableIds: readonly string[] = []): boolean {
    const others = [...models].flatMap(([id, { userData }]): ModelCost[] =>
      removableIds.includes(id) ? [] : userData['overlayCost'],
    );
    // Each sum starts with the new model's own cost. With 11 MB in use, a model of 2 MB makes 13
    // MB and fails, whatever its triangles and meshes.
    return (['bytes', 'triangles', 'meshes'] as const).every(
      (kind) => others.reduce((sum, other) => sum + other[kind], cost[kind]) <= BUDGET[kind],
    );
  }

  /** Removes the models of these aircraft, one after the other, until a model of this cost fits the budget. */
  function makeRoomFor(cost: ModelCost, removableIds: readonly string[]): void {
    // The budget is tested before each removal, so no more models go than necessary. There is no
    // test after the last one: the caller has already found that removing them all is enough.
    for (const id of removableIds) {
      if (fitsBudget(cost)) return;
      remove(id);
    }
  }

  /**
   * Builds a model, and removes models of the aircraft `removableIds` if there is no room. Returns false if `BUDGET`
   * does not allow the model.
   */
  function tryAddModel(id: string, type: string, family: AircraftFamily, removableIds: readonly string[]): boolean {
    const knownCost = knownCosts.get(family);
    if (knownCost && !fitsBudget(knownCost, removableIds)) return false;
    const model = buildAircraftModel(type);
    const cost = measureOverlayCost(model);
    knownCosts.set(family, cost);
    // The built model is measured and tested again, because the family's cost may be unknown yet
    // or differ for this type. Nothing has been removed so far, so a refusal leaves the other
    // models in place.
    if (!fitsBudget(cost, removableIds)) {
      disposeAircraftModel(model);
      return false;
    }
    makeRoomFor(cost, removableIds);
    model.name = `Observed aircraft ${id}`;
    Object.assign(model.userData, { overlayCost: cost, flightId: id });
    markAsPickableOverlay(model, 'taichungObservationId', id);
    group.add(model);
    models.set(id, model);
    return true;
  }

  /**
   * Removes and builds models as needed. Builds at most one model per call. Further models follow later, each in its
   * own task.
   */
  function sync(entries: ReadonlyMap<string, ObservationEntry>, selected: string | null = null): void {
    if (disposed) return;
    const candidates = chooseAircraftToModel(entries, selected, models);
    // A selected aircraft without a model gets the whole budget: all models are removed below, it
    // comes first in the loop, and the others return in later tasks as far as there is room.
    const mustBuildSelected = selected !== null && candidates[0]?.row.id === selected && !models.has(selected);
    for (const id of models.keys()) {
      const isCandidate = candidates.some(({ row }) => row.id === id);
      if (mustBuildSelected || !isCandidate) remove(id);
    }
    let hasBuilt = false;
    let mustContinue = false;
    for (const entry of candidates) {
      const { row } = entry;
      const type = resolveAircraftType(row.model, row);
      const family = aircraftFamilyOf(type);
      // The type may now resolve to another family, and then the old model has the wrong shape.
      // Without a model, `remove` does nothing.
      if (models.get(row.id)?.userData.family !== family) remove(row.id);
      if (!models.has(row.id)) {
        // Only a model that was added sets `hasBuilt`. After a refusal, the next candidate may
        // still get its model in this call.
        if (hasBuilt) {
          mustContinue = true;
          continue;
        }
        // Aircraft of equal priority are left out. Otherwise two of them could displace each other
        // in turn.
        const lowerPriority = candidates.filter((other) => comparePriority(entry, other, selected) < 0);
        const lowestFirst = lowerPriority.map((other) => other.row.id).reverse();
        hasBuilt = tryAddModel(row.id, type, family, lowestFirst);
      }
      const model = models.get(row.id);
      if (!model) continue;
      Object.assign(model.userData, { observation: row, observationEntry: entry });
      applyTailLivery(model, row);
      model.visible = true;
      poseModel(model, entry, 0);
    }
    if (mustContinue) syncLater(entries, selected);
  }

  function syncLater(entries: ReadonlyMap<string, ObservationEntry>, selected: string | null): void {
    // If several calls are waiting here, only the newest goes on, so older entries and selections
    // are dropped.
    const thisSync = ++syncCount;
    yieldToBrowser().then(() => {
      if (thisSync === syncCount) sync(entries, selected);
    });
  }

  // Reused for each aircraft, so that a frame allocates nothing
  const reusedPitchInput: Pick<ObservationRow, 'on_ground' | 'vertical_rate' | 'speed_kmh'> = { on_ground: false };
  const engines = { ground: true, speed: 0, dt: 0, inferredParked: false, engineRunning: true, paused: false };
  const lights = { enabled: true, night: false, ground: true, speed: 0, height: 0, phase: '', time: 0, project: false };

  const heightOf = ({ motion, position }: ObservationEntry) => motion?.height ?? position?.y ?? 0;

  // The first source that applies wins: the pitch of the motion, level on the ground, the climb of
  // an estimated departure, then a pitch from the reported climb rate and speed.
  function pitchOf({ motion, row }: ObservationEntry, type: string): number {
    if (motion && Number.isFinite(motion.pitch)) return motion.pitch;
    if (motion?.ground) return 0;
    if (motion?.estimated && motion.mode === 'departure') return estimatedClimbPitch(motion.height, type);
    reusedPitchInput.vertical_rate = row.vertical_rate;
    reusedPitchInput.speed_kmh = row.speed_kmh;
    return observedPitch(reusedPitchInput, type);
  }

  // Places and turns a model, then lifts its wheels if needed. Copying the position discards any
  // earlier lift, so the lift has to be repeated each time and come afterwards. Without a
  // position, the model keeps its previous pose.
  function poseModel(model: AircraftModel, entry: ObservationEntry, dt: number): void {
    const { position, motion, row } = entry;
    if (!position) return;
    model.position.copy(position);
    model.userData['renderTime'] = motion?.time; // read by `npm run watch`
    const { model: type } = model.userData;
    const yaw = motion?.yaw ?? yawOfHeading(row.heading ?? row.track ?? 0, bearing);
    setModelAttitude(model, yaw, pitchOf(entry, type), dt);
    if (isDrawnOnGround(entry)) keepWheelsAbove(model, position.y);
    else if (heightOf(entry) < NEAR_GROUND_M) keepWheelsAbove(model, RUNWAY_Y);
  }

  /** Raises a model if its wheels are below the pavement. `groundY` is the terrain's height there. */
  function keepWheelsAbove(model: AircraftModel, groundY: number): void {
    settleAircraftOnGround(model, PAVEMENT_HEIGHT_M + groundY);
  }

  function update(now: number): void {
    // The first call measures 0 seconds. The time is noted even while the group is hidden, so the
    // hidden period does not count as one long step afterwards.
    const dt = clampTimeStep(now - (updatedAt ?? now));
    updatedAt = now;
    if (disposed || !group.visible) return;
    for (const model of models.values()) {
      const entry: ObservationEntry = model.userData['observationEntry'];
      const { motion, row } = entry;
      const fading = motion?.lastObserved === true;
      setLastPositionGhost(model, fading, motion?.opacity);
      model.visible = entry.visible;
      if (!model.visible) continue;
      poseModel(model, entry, dt);

      const ground = isDrawnOnGround(entry);
      const speed = motion?.speed ?? row.speed_kmh ?? 0;
      engines.ground = ground;
      engines.speed = speed;
      engines.dt = dt;
      engines.inferredParked = motion?.isParked === true;
      engines.engineRunning = !engines.inferredParked;
      engines.paused = fading;
      updateAircraftEngines(model, engines);
      lights.ground = ground;
      lights.speed = speed;
      lights.enabled = isLightingEnabled() && !fading;
      lights.night = isNight();
      lights.height = heightOf(entry);
      lights.phase = motion?.phase ?? '';
      lights.time = now;
      updateAircraftLights(model, lights);
    }
  }

  function dispose(): void {
    disposed = true;
    for (const id of models.keys()) remove(id);
  }

  return { sync, update, dispose, models };
}
