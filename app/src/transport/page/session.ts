import type { HomeNavigation } from '../../home/shell/navigation';
import type { JourneyCapabilities } from '../../journeys/routes/journey-responses';
import type { RouteInfoDialog } from '../../journeys/transit/route-info';
import type { TransportChoiceDialog } from '../inputs/choice-dialog';
import type { FlightInput } from '../inputs/flight-input';
import type { TransportRouteMap } from '../map/map-types';
import type { RailPlanner } from '../planner/rail-planner';
import type { PageElements } from './elements';
import type { TransportLayout } from './layout';
import type { CombinedGuidance, MixedGuidanceSession, PreviewCard, RailGuidance, RoadRoutePreview } from './parts';
import type { InputMode, TabState, TransportState } from './state';

export const PAGE_NAME = 'transport';

export type PageSession = ReturnType<typeof createPageSession>;

/** The page's state between renders. */
export const createPageSession = () => ({
  /**
   * Null while the page is closed. Each opening creates a new object, so asynchronous code can check whether the page
   * is still the same.
   */
  state: null as TransportState | null,
  guidanceShown: false,
  /** Whether the planned routes, or the car or taxi guide, replace the input fields. */
  routesShown: false,
  roadCardShown: false,
  fromDetail: false,
  /** Whether a link or an airport page is being opened. Other actions are ignored meanwhile. */
  busy: false,
  overviewScroll: 0,
  /** Identifies the body's content. Null makes the next render rebuild it. */
  bodyKey: null as string | null,
  /** The page's state when it last showed the guidance. Returning to the guidance restores it. */
  lastStateWithGuidance: null as TransportState | null,
  /** Typed destinations; the keys come from `draftKey`. */
  drafts: new Map<string, string>(),
  savedTabs: new Map<InputMode, TabState>(),
  returnFocus: null as HTMLElement | null,
  journeyCapabilities: null as JourneyCapabilities | null,
});

export const draftKey = ({ airport, terminal, entry }: TransportState): string => [airport, terminal, entry].join('|');

/** The page's parts. They need callbacks into the page, so they are added after its view and actions exist. */
export type PageParts = {
  layout: TransportLayout;
  flightInput: FlightInput;
  choiceDialog: TransportChoiceDialog;
  roadInfoDialog: RouteInfoDialog;
  planner: RailPlanner;
  map: TransportRouteMap;
  guidance: CombinedGuidance;
  railGuidance: RailGuidance | undefined;
  mixedGuidance: MixedGuidanceSession | undefined;
  busCard: PreviewCard | undefined;
  roadCard: RoadRoutePreview | undefined;
};

export type PageContext = {
  navigation: Pick<HomeNavigation, 'openContextPage' | 'closeContextPage' | 'isContextPage' | 'isFlightDetail'>;
  elements: PageElements;
  session: PageSession;
  parts: PageParts;
};
