// Not built yet: the search through the flights of every airport. It finds nothing.
import type { AirportInfo, AppConfig } from '../runtime/app-config';
import type { RefreshOutcome } from './flight-board';

export function bindNationalFlightSearch(
  _config: AppConfig,
  _airports: readonly Partial<AirportInfo>[],
): { refresh(): Promise<RefreshOutcome> } {
  return { refresh: async () => ({ status: 'cancelled' }) };
}
