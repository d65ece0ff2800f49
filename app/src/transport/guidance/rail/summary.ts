import type { GeoPoint } from '../../../core/geo-frame';
import { secondsToPenultimateStop } from '../../../journeys/guidance/next-station';
import type { BoardingReminder, GuidanceSummary, LaterRide, WalkTarget } from '../../../journeys/guidance/summary';
import { transitSystemIdentity } from '../../../journeys/transit/identity';
import { networkSegmentForLeg } from '../../../journeys/transit/offline-network';
import type { RideProgress } from './ride-progress';
import {
  currentLegOf,
  currentWalkOf,
  findAwaitedRideIndex,
  findExitStop,
  guidancePhaseLabels,
  isTrackingWanted,
  legEndsOf,
  legKeyOf,
  legsOf,
  nextLineNameOf,
  type RailTrip,
  reminderKeyOf,
} from './trip';

const pickCoordinates = ({ latitude, longitude }: GeoPoint): GeoPoint => ({ latitude, longitude });

function walkTargetOf(trip: RailTrip): WalkTarget | null {
  const walk = currentWalkOf(trip);
  if (!walk) return null;
  const purpose = trip.state.phase === 'transfer' ? 'walk-transfer' : 'walk-station';
  return { key: legKeyOf(trip), ...walk, name: currentLegOf(trip).boarding_name || '上車站', purpose };
}

/**
 * Returns the reminder to get off the ride `legIndex` and change to the next one. After the traveller has boarded, the
 * native app shows it when the train should have reached the second last stop. Null if no other ride follows, or if the
 * train's running times are unknown.
 */
function transferReminderAfterBoarding(trip: RailTrip, legIndex: number): BoardingReminder | null {
  const ride = legsOf(trip)[legIndex]!;
  const segment = networkSegmentForLeg(ride);
  const nextLineName = nextLineNameOf(trip, legIndex);
  if (!segment || !nextLineName) return null;
  const secondsAfterBoarding = secondsToPenultimateStop(segment);
  return {
    key: reminderKeyOf(trip, legIndex),
    station: ride.alighting_name ?? segment.stops.at(-1)!.name,
    offsetSeconds: secondsAfterBoarding,
    nextService: nextLineName,
  };
}

function ridesAfterLeg(trip: RailTrip, currentLegIndex: number): LaterRide[] {
  const rides: LaterRide[] = [];
  for (const [legIndex, { mode, alighting_name: name }] of legsOf(trip).entries()) {
    if (legIndex <= currentLegIndex || mode !== 'rail') continue;
    const ends = legEndsOf(trip, legIndex);
    if (!ends) continue;
    rides.push({
      key: legKeyOf(trip, legIndex),
      from: pickCoordinates(ends.from),
      to: { ...pickCoordinates(ends.to), name },
      reminder: transferReminderAfterBoarding(trip, legIndex),
    });
  }
  return rides;
}

/** Returns the station where the traveller gets off the current train. Null if they are not on a train. */
function rideTargetOf(trip: RailTrip): GuidanceSummary['rideTarget'] {
  const station = findExitStop(trip);
  if (trip.state.phase !== 'riding' || !station) return null;
  return { ...station, key: legKeyOf(trip), name: currentLegOf(trip).alighting_name || '下車站' };
}

export function summarizeRailTrip(
  trip: RailTrip,
  progress: RideProgress,
  { trackingRevision, locationEnabled }: { trackingRevision: number; locationEnabled: boolean },
): GuidanceSummary {
  const { context, phase, locationStatus } = trip.state;
  const leg = currentLegOf(trip);
  const isRiding = phase === 'riding';
  const isBoardingStationNext = phase === 'approach' || phase === 'waiting';
  // The native app needs the next ride even before the traveller boards, because the page may be in the background by
  // then.
  const awaitedRideIndex = findAwaitedRideIndex(trip);
  const isRideAwaited = awaitedRideIndex !== undefined;
  return {
    ...context,
    noticeKey: legKeyOf(trip),
    trackingRevision,
    walkTarget: walkTargetOf(trip),
    boardingTarget: isRideAwaited ? legEndsOf(trip, awaitedRideIndex) : null,
    boardingReminder: isRideAwaited ? transferReminderAfterBoarding(trip, awaitedRideIndex) : null,
    laterRides: ridesAfterLeg(trip, awaitedRideIndex ?? trip.legIndex),
    trackingApproved: phase !== 'complete' && locationEnabled && isTrackingWanted(trip),
    lastReliableFixAt: trip.lastReliableFixAt,
    rideTarget: rideTargetOf(trip),
    phase,
    label: guidancePhaseLabels[phase],
    paused: locationStatus === 'paused',
    originName: leg.boarding_name || context.originName || '',
    destinationName: leg.alighting_name || context.destinationName || '',
    targetName: isBoardingStationNext ? leg.boarding_name : leg.alighting_name,
    transportSystem: leg.mode === 'rail' ? transitSystemIdentity(leg) : null,
    nextStationEstimated: isRiding && progress.estimated === true,
    nextStation: isRiding ? progress.nextName : null,
  };
}
