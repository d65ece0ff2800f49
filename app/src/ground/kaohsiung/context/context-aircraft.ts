import type { Object3D } from 'three';
import { updateAircraftLights } from '../../../aircraft/aircraft-lights';
import type { AircraftModel } from '../../../aircraft/aircraft-model';
import { updateAircraftEngines } from '../../../aircraft/engines/fans';
import type { Footprint } from '../../../aircraft/placement/footprints';
import { distance } from '../../../core/plan';
import type { ScheduleRow } from '../../../flights/schedule-payload';
import type { SceneEntity } from '../../../scene/contracts/entity';
import {
  buildEstimatedAircraft,
  createEstimateLabel,
  estimatedAircraftUserData,
  placeAircraft,
  removeEstimatedAircraft,
} from '../estimate-aircraft';
import { flightCardWithFollowButton, parkedCard } from './context-cards';
import { assignStands, type PlacedCandidate, pickContextDepartures } from './context-choice';
import type { ApronScene, ObservedFlight } from './context-options';

export type ContextAircraftEntry = PlacedCandidate & { object: AircraftModel; label: HTMLElement };

const AT_STAND_M = 150;
const CAMERA = { nearestM: 180, ofLength: 3 };
const PARKED_ENGINES = { ground: true, onApron: true, inferredParked: true, speed: 0, dt: 0.1 };

export const parkedName = ({ row, model }: PlacedCandidate): string => row?.code || model;
export function parkedLabel(entry: PlacedCandidate): string {
  const isScheduledFlight = entry.row !== undefined;
  return `${parkedName(entry)} · ${isScheduledFlight ? '情境推估' : '機坪示意'}`;
}

function isSameFlight(one: ScheduleRow | undefined, other: ScheduleRow | null | undefined): boolean {
  if (!one || !other) return false;
  const hasSameId = Boolean(one.service_id) && one.service_id === other.service_id;
  const hasSameCode = Boolean(one.code) && one.code === other.code;
  return hasSameId || hasSameCode;
}

/**
 * Shows simulated aircraft that are parked on the apron. Some of them stand for the next departures. The others are
 * there so that the stands do not look empty.
 */
export function createParkedAircraft(scene: ApronScene, root: Object3D) {
  const { data, layout, getSchedule, getObserved, getOccupied } = scene;
  const entries = new Map<string, ContextAircraftEntry>();
  const lights = { inferred: true, ground: true, speed: 0, enabled: true, night: false };

  function isAtStand({ object: { position }, renderState, on_ground }: ObservedFlight): boolean {
    const isNear = layout.stands.some(({ center }) => distance(center, [position.x, position.z]) <= AT_STAND_M);
    return isNear && Boolean(renderState?.ground ?? on_ground);
  }

  function remove(entry: ContextAircraftEntry): void {
    removeEstimatedAircraft(entry);
    entries.delete(entry.key);
  }

  function parkedAircraftEntity(id: string): SceneEntity | undefined {
    const selectedEntry = entries.get(id);
    if (!selectedEntry?.object.visible || !root.visible) return undefined;
    const currentEntry = () => entries.get(id); // `refresh` replaces and removes entries
    return {
      kind: 'context-aircraft',
      id,
      viewDistanceM: Math.max(CAMERA.nearestM, CAMERA.ofLength * selectedEntry.object.userData.profile.length),
      followName: () => `${parkedName(currentEntry() ?? selectedEntry)} · 推估模型`,
      position() {
        const object = currentEntry()?.object;
        return object?.visible && scene.group.visible ? object.position : null;
      },
      isGone: () => !currentEntry(),
      aircraft: () => currentEntry()?.object ?? null,
      card() {
        const entry = currentEntry();
        const isScheduleStale = getSchedule()?.status === 'stale';
        return entry ? flightCardWithFollowButton(parkedCard(entry, isScheduleStale)) : null;
      },
    };
  }

  function buildModelAndLabel(placed: PlacedCandidate): Pick<ContextAircraftEntry, 'object' | 'label'> {
    const { key, model } = placed;
    const object = buildEstimatedAircraft(model, estimatedAircraftUserData(key));
    root.add(object);
    const select = () => scene.selectEntity('context-aircraft', key);
    return { object, label: createEstimateLabel(parkedLabel(placed), select) };
  }

  function show(placed: PlacedCandidate): void {
    const { key, pose } = placed;
    const { object, label } = entries.get(key) ?? buildModelAndLabel(placed);
    entries.set(key, { ...placed, object, label });
    placeAircraft(object, pose.center, pose.yaw);
    object.visible = true;
    updateAircraftEngines(object, PARKED_ENGINES);
  }

  return {
    entries,
    find: parkedAircraftEntity,
    shown: () => [...entries.values()].filter(({ object }) => object.visible),
    /** Chooses again which aircraft are shown, by the current schedule. Leaves out the flight on the runway. */
    refresh(reserved: readonly Footprint[], flightOnRunway: ScheduleRow | null | undefined): void {
      const observed = getObserved().filter(({ object }) => object.visible);
      const departures = pickContextDepartures(getSchedule(), scene.now(), observed);
      const placed = assignStands({
        departures: departures.filter(({ row }) => !isSameFlight(row, flightOnRunway)),
        layout,
        bridges: data.bridges,
        occupied: [...getOccupied(), ...reserved],
        observedAtStands: observed.filter(isAtStand).length,
        standOf: (key) => entries.get(key)?.stand.id,
      });
      for (const entry of entries.values()) {
        if (!placed.some(({ key, model }) => key === entry.key && model === entry.model)) remove(entry);
      }
      for (const candidate of placed) show(candidate);
    },
    /**
     * Hides every parked aircraft that another aircraft or a vehicle touches. The next `refresh` parks it at another
     * stand.
     */
    giveWay(): void {
      const occupied = getOccupied();
      for (const { object, pose } of entries.values()) {
        if (object.visible) object.visible = layout.clear(pose, occupied);
      }
    },
    light(): void {
      lights.enabled = scene.isLightingEnabled();
      lights.night = scene.isNight();
      for (const { object } of entries.values()) updateAircraftLights(object, lights);
    },
    clear(): void {
      for (const entry of entries.values()) remove(entry);
    },
  };
}
