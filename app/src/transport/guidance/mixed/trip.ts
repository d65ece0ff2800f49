import type { GeoPoint } from '../../../core/geo-frame';
import { haversineMeters } from '../../../flights/geo-helpers';
import { type NextStationView, secondsToSecondLastStop } from '../../../journeys/guidance/next-station';
import type { DueReminder } from '../../../journeys/guidance/notices';
import type { ProgressObservation } from '../../../journeys/guidance/progress-detector';
import type { GuidancePhase } from '../../../journeys/guidance/state';
import type { BoardingReminder, GuidanceSummary } from '../../../journeys/guidance/summary';
import { journeyNoticeKey, rideOfLeg, walkPurposeOf } from '../../../journeys/routes/journey-cards';
import type { JourneyLeg, JourneyPreview } from '../../../journeys/routes/journey-responses';
import { isRideLeg, transitSystemIdentity } from '../../../journeys/transit/identity';
import { networkSegmentForLeg, stationsOnTheWay } from '../../../journeys/transit/offline-network';
import type { PositionFix } from '../../../runtime/location/device-location';
import { isInTaiwanBounds } from '../../../runtime/requests/request-rules';
import type { MixedGuidanceContext } from '../../page/parts';
import type { PlannedRide } from '../planned-way';

/** The state of a guided journey with several means of transport, and functions that read it. */

const SAME_STOP_RADIUS_M = 150;

type MixedPhase = Exclude<GuidancePhase, 'walking'>;

const PHASE_LABELS: Readonly<Record<MixedPhase, string>> = {
  approach: '步行前往',
  waiting: '候車',
  riding: '乘車中',
  transfer: '轉乘中',
  complete: '引導完成',
};

export type MixedTrip = {
  context: MixedGuidanceContext;
  owner: string;
  journey: JourneyPreview;
  /** Index of the chosen alternative. */
  alternative: number;
  /** Index of the current leg. Equals the number of legs once the journey is complete. */
  leg: number;
  boarded: boolean;
  /** When the last ride was boarded, in epoch ms; 0 before the first. */
  boardedAt: number;
  isShown: boolean;
  /** Whether the journey was restored after a page reload. */
  isRestored: boolean;
  trackingApproved: boolean;
  consentPending: boolean;
  gpsStatus: '' | 'locating' | 'off' | ProgressObservation['status'];
  overshot: boolean;
  lastReliableFix: PositionFix | null;
  /** Tells the user what the guidance has just changed, for example the route. */
  message: string;
  /** The previous route, if the guidance has replaced it because the traveller seemed to have missed a ride. */
  replacedRoute: ChosenRoute | null;
  dueReminder: DueReminder | null;
  replanCount: number;
  /** Earliest time in epoch ms at which the guidance may plan a new route. */
  nextReplanAt: number;
};

export type ChosenRoute = Pick<MixedTrip, 'journey' | 'alternative' | 'leg'>;

export const createMixedTrip = (
  given: Pick<MixedTrip, 'context' | 'owner' | 'journey' | 'alternative'>,
): MixedTrip => ({
  ...given,
  leg: 0,
  boarded: false,
  boardedAt: 0,
  isShown: true,
  isRestored: false,
  trackingApproved: false,
  consentPending: false,
  gpsStatus: '',
  overshot: false,
  lastReliableFix: null,
  message: '',
  replacedRoute: null,
  dueReminder: null,
  replanCount: 0,
  nextReplanAt: 0,
});

export const legsOf = ({ journey, alternative: alternativeIndex }: ChosenRoute): readonly JourneyLeg[] =>
  journey.alternatives[alternativeIndex]!.legs;
export const currentLegOf = (trip: MixedTrip): JourneyLeg | undefined => legsOf(trip)[trip.leg];

/** Returns the first ride at or after the leg `legIndex`. */
export const findRideFrom = (route: ChosenRoute, legIndex: number): JourneyLeg | undefined =>
  legsOf(route).slice(legIndex).find(isRideLeg);
export const serviceNameOf = (ride: JourneyLeg): string => ride.route_label || transitSystemIdentity(ride).name;

/** Identifies a leg in notifications and in messages from the native app. */
export const legKeyOf = (trip: MixedTrip, legIndex = trip.leg): string =>
  journeyNoticeKey(trip.journey, trip.alternative, legIndex);

export function phaseOf(trip: MixedTrip): MixedPhase {
  const leg = currentLegOf(trip);
  if (!leg) return 'complete';
  if (leg.mode === 'walk') return 'approach';
  if (leg.mode === 'transfer') return 'transfer';
  return isRideLeg(leg) && trip.boarded ? 'riding' : 'waiting';
}

// the track between two metro stations is rarely longer than this multiple of their straight-line distance
const METRO_DETOUR_RATIO = 1.5;
/**
 * Average speed of a fast bus, including stops. Multiplied by the planned duration of a ride, it gives the greatest
 * length that the bus route may have.
 */
const FAST_BUS_MPS = 6.5;

