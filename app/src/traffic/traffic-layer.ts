// Not built yet: live aircraft in the scene. No aircraft appear.
import type { Camera, Object3D, Vector3 } from 'three';
import type { StandPlacer } from '../aircraft/stand-placement';
import type { SchedulePayload, ScheduleRow } from '../flights/schedule-payload';
import type { GroundContinuation } from '../ground/ground-continuation';
import type { AirportSceneData, SceneFeature } from '../scene/scene-data';
import type { SearchItem } from '../scene/search-dialog';
import type { FollowCandidate } from './follow-candidates';
import type { OperationsSimulation } from './operations-bar';

export type TrafficFlight = {
  flight_code?: string;
  callsign?: string;
  id: string;
  object: Object3D;
  /** What was drawn last. */
  renderState?: { ground?: boolean; speed?: number; phase?: string };
  on_ground?: boolean;
  speed_kmh?: number;
};

export type ParkedFlight = {
  object: Object3D;
  model: string;
  gate?: SceneFeature;
  groundPlan?: { phase?: string; speed?: number; push?: boolean; departureTaxi?: boolean; tug?: unknown };
  flight?: ScheduleRow;
};

export type TrafficLayer = {
  flights: Map<string, TrafficFlight>;
  parked: Map<string, ParkedFlight>;
  getSchedule(): SchedulePayload | undefined;
  presentationForTarget(target: { kind: string; id: string }): { kind: string; phase?: string } | null;
  followPosition(id: string): Vector3 | null;
  followCandidates(): FollowCandidate[];
  selectFollowCandidate(candidate: FollowCandidate): boolean;
  syncFollow(flightId: string | null): void;
  select(id: string, options?: { focus?: boolean; showDetails?: boolean; preserveDisclosure?: boolean }): void;
  selectBoarding(key: string): void;
  clearSelection(): void;
  search(): SearchItem[];
  update(dt: number): void;
  updateLabels(show: boolean): void;
};

export type TrafficLayerOptions = {
  data: AirportSceneData;
  group: Object3D;
  camera: Camera;
  standLayout: StandPlacer | null;
  groundContinuation: GroundContinuation | null;
  operationsSimulation: OperationsSimulation | null;
  moveCamera(point: readonly [number, number, number], distance?: number): void;
  isNight(): boolean;
  isLightingEnabled(): boolean;
  onClose(): void;
  onGate(gate: string): void;
  onSelect(id: string, options?: { trackable?: boolean }): void;
  onFollow(id: string): void;
};

export function createTrafficLayer(_options: TrafficLayerOptions): TrafficLayer {
  return {
    flights: new Map(),
    parked: new Map(),
    getSchedule: () => undefined,
    presentationForTarget: () => null,
    followPosition: () => null,
    followCandidates: () => [],
    selectFollowCandidate: () => false,
    syncFollow() {},
    select() {},
    selectBoarding() {},
    clearSelection() {},
    search: () => [],
    update() {},
    updateLabels() {},
  };
}
