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

/**
 * Creates the data that the page forgets when it is closed. The time from opening the page to closing it is called a
 * visit.
 */
const createVisit = (state: TransportState | null) => ({
  /** Null while the page is closed. */
  state,
  /**
   * Changes when the page is opened or closed. Asynchronous code compares the id to check whether the page has stayed
   * open.
   */
  visitId: Symbol('visit'),
  guidanceShown: false,
  /** Whether the sheet shows routes instead of the input fields. The details for cars and taxis count as routes. */
  routesShown: false,
  roadCardShown: false,
  /** Whether a link to another page or app is being opened. Further clicks are ignored meanwhile. */
  isLinkOpening: false,
  overviewScroll: 0,
  /** Destinations that the user has typed, one for each terminal and means of transport. */
  destinationDrafts: new Map<string, string>(),
  /** The choices in the input tab that is not shown at the moment. */
  savedChoices: new Map<InputMode, TripChoices>(),
});

/**
 * Creates the data that the page keeps between redraws. The fields from `createVisit` are reset when the page is
 * closed, the others are not.
 */
export const createPageSession = () => ({
  ...createVisit(null),
  /** The page's state when it last showed the guidance. Used to show the guidance again. */
  lastStateWithGuidance: null as TransportState | null,
  /** The button that has opened the page. It gets the focus when the page is closed. */
  openingButton: null as HTMLElement | null,
  /** Which mixed trips the server can plan. Null until the server has responded. */
  journeyCapabilities: null as JourneyCapabilities | null,
});

export function startVisit(session: PageSession, state: TransportState): void {
  Object.assign(session, createVisit(state));
}

export function endVisit(session: PageSession): void {
  Object.assign(session, createVisit(null));
}

/** Returns the key of the typed destination in `destinationDrafts`. */
export const destinationDraftKey = ({ airport, terminal, entry: methodId }: TransportState): string =>
  [airport, terminal, methodId].join('|');

/** The parts of the page. They are created after the page's view and actions, because they call functions of both. */
export type PageParts = {
  layout: TransportLayout;
  flightInput: FlightInput;
  choiceDialog: TransportChoiceDialog;
  roadInfoDialog: RouteInfoDialog;
  planner: RailPlanner;
  map: TransportRouteMap;
  /** Forwards each call to the rail guidance or the mixed guidance, whichever is active. */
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
