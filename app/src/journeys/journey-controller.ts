// Not built yet: trips and reminders. Their pages stay empty and nothing is remembered.
import type { HomeNavigation } from '../home/navigation';
import type { MapUpdateRow } from '../home/package-manager';
import type { AppConfig } from '../runtime/app-config';

export type JourneyController = {
  /** Remembers the airport that was entered last. */
  recent(icao: string): Promise<unknown>;
  maps(rows: readonly MapUpdateRow[]): unknown;
  state(): unknown;
};

export function createJourneyController(_config: AppConfig, _navigation: HomeNavigation): JourneyController {
  return { async recent() {}, maps() {}, state: () => undefined };
}
