import { isValidCoordinate } from '../../flights/geo-helpers';
import { type RouteSection, verifiedRailSections } from '../../journeys/routes/sections';
import { currentRuntime } from '../../runtime/runtime-object';
import type { RouteMapPreview, RouteMapState } from '../map/map-types';
import type { NativeTransportMapState } from './records';
import { isAwaitingFlight, isGuidanceShown } from './sheet-rows';

/** What the transport page wants the native map to show. */
export type RequestedMapState = {
  route: RouteMapState;
  preview: RouteMapPreview | null;
  context: string;
  selectingPoint: boolean;
};

/** Returns the streets of the user's current walk. Empty if no route is known for it. */
function findWalkingSections(): readonly RouteSection[] {
  const runtime = currentRuntime();
  const [summary, walk] = [runtime?.transportGuidance?.summary, runtime?.guidanceWalkingRoute];
  return summary && walk && walk.key === summary.noticeKey ? walk.route.sections : [];
}

function createRailMapState(page: HTMLElement, route: RouteMapState, contextKey: string): NativeTransportMapState {
  const { airport, plans, selected = 0 } = route;
  const { accessStation: stationToWalkTo, accessOrigin: startOfWalk } = route.context ?? {};
  const itinerary = plans?.data.airport === airport ? plans.data.itineraries[selected] : undefined;
  const ride = itinerary?.legs.find(({ mode }) => mode === 'rail');
  const firstStation = ride?.stops?.find(({ id }) => id === ride.boarding_station) ?? stationToWalkTo;
  const isGuided = isGuidanceShown(page);
  const phase = isGuided ? (page.dataset.transportGuidancePhase ?? '') : '';
  const name = ride?.boarding_name || firstStation?.name || '上車站';
  const isBeforeFirstRide = !phase || phase === 'approach';
  const rides = verifiedRailSections(itinerary).map(({ id, points, stops }) => ({ id, points, stops }));
  return {
    airport,
    sections: [...rides, ...findWalkingSections()],
    target:
      isBeforeFirstRide && isValidCoordinate(firstStation)
        ? { mode: 'walking', latitude: firstStation.latitude, longitude: firstStation.longitude, name }
        : null,
    origin: startOfWalk?.kind === 'place' ? startOfWalk : null,
    following: isGuided,
    context: contextKey,
    phase,
  };
}

export function createNativeMapState(
  page: HTMLElement,
  { route, preview, context, selectingPoint }: RequestedMapState,
): NativeTransportMapState {
  const { airport, mixed: mixedJourney } = route;
  const withoutGuidance = { following: false, context, phase: '', selectingPoint };
  if (preview) return { airport, sections: preview.sections, ...withoutGuidance };
  if (isAwaitingFlight(page)) return { airport: '', sections: [], target: null, origin: null, ...withoutGuidance };
  if (!mixedJourney) return createRailMapState(page, route, context);
  return {
    airport,
    sections: [...mixedJourney.sections, ...findWalkingSections()],
    target: mixedJourney.target,
    origin: mixedJourney.origin,
    following: mixedJourney.following === true,
    context,
    phase: page.dataset.transportGuidancePhase ?? '',
  };
}
