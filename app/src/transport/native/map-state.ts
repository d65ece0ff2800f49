import { isValidCoordinate } from '../../flights/geo-helpers';
import type { JourneyMapView } from '../../journeys/routes/journey-cards';
import { type RouteSection, type RouteStop, verifiedRailSections } from '../../journeys/routes/sections';
import type { TransitItinerary } from '../../journeys/transit/responses';
import { currentRuntime } from '../../runtime/runtime-object';
import type { RouteMapPreview, RouteMapState } from '../map/map-types';
import { guidancePhaseOf, mustEnterFlight, shownViewOf } from './page-state';
import type { NativeTransportMapState } from './records';

/** What the transport page wants the native map to show. */
export type RequestedMapState = {
  route: RouteMapState;
  /** The route of a bus, a drive or a walk that the map shows instead of the planned trip. */
  previewedRoute: RouteMapPreview | null;
  /** Identifies the trip that the page shows. */
  tripKey: string;
  /** Whether the user is asked to choose a point on the map. */
  isPickingPoint: boolean;
};

/**
 * Returns the sections of the walking route that the guidance shows now. Empty if it shows none, or if the route is not
 * known.
 */
function findWalkingSections(): readonly RouteSection[] {
  const { transportGuidance, guidanceWalkingRoute: walk } = currentRuntime() ?? {};
  if (!walk) return [];
  const shownLegKey = transportGuidance?.summary?.noticeKey;
  const isWalkShown = walk.key === shownLegKey;
  return isWalkShown ? walk.route.sections : [];
}

/** Returns the station where the user's first ride begins. Null if the ride has begun or the station is not known. */
function findWalkTarget(
  itinerary: TransitItinerary | undefined,
  firstStation: RouteStop | undefined,
  guidancePhase: string,
): NativeTransportMapState['target'] {
  const isBeforeFirstRide = guidancePhase === '' || guidancePhase === 'approach';
  if (!isBeforeFirstRide) return null;
  const ride = itinerary?.legs.find(({ mode }) => mode === 'rail');
  const boardingStop = ride?.stops?.find(({ id }) => id === ride.boarding_station);
  const station = boardingStop ?? firstStation;
  if (!isValidCoordinate(station)) return null;
  const { latitude, longitude } = station;
  return { mode: 'walking', latitude, longitude, name: ride?.boarding_name || station.name || '上車站' };
}

function railMapState(page: HTMLElement, route: RouteMapState, tripKey: string): NativeTransportMapState {
  const { airport, plans, selected = 0 } = route;
  const { accessStation: firstStation, accessOrigin: walkStart } = route.context ?? {};
  const itinerary = plans?.data.airport === airport ? plans.data.itineraries[selected] : undefined;
  const rides = verifiedRailSections(itinerary).map(({ id, points, stops }) => ({ id, points, stops }));
  const isGuided = shownViewOf(page) === 'guidance';
  const phase = isGuided ? guidancePhaseOf(page) : '';
  return {
    airport,
    sections: [...rides, ...findWalkingSections()],
    target: findWalkTarget(itinerary, firstStation, phase),
    origin: walkStart?.kind === 'place' ? walkStart : null,
    following: isGuided,
    context: tripKey,
    phase,
  };
}

function journeyMapState(
  page: HTMLElement,
  airport: string,
  { sections, target, origin, following }: JourneyMapView,
  tripKey: string,
): NativeTransportMapState {
  return {
    airport,
    sections: [...sections, ...findWalkingSections()],
    target,
    origin,
    following,
    context: tripKey,
    phase: guidancePhaseOf(page),
  };
}

/**
 * Returns what the native map must show: the bus or road route if there is one, otherwise the planned trip. While the
 * page still asks for a flight, the map stays empty.
 */
export function createNativeMapState(
  page: HTMLElement,
  { route, previewedRoute, tripKey, isPickingPoint }: RequestedMapState,
): NativeTransportMapState {
  const { airport, mixed: journey } = route;
  const stateWithoutTrip = { following: false, phase: '', context: tripKey, selectingPoint: isPickingPoint };
  if (previewedRoute) return { airport, sections: previewedRoute.sections, ...stateWithoutTrip };
  if (mustEnterFlight(page)) return { airport: '', sections: [], target: null, origin: null, ...stateWithoutTrip };
  if (journey) return journeyMapState(page, airport, journey, tripKey);
  return railMapState(page, route, tripKey);
}
