import type { HomeNavigation } from '../../home/shell/navigation';
import type { JourneyCapabilities } from '../../journeys/routes/journey-responses';
import type { RouteInfoDialog } from '../../journeys/transit/route-info';
import type { TransportChoiceDialog } from '../inputs/choice-dialog';
import type { FlightInput } from '../inputs/flight-input';
import type { TransportRouteMap } from '../map/map-types';
import type { RailPlanner } from '../planner/rail-planner';
import type { PageElements } from './elements';
import type { TransportLayout } from './layout';
import type { GuidanceFacade, MixedGuidanceSession, PreviewCard, RailGuidance, RoadRoutePreview } from './parts';
import type { InputMode, TabState, TransportState } from './state';

export const PAGE_NAME = 'transport';

export type PageSession = ReturnType<typeof createPageSession>;

/** What the page remembers between renders. */
export const createPageSession = () => ({
  /** None while the page is closed. An opening makes a new record, so late answers can tell that they are late. */
  state: null as TransportState | null,
  guidanceShown: false,
  /** The planned routes, or car or taxi, stand in the place of the inputs. */
  routesShown: false,
  roadCardShown: false,
  fromDetail: false,
  /** A link or a 3D page is being opened; actions are ignored meanwhile. */
  busy: false,
  overviewScroll: 0,
  /** Of what the body shows; none makes the next render rebuild it. */
  bodyKey: null as string | null,
  /** Where the page stood when the guidance in progress began. */
  guidanceReturn: null as TransportState | null,
  /** Typed destinations, by `draftKey`. */
  drafts: new Map<string, string>(),
  savedTabs: new Map<InputMode, TabState>(),
  returnFocus: null as HTMLElement | null,
  journeyCapabilities: null as JourneyCapabilities | null,
});

export const draftKey = ({ airport, terminal, entry }: TransportState): string => [airport, terminal, entry].join('|');

/** The page's parts. They call back into the page, so this is filled after its renderer and its actions are made. */
export type PageParts = {
  layout: TransportLayout;
  flightInput: FlightInput;
  choiceDialog: TransportChoiceDialog;
  roadInfoDialog: RouteInfoDialog;
  planner: RailPlanner;
  map: TransportRouteMap;
  guidance: GuidanceFacade;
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
