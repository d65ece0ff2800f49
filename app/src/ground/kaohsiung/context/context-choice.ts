// Chooses which simulated aircraft are shown parked on the apron, and at which stands.

import { isStillToFly } from '../../../aircraft/motion/runway/demonstration';
import type { Footprint } from '../../../aircraft/placement/footprints';
import { aircraftFamilyOf, isDomesticFlight, resolveAircraftType } from '../../../aircraft/types/families';
import { distance } from '../../../core/plan';
import { isClockText, parseTaipeiTime, taipeiDate } from '../../../core/taipei-time';
import { createFlightMatcher, type ObservedCodes } from '../../../flights/boards';
import { isTodayOrNearNow, serviceEventTime } from '../../../flights/flight-day';
import type { SchedulePayload, ScheduleRow } from '../../../flights/schedule-payload';
import type { BridgeLine } from '../../../scene/contracts/scene-data';
import { isStandFor } from '../estimate-aircraft';
import type { KaohsiungStand, KaohsiungStandFit, KaohsiungStandLayout } from '../layout/stand-layout';

/**
 * An aircraft that may be parked. `row` is its departure in the schedule, if it has one, and `delta` the number of
 * minutes until then.
 */
type ParkingCandidate = { key: string; model: string; domestic: boolean; row?: ScheduleRow; delta?: number };
type DepartureCandidate = ParkingCandidate & { row: ScheduleRow; delta: number };
export type PlacedCandidate = ParkingCandidate & { stand: KaohsiungStand; pose: KaohsiungStandFit };

/** Aircraft are parked for departures that were due at most 15 minutes ago, or are due in at most 100 minutes. */
const MAX_MINUTES = { afterDeparture: 15, beforeDeparture: 100 };
const DAY_MINUTES = 1440;
const MAX_PARKED = { scheduled: 8, domestic: 3, international: 5 };
const BRIDGE_REACH_M = 45;

/** Aircraft that belong to no scheduled flight. They are shown at stands that would otherwise be empty. */
const ILLUSTRATIONS: readonly ParkingCandidate[] = ['AT76', 'AT76', 'A320', 'B738', 'A320', 'B77W'].map(
  (model, index) => ({ key: `ILLUSTRATION-${index}`, model, domestic: model === 'AT76' }),
);

/** Returns the minutes until a departure. Negative after it. `clock` is used if the board gives no date. */
function minutesUntilDeparture(row: ScheduleRow, clock: string, nowS: number): number {
  const departureS = parseTaipeiTime(serviceEventTime(row));
  return Number.isFinite(departureS) ? (departureS - nowS) / 60 : minutesToNearestOccurrence(clock, nowS);
}

/**
 * Returns the minutes from now to the nearest occurrence of a time of day, which may be yesterday, today or tomorrow.
 * Negative if it has passed.
 */
function minutesToNearestOccurrence(clock: string, nowS: number): number {
  const clockTimeTodayS = parseTaipeiTime(`${taipeiDate(nowS * 1000)}T${clock}:00`);
  const minutesToToday = (clockTimeTodayS - nowS) / 60;
  const daysFromNearest = Math.round(minutesToToday / DAY_MINUTES);
  return minutesToToday - DAY_MINUTES * daysFromNearest;
}

/** Whether a row of the board is a departure from Kaohsiung today. */
function isDepartureToday(row: ScheduleRow, now: number): boolean {
  const { kind, airport = 'RCKH', date } = row;
  const isDepartureFromHere = kind === 'departure' && airport === 'RCKH';
  const isForToday = !date || isTodayOrNearNow(row, now * 1000);
  return isDepartureFromHere && isForToday;
}

/** Returns an aircraft for a departure. Null if the departure is not due now, or if its aircraft type is not known. */
function createCandidate(row: ScheduleRow, now: number): DepartureCandidate | null {
  const clock = row.estimated_clock || row.scheduled_clock;
  if (!isClockText(clock)) return null;
  const minutesLeft = minutesUntilDeparture(row, clock, now);
  if (minutesLeft < -MAX_MINUTES.afterDeparture || minutesLeft > MAX_MINUTES.beforeDeparture) return null;
  const model = resolveAircraftType(row.model, row);
  if (aircraftFamilyOf(model) === 'Unknown') return null;
  const key = [row.source_feed, row.code, clock, row.other].join('|');
  return { key, row, model, domestic: isDomesticFlight(row), delta: minutesLeft };
}

/** Minutes between now and a departure, whether it is still to come or already past. */
const minutesFromDeparture = ({ delta: minutesLeft }: DepartureCandidate): number => Math.abs(minutesLeft);

