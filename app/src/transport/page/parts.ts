import type { GeoPoint } from '../../core/geo-frame';
import type { GuidanceContext } from '../../journeys/guidance/state';
import type { GuidanceSummary, NativeGuidanceProgress } from '../../journeys/guidance/summary';
import type { JourneyMapView } from '../../journeys/routes/journey-cards';
import type { JourneyPreview } from '../../journeys/routes/journey-responses';
import type { TravelDirection } from '../../journeys/transit/responses';
import type { TransportRouteMap } from '../map/map-types';
import type { ChosenJourney, MixedTripPlanner, MixedTripPlannerHost } from '../planner/planner-types';

/**
 * Interfaces of the parts of which the transport page consists, such as the guidance and the cards. There are two kinds
 * of guidance: for rail trips, which only use the metro, and for mixed trips, which use several means of transport.
 */

type Guidance = {
  readonly active: boolean;
  readonly summary: GuidanceSummary | null;
  /**
   * Continues the guidance from the step that the native app has reached in the background. Returns false if this step
   * does not fit the guided trip.
   */
  adoptNativeProgress(progress: NativeGuidanceProgress): boolean;
  /** Markup of the guidance card. */
  render(): string;
  /** Called when the page hides the guidance. The guided trip stays active, and the user can return to it. */
  pause(): void;
  close(): void;
  dispose(): void;
};

export type RailGuidance = Guidance & {
  /** The planned metro trip along which the user is guided. Null if there is none. */
  readonly context: GuidanceContext | null;
  matchesRoute(context: GuidanceContext): boolean;
  start(context: GuidanceContext): void;
  resume(options?: { requestConsent?: boolean }): void;
};

/** The way to the station where the trip begins. `url` opens it in a map app. */
export type AccessRoute = { url: string; mode: string; station?: GeoPoint | null; name?: string };

export type RailGuidanceOptions = { root: HTMLElement; onRender(): void; onAccessRoute?(route: AccessRoute): void };

export type MixedGuidanceContext = {
  airport: string;
  terminal: string;
  mode: TravelDirection;
  airportName?: string;
  method?: string;
};

export type MixedGuidanceSession = Guidance & {
  matches(journey: JourneyPreview, index: number, context: MixedGuidanceContext): boolean;
  start(context: MixedGuidanceContext, journey: JourneyPreview, index: number): void;
  resume(): void;
};

export type MixedGuidanceOptions = {
  root: HTMLElement;
  replan: MixedTripPlanner['replanJourney'];
  onRouteChanged(chosen: ChosenJourney): void;
  getOwner(): string;
  onMap(view: JourneyMapView | null): void;
  onRender(): void;
};

export type RouteCard = {
  element: HTMLElement;
  /** Removes the card's route from the map. The user's input in the card is kept. */
  removeRoute(): void;
  clear(): void;
  pause(): void;
  dispose(): void;
};
export type RouteCardOptions = { map: TransportRouteMap; fetcher: typeof fetch };

export type BusCardOptions = RouteCardOptions & {
  airport(): string;
  /** Lowers the sheet, so that the map is visible. `scrollSheetTo` is the part of the card that stays visible. */
  revealMap(options: { scrollSheetTo: HTMLElement }): void;
};
/** `onShow` must add the card to the page and show the map. */
export type RoadCardOptions = RouteCardOptions & { onShow(card: HTMLElement): void; onExternal(url: string): void };
export type RoadCardRequest = { station?: GeoPoint | null; travelMode?: 'walking' | 'driving'; url?: string | null };
export type RoadRouteCard = RouteCard & { open(wish: RoadCardRequest): void };

/** Functions that create the optional parts of the page. A part is left out if its function is missing. */
export type TransportPartFactories = {
  createRailGuidance?(options: RailGuidanceOptions): RailGuidance;
  createMixedGuidance?(options: MixedGuidanceOptions): MixedGuidanceSession;
  createMixedTripPlanner?(host: MixedTripPlannerHost): MixedTripPlanner;
  createBusRoutePreview?(options: BusCardOptions): RouteCard;
  createRoadRoutePreview?(options: RoadCardOptions): RoadRouteCard;
  /** Creates the native map that replaces the web map on Android. */
  createNativeTransportMap?(page: HTMLElement, options: { onBack(): void; getTitle(): string }): TransportRouteMap;
};

export type PageGuidance = ReturnType<typeof createPageGuidance>;

/**
 * Combines the guidance for metro trips ("rail") and the one for trips by several means of transport ("mixed") in one
 * object, for code that works with both. Calls go to the mixed guidance while it is active, otherwise to the rail
 * guidance.
 */
export function createPageGuidance(
  railGuidance: RailGuidance | undefined,
  mixedGuidance: MixedGuidanceSession | undefined,
) {
  const currentGuidance = () => (mixedGuidance?.active ? mixedGuidance : railGuidance);
  return {
    get active() {
      return currentGuidance()?.active === true;
    },
    get summary() {
      return currentGuidance()?.summary ?? null;
    },
    /**
     * The guided rail trip, which the page draws on the map. Null if the mixed guidance is active: it draws its own.
     */
    get railContext() {
      return mixedGuidance?.active ? null : (railGuidance?.context ?? null);
    },
    adoptNativeProgress: (progress: NativeGuidanceProgress) =>
      currentGuidance()?.adoptNativeProgress(progress) ?? false,
    render: () => currentGuidance()?.render() ?? '',
    /** Starts the guidance for a rail trip. */
    start(context: GuidanceContext): void {
      mixedGuidance?.close();
      railGuidance?.start(context);
    },
    resume: (options?: { requestConsent?: boolean }) =>
      mixedGuidance?.active ? mixedGuidance.resume() : railGuidance?.resume(options),
    matchesRoute: (context: GuidanceContext) => !mixedGuidance?.active && railGuidance?.matchesRoute(context) === true,
    close(): void {
      mixedGuidance?.close();
      railGuidance?.close();
    },
    pause(): void {
      mixedGuidance?.pause();
      railGuidance?.pause();
    },
    dispose(): void {
      mixedGuidance?.dispose();
      railGuidance?.dispose();
    },
  };
}
