// Not built yet: model aircraft at the stands of flights that nobody observed. None appear.
import type { Camera, Object3D, Vector3 } from 'three';
import type { Footprint } from '../../aircraft/placement/footprints';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import type { AirportSceneData } from '../../scene/contracts/scene-data';

export type ScheduleApronEstimates = {
  aircraft: Map<string, { object: Object3D; model: string; row: ScheduleRow }>;
  update(): void;
  updateLabels(show: boolean): void;
  select(boardingKey: string): void;
  syncFollow(): void;
  followPosition(key: string): Vector3 | null;
  followName(key: string): string;
  dispose(): void;
};

export type ScheduleApronEstimatesOptions = {
  data: AirportSceneData;
  group: Object3D;
  camera: Camera;
  layout: StandPlacer | null;
  getSchedule(): SchedulePayload | undefined;
  getObserved(): object[];
  getOccupied(): Footprint[];
  moveCamera(point: readonly [number, number, number], distance?: number): void;
  isFollowing(key: string): boolean;
  onFollow(key: string): void;
  onSelect(key: string): void;
  onClose(): void;
  onUnavailable(key: string): void;
};

export function createScheduleApronEstimates(_options: ScheduleApronEstimatesOptions): ScheduleApronEstimates {
  return {
    aircraft: new Map(),
    update() {},
    updateLabels() {},
    select() {},
    syncFollow() {},
    followPosition: () => null,
    followName: () => '航機',
    dispose() {},
  };
}
