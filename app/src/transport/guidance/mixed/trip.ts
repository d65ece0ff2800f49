import type { GeoPoint } from '../../../core/geo-frame';
import { haversineMeters } from '../../../flights/geo-helpers';
import { type NextStationView, secondsToPenultimateStop } from '../../../journeys/guidance/next-station';
import type { DueReminder } from '../../../journeys/guidance/notices';
import type { ProgressObservation } from '../../../journeys/guidance/progress-detector';
import type { GuidancePhase } from '../../../journeys/guidance/state';
import type { BoardingReminder, GuidanceSummary, LaterRide, WalkTarget } from '../../../journeys/guidance/summary';
import { journeyNoticeKey, rideOfLeg, walkPurposeOf } from '../../../journeys/routes/journey-cards';
import type { JourneyLeg, JourneyPreview } from '../../../journeys/routes/journey-responses';
import { isRideLeg, transitSystemIdentity } from '../../../journeys/transit/identity';
import { allStationsOnTheWay, networkSegmentForLeg } from '../../../journeys/transit/offline-network';
import type { PositionFix } from '../../../runtime/location/device-location';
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
  userId: string;
  journey: JourneyPreview;
  /** Index of the chosen alternative. */
  alternativeIndex: number;
  /** Index of the current leg. Equals the number of legs once the journey is complete. */
  legIndex: number;
  /** Whether the traveller is on the vehicle of the current leg. */
  boarded: boolean;
  /** When the traveller last boarded a vehicle, in epoch ms. 0 if they have not boarded any yet. */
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
  /**
   * The route that the guidance has replaced, because the traveller seemed to have missed a ride. `legIndex` is the
   * index of that ride. Null if the route has not changed, or if the user has accepted the new one.
   */
  previousRoute: ChosenRoute | null;
  dueReminder: DueReminder | null;
  replanCount: number;
  /** Earliest time in epoch ms at which the guidance may plan a new route. */
  nextReplanAt: number;
};

/**
 * An alternative of a journey, and one of its legs. Usually, this is the current leg. In `MixedTrip.previousRoute`, it
 * is the ride that the traveller seemed to have missed.
 */
export type ChosenRoute = Pick<MixedTrip, 'journey' | 'alternativeIndex' | 'legIndex'>;

export const createMixedTrip = (
  given: Pick<MixedTrip, 'context' | 'userId' | 'journey' | 'alternativeIndex'>,
): MixedTrip => ({
  ...given,
  legIndex: 0,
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
  previousRoute: null,
  dueReminder: null,
  replanCount: 0,
  nextReplanAt: 0,
});

export const legsOf = ({ journey, alternativeIndex }: ChosenRoute): readonly JourneyLeg[] =>
  journey.alternatives[alternativeIndex]!.legs;
export const currentLegOf = (route: ChosenRoute): JourneyLeg | undefined => legsOf(route)[route.legIndex];

/** Returns the leg index of the ride that the traveller is on or will board next. Undefined after the last ride. */
export function findCurrentOrNextRideIndex(route: ChosenRoute): number | undefined {
  const rideIndex = legsOf(route).findIndex((leg, index) => index >= route.legIndex && isRideLeg(leg));
  return rideIndex < 0 ? undefined : rideIndex;
}

/** Returns the first ride at or after the leg `legIndex`. */
export const findRideFrom = (route: ChosenRoute, legIndex: number): JourneyLeg | undefined =>
  legsOf(route).slice(legIndex).find(isRideLeg);
export const serviceNameOf = (ride: JourneyLeg): string => ride.route_label || transitSystemIdentity(ride).name;

/** Identifies a leg in notifications and in messages from the native app. */
export const legKeyOf = (trip: MixedTrip, legIndex = trip.legIndex): string =>
  journeyNoticeKey(trip.journey, trip.alternativeIndex, legIndex);

