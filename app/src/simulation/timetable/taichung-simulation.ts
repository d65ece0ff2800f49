// Not built yet: Taichung's day from its timetable. No aircraft appear.
import type { Camera, Object3D, Vector3 } from 'three';
import type { OfficialDisplaySchedule } from '../../flights/schedule-payload';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { OperationsSnapshot } from '../../traffic/panels/operations-bar';
import type { FollowCandidate } from '../../traffic/tour/follow-candidates';
import type { ObservationPosition } from '../observations/preview';

export type TaichungSimulation = {
  model?: Object3D;
  select(key?: string): void;
  update(dt: number): void;
  updateLabels(show: boolean): void;
  syncFollow(): void;
  operationsSnapshot(): OperationsSnapshot;
  followCandidates(): FollowCandidate[];
  /** None while hidden. */
  followPosition(): Vector3 | null;
  name(): string;
  dispose(): void;
};

export type TaichungSimulationOptions = {
  data: AirportSceneData;
  context: unknown;
  group: Object3D;
  camera: Camera;
  panel: HTMLElement | null;
  getBoard(): OfficialDisplaySchedule | undefined;
  getObserved(): readonly ObservationPosition[];
  isNight(): boolean;
  isLightingEnabled(): boolean;
  isFollowing(): boolean;
  onLocate(point: readonly [number, number, number]): void;
  onSelect(point: readonly [number, number, number]): void;
  onFollow(): void;
  onUnavailable(): void;
};

export function createTaichungSimulation(_options: TaichungSimulationOptions): TaichungSimulation {
  return {
    select() {},
    update() {},
    updateLabels() {},
    syncFollow() {},
    operationsSnapshot: () => ({ departure: [], arrival: [], ground: [], message: '' }),
    followCandidates: () => [],
    followPosition: () => null,
    name: () => '班表航班 · 模擬',
    dispose() {},
  };
}
