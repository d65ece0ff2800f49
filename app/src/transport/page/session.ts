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

/** Creates the page's state, which is kept when the page is redrawn. */
export const createPageSession = () => ({
  /**
   * Null while the page is closed. Each opening creates a new object. Asynchronous code compares it to check whether
   * the page was closed or reopened.
   */
  state: null as TransportState | null,
  guidanceShown: false,
  /** Whether the sheet shows routes instead of the input fields. The guides for car and taxi count as routes. */
  routesShown: false,
  roadCardShown: false,
  fromDetail: false,
  /** Whether a link or an airport page is being opened. Other links are ignored during that time. */
  busy: false,
  overviewScroll: 0,
  /** Identifies what the sheet's content shows. If it is null, the content is created again. */
  bodyKey: null as string | null,
  /** The page's state when it last showed the guidance. Used to show the guidance again. */
  lastStateWithGuidance: null as TransportState | null,
  /** Destinations that the user has typed. The keys come from `draftKey`. */
  drafts: new Map<string, string>(),
  savedTabs: new Map<InputMode, TabState>(),
  returnFocus: null as HTMLElement | null,
  journeyCapabilities: null as JourneyCapabilities | null,
});

export const draftKey = ({ airport, terminal, entry }: TransportState): string => [airport, terminal, entry].join('|');

/** The parts of the page. They are added after the view and the actions exist, because they call these. */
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
