import { haversineMeters } from '../../../flights/geo-helpers';
import { type NextStationView, secondsToSecondLastStop } from '../../../journeys/guidance/next-station';
import type { DueReminder } from '../../../journeys/guidance/notices';
import type { ProgressObservation } from '../../../journeys/guidance/progress-detector';
import type { GuidancePhase } from '../../../journeys/guidance/state';
import type { BoardingReminder, GuidanceSummary } from '../../../journeys/guidance/summary';
import { journeyNoticeKey, rideOfLeg, walkPurposeOf } from '../../../journeys/routes/journey-cards';
import type { JourneyLeg, JourneyPreview } from '../../../journeys/routes/journey-responses';
import { isRideLeg, transitSystemIdentity } from '../../../journeys/transit/identity';
import { networkSegmentForLeg, stationsPassed } from '../../../journeys/transit/offline-network';
import type { PositionFix } from '../../../runtime/location/device-location';
import { isInTaiwanBounds } from '../../../runtime/requests/request-rules';
import type { MixedGuidanceContext } from '../../page/parts';
import type { PlannedRide } from '../planned-way';

/** One mixed journey under guidance, and what follows from it. */

const AT_THE_STOP_M = 150;

type MixedPhase = Exclude<GuidancePhase, 'walking'>;

const PHASE_LABELS: Readonly<Record<MixedPhase, string>> = {
  approach: '步行前往',
  waiting: '候車',
  riding: '乘車中',
  transfer: '轉乘中',
  complete: '引導完成',
};

export type Course = {
  context: MixedGuidanceContext;
  owner: string;
  journey: JourneyPreview;
  alternative: number;
  /** The number of legs, once the journey is done. */
  leg: number;
  boarded: boolean;
  /** Of the ride taken last, epoch ms; 0 before the first. */
  boardedAt: number;
  shown: boolean;
  /** Loaded from storage after a reload. It began with the user's consent to plan this trip. */
  restored: boolean;
  trackingApproved: boolean;
  consentPending: boolean;
  gpsStatus: '' | 'locating' | 'off' | ProgressObservation['status'];
  overshot: boolean;
  lastReliableFix: PositionFix | null;
  /** Tells of the last change that the guidance made by itself. */
  message: string;
  /** The way that the present one replaced, as its ride had left. */
  missed: Way | null;
  dueReminder: DueReminder | null;
  replanTries: number;
  /** Epoch ms. */
  nextReplanAt: number;
};

export type Way = Pick<Course, 'journey' | 'alternative' | 'leg'>;

export const createCourse = (given: Pick<Course, 'context' | 'owner' | 'journey' | 'alternative'>): Course => ({
  ...given,
  leg: 0,
  boarded: false,
  boardedAt: 0,
  shown: true,
  restored: false,
  trackingApproved: false,
  consentPending: false,
  gpsStatus: '',
  overshot: false,
  lastReliableFix: null,
  message: '',
  missed: null,
  dueReminder: null,
  replanTries: 0,
  nextReplanAt: 0,
});

export const legsOf = ({ journey, alternative }: Way): readonly JourneyLeg[] => journey.alternatives[alternative]!.legs;
export const legOf = (course: Course): JourneyLeg | undefined => legsOf(course)[course.leg];
export const firstRideFrom = (way: Way, index: number): JourneyLeg | undefined =>
  legsOf(way).slice(index).find(isRideLeg);
export const serviceNameOf = (ride: JourneyLeg): string => ride.route_label || transitSystemIdentity(ride).name;
export const noticeKeyOf = ({ journey, alternative, leg }: Course, index: number | string = leg): string =>
  journeyNoticeKey(journey, alternative, index);

export function phaseOf(course: Course): MixedPhase {
  const leg = legOf(course);
  if (!leg) return 'complete';
  if (leg.mode === 'walk') return 'approach';
  if (leg.mode === 'transfer') return 'transfer';
  return isRideLeg(leg) && course.boarded ? 'riding' : 'waiting';
}

