import type { Camera, Object3D, Scene, Vector3, WebGLRenderer } from 'three';
import type { EntitySource, SelectEntity } from '../../scene/contracts/entity';
import type { GroundHeight } from '../../scene/contracts/scene-model';
import type { SearchItem } from '../../scene/selection/search-dialog';
import type { MetroNetworkData } from './network-data';
import type { DisplayedTrain } from './trains/train-display';

/** The fields that trains of all metro layers share. Each layer adds its own. */
export type MetroTrain = DisplayedTrain & {
  /** The point that the label marks and that the camera follows. */
  position: Vector3;
  visible: boolean;
  label?: HTMLElement;
  report?: { vehicle_no?: string; line?: string };
};

type MetroNetworkModel = {
  readonly visible: boolean;
  /** Whether the underground view is on, which shows tunnels and underground stations through the ground. */
  readonly xray: boolean;
  /** The underground view's own scene. Missing on pages without a metro. */
  readonly overlay?: Scene;
  /** Draws the underground view over the finished frame. */
  render(renderer: WebGLRenderer, camera: Camera): void;
};

/** The metro of an airport page. Pages without a metro use the empty layer of `createNullMetroLayer`. */
export type MetroLayer = {
  network: MetroNetworkModel;
  trains: ReadonlyMap<string, MetroTrain>;
  readonly pickables: Object3D[];
  search(): SearchItem[];
  entitySources: readonly EntitySource[];
  update(dt: number): void;
  /** Moves every train straight to its present position. Called when the page becomes visible again. */
  resume?(): void;
  /** Draws the visible trains. Called in each frame after `update` and after overlapping trains were hidden. */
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

/** Creates the metro layer of one airport. Long builds run in time slices and return a promise. */
export type MetroProvider = (options: MetroLayerOptions) => MetroLayer | Promise<MetroLayer>;
