// Not built yet: model aircraft on Kaohsiung's apron. None appear.
import type { Camera, Object3D } from 'three';
import type { Footprint } from '../../aircraft/placement/footprints';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { OperationsSnapshot } from '../../traffic/panels/operations-bar';
import type { FollowCandidate } from '../../traffic/tour/follow-candidates';
import type { TrafficAircraft } from '../../traffic/traffic-layer';
import type { KaohsiungArrivalRoutes } from './routes/arrival-routes';
import type { KaohsiungDepartureRoutes } from './routes/departure-routes';

export type ContextAircraft = { object: Object3D; model: string; pose?: Footprint; row?: ScheduleRow };

export type KaohsiungApronContext = {
  aircraft: Map<string, ContextAircraft>;
  update(dt: number): void;
  updateLabels(show: boolean): void;
  select(key?: string): void;
  clearSelection(): void;
  destroy(): void;
  operationsSnapshot?(): OperationsSnapshot | undefined;
  followCandidates?(): FollowCandidate[];
  followPosition?(id: string): Object3D | null;
  followName?(id: string): string;
};

export type KaohsiungApronContextOptions = {
  data: AirportSceneData;
  layout: StandPlacer | null;
  approaches: KaohsiungArrivalRoutes | null;
  departures: KaohsiungDepartureRoutes | null;
  groundCycle: unknown;
  group: Object3D;
  camera: Camera;
  container: HTMLElement | null;
  getSchedule(): SchedulePayload | undefined;
  getObserved(): TrafficAircraft[];
  getOccupied(): Footprint[];
  moveCamera(point: readonly [number, number, number], distance?: number): void;
  isNight(): boolean;
  isLightingEnabled(): boolean;
  isFollowing(id: string): boolean;
  onFollow(id: string): void;
  onSelect(): void;
  onClose(): void;
  onDemoFollow(): void;
  onDemoStop(): void;
};

export function createKaohsiungApronContext(_options: KaohsiungApronContextOptions): KaohsiungApronContext {
  return { aircraft: new Map(), update() {}, updateLabels() {}, select() {}, clearSelection() {}, destroy() {} };
}
