// Not built yet: the bar of coming departures, arrivals and boarding calls; the records that others hand to it are complete.
import type { SchedulePayload, ScheduleRow } from '../flights/schedule-payload';
import type { AirportSceneData } from '../scene/scene-data';
import type { BoardingStands } from './boarding-stands';
import type { TrafficAircraft } from './traffic-aircraft';

export type OperationsEntry = {
  key: string;
  code: string;
  row?: object;
  state: string;
  location?: string;
  route?: string;
  model?: string;
  observed?: boolean;
  estimated?: boolean;
  cancelled?: boolean;
};

export type OperationsSnapshot = {
  departure: OperationsEntry[];
  arrival: OperationsEntry[];
  ground: OperationsEntry[];
  /** Shown under an empty list. */
  message: string;
  timetable?: boolean;
};

export type OperationsSimulation = {
  snapshot(): OperationsSnapshot | undefined;
  select(key: string): void;
};

export type OperationsBar = {
  /** `now` on the page clock. Nothing changes on the page while nothing has changed here. */
  draw(aircraft: readonly TrafficAircraft[], schedule: SchedulePayload | undefined, now: number): void;
};

export type OperationsBarOptions = {
  data: AirportSceneData;
  scheduleReady: boolean;
  announcementsReady: boolean;
  onFlight(id: string): void;
  /** Shows the details of a schedule service. */
  onSchedule(serviceId: string): void;
  onBoarding(key: string, row?: ScheduleRow): void;
  parkingStates: BoardingStands['states'];
  simulation: OperationsSimulation | null;
};

export function createOperationsBar(_options: OperationsBarOptions): OperationsBar {
  return { draw() {} };
}
