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
import { markForPicking, PAVING_M, turnModel } from '../overlay-aircraft';
import type { ObservationEntry } from './entry';

type OverlayCost = { bytes: number; triangles: number; meshes: number };

type ObservedAirframesOptions = {
  bearing?: number;
  isNight?(): boolean;
  isLightingEnabled?(): boolean;
  pause?(): Promise<void>;
};

const MAX_MODELS = 8;
const BUDGET: OverlayCost = { bytes: 12_000_000, triangles: 280_000, meshes: 280 };
const SETTLES_BELOW_M = 10;
const CLIMB_DEG_PER_M = 0.1;

function measureOverlayCost(model: Object3D): OverlayCost {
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

const isOnRunway = ({ motion }: ObservationEntry) => motion?.mode === 'arrival' || motion?.mode === 'departure';

function rankOf(entry: ObservationEntry, selected: string | null): number {
  const isOnGround = entry.motion?.ground === true;
  return 4 * Number(entry.row.id === selected) + 2 * Number(isOnGround) + Number(isOnRunway(entry));
}

/** Those that can be turned the right way, the most wanted first. Who flies already keeps his course when a report lacks it. */
function candidatesOf(
  entries: ReadonlyMap<string, ObservationEntry>,
  selected: string | null,
  models: ReadonlyMap<string, AircraftModel>,
): ObservationEntry[] {
  const hasCourse = ({ motion, row }: ObservationEntry) =>
    motion?.ground || (row.heading ?? row.track) !== undefined || (motion && models.has(row.id));
  const rank = (entry: ObservationEntry) => rankOf(entry, selected);
  return [...entries.values()]
    .filter((entry) => entry.visible && hasCourse(entry))
    .sort((a, b) => rank(b) - rank(a) || b.row.observed_at - a.row.observed_at || (a.row.id < b.row.id ? -1 : 1))
    .slice(0, MAX_MODELS);
}

/** Full models for as many observed aircraft as the budgets allow; the others stay points. */
export function createObservedAirframes(
  group: Object3D,
  {
    bearing = TAICHUNG_FRAME.bearing,
    isNight = () => false,
    isLightingEnabled = () => true,
    pause = yieldToMain,
  }: ObservedAirframesOptions = {},
) {
  const models = new Map<string, AircraftModel>();
  const knownCosts = new Map<AircraftFamily, OverlayCost>();
  let updatedAt: number | undefined;
  let disposed = false;
  let turns = 0;

  function remove(id: string): void {
    const model = models.get(id);
    if (!model) return;
    models.delete(id);
    model.removeFromParent();
    disposeAircraftModel(model);
  }

  function fits(cost: OverlayCost, without: readonly string[]): boolean {
    const others = [...models].flatMap(([id, { userData }]): OverlayCost[] =>
      without.includes(id) ? [] : userData['overlayCost'],
    );
    return (['bytes', 'triangles', 'meshes'] as const).every(
      (kind) => others.reduce((sum, other) => sum + other[kind], cost[kind]) <= BUDGET[kind],
    );
  }

  /** `lessWanted` give their models up where that helps, the first of them first. */
  function build(
    id: string,
    type: string,
    family: AircraftFamily,
    lessWanted: readonly string[],
  ): AircraftModel | undefined {
    const known = knownCosts.get(family);
    if (known && !fits(known, lessWanted)) return undefined;
    const model = buildAircraftModel(type);
    const overlayCost = measureOverlayCost(model);
    knownCosts.set(family, overlayCost);
    if (!fits(overlayCost, lessWanted)) {
      disposeAircraftModel(model);
      return undefined;
    }
    for (const other of lessWanted) if (!fits(overlayCost, [])) remove(other);
    model.name = `Observed aircraft ${id}`;
    Object.assign(model.userData, { overlayCost, flightId: id });
    markForPicking(model, 'taichungObservationId', id);
    group.add(model);
    models.set(id, model);
    return model;
  }

  /** Builds one model at most; the others follow, each in a task of its own. */
  function sync(entries: ReadonlyMap<string, ObservationEntry>, selected: string | null = null): void {
    if (disposed) return;
    let hasBuilt = false;
    let isLacking = false;
    const kept = candidatesOf(entries, selected, models);
    const needsRoom = selected !== null && kept[0]?.row.id === selected && !models.has(selected);
    for (const id of models.keys()) if (needsRoom || !kept.some(({ row }) => row.id === id)) remove(id);
    for (const entry of kept) {
      const { row } = entry;
      const type = resolveAircraftType(row.model, row);
      const family = aircraftFamilyOf(type);
      if (models.get(row.id)?.userData.family !== family) remove(row.id);
      let model = models.get(row.id);
      if (!model && hasBuilt) {
        isLacking = true;
        continue;
      }
      if (!model) {
        const lessWanted = kept.filter((other) => rankOf(other, selected) < rankOf(entry, selected)).reverse();
        model = build(
          row.id,
          type,
          family,
          lessWanted.map((other) => other.row.id),
        );
        if (!model) continue;
        hasBuilt = true;
      }
      Object.assign(model.userData, { observation: row, observationEntry: entry });
      applyTailLivery(model, row);
      model.visible = true;
      place(model, entry, 0);
    }
    if (isLacking) goOn(entries, selected);
  }

  function goOn(entries: ReadonlyMap<string, ObservationEntry>, selected: string | null): void {
    const turn = ++turns;
    pause().then(() => {
      if (turn === turns) sync(entries, selected);
    });
  }

  // Filled anew for each aircraft, so that a frame allocates nothing
  const flying = { on_ground: false, vertical_rate: 0 as number | undefined, speed_kmh: 0 as number | undefined };
  const engines = { ground: true, speed: 0, dt: 0, inferredParked: false, engineRunning: true, paused: false };
  const lights = { enabled: true, night: false, ground: true, speed: 0, height: 0, phase: '', time: 0, project: false };

  const heightOf = ({ motion, position }: ObservationEntry) => motion?.height ?? position?.y ?? 0;

  function pitchOf({ motion, row }: ObservationEntry, type: string): number {
    if (motion && Number.isFinite(motion.pitch)) return motion.pitch;
    if (motion?.ground) return 0;
    if (motion?.estimated && motion.mode === 'departure') {
      const { nearGround, climb } = attitudeProfileFor(type);
      return MathUtils.degToRad(Math.min(nearGround + motion.height * CLIMB_DEG_PER_M, climb));
    }
    flying.vertical_rate = row.vertical_rate;
    flying.speed_kmh = row.speed_kmh;
    return observedPitch(flying, type);
  }

  function place(model: AircraftModel, entry: ObservationEntry, dt: number): void {
    const { position, motion, row } = entry;
    if (!position) return;
    model.position.copy(position);
    model.userData['shownTime'] = motion?.time; // each has a clock of its own; for whoever watches from outside
    const yaw = motion?.yaw ?? yawOfHeading(row.heading ?? row.track ?? 0, bearing);
    turnModel(model, yaw, pitchOf(entry, model.userData.model), dt);
    if (motion?.ground) settleAircraftOnGround(model, PAVING_M + position.y);
    else if (heightOf(entry) < SETTLES_BELOW_M) settleAircraftOnGround(model, PAVING_M);
  }

  function update(now: number): void {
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
      place(model, entry, dt);

      engines.ground = lights.ground = motion?.ground === true;
      engines.speed = lights.speed = motion?.speed ?? row.speed_kmh ?? 0;
      engines.dt = dt;
      engines.inferredParked = motion?.isParked === true;
      engines.engineRunning = !engines.inferredParked;
      engines.paused = fading;
      updateAircraftEngines(model, engines);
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
