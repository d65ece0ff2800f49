import type { Camera, Object3D } from 'three';
import type { Footprint } from '../../../aircraft/placement/footprints';
import type { ObservedCodes } from '../../../flights/boards';
import type { SchedulePayload } from '../../../flights/schedule-payload';
import type { SelectEntity } from '../../../scene/contracts/entity';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { Clock } from '../../routing/search';
import type { KaohsiungStandLayout } from '../layout/stand-layout';
import type { KaohsiungArrivalRoutes } from '../routes/arrival-routes';
import type { KaohsiungDepartureRoutes } from '../routes/departure-routes';

export type ObservedFlight = ObservedCodes & {
  object: Object3D;
  on_ground?: boolean | null | undefined;
  renderState?: { ground: boolean } | undefined;
};

export type KaohsiungApronContextOptions = {
  data: AirportSceneData;
  layout: KaohsiungStandLayout | null;
  approaches: KaohsiungArrivalRoutes | null;
  departures: KaohsiungDepartureRoutes | null;
  /** Content of kaohsiung-ground-cycle.json, not checked yet. */
  groundCycle: unknown;
  group: Object3D;
  camera: Camera;
  container: HTMLElement | null;
  getSchedule(): SchedulePayload | undefined;
  getObserved(): readonly ObservedFlight[];
  /**
   * Returns the footprints of the aircraft on the ground that are not simulated here. The simulated aircraft keep clear
   * of them.
   */
  getOccupied(): readonly Footprint[];
  selectEntity: SelectEntity;
  isNight(): boolean;
  isLightingEnabled(): boolean;
  /** Unix seconds. */
  now?(): number;
  /** Returns the current time in milliseconds. Used to stop searches that take too long in a frame. */
  clock?: Clock;
};

/** `KaohsiungApronContextOptions` with all defaults filled in. `layout` and `container` are never null. */
export type ApronScene = Required<KaohsiungApronContextOptions> & {
  layout: KaohsiungStandLayout;
  container: HTMLElement;
};
