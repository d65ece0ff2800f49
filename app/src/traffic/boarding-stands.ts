// Not built yet: model aircraft at the stands of flights that are about to leave. None stand there.
import type { Camera, Object3D } from 'three';
import type { AircraftModel } from '../aircraft/aircraft-model';
import type { Footprint } from '../aircraft/footprints';
import type { GroundOccupancy } from '../aircraft/motion/ground-occupancy';
import type { ObservedAircraft } from '../aircraft/motion/observed-aircraft';
import type { GroundDispatchState } from '../aircraft/motion/pushback-crew';
import type { StandFit, StandPlacer } from '../aircraft/stand-placement';
import type { SchedulePayload, ScheduleRow } from '../flights/schedule-payload';
import { createNullGroundOperations } from '../ground/null-ground-operations';
import type { AirportSceneData, SceneFeature } from '../scene/scene-data';

/** What the aircraft does now, and what its ground crew needs. */
export type ParkedGroundPlan = {
  phase: string;
  fuel?: boolean;
  baggage?: boolean;
  tug?: boolean;
  marshal?: boolean;
  /** From 0 to 1. */
  push?: number;
  /** km/h */
  speed?: number;
  holding?: boolean;
  departureTaxi?: boolean;
  groundDispatch?: GroundDispatchState | null;
};

/** An aircraft that nobody observed: the schedule says that it must stand there. */
export type ParkedAircraft = {
  object: AircraftModel;
  label: HTMLElement;
  /** Type designator. */
  model: string;
  /** Gate or stand. */
  gate: SceneFeature;
  /** The row that it stands for; `seconds` to its departure at the time `syncedAt`. */
  flight: ScheduleRow & { key: string; seconds?: number };
  layout: StandFit;
  /** Page clock. */
  syncedAt: number;
  /** Its departure is confirmed, and it fades away. */
  groundHold: boolean;
  groundPlan?: ParkedGroundPlan;
  departurePlan?: object | null;
  equipmentLabel?: string;
};

/** Why a departure is drawn at its stand, or why not. */
export type StandPlacementState = { short: string; note: string; gate?: string; flightId?: string };

export type BoardingStands = {
  parked: Map<string, ParkedAircraft>;
  states: Map<string, StandPlacementState>;
  /** `now` on the page clock. */
  sync(schedule: SchedulePayload | undefined, flights: readonly ObservedAircraft[], now: number): void;
  update(now: number, blockers?: readonly Footprint[]): void;
  /** Removes whoever stands in the way of these. */
  reconcile?(blockers: readonly Footprint[]): void;
  updateLabels(show: boolean): void;
  select(key: string, options?: { focus?: boolean; showDetails?: boolean }): void;
  clearSelection(): void;
};

export type BoardingStandsOptions = {
  data: AirportSceneData;
  group: Object3D;
  camera: Camera;
  /** Gets "PARKED-" and the key. */
  onSelect(id: string): void;
  onClose(): void;
  onGate(gate: string): void;
  moveCamera(point: readonly [number, number, number], distance?: number): void;
  standLayout: StandPlacer;
  occupancy?: GroundOccupancy | null;
  /** Service vehicles to avoid; the owner is "parked:" and the key. */
  serviceObstacles?(owner: string): readonly Footprint[];
};

export function createBoardingStands(_options: BoardingStandsOptions): BoardingStands {
  return createNullGroundOperations().parking;
}
