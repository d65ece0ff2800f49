import { isValidCoordinate } from '../../flights/geo-helpers';
import type { JourneyMapView } from '../../journeys/routes/journey-cards';
import { type RouteSection, type RouteStop, verifiedRailSections } from '../../journeys/routes/sections';
import type { TransitItinerary } from '../../journeys/transit/responses';
import { currentRuntime } from '../../runtime/runtime-object';
import type { RouteMapPreview, RouteMapState } from '../map/map-types';
import { guidancePhaseOf, isGuidanceShown, mustEnterFlight } from './page-state';
import type { NativeTransportMapState } from './records';

/** What the transport page wants the native map to show. */
export type RequestedMapState = {
  route: RouteMapState;
  preview: RouteMapPreview | null;
  context: string;
  selectingPoint: boolean;
};

/** Returns the streets of the walk that the guidance shows now. Empty if it shows none, or if no route is known for it. */
function findWalkingSections(): readonly RouteSection[] {
  const runtime = currentRuntime();
  const currentLegKey = runtime?.transportGuidance?.summary?.noticeKey;
  const walk = runtime?.guidanceWalkingRoute;
  return walk && walk.key === currentLegKey ? walk.route.sections : [];
}

/** Returns the station where the user's first ride begins. Null if the ride has begun or the station is not known. */
function findWalkTarget(
  itinerary: TransitItinerary | undefined,
  accessStation: RouteStop | undefined,
  guidancePhase: string,
): NativeTransportMapState['target'] {
  const isBeforeFirstRide = guidancePhase === '' || guidancePhase === 'approach';
  if (!isBeforeFirstRide) return null;
  const ride = itinerary?.legs.find(({ mode }) => mode === 'rail');
  const boardingStop = ride?.stops?.find(({ id }) => id === ride.boarding_station);
  const station = boardingStop ?? accessStation;
  if (!isValidCoordinate(station)) return null;
  const { latitude, longitude } = station;
  return { mode: 'walking', latitude, longitude, name: ride?.boarding_name || station.name || '上車站' };
}

function railMapState(page: HTMLElement, route: RouteMapState, contextKey: string): NativeTransportMapState {
  const { airport, plans, selected = 0 } = route;
  const { accessStation, accessOrigin } = route.context ?? {};
  const itinerary = plans?.data.airport === airport ? plans.data.itineraries[selected] : undefined;
  const rides = verifiedRailSections(itinerary).map(({ id, points, stops }) => ({ id, points, stops }));
  const isGuided = isGuidanceShown(page);
  const phase = isGuided ? guidancePhaseOf(page) : '';
  return {
    airport,
    sections: [...rides, ...findWalkingSections()],
    target: findWalkTarget(itinerary, accessStation, phase),
    origin: accessOrigin?.kind === 'place' ? accessOrigin : null,
    following: isGuided,
    context: contextKey,
    phase,
  };
}

function journeyMapState(
  page: HTMLElement,
  airport: string,
  { sections, target, origin, following }: JourneyMapView,
  contextKey: string,
): NativeTransportMapState {
  return {
    airport,
    sections: [...sections, ...findWalkingSections()],
    target,
    origin,
    following,
    context: contextKey,
    phase: guidancePhaseOf(page),
  };
}

export function createNativeMapState(
  page: HTMLElement,
  { route, preview, context, selectingPoint }: RequestedMapState,
): NativeTransportMapState {
  const withoutGuidance = { following: false, context, phase: '', selectingPoint };
  if (preview) return { airport: route.airport, sections: preview.sections, ...withoutGuidance };
  if (mustEnterFlight(page)) return { airport: '', sections: [], target: null, origin: null, ...withoutGuidance };
  if (route.mixed) return journeyMapState(page, route.airport, route.mixed, context);
  return railMapState(page, route, context);
}
