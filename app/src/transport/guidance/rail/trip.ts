import type { GeoPoint } from '../../../core/geo-frame';
import { isWgs84Coordinate as hasValidCoordinates } from '../../../flights/geo-helpers';
import type { DueReminder } from '../../../journeys/guidance/notices';
import { type VerifiedTrack, verifiedLegTrack } from '../../../journeys/guidance/riding-evidence';
import {
  createGuidanceState,
  type GuidanceContext,
  type GuidancePhase,
  type GuidanceState,
} from '../../../journeys/guidance/state';
import type { RoadRouteSummary } from '../../../journeys/guidance/summary';
import { railServiceLabel } from '../../../journeys/transit/lines';
import type { TransitDepartures, TransitLeg, TransitStation, TransportMeta } from '../../../journeys/transit/responses';
import type { PlannedRide } from '../planned-way';

/** The state of a guided metro trip, and functions that read it. */

export const guidancePhaseLabels: Readonly<Record<GuidancePhase, string>> = {
  approach: '前往搭車處',
  waiting: '候車中',
  riding: '乘車中',
  transfer: '轉乘中',
  walking: '前往目的地',
  complete: '引導已完成',
};

/** A leg with the latest departures from its boarding station, and the time of that data. */
export type GuidedLeg = TransitLeg &
  Partial<Pick<TransitDepartures, 'next_departures' | 'live_arrivals' | 'headway_reference'>> & {
    timingMeta?: TransportMeta;
    timingSourceTime?: number;
    /** Unix seconds. */
    boardedAt?: number;
  };

export type Stop = TransitStation & GeoPoint;

export type RailTrip = {
  owner: string;
  state: GuidanceState;
  legIndex: number;
  /**
   * Whether the user allows the guidance to track their position. Tracking starts without a question only after
   * "allowed".
   */
  consent: 'unasked' | 'allowed' | 'declined' | 'paused';
  /** Whether tracking should start again as soon as possible, for example when the page becomes visible. */
  shouldResumeRecognition: boolean;
  consentPending: boolean;
  /** When the last reliable position was measured, in epoch ms. 0 if there was none. */
  lastReliableFixAt: number;
  overshot: boolean;
  dueReminder: DueReminder | null;
  /** The walk to the boarding station, as shown on the map. */
  walkSummary: RoadRouteSummary | null;
  /** When the departures were last requested, in epoch ms. */
  departuresRefreshedAt: number;
};

/**
 * Creates the state of a new guidance. Copies the legs, because the guidance changes them and the planner still uses
 * the originals.
 */
export const createRailTrip = (context: GuidanceContext, owner: string): RailTrip => ({
  owner,
  state: createGuidanceState({
    ...context,
    itinerary: { ...context.itinerary, legs: context.itinerary.legs.map((leg) => ({ ...leg })) },
  }),
  legIndex: 0,
  consent: 'unasked',
  shouldResumeRecognition: false,
  consentPending: false,
  lastReliableFixAt: 0,
  overshot: false,
  dueReminder: null,
  walkSummary: null,
  departuresRefreshedAt: 0,
});

export const legsOf = ({ state }: RailTrip): readonly GuidedLeg[] => state.context.itinerary.legs;
export const currentLegOf = (trip: RailTrip): GuidedLeg => legsOf(trip)[trip.legIndex]!;

/** Returns the index of the first ride after the current leg, or -1. */
export const nextRideIndex = (trip: RailTrip): number =>
  legsOf(trip).findIndex(({ mode }, index) => index > trip.legIndex && mode === 'rail');

const BEFORE_BOARDING: readonly GuidancePhase[] = ['approach', 'waiting', 'transfer'];

/**
 * Returns the index of the ride that the traveller will board next. Returns -1 during a ride and after the last one.
 */
export function awaitedRideIndex(trip: RailTrip): number {
  if (!BEFORE_BOARDING.includes(trip.state.phase)) return -1;
  return currentLegOf(trip).mode === 'rail' ? trip.legIndex : nextRideIndex(trip);
}

const MAX_DETOUR_RATIO = { track: 1.05, stops: 1.5 };

export const plannedRides = (trip: RailTrip): PlannedRide[] =>
  legsOf(trip).flatMap(({ mode, stops, travel_seconds: durationS }, legIndex) => {
    const track = trackOf(trip, legIndex)?.coordinates;
    const line = track ?? (stops ?? []).filter((stop): stop is Stop => hasValidCoordinates(stop));
    const detourRatio = MAX_DETOUR_RATIO[track ? 'track' : 'stops'];
    return mode === 'rail' && line.length > 1 && durationS ? { legIndex, line, detourRatio, durationS } : [];
  });