const DETOUR = 1.5; // nearly all metros, between their stations
const BUS_MPS = 6.5; // with its halts, where it is fast: a ride that takes longer goes round about

export const plannedRides = (course: Course): PlannedRide[] =>
  legsOf(course).flatMap((leg, ride) => {
    if (!isRideLeg(leg)) return [];
    const segment = networkSegmentForLeg(leg);
    const line = segment ? stationsPassed(segment) : [leg.from, leg.to];
    const seconds = leg.duration_seconds;
    const detour = segment ? DETOUR : Math.max(DETOUR, (BUS_MPS * seconds) / haversineMeters(leg.from, leg.to));
    return { ride, line, detour, seconds, isBus: leg.mode === 'bus' };
  });

/** Between the same stops. */
export const isOtherLine = (ride: JourneyLeg, other: JourneyLeg): boolean =>
  serviceNameOf(ride) !== serviceNameOf(other) &&
  (['from', 'to'] as const).every((end) => haversineMeters(ride[end], other[end]) <= AT_THE_STOP_M);

export type NextRide = { index: number; leg: JourneyLeg };

/** The ride that could be boarded from where the current leg leads, even if its arrival has not been noticed. */
export function nextRideOf(course: Course): NextRide | null {
  const legs = legsOf(course);
  const index = legs.findIndex((leg, at) => at >= course.leg && isRideLeg(leg));
  const ride = legs[index];
  if (!ride || ![ride.from, ride.to].every(isInTaiwanBounds)) return null;
  const passed = legs
    .slice(course.leg, index)
    .flatMap(({ mode, from, to }, step) => (step === 0 && mode === 'walk' ? [to] : [from, to]));
  return passed.every((point) => haversineMeters(point, ride.from) <= AT_THE_STOP_M) ? { index, leg: ride } : null;
}

function boardingReminderOf(course: Course, index: number): BoardingReminder | null {
  const leg = legsOf(course)[index]!;
  const [segment, later] = [networkSegmentForLeg(leg), firstRideFrom(course, index + 1)];
  if (!segment || !later) return null;
  return {
    key: noticeKeyOf(course, index),
    station: leg.to.name,
    offsetSeconds: secondsToSecondLastStop(segment),
    nextService: serviceNameOf(later),
  };
}

export function mixedSummaryOf(
  course: Course,
  estimate: NextStationView | null,
  trackingRevision: number,
): GuidanceSummary {
  const { context, journey, gpsStatus, overshot } = course;
  const [legs, leg, phase, noticeKey] = [legsOf(course), legOf(course), phaseOf(course), noticeKeyOf(course)];
  const ride = rideOfLeg(legs, course.leg);
  const named = ride ?? leg;
  const boarding = course.boarded ? null : nextRideOf(course);
  const firstLater = boarding ? boarding.index + 1 : course.leg + Number(course.boarded);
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
            purpose: walkPurposeOf(legs, course.leg),
          }
        : null,
    boardingTarget: boarding && { ...boarding.leg, key: noticeKeyOf(course, boarding.index) },
    boardingReminder: boarding && boardingReminderOf(course, boarding.index),
    laterRides: legs.flatMap((later, index) => {
      if (!isRideLeg(later) || index < firstLater) return [];
      const { from, to } = later;
      return { key: noticeKeyOf(course, index), from, to, reminder: boardingReminderOf(course, index) };
    }),
    rideTarget: leg && phase === 'riding' ? { ...leg.to, key: noticeKey } : null,
    trackingApproved: course.trackingApproved && leg !== undefined,
    lastReliableFixAt: course.lastReliableFix?.timestamp ?? 0,
    phase,
    label: PHASE_LABELS[phase],
    originName: named?.from.name || journey.origin.label || '',
    destinationName: named?.to.name || journey.destination.label || '',
    targetName: (phase === 'waiting' ? named?.from.name : leg?.to.name) ?? null,
    nextStation: estimate?.nextName ?? null,
    nextStationEstimated: estimate !== null,
    transportSystem: ride ? transitSystemIdentity(ride) : null,
    gpsStatus,
    overshot,
  };
}