/**
 * Returns aircraft for the departures that are due and have no observed aircraft, the nearest in time first. `now` is
 * in Unix seconds.
 */
export function pickContextDepartures(
  schedule: SchedulePayload | null | undefined,
  now: number,
  observedFlights: readonly ObservedCodes[] = [],
): ParkingCandidate[] {
  if (schedule?.airport !== 'RCKH' || !Number.isFinite(now) || schedule.status === 'unavailable') return [];
  const isObserved = createFlightMatcher(observedFlights);
  return (schedule.services ?? schedule.flights ?? [])
    .filter((row) => isDepartureToday(row, now) && isStillToFly(row))
    .flatMap((row) => createCandidate(row, now) ?? [])
    .filter(({ row }) => !isObserved(row))
    .sort((one, other) => minutesFromDeparture(one) - minutesFromDeparture(other));
}

/**
 * Sorts the stands for an aircraft. Stands with a boarding bridge come first. Among equal stands, the one that the
 * aircraft already has comes first.
 */
function orderStandsForContext(
  stands: readonly KaohsiungStand[],
  bridges: readonly Pick<BridgeLine, 'points'>[],
  previousStandId?: string,
): KaohsiungStand[] {
  const hasBridge = ({ center }: KaohsiungStand) =>
    bridges.some(({ points }) => distance(center, points[points.length - 1]) <= BRIDGE_REACH_M);
  const previousStand = stands.filter(({ id }) => id === previousStandId);
  const otherStands = stands.filter(({ id }) => id !== previousStandId);
  const previousStandFirst = [...previousStand, ...otherStands];
  const withBridge = previousStandFirst.filter(hasBridge);
  const withoutBridge = previousStandFirst.filter((stand) => !hasBridge(stand));
  return [...withBridge, ...withoutBridge];
}

/**
 * Whether an aircraft may be added to the parked ones: it is not among them yet, and the limit for domestic or
 * international departures is not reached. Aircraft without a flight have no such limit.
 */
function mayAddToParked({ key, row, domestic }: ParkingCandidate, placed: readonly PlacedCandidate[]): boolean {
  const isAlreadyParked = placed.some((other) => other.key === key);
  if (isAlreadyParked) return false;
  const isScheduledFlight = row !== undefined;
  if (!isScheduledFlight) return true;
  const countOfItsKind = placed.filter((other) => other.domestic === domestic).length;
  return countOfItsKind < (domestic ? MAX_PARKED.domestic : MAX_PARKED.international);
}

/** Finds stands for the departures first, and then for aircraft without a flight, so that few stands look empty. */
export function assignStands({
  departures,
  layout,
  bridges,
  occupied,
  observedAtStands,
  standOf,
}: {
  departures: readonly ParkingCandidate[];
  layout: Pick<KaohsiungStandLayout, 'stands' | 'place' | 'clear'>;
  bridges: readonly Pick<BridgeLine, 'points'>[];
  occupied: readonly Footprint[];
  observedAtStands: number;
  /** Returns the id of the stand at which an aircraft is parked now. */
  standOf(key: string): string | undefined;
}): PlacedCandidate[] {
  const placed: PlacedCandidate[] = [];
  const taken = [...occupied];

  function placeAtFreeStand(candidate: ParkingCandidate): PlacedCandidate | null {
    const { key, model, domestic } = candidate;
    const freeStands = layout.stands.filter(
      (stand) => isStandFor(stand, domestic) && placed.every((other) => other.stand !== stand),
    );
    const standsByPreference = orderStandsForContext(freeStands, bridges, standOf(key));
    for (const stand of standsByPreference) {
      // `place` is not told about the other aircraft, because it would avoid them by moving this one back into the taxi
      // lane. They are tested afterwards.
      const pose = layout.place(model, stand);
      const isFree = pose !== null && layout.clear(pose, taken);
      if (isFree) return { ...candidate, stand, pose };
    }
    return null;
  }

  for (const candidate of [...departures, ...ILLUSTRATIONS]) {
    const maxPlaced = candidate.row ? MAX_PARKED.scheduled : ILLUSTRATIONS.length - observedAtStands;
    if (placed.length >= maxPlaced) break;
    const parkedAircraft = mayAddToParked(candidate, placed) ? placeAtFreeStand(candidate) : null;
    if (!parkedAircraft) continue;
    placed.push(parkedAircraft);
    taken.push(parkedAircraft.pose);
  }
  return placed;
}
