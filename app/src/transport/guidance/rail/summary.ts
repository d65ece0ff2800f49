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
  legsOf,
  nextServiceOf,
  noticeKeyOf,
  type RailTrip,
  reminderKeyOf,
  wantsRecognition,
} from './trip';

const toGeoPoint = ({ latitude, longitude }: GeoPoint): GeoPoint => ({ latitude, longitude });

function walkTargetOf(trip: RailTrip): WalkTarget | null {
  const walk = currentWalkOf(trip);
  const purpose = trip.state.phase === 'transfer' ? 'walk-transfer' : 'walk-station';
  return walk && { key: noticeKeyOf(trip), ...walk, name: currentLegOf(trip).boarding_name || '上車站', purpose };
}

/**
 * Returns the reminder to change trains, for the case that the native side notices the boarding before the page does.
 * Null if no other ride follows.
 */
function transferReminderAfterBoarding(trip: RailTrip, ride: number): BoardingReminder | null {
  const leg = legsOf(trip)[ride]!;
  const [segment, nextService] = [networkSegmentForLeg(leg), nextServiceOf(trip, ride)];
  if (!segment || !nextService) return null;
  const station = leg.alighting_name ?? segment.stops.at(-1)!.name;
  return { key: reminderKeyOf(trip, ride), station, offsetSeconds: secondsToSecondLastStop(segment), nextService };
}

export function summarizeRailTrip(
  trip: RailTrip,
  progress: RideProgress,
  { trackingRevision, locationEnabled }: { trackingRevision: number; locationEnabled: boolean },
): GuidanceSummary {
  const { context, phase, locationStatus } = trip.state;
  const [leg, noticeKey, { to }] = [currentLegOf(trip), noticeKeyOf(trip), endStationsOf(trip)];
  // The summary contains the reminder for the awaited ride long before the train comes, because the app may go to the
  // background on the way to the station.
  const awaitedIndex = awaitedRideIndex(trip);
  const ends = awaitedIndex < 0 ? null : endStationsOf(trip, awaitedIndex);
  const [isWaiting, isRiding] = [phase === 'waiting', phase === 'riding'];
  return {
    ...context,
    noticeKey,
    trackingRevision,
    walkTarget: walkTargetOf(trip),
    boardingTarget: ends?.from && ends.to ? { from: ends.from, to: ends.to } : null,
    boardingReminder: ends && transferReminderAfterBoarding(trip, awaitedIndex),
    laterRides: legsOf(trip).flatMap(({ mode }, ride) => {
      const { from, to } = endStationsOf(trip, ride);
      if (mode !== 'rail' || ride <= Math.max(awaitedIndex, trip.legIndex) || !from || !to) return [];
      const reminder = transferReminderAfterBoarding(trip, ride);
      return { key: noticeKeyOf(trip, ride), from: toGeoPoint(from), to: toGeoPoint(to), reminder };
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
