import { isValidCoordinate } from '../../flights/geo-helpers';
import { type RouteSection, verifiedRailSections } from '../../journeys/routes/sections';
import { currentRuntime } from '../../runtime/runtime-object';
import type { RouteMapPreview, RouteMapState } from '../map/map-types';
import type { NativeTransportMapState } from './records';
import { showsGuidance, waitsForFlight } from './sheet-rows';

/** What the page has told its map. */
export type MapWishes = {
  route: RouteMapState;
  preview: RouteMapPreview | null;
  context: string;
  selectingPoint: boolean;
};

/** The streets of the walk that the guidance is at. */
function walkingSections(): readonly RouteSection[] {
  const runtime = currentRuntime();
  const [summary, walk] = [runtime?.transportGuidance?.summary, runtime?.guidanceWalkingRoute];
  return summary && walk && walk.key === summary.noticeKey ? walk.route.sections : [];
}

function railPlanState(page: HTMLElement, route: RouteMapState, context: string): NativeTransportMapState {
  const { airport, plans, selected = 0 } = route;
  const { accessStation, accessOrigin } = route.context ?? {};
  const itinerary = plans?.data.airport === airport ? plans.data.itineraries[selected] : undefined;
  const ride = itinerary?.legs.find(({ mode }) => mode === 'rail');
  const stop = ride?.stops?.find(({ id }) => id === ride.boarding_station) ?? accessStation;
  const following = showsGuidance(page);
  const phase = following ? (page.dataset.transportGuidancePhase ?? '') : '';
  const name = ride?.boarding_name || stop?.name || '上車站';
  const isOnTheWay = !phase || phase === 'approach';
  const rides = verifiedRailSections(itinerary).map(({ id, points, stops }) => ({ id, points, stops }));
  return {
    airport,
    sections: [...rides, ...walkingSections()],
    target:
      isOnTheWay && isValidCoordinate(stop)
        ? { mode: 'walking', latitude: stop.latitude, longitude: stop.longitude, name }
        : null,
    origin: accessOrigin?.kind === 'place' ? accessOrigin : null,
    following,
    context,
    phase,
  };
}

export function nativeMapState(
  page: HTMLElement,
  { route, preview, context, selectingPoint }: MapWishes,
): NativeTransportMapState {
  const { airport, mixed } = route;
  const atRest = { following: false, context, phase: '', selectingPoint };
  if (preview) return { airport, sections: preview.sections, ...atRest };
  if (waitsForFlight(page)) return { airport: '', sections: [], target: null, origin: null, ...atRest };
  if (!mixed) return railPlanState(page, route, context);
  return {
    airport,
    sections: [...mixed.sections, ...walkingSections()],
    target: mixed.target,
    origin: mixed.origin,
    following: mixed.following === true,
    context,
    phase: page.dataset.transportGuidancePhase ?? '',
  };
}
