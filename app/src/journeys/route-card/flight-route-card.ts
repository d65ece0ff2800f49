// Not built yet: the map of a flight's route. Nothing is drawn into its slot.
import type { AppConfig } from '../../runtime/app-config';
import type { JourneyFlight } from '../journey-state';

export type FlightRouteState = {
  /** The service date is confirmed. */
  verified: boolean;
  fetchedAt: string;
};

export type FlightRouteCardOptions = FlightRouteState & { flight: JourneyFlight; config: AppConfig };

export type FlightRouteCard = {
  setFlight(flight: JourneyFlight, state?: Partial<FlightRouteState>): void;
  dispose(): void;
};

export const createFlightRouteCard = (_slot: HTMLElement, _options: FlightRouteCardOptions): FlightRouteCard => ({
  setFlight() {},
  dispose() {},
});
