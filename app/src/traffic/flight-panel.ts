// Not built yet: the details of a selected flight. Nothing can be selected.
import type { ScheduleRow } from '../flights/schedule-payload';
import type { TrafficView } from './traffic-view';

export type FlightSelectOptions = { focus?: boolean; showDetails?: boolean; preserveDisclosure?: boolean };

export type FlightPanel = {
  select(id: string, options?: FlightSelectOptions): void;
  selectSchedule(serviceId: string): void;
  /** What a boarding notice or a boarding stand points to. */
  selectBoarding(key: string, row?: ScheduleRow): void;
  /** The aircraft, the schedule service and the parked aircraft. */
  clearSelection(): void;
  /** The aircraft and the schedule service only: the parked aircraft is about to be selected. */
  clearFlight(): void;
  readonly selectedAircraft: string | null;
  /** Brings an open card up to date; once a second and with every new schedule. */
  refresh(): void;
};

export type FlightPanelOptions = {
  traffic: TrafficView;
  onSelect(id: string, options?: { trackable?: boolean }): void;
  onClose(): void;
  onFollow(id: string): void;
  onGate(gate: string): void;
  moveCamera(point: readonly [number, number, number], distance?: number): void;
};

export function createFlightPanel(_options: FlightPanelOptions): FlightPanel {
  return {
    select() {},
    selectSchedule() {},
    selectBoarding() {},
    clearSelection() {},
    clearFlight() {},
    selectedAircraft: null,
    refresh() {},
  };
}
