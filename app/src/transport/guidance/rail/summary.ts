import type { GeoPoint } from '../../../core/geo-frame';
import { secondsToSecondLastStop } from '../../../journeys/guidance/next-station';
import type { BoardingReminder, GuidanceSummary, WalkTarget } from '../../../journeys/guidance/summary';
import { transitSystemIdentity } from '../../../journeys/transit/identity';
import { networkSegmentForLeg } from '../../../journeys/transit/offline-network';
import type { RideProgress } from './ride-progress';
import {
  awaitedRideIndex,
  currentLegOf,
  currentWalkOf,
  endStationsOf,
  guidancePhaseLabels,
  legKeyOf,
  legsOf,
  nextServiceOf,
  type RailTrip,
  reminderKeyOf,
  wantsAutomaticRecognition,
} from './trip';

const toGeoPoint = ({ latitude, longitude }: GeoPoint): GeoPoint => ({ latitude, longitude });

function walkTargetOf(trip: RailTrip): WalkTarget | null {
  const walk = currentWalkOf(trip);
  const purpose = trip.state.phase === 'transfer' ? 'walk-transfer' : 'walk-station';
  return walk && { key: legKeyOf(trip), ...walk, name: currentLegOf(trip).boarding_name || '上車站', purpose };
}

/**
 * Creates the reminder to get off the ride `rideIndex` and change to the next one. The reminder's time is counted from
 * boarding. Returns null if no other ride follows.
 */
function transferReminderAfterBoarding(trip: RailTrip, rideIndex: number): BoardingReminder | null {
  const ride = legsOf(trip)[rideIndex]!;
  const [segment, nextService] = [networkSegmentForLeg(ride), nextServiceOf(trip, rideIndex)];
  if (!segment || !nextService) return null;
  return {
    key: reminderKeyOf(trip, rideIndex),
    station: ride.alighting_name ?? segment.stops.at(-1)!.name,
    offsetSeconds: secondsToSecondLastStop(segment),
    nextService,
  };
}

export function summarizeRailTrip(
  trip: RailTrip,
  progress: RideProgress,
  { trackingRevision, locationEnabled }: { trackingRevision: number; locationEnabled: boolean },
): GuidanceSummary {
  const { context, phase, locationStatus } = trip.state;
  const [leg, noticeKey, { to }] = [currentLegOf(trip), legKeyOf(trip), endStationsOf(trip)];
  // The native app needs the reminder for the next ride even before the traveller boards, because the page may be in
  // the background by then.
  const awaitedIndex = awaitedRideIndex(trip);
  const awaitedStations = awaitedIndex < 0 ? null : endStationsOf(trip, awaitedIndex);
  const [isWaiting, isRiding] = [phase === 'waiting', phase === 'riding'];
  return {
    ...context,
    noticeKey,
    trackingRevision,
    walkTarget: walkTargetOf(trip),
    boardingTarget:
      awaitedStations?.from && awaitedStations.to ? { from: awaitedStations.from, to: awaitedStations.to } : null,
    boardingReminder: awaitedStations && transferReminderAfterBoarding(trip, awaitedIndex),
    laterRides: legsOf(trip).flatMap(({ mode }, legIndex) => {
      const isLaterRide = mode === 'rail' && legIndex > Math.max(awaitedIndex, trip.legIndex);
      const { from, to } = endStationsOf(trip, legIndex);
      if (!isLaterRide || !from || !to) return [];
      const reminder = transferReminderAfterBoarding(trip, legIndex);
      return { key: legKeyOf(trip, legIndex), from: toGeoPoint(from), to: toGeoPoint(to), reminder };
    }),
    trackingApproved: phase !== 'complete' && locationEnabled && wantsAutomaticRecognition(trip),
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
