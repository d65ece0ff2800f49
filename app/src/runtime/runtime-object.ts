import type { NativeLiveStreamFactory } from '../audio/pov/binding';
import type { AirlineBrand } from '../flights/airline-brands';
import type { flightStatusMarkup } from '../flights/flight-status';
import type { ScheduleKind, SchedulePayload, ScheduleRow } from '../flights/schedule-payload';
import type { GuidanceNotice, TransferReminderNotice } from '../journeys/guidance/notices';
import type { GuidanceSummary, NativeGuidanceProgress, RoadRouteSummary } from '../journeys/guidance/summary';
import type { JourneyFlight, JourneyFlightItem, JourneyTrack, TransportChoice } from '../journeys/journey-state';
import type { RoutePreview } from '../journeys/routes/road-responses';
import type { AirportInfo } from './app-config';
import type { AppGeolocation, LocationSettings } from './location/device-location';
import type { loadingPlaceholder } from './page/loading-placeholder';

/**
 * State that one feature has saved. Only that feature knows its fields. Other code stores it and returns it unchanged.
 */
export type Captured = Record<string, unknown>;

/**
 * The functions and settings that the features of a page share, as the global `airportAppRuntime`. `installHomeRuntime`
 * or `installSceneRuntime` sets the first members, and features add their own later.
 */
export interface AirportAppRuntime {
  loadingPlaceholder: typeof loadingPlaceholder;
  flightStatusMarkup: typeof flightStatusMarkup;
  native: boolean;
  /** False while the native app is in the background. Call `isAppForeground` instead of reading this. */
  foreground: boolean;
  /** Whether the page may play sounds. */
  mediaEnabled: boolean;
  /** Whether the page may play live streams, such as air traffic control. */
  liveMediaEnabled: boolean;
  licensedMusicEnabled: boolean;
  geolocation: AppGeolocation;
  location: LocationSettings;
  /** Like the browser's fetch, but for the API server and packaged data. Call it through `appFetch`. */
  fetch: typeof fetch;

  // Home page only
  /** Whether the transit features that follow the device's location are available. */
  centralTransitReady?: boolean;

  // Airport pages only
  povMediaEnabled?: boolean;
  bindNativePOV?: NativeLiveStreamFactory;
  airport?: string;
  /** Returns the local address of a packaged file below /static/audio/. */
  audioUrl?: (pathOrUrl: string) => Promise<string>;
  /** Returns the button on a flight card that adds the flight to the trips on the home page. */
  journeySceneButton?: (row: ScheduleRow, payload: { fetched_at?: string } & Partial<SchedulePayload>) => string;

  // Airline brands
  cachedAirlineBrands?: () => AirlineBrand[] | null;
  resolveAirlineBrands?: (list: readonly unknown[], options?: { cache?: boolean }) => Promise<AirlineBrand[]>;
  brandAssetsReady?: Promise<void>;
  chineseAirlineName?: (record: object) => string;
  airlineTailBadge?: (record: object) => string;

  // Member account
  guidanceOwner?: string;
  memberScope?: string;
  cameraPresetSync?: { ready: boolean; status: string };

  // Home page features
  currentHomeScheduleRows?: (payload: SchedulePayload | undefined, kind: ScheduleKind, now?: number) => ScheduleRow[];
  flightDirectory?: Record<string, Partial<AirportInfo>>;
  flightAirportCodes?: string[];
  isSceneAirport?: (icao: string) => boolean;
  prepareAirport?: (icao: string) => Promise<boolean>;
  cancelAirportEntry?: () => boolean;
  recordRecentAirport?: (icao: string) => Promise<unknown>;
  airportDestination?: (icao: string) => string;
  /** Returns the home page's navigation state, which can be written as JSON. */
  captureNavigation?: () => Captured;
  captureRunway?: () => { airport: string; selected: string };
  restoreRunway?: (state: { airport: string; selected: string }) => void;
  openDailyFlights?: () => void;

  // Trips, reminders and guidance
  notifyTransferReminder?: (notice?: TransferReminderNotice | null) => void;
  notifyGuidanceNotice?: (notice?: GuidanceNotice | null) => void;
  captureFlightDetail?: () => Captured | null;
  restoreFlightDetail?: (detail: Captured) => void;
  /**
   * Chooses a filter of the trips page. Works before the trips are loaded, when their filter buttons do not exist yet.
   */
  restoreTripFilter?: (filter: unknown) => void;
  saveJourneyTransport?: (track: string, choice: TransportChoice) => Promise<JourneyTrack>;
  journeyTransportItem?: (row: JourneyFlight) => JourneyFlightItem | null;
  rememberJourneyFlight?: (row: ScheduleRow, icao: string, payload: SchedulePayload | undefined) => string;
  journeyFlightAttributes?: (row: ScheduleRow, icao: string, payload: SchedulePayload | undefined) => string;
  guidanceWalkingRoute?: { key: string; route: RoutePreview } | null;

  // Airport transport guide
  openTransport?: (item: JourneyFlightItem | null, options?: Captured | null) => void;
  transportGuidance?: {
    readonly summary: GuidanceSummary | null;
    adoptNativeProgress(progress: NativeGuidanceProgress): boolean;
    /** Opens the transport page, which shows the guidance in progress. */
    resume(): void;
    end(): void;
  };
  captureTransport?: () => Captured | null;
  restoreTransport?: (state: Captured) => void;
  updateTransportFlight?: (item: JourneyFlightItem) => unknown;
  transportRoadSummary?: RoadRouteSummary | null;
}

declare global {
  var airportAppRuntime: AirportAppRuntime | undefined;
}

/** Returns the page's runtime. Undefined until `publishRuntime` has been called, and always on the website. */
export const currentRuntime = (): AirportAppRuntime | undefined => globalThis.airportAppRuntime;

export function publishRuntime(runtime: AirportAppRuntime): AirportAppRuntime {
  globalThis.airportAppRuntime = runtime;
  return runtime;
}
