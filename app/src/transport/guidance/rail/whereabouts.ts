import { haversineMeters } from '../../../flights/geo-helpers';
import { createEvidence, isGuidanceFix, progressThresholds } from '../../../journeys/guidance/progress-detector';
import { ON_TRACK_M, projectOntoTrack } from '../../../journeys/guidance/riding-evidence';
import type { PositionFix } from '../../../runtime/location/device-location';
import { awaitedRideIndex, endsOf, legsOf, type RailTrip, type Stop, trackOf } from './trip';

const ON_FOOT_MPS = 2.5;
/** So far along its track nobody is still waiting for the ride. The awaited one has better witnesses nearer by. */
const UNDER_WAY_M = { later: 250, awaited: 1000 };

/** Before a ride, on its train, or at its end. `metres` is how far along its track. */
export type Whereabouts = { ride: number; stage: 'before' | 'on' | 'after'; metres: number };

const isAt = (stop: Stop | null, { coords }: PositionFix): boolean =>
  stop !== null && haversineMeters(stop, coords) + coords.accuracy <= progressThresholds.arrivalRadius;

/** Where on the rest of the trip the position lies; none where the guidance already has it right or nothing fits. */
function locate(trip: RailTrip, fix: PositionFix): Whereabouts | null {
  const { phase } = trip.state;
  const awaited = awaitedRideIndex(trip);
  const isOnFoot = (fix.coords.speed ?? 0) < ON_FOOT_MPS;
  // Somebody on the way to the first station may live above the line.
  const knowsStops = phase !== 'approach' && isOnFoot;
  for (const [ride, { mode }] of legsOf(trip).entries()) {
    if (mode !== 'rail' || ride < (awaited < 0 ? trip.legIndex + 1 : awaited)) continue;
    const { from, to } = endsOf(trip, ride);
    if (knowsStops && isAt(from, fix)) return ride === awaited ? null : { ride, stage: 'before', metres: 0 };
    const place = projectOntoTrack(fix.coords, trackOf(trip, ride)?.coordinates ?? []);
    if (knowsStops && isAt(to, fix)) return { ride, stage: 'after', metres: place?.progress ?? 0 };
    if (!place || place.distance > Math.max(ON_TRACK_M, fix.coords.accuracy)) continue;
    const isUnderWay = place.progress >= UNDER_WAY_M[ride === awaited ? 'awaited' : 'later'];
    return isUnderWay && (knowsStops || !isOnFoot) ? { ride, stage: 'on', metres: place.progress } : null;
  }
  return null;
}

/** Finds the traveller again after a boarding or a change that nobody saw, in a tunnel or with the phone put away. */
export function createWhereaboutsFinder() {
  const evidence = createEvidence<{ time: number; metres: number }>(progressThresholds.boardingDwell);
  let key = '';

  return {
    /** The place, once several fixes in a row agree on it. */
    observe(trip: RailTrip, fix: PositionFix): Whereabouts | null {
      if (!isGuidanceFix(fix, Date.now())) return null;
      const place = locate(trip, fix);
      const next = place ? [trip.legIndex, trip.state.phase, place.ride, place.stage].join() : '';
      if (next !== key) evidence.clear();
      key = next;
      const first = evidence.feed(place !== null, { time: fix.timestamp, metres: place?.metres ?? 0 });
      return place && first && place.metres >= first.metres - ON_TRACK_M ? place : null;
    },
    clear: evidence.clear,
  };
}
