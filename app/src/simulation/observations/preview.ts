// Not built yet: observed aircraft around Taichung. None appear.
import type { Camera, Object3D, Points, Vector3 } from 'three';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { GroundHeight } from '../../scene/contracts/scene-model';
import type { SearchItem } from '../../scene/selection/search-dialog';
import type { OperationsSimulation, OperationsSnapshot } from '../../traffic/panels/operations-bar';
import type { FollowCandidate } from '../../traffic/tour/follow-candidates';

export type Observation = { id: string; [member: string]: unknown };

export type ObservationPreview = {
  points?: Points;
  airframes?: { models: Map<string, Object3D> };
  /** `shown`: flight labels are. */
  update(shown: boolean): void;
  syncFollow(): void;
  operationsSnapshot(): OperationsSnapshot | undefined;
  followCandidates(): FollowCandidate[];
  snapshot(): Observation[];
  followPosition(id: string): Vector3 | null;
  select(id: string): void;
  selectIndex(index: number): void;
  name(id: string): string | undefined;
  search(): SearchItem[];
  dispose(): void;
};

export type ObservationPreviewOptions = {
  data: AirportSceneData;
  context: unknown;
  group: Object3D;
  camera: Camera;
  tools: HTMLElement | null;
  panel: HTMLElement | null;
  terrainHeight: GroundHeight | undefined;
  /** Nothing of the scene stands higher, metres. */
  roofCeiling: number;
  autoStart: boolean;
  showTool: boolean;
  activity: (OperationsSimulation & { refresh(): void }) | undefined;
  viewport(): { width: number; height: number };
  isNight(): boolean;
  isLightingEnabled(): boolean;
  isFollowing(id: string): boolean;
  onSelect(observation: Observation, follow: boolean): void;
  onFollow(id: string): void;
  onLocate(point: readonly [number, number, number]): void;
};

export function createObservationPreview(_options: ObservationPreviewOptions): ObservationPreview {
  return {
    update() {},
    syncFollow() {},
    operationsSnapshot: () => undefined,
    followCandidates: () => [],
    snapshot: () => [],
    followPosition: () => null,
    select() {},
    selectIndex() {},
    name: () => undefined,
    search: () => [],
    dispose() {},
  };
}
