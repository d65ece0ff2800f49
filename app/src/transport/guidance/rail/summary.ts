import type { GeoPoint } from '../../../core/geo-frame';
import { secondsToSecondLastStop } from '../../../journeys/guidance/next-station';
import type { BoardingReminder, GuidanceSummary, WalkTarget } from '../../../journeys/guidance/summary';
import { transitSystemIdentity } from '../../../journeys/transit/identity';
import { networkSegmentForLeg } from '../../../journeys/transit/offline-network';
import type { RideProgress } from './ride-progress';
import {
  awaitedRideIndex,
  endsOf,
  guidancePhaseLabels,
  legOf,
  legsOf,
  nextServiceOf,
  noticeKeyOf,
  type RailTrip,
  reminderKeyOf,
  walkOf,
  wantsRecognition,
} from './trip';

const pointOf = ({ latitude, longitude }: GeoPoint): GeoPoint => ({ latitude, longitude });

function walkTargetOf(trip: RailTrip): WalkTarget | null {
  const walk = walkOf(trip);
  const purpose = trip.state.phase === 'transfer' ? 'walk-transfer' : 'walk-station';
  return walk && { key: noticeKeyOf(trip), ...walk, name: legOf(trip).boarding_name || '上車站', purpose };
}

/** Lets the native side time the reminder when it is the one to notice the boarding. None where nothing follows. */
function boardingReminderOf(trip: RailTrip, ride: number): BoardingReminder | null {
  const leg = legsOf(trip)[ride]!;
  const [segment, nextService] = [networkSegmentForLeg(leg), nextServiceOf(trip, ride)];
  if (!segment || !nextService) return null;
  const station = leg.alighting_name ?? segment.stops.at(-1)!.name;
  return { key: reminderKeyOf(trip, ride), station, offsetSeconds: secondsToSecondLastStop(segment), nextService };
}

export function railSummaryOf(
  trip: RailTrip,
  progress: RideProgress,
  { trackingRevision, locationEnabled }: { trackingRevision: number; locationEnabled: boolean },
): GuidanceSummary {
  const { context, phase, locationStatus } = trip.state;
  const [leg, noticeKey, { to }] = [legOf(trip), noticeKeyOf(trip), endsOf(trip)];
  // Named long before the train comes: the phone may be put away on the way to the station.
  const awaited = awaitedRideIndex(trip);
  const ends = awaited < 0 ? null : endsOf(trip, awaited);
  const [isWaiting, isRiding] = [phase === 'waiting', phase === 'riding'];
  return {
    ...context,
    noticeKey,
    trackingRevision,
    walkTarget: walkTargetOf(trip),
    boardingTarget: ends?.from && ends.to ? { from: ends.from, to: ends.to } : null,
    boardingReminder: ends && boardingReminderOf(trip, awaited),
    laterRides: legsOf(trip).flatMap(({ mode }, ride) => {
      const { from, to } = endsOf(trip, ride);
      if (mode !== 'rail' || ride <= Math.max(awaited, trip.legIndex) || !from || !to) return [];
      const reminder = boardingReminderOf(trip, ride);
      return { key: noticeKeyOf(trip, ride), from: pointOf(from), to: pointOf(to), reminder };
    }),
    trackingApproved: phase !== 'complete' && locationEnabled && wantsRecognition(trip),
    lastReliableFixAt: trip.lastReliableFixAt,
    rideTarget: isRiding && to ? { ...to, key: noticeKey, name: leg.alighting_name || '下車站' } : null,
    phase,
    label: guidancePhaseLabels[phase],
    paused: locationStatus === 'paused',
    originName: leg.boarding_name || context.originName || '',
    destinationName: leg.alighting_name || context.destinationName || '',
    targetName: phase === 'approach' || isWaiting ? leg.boarding_name : leg.alighting_name,
    transportSystem: leg.mode === 'rail' ? transitSystemIdentity(leg) : null,
    nextStationEstimated: isRiding && progress.estimated === true,
    nextStation: isRiding ? progress.nextName : null,
  };
}
