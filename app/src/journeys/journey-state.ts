import type { ScheduleRow } from '../flights/schedule-payload';
import type { MapUpdateRow } from '../home/packages/manager';

// These types describe trips and reminders. The native app stores them, and the pages draw its latest response.

/** The flight of a trip: a schedule row with its airport. */
export type JourneyFlight = ScheduleRow & { airport: string; service_date?: string };

export type JourneyRole = 'self' | 'pickup';

/** How the user wants to travel to or from the airport of a trip. */
export type TransportChoice = {
  airport: string;
  /** Id of an entry in the transport guide. */
  entry: string;
  terminal: string;
  /** Whether the terminal comes from the schedule and not from the user. A newer schedule then replaces it. */
  terminalAnnounced?: true;
  place: string;
  mode: 'to' | 'from' | 'pickup' | 'dropoff';
};

export type JourneyTrack = {
  key: string;
  flight: JourneyFlight;
  fetched_at: string;
  fresh: boolean;
  role: JourneyRole;
  /** How many minutes before the flight the user is reminded: 30, 60, 120 or 180, or 0 for no reminder. */
  lead: number;
  transport?: TransportChoice | null;
};

/** Prefix of the ids of events about a map update. These events have an airport. */
export const MAP_UPDATE_PREFIX = 'map|';

export type JourneyEvent = {
  id: string;
  title: string;
  body: string;
  read: boolean;
  /** Whether the event is done with and no longer shown. */
  resolved?: boolean;
  /** Unix milliseconds. */
  at: number;
  /** Key of the trip that the event is about. */
  key?: string;
  airport?: string;
  is_cargo?: boolean;
  IsCargo?: boolean;
};

export type JourneyState = {
  tracks: JourneyTrack[];
  /** Oldest first. */
  events: JourneyEvent[];
  favorites: unknown[];
  recent: unknown[];
  /** Whether the user wants notifications. */
  notifications: boolean;
  /** Whether the system allows notifications. */
  permission?: boolean;
  /** Whether flights are also checked for changes in the background. */
  background: boolean;
  /** False if these are the guest's trips on this device. */
  accountScoped?: boolean;
  /** Number of guest trips that the member could take over. */
  guestTrackCount?: number;
  /**
   * What a tapped notification should open: "map:" with an airport, or the key of a trip. Contained in one response
   * only.
   */
  pending?: string | null;
  pendingTransport?: boolean;
  /** Key of the new trip, in the response to "add". */
  selectedKey?: string;
  /** Number of trips taken over, in the response to "merge-guest". */
  mergeAdded?: number;
};

export const emptyJourneyState = (): JourneyState => ({
  tracks: [],
  events: [],
  favorites: [],
  recent: [],
  notifications: false,
  background: false,
});

/** Whether the user wants notifications and the system allows them. */
export const areNotificationsOn = ({ notifications, permission }: JourneyState): boolean =>
  notifications && permission === true;

/** A flight that the detail page can show. */
export type JourneyFlightItem = {
  flight: JourneyFlight;
  /** Empty if unknown. */
  fetched_at: string;
  /** Whether the airport's schedule contains the flight's date. Otherwise the date is only assumed. */
  verified: boolean;
  /** The user's trip for this flight, if there is one. */
  t?: JourneyTrack;
  trackingSupported?: boolean;
  /** The `status` of the search's response, such as "live". Undefined if the flight was not found by a search. */
  payloadStatus?: string;
};

/** Stored to show the same flight again after the page was reloaded. */
export type FlightDetailCapture = Pick<JourneyFlightItem, 'flight' | 'fetched_at' | 'verified'> & {
  role: JourneyRole | null;
  fromFlights: boolean;
};

export type TripFilter = 'all' | JourneyRole;

/** The fields of a `JourneyTrack` that the user can change in the settings dialog. */
export type JourneySetting = 'role' | 'lead';

/** What the pages read when they draw. Only the controller changes it. */
export type JourneyView = {
  readonly state: JourneyState;
  /** False until the current user's trips have been loaded. Meanwhile pages show loading cards. */
  readonly ready: boolean;
  /** The member's e-mail address, "" for the guest, or "member" if a member is signed in whose address is unknown. */
  readonly owner: string;
  readonly filter: TripFilter;
  /** The installed maps for which a newer version is available. */
  readonly mapUpdates: readonly MapUpdateRow[];
  readonly detail: JourneyFlightItem | null;
  /** Whether the detail page was opened from the flights tab. */
  readonly fromFlights: boolean;
  /** The setting that the open dialog is for, or null. */
  readonly setting: JourneySetting | null;
  /** Whether a choice in the dialog is being saved. */
  readonly saving: boolean;
};
