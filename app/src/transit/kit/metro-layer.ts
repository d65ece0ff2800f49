import type { Camera, Object3D, Scene, Vector3, WebGLRenderer } from 'three';
import type { EntitySource, SelectEntity } from '../../scene/contracts/entity';
import type { GroundHeight } from '../../scene/contracts/scene-model';
import type { SearchItem } from '../../scene/selection/search-dialog';
import type { MetroNetworkData } from './network-data';
import type { DisplayedTrain } from './trains/train-display';

/** A train of a metro layer; each provider adds fields of its own. */
export type MetroTrain = DisplayedTrain & {
  /** Where its label stands and the camera follows it. */
  position: Vector3;
  visible: boolean;
  label?: HTMLElement;
  report?: { vehicle_no?: string; line?: string };
};

type MetroNetworkModel = {
  readonly visible: boolean;
  /** The underground view, drawn over the finished picture. */
  readonly xray: boolean;
  /** What it draws; none where there is no metro. */
  readonly overlay?: Scene;
  render(renderer: WebGLRenderer, camera: Camera): void;
};

/** What a page touches of its metro system; a page without one has the layer of `createNullMetroLayer`. */
export type MetroLayer = {
  network: MetroNetworkModel;
  trains: ReadonlyMap<string, MetroTrain>;
  readonly pickables: Object3D[];
  search(): SearchItem[];
  entitySources: readonly EntitySource[];
  update(dt: number): void;
  /** After a pause: every train is put where it is now. */
  resume?(): void;
  /** After `update` and the culling of overlaps: hands the trains that are left to their display. */
  drawTrains?(): void;
  updateLabels(show: boolean, categories?: { stations: boolean; trains: boolean }): void;
};

export type MetroLayerOptions = {
  data: MetroNetworkData;
  scene: Scene;
  camera: Camera;
  moveCamera(point: readonly [number, number, number], distance?: number): void;
  isNight(): boolean;
  terrainHeight?: GroundHeight | undefined;
  airportFeatures: Map<string, Object3D>;
  roadObjects: Object3D[];
  onClose(): void;
  selectEntity: SelectEntity;
};

/** A provider whose build is long does it in slices, and answers when it is done. */
export type MetroProvider = (options: MetroLayerOptions) => MetroLayer | Promise<MetroLayer>;
