import type { HomeNavigation } from '../../home/shell/navigation';
import type { JourneyCapabilities } from '../../journeys/routes/journey-responses';
import type { RouteInfoDialog } from '../../journeys/transit/route-info';
import type { TransportChoiceDialog } from '../inputs/choice-dialog';
import type { FlightInput } from '../inputs/flight-input';
import type { TransportRouteMap } from '../map/map-types';
import type { RailPlanner } from '../planner/rail-planner';
import type { PageElements } from './elements';
import type { TransportLayout } from './layout';
import type { MixedGuidanceSession, PageGuidance, RailGuidance, RoadRouteCard, RouteCard } from './parts';
import type { InputMode, TransportState, TripChoices } from './state';

export const PAGE_NAME = 'transport';

export type PageSession = ReturnType<typeof createPageSession>;

/** What the page remembers until it is closed. */
const createVisit = () => ({
  /**
   * Null while the page is closed. Each opening creates a new object. Asynchronous code compares it to check whether
   * the page was closed or reopened.
   */
  state: null as TransportState | null,
  guidanceShown: false,
  /** Whether the sheet shows routes instead of the input fields. The guides for car and taxi count as routes. */
  routesShown: false,
  roadCardShown: false,
  overviewScroll: 0,
  /** Destinations that the user has typed. The keys come from `destinationDraftKey`. */
  destinationDrafts: new Map<string, string>(),
  savedChoices: new Map<InputMode, TripChoices>(),
});

/** Creates the page's values, which are kept when the page is redrawn. */
export const createPageSession = () => ({
  ...createVisit(),
  /** The page's state when it last showed the guidance. Used to show the guidance again. */
  lastStateWithGuidance: null as TransportState | null,
  returnFocus: null as HTMLElement | null,
  journeyCapabilities: null as JourneyCapabilities | null,
});

/** Call this when the page is closed. */
export function endVisit(session: PageSession): void {
  Object.assign(session, createVisit());
}

export const destinationDraftKey = ({ airport, terminal, entry }: TransportState): string =>
  [airport, terminal, entry].join('|');

/** The parts of the page. They are added after the view and the actions exist, because they call these. */
export type PageParts = {
  layout: TransportLayout;
  flightInput: FlightInput;
  choiceDialog: TransportChoiceDialog;
  roadInfoDialog: RouteInfoDialog;
  planner: RailPlanner;
  map: TransportRouteMap;
  guidance: PageGuidance;
  railGuidance: RailGuidance | undefined;
  mixedGuidance: MixedGuidanceSession | undefined;
  busCard: RouteCard | undefined;
  roadCard: RoadRouteCard | undefined;
};

export type PageContext = {
  navigation: Pick<HomeNavigation, 'openContextPage' | 'closeContextPage' | 'isFlightDetail'>;
  elements: PageElements;
  session: PageSession;
  parts: PageParts;
};
