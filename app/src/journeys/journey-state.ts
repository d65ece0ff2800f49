import type { ScheduleRow } from '../flights/schedule-payload';
import type { MapUpdateRow } from '../home/packages/manager';

/** The records of trips and reminders. The native side keeps them; pages hold its latest answer and redraw from it. */

/** A flight of the trips: a schedule's row that names its airport. */
export type JourneyFlight = ScheduleRow & { airport: string; service_date?: string };

export type JourneyRole = 'self' | 'pickup';

/** The way to or from the airport that belongs to a trip. */
export type TransportChoice = {
  airport: string;
  /** An item of the access guide. */
  entry: string;
  terminal: string;
  /** The schedule named it, not the user: it gives way to a newer schedule. */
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
  /** Minutes before the scheduled time: 0 (no reminder), 30, 60, 120 or 180. */
  lead: number;
  transport?: TransportChoice | null;
};

/** Starts the id of a record about a newer map; such a record names its airport. */
export const MAP_UPDATE_PREFIX = 'map|';

export type JourneyEvent = {
  id: string;
  title: string;
  body: string;
  read: boolean;
  /** Never shown any more. */
  resolved?: boolean;
  /** Epoch ms. */
  at: number;
  /** The track it is about. */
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
  /** The user wants device notifications; `permission` says whether the system allows them. */
  notifications: boolean;
  permission?: boolean;
  /** Changes of flights are looked for in the background, too. */
  background: boolean;
  /** False: the trips of this device's guest. */
  accountScoped?: boolean;
  /** Trips of the guest that the member could take over. */
  guestTrackCount?: number;
  /** Left by a tapped notification, in one answer only: "map:" and an airport, or a track's key. */
  pending?: string | null;
  pendingTransport?: boolean;
  /** The new track, in the answer to "add". */
  selectedKey?: string;
  /** Trips taken over, in the answer to "merge-guest". */
  mergeAdded?: number;
};

export const noJourneys = (): JourneyState => ({
  tracks: [],
  events: [],
  favorites: [],
  recent: [],
  notifications: false,
  background: false,
});

/** The user wants them, and the system allows them. */
export const areNotificationsOn = ({ notifications, permission }: JourneyState): boolean =>
  notifications && permission === true;

/** The flight that the detail page shows. */
export type JourneyFlightItem = {
  flight: JourneyFlight;
  /** Empty when unknown. */
  fetched_at: string;
  /** The service date is confirmed. */
  verified: boolean;
  /** Its track, when it is one of the trips. */
  t?: JourneyTrack;
  trackingSupported?: boolean;
  /** The `status` of the answer in which a lookup found it. */
  payloadStatus?: string;
};

/** What another page load needs to show the same flight again. */
export type FlightDetailCapture = Pick<JourneyFlightItem, 'flight' | 'fetched_at' | 'verified'> & {
  role: JourneyRole | null;
  fromFlights: boolean;
};

export type TripFilter = 'all' | JourneyRole;

/** What the sheet of the detail page changes. */
export type JourneySetting = 'role' | 'lead';

/** What pages read each time they draw. The controller alone changes it. */
export type JourneyView = {
  readonly state: JourneyState;
  /** False until the trips of the current owner have arrived: pages then show loading cards. */
  readonly ready: boolean;
  /** The member's e-mail, "" for the guest; never an e-mail while the member is unknown. */
  readonly owner: string;
  readonly filter: TripFilter;
  /** Only maps that can be updated. */
  readonly mapUpdates: readonly MapUpdateRow[];
  readonly detail: JourneyFlightItem | null;
  /** The detail page was opened from the flights tab. */
  readonly fromFlights: boolean;
  /** What the open sheet changes; null while there is none. */
  readonly setting: JourneySetting | null;
  /** A choice of the sheet is being saved. */
  readonly saving: boolean;
};
