// Not built yet: national and high-speed railways in the scene. Without a builder, the page shows none of them.
import type { Camera, Intersection, Object3D, Raycaster, Vector3, WebGLRenderer } from 'three';
import type { PlanPoint } from '../../scene/contracts/scene-data';
import type { GroundHeight } from '../../scene/contracts/scene-model';

export type NationalRailStation = { id: string; name: string; system: 'TRA' | 'THSR'; point: PlanPoint };
/** A file /static/data/national-rail-ICAO.json. */
export type NationalRailData = { stations: NationalRailStation[]; [member: string]: unknown };

export type NationalTrain = {
  labelPosition: Vector3;
  serviceKey: string;
  serviceRow?: { train: string; destination: string };
  model?: string;
  [member: string]: unknown;
};

export type NationalRailModel = {
  /** Its visibility is the layer's switch. */
  root: Object3D;
  /** Trains in tunnels, drawn over the finished picture. */
  overlay: Object3D;
  stations: Map<string, Object3D>;
  activeTrains: Map<string, NationalTrain>;
  /** Grows whenever a train leaves service or changes its destination. */
  readonly serviceRevision: number;
  pickTrain(raycaster: Raycaster): Intersection | null;
  setNight(on: boolean): void;
  render(renderer: WebGLRenderer, camera: Camera): void;
  [member: string]: unknown;
};

export const buildNationalRail = undefined as
  | ((data: NationalRailData, terrainHeight: GroundHeight) => NationalRailModel)
  | undefined;