/** Returns the name of the line that follows after the ride `rideIndex`. Empty after the last ride. */
export function nextServiceOf(trip: RailTrip, rideIndex = trip.legIndex): string {
  const nextRide = legsOf(trip).find(({ mode }, index) => index > rideIndex && mode === 'rail');
  return nextRide ? nextRide.line_name || nextRide.route_label || railServiceLabel(nextRide) : '';
}

/** Returns the track of a leg if it is verified. Don't store the result, because the verification may expire. */
export const trackOf = (trip: RailTrip, legIndex = trip.legIndex): VerifiedTrack | null =>
  verifiedLegTrack(legsOf(trip)[legIndex], trip.state.context);

function findStop(legs: readonly TransitLeg[], id: string): Stop | null {
  for (const { stops } of legs)
    for (const stop of stops ?? []) if (stop?.id === id && hasValidCoordinates(stop)) return stop as Stop;
  return null;
}

export const boardingStop = (leg: TransitLeg): Stop | null => findStop([leg], leg.boarding_station);

/**
 * Returns the first and the last station of a leg. The data of a walk may lack their coordinates, so these are also
 * looked up in the other legs.
 */
export function endStationsOf(trip: RailTrip, legIndex = trip.legIndex): { from: Stop | null; to: Stop | null } {
  const legs = legsOf(trip);
  const leg = legs[legIndex]!;
  return { from: boardingStop(leg) ?? findStop(legs, leg.boarding_station), to: findStop(legs, leg.alighting_station) };
}

type Walk = { from: Stop; to: Stop };

/** The start of a walk to a train is unknown, so the station is used as start and end. */
const walkFromUnknownPlaceTo = (station: Stop): Walk => ({ from: station, to: station });

/**
 * Returns the start and end of the walk that the traveller is on. Returns null if they are not walking, or if the
 * stations are unknown.
 */
export function currentWalkOf(trip: RailTrip): Walk | null {
  const { phase } = trip.state;
  const { from: station, to: nextStation } = endStationsOf(trip);
  if (!station) return null;
  const isWalkToTrain = phase === 'approach' || (phase === 'transfer' && currentLegOf(trip).mode === 'rail');
  if (isWalkToTrain) return walkFromUnknownPlaceTo(station);
  return phase === 'transfer' && nextStation ? { from: station, to: nextStation } : null;
}

/** Identifies a leg in notifications and in messages from the native app. */
export function legKeyOf({ state, legIndex: currentLegIndex }: RailTrip, legIndex = currentLegIndex): string {
  const { airport, itinerary } = state.context;
  return [airport, itinerary.id, legIndex].join(':');
}

export function reminderKeyOf(trip: RailTrip, rideIndex = trip.legIndex): string {
  const { boarding_station, alighting_station } = legsOf(trip)[rideIndex]!;
  return [trip.owner, trip.state.context.itinerary.id, rideIndex, boarding_station, alighting_station].join('|');
}

export const wantsAutomaticRecognition = ({ consent, state, shouldResumeRecognition }: RailTrip): boolean =>
  consent === 'allowed' && (state.automatic || shouldResumeRecognition);

export function discardPositionEvidence(state: GuidanceState): void {
  Object.assign(state, { evidence: [], lastPosition: null, candidate: false });
}

/**
 * Saves the stop that the traveller has reached according to GPS. The field `manualStopIndex` is used for this, too,
 * although its name says otherwise.
 */
export function setStopByGps(state: GuidanceState, stopIndex: number, nextStopIndex: number): void {
  Object.assign(state, {
    manualStopIndex: stopIndex,
    lastKnownNextIndex: nextStopIndex,
    progressBasis: 'gps',
  } satisfies Partial<GuidanceState>);
}

/** Saves the stop that the user chose as the current one. Discards the direction that GPS had detected. */
export function setStopManually(state: GuidanceState, stopIndex: number): void {
  Object.assign(state, {
    manualStopIndex: stopIndex,
    lastKnownNextIndex: null,
    progressBasis: 'manual',
    direction: 'unknown',
    directionAt: null,
  } satisfies Partial<GuidanceState>);
}
