import type { PovBindingFactory } from '../audio/pov/binding';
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

/** A record whose form belongs to the feature that makes it; others only hand it back. */
export type Captured = Record<string, unknown>;

/**
 * The services that every feature of a page finds under `airportAppRuntime`. The page's installer
 * sets the first block; features add their own members later, to the same object.
 */
export interface AirportAppRuntime {
  loadingPlaceholder: typeof loadingPlaceholder;
  flightStatusMarkup: typeof flightStatusMarkup;
  native: boolean;
  /** False while the native app is in the background. Ask `isAppForeground` rather than this. */
  foreground: boolean;
  mediaEnabled: boolean;
  liveMediaEnabled: boolean;
  licensedMusicEnabled: boolean;
  geolocation: AppGeolocation;
  location: LocationSettings;
  /** As the platform's fetch, for the API server and packaged data. Call it through `appFetch`. */
  fetch: typeof fetch;

  // Home page only
  centralTransitReady?: boolean;

  // Airport pages only
  povMediaEnabled?: boolean;
  bindNativePOV?: PovBindingFactory;
  airport?: string;
  /** Local address of a packaged file below /static/audio/. */
  audioUrl?: (pathOrUrl: string) => Promise<string>;
  /** Markup of the button that hands a flight of the scene to the trips of the home page. */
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
  /** The home page's navigation state, ready to be written as JSON. */
  captureNavigation?: () => Captured;
  captureRunway?: () => { airport: string; selected: string };
  restoreRunway?: (state: { airport: string; selected: string }) => void;
  openDailyFlights?: () => void;

  // Trips, reminders and guidance
  notifyTransferReminder?: (notice?: TransferReminderNotice | null) => void;
  notifyGuidanceNotice?: (notice?: GuidanceNotice | null) => void;
  captureFlightDetail?: () => Captured | null;
  restoreFlightDetail?: (detail: Captured) => void;
  /** For a page whose trips, and with them the filter's buttons, have not arrived yet. */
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
    /** Opens the transport page on the guidance in progress. */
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

/** The page's runtime at this moment; none in a plain browser and before the installer ran. */
export const currentRuntime = (): AirportAppRuntime | undefined => globalThis.airportAppRuntime;

export function publishRuntime(runtime: AirportAppRuntime): AirportAppRuntime {
  globalThis.airportAppRuntime = runtime;
  return runtime;
}
