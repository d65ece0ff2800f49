// Not built yet: further airports with flights, and the airport that the board remembers. The board keeps its first one.
import type { AirportInfo } from '../runtime/app-config';
import type { AirportAppRuntime } from '../runtime/runtime-object';

export type FlightDirectoryOptions = {
  runtime: AirportAppRuntime;
  /** These three are rewritten in place: others hold them. */
  registry: Record<string, Partial<AirportInfo>>;
  codes: string[];
  airports: Partial<AirportInfo>[];
  select: HTMLSelectElement;
  fetcher: typeof fetch;
};

export function bindFlightAirportDirectory(_options: FlightDirectoryOptions): { refresh(): Promise<void> } {
  return { async refresh() {} };
}

export function restoreBoardAirport(_select: HTMLSelectElement): void {}
