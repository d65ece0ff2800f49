// Not built yet: live coaches near the bus stops. No coaches appear.
import type { Camera, Intersection, Object3D, Vector3 } from 'three';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { SceneModel } from '../../scene/contracts/scene-model';
import type { BusNetwork } from './stops';

export type CoachLayer = {
  update(dt: number, view: { labelsVisible: boolean; night: boolean; lightingEnabled: boolean }): void;
  refresh(): Promise<void>;
  dispose(): void;
  select(id: string): void;
  syncFollow(id: string | null): void;
  followPosition(id: string): Vector3 | null;
  followName(id: string): string;
  readonly pickables: Object3D[];
  selectHit(hit: Intersection): void;
};

export type CoachLayerOptions = {
  airport: SceneModel;
  frame: AirportSceneData['meta'];
  camera: Camera;
  network: BusNetwork;
  fetcher: typeof fetch;
  labels: HTMLElement | null;
  detail: HTMLElement | null;
  onFocus(point: readonly [number, number, number], distance?: number): void;
  onClose(): void;
  onSelect(id: string): void;
  onFollow(id: string): void;
};

export function createCoachLayer(_options: CoachLayerOptions): CoachLayer {
  return {
    update() {},
    refresh: async () => {},
    dispose() {},
    select() {},
    syncFollow() {},
    followPosition: () => null,
    followName: () => '公路客運',
    pickables: [],
    selectHit() {},
  };
}
