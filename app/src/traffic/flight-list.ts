// Not built yet: the list of flights and its status lines. The panel keeps its first texts.
import type { FlightPanel } from './flight-panel';
import type { TrafficView } from './traffic-view';

export type FlightList = {
  /** Counts, status and times; once a second and after every request for positions. */
  refreshStatus(): void;
  /** The open tab. */
  render(): void;
  /** The same, but only while the tab of ground and stands is open. */
  renderStands(): void;
};

export type FlightListOptions = {
  traffic: TrafficView;
  panel: FlightPanel;
  pollSchedule(): Promise<void>;
};

export function createFlightList(_options: FlightListOptions): FlightList {
  return { refreshStatus() {}, render() {}, renderStands() {} };
}
