import type { GeoPoint } from '../../core/geo-frame';
import type { GuidanceContext } from '../../journeys/guidance/state';
import type { GuidanceSummary, NativeGuidanceProgress } from '../../journeys/guidance/summary';
import type { JourneyMapView } from '../../journeys/routes/journey-cards';
import type { JourneyPreview } from '../../journeys/routes/journey-responses';
import type { TravelMode } from '../../journeys/transit/responses';
import type { TransportRouteMap } from '../map/map-types';
import type { ChosenJourney, JourneysMode, JourneysModeHost } from '../planner/planner-types';

/** The parts that the transport page contains, and what it needs from them. */

type Guidance = {
  readonly active: boolean;
  readonly summary: GuidanceSummary | null;
  /** Returns whether the progress was applied. */
  adoptNativeProgress(progress: NativeGuidanceProgress): boolean;
  /** Markup of the guidance card. */
  render(): string;
  /** Called when the page no longer shows the guidance. It continues in the background. */
  pause(): void;
  close(): void;
  dispose(): void;
};

export type RailGuidance = Guidance & {
  /** The trip that is being guided, or null. */
  readonly context: GuidanceContext | null;
  matchesRoute(context: GuidanceContext): boolean;
  start(context: GuidanceContext): void;
  resume(options?: { requestConsent?: boolean }): void;
};

/** A route to the boarding station. `url` opens it in an external map app. */
export type AccessRoute = { url: string; mode: string; station?: GeoPoint | null; name?: string };

export type RailGuidanceOptions = { root: HTMLElement; onRender(): void; onAccessRoute?(route: AccessRoute): void };

export type MixedGuidanceContext = {
  airport: string;
  terminal: string;
  mode: TravelMode;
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
  replan: JourneysMode['replanJourney'];
  onRouteChanged(chosen: ChosenJourney): void;
  getOwner(): string;
  onMap(view: JourneyMapView | null): void;
  onRender(): void;
};

export type PreviewCard = {
  element: HTMLElement;
  /** Removes the card's route from the map. What the user has entered in the card stays. */
  deselect(): void;
  clear(): void;
  pause(): void;
  dispose(): void;
};
export type PreviewCardOptions = { map: TransportRouteMap; fetcher: typeof fetch };

/**
 * `onShow` is called before the map shows a route. `part` is the part of the card that should stay visible next to the
 * map.
 */
export type BusCardOptions = PreviewCardOptions & { airport(): string; onShow(part: HTMLElement): void };
export type RoadCardOptions = PreviewCardOptions & { onShow(card: HTMLElement): void; onExternal(url: string): void };
export type RoadCardRequest = { station?: GeoPoint | null; travelMode?: 'walking' | 'driving'; url?: string | null };
export type RoadRoutePreview = PreviewCard & { open(wish: RoadCardRequest): void };

/** Functions that create the page's optional parts. If a function is missing, the page works without that part. */
export type TransportPartFactories = {
  createRailGuidance?(options: RailGuidanceOptions): RailGuidance;
  createMixedGuidance?(options: MixedGuidanceOptions): MixedGuidanceSession;
  createJourneysMode?(host: JourneysModeHost): JourneysMode;
  createBusRoutePreview?(options: BusCardOptions): PreviewCard;
  createRoadRoutePreview?(options: RoadCardOptions): RoadRoutePreview;
  /** Used on Android instead of the web map. */
  createNativeTransportMap?(page: HTMLElement, options: { onBack(): void; getTitle(): string }): TransportRouteMap;
};

export type CombinedGuidance = ReturnType<typeof combineGuidances>;

/** Combines both kinds of guidance, of which at most one is active. */
export function combineGuidances(
  railGuidance: RailGuidance | undefined,
  mixedGuidance: MixedGuidanceSession | undefined,
) {
  const currentGuidance = () => (mixedGuidance?.active ? mixedGuidance : railGuidance);
  const callBoth = (operation: 'close' | 'pause' | 'dispose') => () => {
    mixedGuidance?.[operation]();
    railGuidance?.[operation]();
  };
  return {
    get active() {
      return currentGuidance()?.active === true;
    },
    get summary() {
      return currentGuidance()?.summary ?? null;
    },
    /**
     * The guided metro trip. Null during a journey with several means of transport, which draws its own route on the
     * map.
     */
    get railContext() {
      return mixedGuidance?.active ? null : (railGuidance?.context ?? null);
    },
    adoptNativeProgress: (progress: NativeGuidanceProgress) =>
      currentGuidance()?.adoptNativeProgress(progress) ?? false,
    render: () => currentGuidance()?.render() ?? '',
    start(context: GuidanceContext): void {
      mixedGuidance?.close();
      railGuidance?.start(context);
    },
    resume: (options?: { requestConsent?: boolean }) =>
      mixedGuidance?.active ? mixedGuidance.resume() : railGuidance?.resume(options),
    matchesRoute: (context: GuidanceContext) => !mixedGuidance?.active && railGuidance?.matchesRoute(context) === true,
    close: callBoth('close'),
    pause: callBoth('pause'),
    dispose: callBoth('dispose'),
  };
}
