import { Group, type Object3D } from 'three';
import type { AircraftExtent, AircraftReference } from '../routing/aircraft-clearance';
import { resetBaggageTrain } from '../vehicles/baggage-train';
import type { ServiceModelName, ServiceVehicleKind } from '../vehicles/kinds';
import type { RetireOptions, WithdrawalManager } from './withdrawal';

type PoolUnit = { id: number; object: Object3D; state: 'idle' | 'active' | 'returning'; key: string | null };

export type ServicePool = {
  root: Group;
  units: readonly PoolUnit[];
  /** Builds the first model in advance, because building it takes longer than a frame. */
  prepare(): void;
  /**
   * Returns the vehicle or crew member that serves an aircraft. `key` identifies the aircraft and the service. If there
   * is none yet, assigns a free one, which is still hidden. Returns null if all are in use, or if the previous one is
   * still driving or walking away from the aircraft.
   */
  acquire(key: string, parent: Object3D): Object3D | null;
  /** Lets the vehicle or crew member with this `key` drive or walk away. It can then serve another aircraft. */
  withdraw(
    key: string,
    manager: WithdrawalManager,
    reference: AircraftReference,
    profile: AircraftExtent,
    options?: RetireOptions,
  ): void;
  readonly stats: Record<'capacity' | 'total' | PoolUnit['state'], number>;
  dispose(): void;
};

type ServicePoolOptions = {
  parent: Object3D;
  createModel(name: ServiceModelName): Object3D;
  modelName: ServiceModelName;
  kind: ServiceVehicleKind;
  person?: boolean;
  capacity?: number;
  /** Name of the userData field in which each model's index in the pool is stored. */
  idField?: string;
};

/**
 * Manages the 3D models of one kind of vehicle, or of the crew members. Their number is limited, and each model serves
 * one aircraft after another.
 */
export function createServicePool({
  parent,
  createModel,
  modelName,
  kind,
  person = false,
  capacity = 1,
  idField = 'serviceActorId',
}: ServicePoolOptions): ServicePool {
  const root = new Group();
  root.name = `${modelName} · 待命庫`;
  root.visible = false;
  parent.add(root);
  const units: PoolUnit[] = [];
  const byKey = new Map<string, PoolUnit>();
  let disposed = false;

  function findOrCreateIdleUnit(): PoolUnit | undefined {
    for (const unit of units) if (unit.state === 'idle') return unit;
    if (units.length >= capacity) return undefined;
    const unit: PoolUnit = { id: units.length, object: createModel(modelName), state: 'idle', key: null };
    unit.object.userData[idField] = unit.id;
    unit.object.visible = false;
    root.add(unit.object);
    units.push(unit);
    return unit;
  }

  return {
    root,
    units,
    prepare() {
      if (units.length === 0) findOrCreateIdleUnit();
    },
    acquire(key, group) {
      if (disposed) return null;
      const assigned = byKey.get(key);
      if (assigned) return assigned.state === 'active' ? assigned.object : null;
      const unit = findOrCreateIdleUnit();
      if (!unit) return null;
      unit.state = 'active';
      unit.key = key;
      byKey.set(key, unit);
      group.add(unit.object);
      unit.object.visible = false;
      unit.object.position.y = 0; // the model may have been used at another height
      resetBaggageTrain(unit.object);
      return unit.object;
    },
    withdraw(key, manager, reference, profile, options = {}) {
      const unit = byKey.get(key);
      if (unit?.state !== 'active') return;
      const { object } = unit;
      unit.state = 'returning';
      const returnToPool = () => {
        object.visible = false;
        unit.state = 'idle';
        unit.key = null;
        byKey.delete(key);
        if (!disposed) root.add(object);
      };
      manager.resume(object); // a model can only leave again after this call
      const retireOptions = { ...options, person, kind, reuseSource: true, onComplete: returnToPool };
      const isLeaving = object.visible && manager.retire(object, reference, profile, retireOptions) !== undefined;
      if (!isLeaving) returnToPool();
    },
    get stats() {
      const stats = { capacity, total: units.length, active: 0, returning: 0, idle: 0 };
      for (const { state } of units) stats[state]++;
      return stats;
    },
    dispose() {
      disposed = true;
      byKey.clear();
      root.removeFromParent();
      for (const { object } of units) object.removeFromParent();
    },
  };
}