export function phaseOf(trip: MixedTrip): MixedPhase {
  const leg = currentLegOf(trip);
  if (!leg) return 'complete';
  if (leg.mode === 'walk') return 'approach';
  if (leg.mode === 'transfer') return 'transfer';
  return isRideLeg(leg) && trip.boarded ? 'riding' : 'waiting';
}

export function isOnFoot(trip: MixedTrip): boolean {
  const mode = currentLegOf(trip)?.mode;
  return mode === 'walk' || mode === 'transfer';
}

/** The track between two metro stations is at most about this many times as long as the straight line. */
const METRO_DETOUR_RATIO = 1.5;
/**
 * Average speed of a fast bus, including stops. Multiplied by the planned time, it gives the route's maximum length.
 */
const FAST_BUS_MPS = 6.5;

export const plannedRides = (trip: MixedTrip): PlannedRide[] =>
  legsOf(trip).flatMap((leg, legIndex) => {
    if (!isRideLeg(leg)) return [];
    const segment = networkSegmentForLeg(leg);
    const routePoints = segment ? allStationsOnTheWay(segment) : [leg.from, leg.to];
    const durationS = leg.duration_seconds;
    const maxBusRouteM = FAST_BUS_MPS * durationS;
    const busDetourRatio = Math.max(METRO_DETOUR_RATIO, maxBusRouteM / haversineMeters(leg.from, leg.to));
    const maxDetourRatio = segment ? METRO_DETOUR_RATIO : busDetourRatio;
    return { legIndex, routePoints, maxDetourRatio, durationS, isBus: leg.mode === 'bus' };
  });

const isSameStop = (stop: GeoPoint, other: GeoPoint): boolean => haversineMeters(stop, other) <= SAME_STOP_RADIUS_M;

/** Whether two rides connect the same stops, but on different lines. */
export const isOtherServiceBetweenSameStops = (ride: JourneyLeg, other: JourneyLeg): boolean =>
  serviceNameOf(ride) !== serviceNameOf(other) && isSameStop(ride.from, other.from) && isSameStop(ride.to, other.to);

/**
 * Whether the traveller is at a stop or walking to it. `legsBeforeRide` are the legs from the current one to the ride
 * that departs from the stop. All of them must begin and end at the stop, but the current one may be a walk from
 * elsewhere.
 */
const leadOnlyToStop = (legsBeforeRide: readonly JourneyLeg[], stop: GeoPoint): boolean =>
  legsBeforeRide.every(({ mode, from, to }, index) => {
    const isCurrentWalk = index === 0 && mode === 'walk';
    return isSameStop(to, stop) && (isCurrentWalk || isSameStop(from, stop));
  });

/**
 * Returns the index of the next ride if it departs from the stop where the traveller is, or to which they are walking.
 * Returns undefined if they must first walk to another stop.
 */
function findBoardableRideIndex(trip: MixedTrip): number | undefined {
  const rideIndex = findCurrentOrNextRideIndex(trip);
  if (rideIndex === undefined) return undefined;
  const legs = legsOf(trip);
  const legsBeforeRide = legs.slice(trip.legIndex, rideIndex);
  return leadOnlyToStop(legsBeforeRide, legs[rideIndex]!.from) ? rideIndex : undefined;
}

/** Returns the index of the leg to which the guidance changes when the traveller boards a vehicle now. */
export function legIndexToShowAfterBoarding(trip: MixedTrip): number {
  const plannedRideIndex = findBoardableRideIndex(trip);
  if (plannedRideIndex !== undefined) return plannedRideIndex;
  // No planned ride departs from here, so the traveller has boarded an unplanned vehicle. If they were waiting, the
  // wait is over. If they were walking, they have not reached the end of the walk yet.
  const isWaiting = currentLegOf(trip)?.mode === 'wait';
  return isWaiting ? trip.legIndex + 1 : trip.legIndex;
}

/**
 * Returns the reminder to get off the ride `rideIndex` and change to the next one. After the traveller has boarded, the
 * native app shows it when the vehicle should have reached the second last stop. Returns null if no other ride follows,
 * or if the travel time between the stations is unknown.
 */
