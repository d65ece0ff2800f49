// Not built yet: the docking preview of Kaohsiung's preview pages.
import type { Camera, Object3D } from 'three';
import type { Footprint } from '../../aircraft/placement/footprints';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { KaohsiungArrivalRoutes, KaohsiungDepartureRoutes } from './routes';

export type KaohsiungParkingPreview = {
  root?: Object3D;
  section?: HTMLElement;
  update(dt: number): void;
  clear?(): void;
};

export type KaohsiungParkingPreviewOptions = {
  data: AirportSceneData;
  layout: StandPlacer | null;
  approaches: KaohsiungArrivalRoutes | null;
  departures: KaohsiungDepartureRoutes | null;
  group: Object3D;
  container: HTMLElement | null;
  camera: Camera;
  moveCamera(point: readonly [number, number, number], distance?: number): void;
  getOccupied(): Footprint[];
};

export function createKaohsiungParkingPreview(_options: KaohsiungParkingPreviewOptions): KaohsiungParkingPreview {
  return { update() {} };
}
