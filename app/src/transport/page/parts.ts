import type { GeoPoint } from '../../core/geo-frame';
import type { GuidanceContext } from '../../journeys/guidance/state';
import type { GuidanceSummary, NativeGuidanceProgress } from '../../journeys/guidance/summary';
import type { JourneyMapView } from '../../journeys/routes/journey-cards';
import type { JourneyPreview } from '../../journeys/routes/journey-responses';
import type { TravelMode } from '../../journeys/transit/responses';
import type { TransportRouteMap } from '../map/map-types';
import type { ChosenJourney, JourneysMode, JourneysModeHost } from '../planner/planner-types';

/** What the transport page asks of the parts that it hosts. */

type Guidance = {
  readonly active: boolean;
  readonly summary: GuidanceSummary | null;
  /** Whether the progress was applied. */
  adoptNativeProgress(progress: NativeGuidanceProgress): boolean;
  /** Its card, for the sheet's body. */
  render(): string;
  /** The page no longer shows it; it goes on. */
  pause(): void;
  close(): void;
  dispose(): void;
};

export type RailGuidance = Guidance & {
  /** What it leads through; none without a trip. */
  readonly context: GuidanceContext | null;
  matchesRoute(context: GuidanceContext): boolean;
  start(context: GuidanceContext): void;
  resume(options?: { requestConsent?: boolean }): void;
};

/** The way to the boarding station. `url` shows it in the outside map. */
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
  /** Takes its route off the map; the list or the points that it was made from stay. */
  deselect(): void;
  clear(): void;
  pause(): void;
  dispose(): void;
};
export type PreviewCardOptions = { map: TransportRouteMap; fetcher: typeof fetch };

/** `onShow`: the map is about to show a route; the given part of the card is to be seen beside it. */
export type BusCardOptions = PreviewCardOptions & { airport(): string; onShow(part: HTMLElement): void };
export type RoadCardOptions = PreviewCardOptions & { onShow(card: HTMLElement): void; onExternal(url: string): void };
export type RoadCardWish = { station?: GeoPoint | null; travelMode?: 'walking' | 'driving'; url?: string | null };
export type RoadRoutePreview = PreviewCard & { open(wish: RoadCardWish): void };

/** The page does without one that is missing. */
export type TransportPartFactories = {
  createRailGuidance?(options: RailGuidanceOptions): RailGuidance;
  createMixedGuidance?(options: MixedGuidanceOptions): MixedGuidanceSession;
  createJourneysMode?(host: JourneysModeHost): JourneysMode;
  createBusRoutePreview?(options: BusCardOptions): PreviewCard;
  createRoadRoutePreview?(options: RoadCardOptions): RoadRoutePreview;
  /** Takes the place of the web map on Android. */
  createNativeTransportMap?(page: HTMLElement, options: { onBack(): void; getTitle(): string }): TransportRouteMap;
};

export type GuidanceFacade = ReturnType<typeof joinGuidances>;

/** Both guidances as one. At most one of them is active. */
export function joinGuidances(rail: RailGuidance | undefined, mixed: MixedGuidanceSession | undefined) {
  const current = () => (mixed?.active ? mixed : rail);
  const onBoth = (operation: 'close' | 'pause' | 'dispose') => () => {
    mixed?.[operation]();
    rail?.[operation]();
  };
  return {
    get active() {
      return current()?.active === true;
    },
    get summary() {
      return current()?.summary ?? null;
    },
    /** Only of a rail guidance: the mixed one draws its own route on the map. */
    get railContext() {
      return mixed?.active ? null : (rail?.context ?? null);
    },
    adoptNativeProgress: (progress: NativeGuidanceProgress) => current()?.adoptNativeProgress(progress) ?? false,
    render: () => current()?.render() ?? '',
    start(context: GuidanceContext): void {
      mixed?.close();
      rail?.start(context);
    },
    resume: (options?: { requestConsent?: boolean }) => (mixed?.active ? mixed.resume() : rail?.resume(options)),
    matchesRoute: (context: GuidanceContext) => !mixed?.active && rail?.matchesRoute(context) === true,
    close: onBoth('close'),
    pause: onBoth('pause'),
    dispose: onBoth('dispose'),
  };
}