function transferReminderAfterBoarding(trip: MixedTrip, rideIndex: number): BoardingReminder | null {
  const ride = legsOf(trip)[rideIndex]!;
  const nextRide = findRideFrom(trip, rideIndex + 1);
  const segment = networkSegmentForLeg(ride);
  if (!segment || !nextRide) return null;
  const secondsAfterBoarding = secondsToPenultimateStop(segment);
  return {
    key: legKeyOf(trip, rideIndex),
    station: ride.to.name,
    offsetSeconds: secondsAfterBoarding,
    nextService: serviceNameOf(nextRide),
  };
}

function walkTargetOf(trip: MixedTrip): WalkTarget | null {
  const leg = currentLegOf(trip);
  if (!leg || !isOnFoot(trip)) return null;
  const purpose = walkPurposeOf(legsOf(trip), trip.legIndex);
  return { key: legKeyOf(trip), from: leg.from, to: leg.to, name: leg.to.name || '目的地', purpose };
}

/** Returns the rides at or after the leg `firstLegIndex`. */
const ridesFrom = (trip: MixedTrip, firstLegIndex: number): LaterRide[] =>
  legsOf(trip).flatMap((leg, index) => {
    if (index < firstLegIndex || !isRideLeg(leg)) return [];
    return {
      key: legKeyOf(trip, index),
      from: leg.from,
      to: leg.to,
      reminder: transferReminderAfterBoarding(trip, index),
    };
  });

/**
 * Returns the fields of the summary that tell the native app where the traveller can board a vehicle, and when to
 * remind them to get off.
 */
function summarizeRides(trip: MixedTrip): Pick<GuidanceSummary, 'boardingTarget' | 'boardingReminder' | 'laterRides'> {
  const { boarded: isOnBoard, legIndex } = trip;
  const noBoarding = { boardingTarget: null, boardingReminder: null };
  if (isOnBoard) return { ...noBoarding, laterRides: ridesFrom(trip, legIndex + 1) };
  const boardableRideIndex = findBoardableRideIndex(trip);
  if (boardableRideIndex === undefined) return { ...noBoarding, laterRides: ridesFrom(trip, legIndex) };
  return {
    boardingTarget: { ...legsOf(trip)[boardableRideIndex]!, key: legKeyOf(trip, boardableRideIndex) },
    boardingReminder: transferReminderAfterBoarding(trip, boardableRideIndex),
    laterRides: ridesFrom(trip, boardableRideIndex + 1),
  };
}

export function summarizeMixedTrip(
  trip: MixedTrip,
  nextStation: NextStationView | null,
  trackingRevision: number,
): GuidanceSummary {
  const { context, journey, gpsStatus, overshot } = trip;
  const phase = phaseOf(trip);
  const leg = currentLegOf(trip);
  const ride = rideOfLeg(legsOf(trip), trip.legIndex);
  const describedLeg = ride ?? leg;
  const targetName = phase === 'waiting' ? describedLeg?.from.name : leg?.to.name;
  return {
    ...context,
    noticeKey: legKeyOf(trip),
    trackingRevision,
    walkTarget: walkTargetOf(trip),
    ...summarizeRides(trip),
    rideTarget: leg && phase === 'riding' ? { ...leg.to, key: legKeyOf(trip) } : null,
    trackingApproved: trip.trackingApproved && leg !== undefined,
    lastReliableFixAt: trip.lastReliableFix?.timestamp ?? 0,
    phase,
    label: PHASE_LABELS[phase],
    originName: describedLeg?.from.name || journey.origin.label || '',
    destinationName: describedLeg?.to.name || journey.destination.label || '',
    targetName: targetName ?? null,
    nextStation: nextStation?.nextName ?? null,
    nextStationEstimated: nextStation !== null,
    transportSystem: ride ? transitSystemIdentity(ride) : null,
    gpsStatus,
    overshot,
  };
}
