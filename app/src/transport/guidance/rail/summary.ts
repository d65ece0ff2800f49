import { secondsToLastChance } from '../../../journeys/guidance/next-station';
import type { BoardingReminder, GuidanceSummary, WalkTarget } from '../../../journeys/guidance/summary';
import { transitSystemIdentity } from '../../../journeys/transit/identity';
import { networkSegmentForLeg } from '../../../journeys/transit/offline-network';
import type { RideProgress } from './ride-progress';
import {
  endsOf,
  guidancePhaseLabels,
  legOf,
  nextServiceOf,
  noticeKeyOf,
  type RailTrip,
  reminderKeyOf,
  walkOf,
  wantsRecognition,
} from './trip';

function walkTargetOf(trip: RailTrip): WalkTarget | null {
  const walk = walkOf(trip);
  const purpose = trip.state.phase === 'transfer' ? 'walk-transfer' : 'walk-station';
  return walk && { key: noticeKeyOf(trip), ...walk, name: legOf(trip).boarding_name || '上車站', purpose };
}

/** Lets the native side time the reminder when it is the one to notice the boarding. */
function boardingReminderOf(trip: RailTrip): BoardingReminder | null {
  const leg = legOf(trip);
  const [segment, nextService] = [networkSegmentForLeg(leg), nextServiceOf(trip)];
  if (!segment || !nextService) return null;
  const station = leg.alighting_name ?? segment.stops.at(-1)!.name;
  return { key: reminderKeyOf(trip), station, offsetSeconds: secondsToLastChance(segment), nextService };
}

export function railSummaryOf(
  trip: RailTrip,
  progress: RideProgress,
  { trackingRevision, locationEnabled }: { trackingRevision: number; locationEnabled: boolean },
): GuidanceSummary {
  const { context, phase, locationStatus } = trip.state;
  const [leg, noticeKey, { from, to }] = [legOf(trip), noticeKeyOf(trip), endsOf(trip)];
  const [isWaiting, isRiding] = [phase === 'waiting', phase === 'riding'];
  return {
    ...context,
    noticeKey,
    trackingRevision,
    walkTarget: walkTargetOf(trip),
    boardingTarget: isWaiting && from && to ? { from, to } : null,
    boardingReminder: isWaiting ? boardingReminderOf(trip) : null,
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