export const plannedRides = (trip: MixedTrip): PlannedRide[] =>
  legsOf(trip).flatMap((leg, legIndex) => {
    if (!isRideLeg(leg)) return [];
    const segment = networkSegmentForLeg(leg);
    const line = segment ? stationsOnTheWay(segment) : [leg.from, leg.to];
    const durationS = leg.duration_seconds;
    const detourRatio = segment
      ? METRO_DETOUR_RATIO
      : Math.max(METRO_DETOUR_RATIO, (FAST_BUS_MPS * durationS) / haversineMeters(leg.from, leg.to));
    return { legIndex, line, detourRatio, durationS, isBus: leg.mode === 'bus' };
  });

/** Whether two rides connect the same stops, but on different lines. */
export const isOtherServiceBetweenSameStops = (ride: JourneyLeg, other: JourneyLeg): boolean =>
  serviceNameOf(ride) !== serviceNameOf(other) &&
  (['from', 'to'] as const).every((end) => haversineMeters(ride[end], other[end]) <= SAME_STOP_RADIUS_M);

export type RideToBoard = { legIndex: number; leg: JourneyLeg };

/**
 * Returns the next ride if the current leg ends at its boarding stop. Returns null if the traveller must first walk to
 * another stop.
 */
export function findRideWithoutFurtherWalk(trip: MixedTrip): RideToBoard | null {
  const legs = legsOf(trip);
  const rideIndex = legs.findIndex((leg, legIndex) => legIndex >= trip.leg && isRideLeg(leg));
  const ride = legs[rideIndex];
  const hasValidStops = ride !== undefined && [ride.from, ride.to].every(isInTaiwanBounds);
  if (!hasValidStops) return null;
  const isNearBoardingStop = (point: GeoPoint) => haversineMeters(point, ride.from) <= SAME_STOP_RADIUS_M;
  const staysAtBoardingStop = ({ from, to }: JourneyLeg) => isNearBoardingStop(from) && isNearBoardingStop(to);
  const isWalkToBoardingStop = ({ mode, to }: JourneyLeg) => mode === 'walk' && isNearBoardingStop(to);
  const currentLeg = legs[trip.leg];
  const legsBeforeRide = legs.slice(trip.leg, rideIndex);
  const hasNoFurtherWalk = legsBeforeRide.every(
    (leg) => staysAtBoardingStop(leg) || (leg === currentLeg && isWalkToBoardingStop(leg)),
  );
  return hasNoFurtherWalk ? { legIndex: rideIndex, leg: ride } : null;
}

/**
 * Creates the reminder to get off the ride `rideIndex` and change to the next one. The reminder's time is counted from
 * boarding. Returns null if no other ride follows.
 */
function transferReminderAfterBoarding(trip: MixedTrip, rideIndex: number): BoardingReminder | null {
  const ride = legsOf(trip)[rideIndex]!;
  const [segment, nextRide] = [networkSegmentForLeg(ride), findRideFrom(trip, rideIndex + 1)];
  if (!segment || !nextRide) return null;
  return {
    key: legKeyOf(trip, rideIndex),
    station: ride.to.name,
    offsetSeconds: secondsToSecondLastStop(segment),
    nextService: serviceNameOf(nextRide),
  };
}

export function summarizeMixedTrip(
  trip: MixedTrip,
  estimate: NextStationView | null,
  trackingRevision: number,
): GuidanceSummary {
  const { context, journey, gpsStatus, overshot } = trip;
  const [legs, leg, phase, noticeKey] = [legsOf(trip), currentLegOf(trip), phaseOf(trip), legKeyOf(trip)];
  const ride = rideOfLeg(legs, trip.leg);
  const describedLeg = ride ?? leg;
  const rideToBoard = trip.boarded ? null : findRideWithoutFurtherWalk(trip);
  const firstLaterIndex = rideToBoard ? rideToBoard.legIndex + 1 : trip.leg + Number(trip.boarded);
  const isOnFoot = phase === 'approach' || phase === 'transfer';
  return {
    ...context,
    noticeKey,
    trackingRevision,
    walkTarget:
      leg && isOnFoot
        ? {
            key: noticeKey,
            from: leg.from,
            to: leg.to,
            name: leg.to.name || '目的地',
            purpose: walkPurposeOf(legs, trip.leg),
          }
        : null,
    boardingTarget: rideToBoard && { ...rideToBoard.leg, key: legKeyOf(trip, rideToBoard.legIndex) },
    boardingReminder: rideToBoard && transferReminderAfterBoarding(trip, rideToBoard.legIndex),
    laterRides: legs.flatMap((laterLeg, legIndex) => {
      if (!isRideLeg(laterLeg) || legIndex < firstLaterIndex) return [];
      const { from, to } = laterLeg;
      return { key: legKeyOf(trip, legIndex), from, to, reminder: transferReminderAfterBoarding(trip, legIndex) };
    }),
    rideTarget: leg && phase === 'riding' ? { ...leg.to, key: noticeKey } : null,
    trackingApproved: trip.trackingApproved && leg !== undefined,
    lastReliableFixAt: trip.lastReliableFix?.timestamp ?? 0,
    phase,
    label: PHASE_LABELS[phase],
    originName: describedLeg?.from.name || journey.origin.label || '',
    destinationName: describedLeg?.to.name || journey.destination.label || '',
    targetName: (phase === 'waiting' ? describedLeg?.from.name : leg?.to.name) ?? null,
    nextStation: estimate?.nextName ?? null,
    nextStationEstimated: estimate !== null,
    transportSystem: ride ? transitSystemIdentity(ride) : null,
    gpsStatus,
    overshot,
  };
}
