import type { SchedulePayload } from '../flights/schedule-payload';
import type { MapUpdateRow } from '../home/packages/manager';
import { type PluginEvents, registerPlugin } from '../runtime/native/native-bridge';
import type { GuidancePlugin } from './guidance/bridge';
import type { JourneyFlight, JourneyState, TransportChoice } from './journey-state';

/** The changes that a page can make to the user's trips, settings and recent airports, with the data for each. */
export type JourneyChanges = {
  recent: { airport: string };
  settings: { network: boolean } | { notifications: false } | { background: boolean };
  add: { flight: JourneyFlight; fetched_at: string };
  remove: { key: string };
  edit: { key: string; role: string } | { key: string; lead: number };
  read: Record<string, never>;
  'merge-guest': Record<string, never>;
  transport: { key: string; choice: TransportChoice };
};

/** The native plugin that stores each user's trips, sends reminders and checks the flights for changes. */
export type JourneysPlugin = GuidancePlugin &
  PluginEvents<{ openJourney: unknown; openTransport: unknown }> & {
    scope(request: { owner: string }): Promise<JourneyState>;
    state(): Promise<JourneyState>;
    update<Action extends keyof JourneyChanges>(request: {
      action: Action;
      data: JourneyChanges[Action];
    }): Promise<JourneyState>;
    mapUpdates(request: { rows: readonly MapUpdateRow[] }): Promise<JourneyState>;
    refresh(): Promise<JourneyState>;
    ingest(request: { payload: SchedulePayload }): Promise<JourneyState>;
    enableNotifications(): Promise<JourneyState>;
    previewSound(): Promise<unknown>;
    notificationSettings(): Promise<unknown>;
  };

export const journeysPlugin = registerPlugin<JourneysPlugin>('FlightJourneys');
