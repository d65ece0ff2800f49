// Not built yet: the people mover between Taoyuan's terminals. No track and no trains appear.
import { type Camera, Group, type Object3D, type Scene } from 'three';
import type { SearchItem } from '../../scene/selection/search-dialog';

export type ApmStation = { name: string; point: [number, number, number] };

export type ApmLayer = {
  root: Object3D;
  /** Each train's user data holds its `label`. */
  trains: Map<string, Object3D>;
  stations: Map<string, ApmStation>;
  readonly pickables: Object3D[];
  update(): void;
  updateLabels(show: boolean): void;
  selectTrain(id: string): void;
  selectStation(id: string): void;
  clearSelection(): void;
  syncFollow(trainId: string | null): void;
  search(): SearchItem[];
  destroy(): void;
};

export type ApmLayerOptions = {
  scene: Scene;
  camera: Camera;
  moveCamera(point: readonly [number, number, number], distance?: number): void;
  isNight(): boolean;
  onClose(): void;
  onSelect(kind: 'train' | 'station', id: string): void;
  onFollow(trainId: string): void;
};

export function createApmLayer(_options: ApmLayerOptions): ApmLayer {
  const root = new Group();
  root.visible = false;
  return {
    root,
    trains: new Map(),
    stations: new Map(),
    pickables: [],
    update() {},
    updateLabels() {},
    selectTrain() {},
    selectStation() {},
    clearSelection() {},
    syncFollow() {},
    search: () => [],
    destroy() {},
  };
}
