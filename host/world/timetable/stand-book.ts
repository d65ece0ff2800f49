import { memoize } from '../../../data/lib/once';
import type { Airfield, Stand } from '../movement/airfield';
import { areBlockingEachOther, areNeighbours, type ParkingPose, parkingPoseOn } from '../movement/ground-ways';
import type { AircraftSpecs } from './fleet';
import { isBoxWithinMargins } from './reservations';
import type { Service } from './timetable';

/** The time that an aircraft spends on a stand. */
export type Stay = {
  pose: ParkingPose;
  from: number;
  /** End of the stay. Infinity if the departure has not been planned yet. */
  until: number;
  /**
   * Whether another aircraft stands or passes so close that the two would seem to touch. Pages should not show both, so
   * this aircraft transmits its position only for a short time.
   */
  isTight: boolean;
};

/** A flight that needs a stand. `next` is the flight for which its aircraft will leave the stand. */
type StandRequest = { service: Service; specs: AircraftSpecs; next: Service | undefined };

const KEPT_STAYS = 3;
const VISIBLE_CLEARANCE_M = 4.6; // at smaller distances, the wings of two aircraft seem to touch
const MIN_CLEARANCE_M = 1; // at smaller distances, two aircraft cannot be parked
/**
 * The stand with the smallest penalty is the best. Penalties are for stands that are meant for another kind of flight,
 * that have no gate, that passengers reach by bus, or for which they have to change terminals.
 */
const PENALTIES = { wrongServiceKind: 20, noGate: 4, bus: 2, otherTerminal: 3 };

/**
 * Creates the plan of an airport's stands: which aircraft is on which stand, and which stands are reserved. Its
 * functions must be called in the order of the times that are passed to them.
 */
export function createStandReservations({ icao, stands }: Pick<Airfield, 'icao' | 'stands'>) {
  /**
   * The stays on each stand, in the order of their times. Two of them can overlap, because an aircraft may leave late.
   */
  const stays = new Map<Stand, Stay[]>();
  const reservations = new Map<Stand, Stay[]>();
  // If two parked aircraft would seem to touch, one of them does not transmit, so that pages show only the other. At
  // Taichung all aircraft transmit, so they are parked farther apart.
  const requiredClearanceM = icao === 'RCMQ' ? VISIBLE_CLEARANCE_M : MIN_CLEARANCE_M;

  /** Returns the stand itself and all stands that are close to it. */
  const nearbyStandsOf = memoize((stand: Stand) => stands.filter((other) => areNeighbours(stand, other)));

  /**
   * Returns all stands that are large enough for a flight's aircraft, with the best first. The list is stored, because
   * an aircraft that finds no free stand asks again later. The flight alone is the key, because `specs` and `next` are
   * always the same for one flight.
   */
  const rankedStandsFor = memoize(
    ({ service, specs, next }: StandRequest) =>
      stands
        .filter((stand) => fitsOn(stand, specs, service))
        .map((stand) => ({ stand, penalty: penaltyOf(stand, specs, service, next) }))
        .sort((left, right) => left.penalty - right.penalty)
        .map(({ stand }) => stand),
    ({ service }) => service,
  );

  /** Returns the other stays that overlap with `own` in time, on the same stand or on one close to it. */
  const overlappingStays = (own: Stay, staysByStand: ReadonlyMap<Stand, readonly Stay[]>): Stay[] =>
    nearbyStandsOf(own.pose.stand).flatMap((stand) =>
      (staysByStand.get(stand) ?? []).filter((stay) => stay.until > own.from && stay.from < own.until),
    );

  /**
   * Whether an aircraft can use a stand: it is free, and aircraft on the stands beside it leave enough room. Some pairs
   * of stands have room for one large aircraft or for two small ones.
   */
  function hasRoom(own: Stay): boolean {
    const leavesRoom = ({ pose }: Stay) =>
      pose.stand !== own.pose.stand && !areCloserThan(requiredClearanceM, own.pose, pose);
    return overlappingStays(own, stays).every(leavesRoom) && overlappingStays(own, reservations).every(leavesRoom);
  }

  /** Returns the aircraft on nearby stands that are so close that they would be in the way of this one. */
  const tightNeighboursOf = (own: Stay, staysByStand: ReadonlyMap<Stand, readonly Stay[]>): Stay[] =>
    overlappingStays(own, staysByStand).filter(
      ({ pose }) =>
        areCloserThan(VISIBLE_CLEARANCE_M, own.pose, pose) || areBlockingEachOther(icao, own.pose, pose, own.from),
    );

  return {
    /**
     * Returns up to `max` free stands for an aircraft, with the best first. Includes stands that are very close to
     * another aircraft only if there are no others. `next` is the flight for which the aircraft will leave the stand.
     * It can be of another kind, such as an international flight after a domestic one.
     */
    findFreeStands(
      specs: AircraftSpecs,
      service: Service,
      from: number,
      until: number,
      max: number,
      next?: Service,
    ): Stand[] {
      const freeStands: Stand[] = [];
      const tightStands: Stand[] = [];
      for (const stand of rankedStandsFor({ service, specs, next })) {
        const lastStay = stays.get(stand)?.at(-1);
        const isOccupied = lastStay !== undefined && lastStay.until > from;
        if (isOccupied) continue;
        const stay = createStay(stand, specs, from, until);
        const isInWay = !hasRoom(stay) || tightNeighboursOf(stay, reservations).length > 0;
        if (isInWay) continue;
        const isTight = tightNeighboursOf(stay, stays).length > 0;
        if (isTight) tightStands.push(stand);
        else freeStands.push(stand);
        if (freeStands.length === max) break;
      }
      return freeStands.length ? freeStands : tightStands.slice(0, max);
    },

    occupy(stand: Stand, specs: AircraftSpecs, from: number, until: number): Stay {
      const stay = createStay(stand, specs, from, until);
      const tightNeighbours = tightNeighboursOf(stay, stays);
      stay.isTight = tightNeighbours.length > 0;
      for (const neighbour of tightNeighbours) neighbour.isTight = true;
      const earlierStays = stays.get(stand) ?? [];
      stays.set(stand, [...earlierStays, stay].slice(-KEPT_STAYS));
      return stay;
    },

    endStay(stand: Stand, until: number): void {
      const stay = stays.get(stand)?.at(-1);
      if (stay) stay.until = until;
    },

    /** Reserves a stand for an aircraft that will arrive later and spend the night there. */
    reserve(stand: Stand, specs: AircraftSpecs, from: number): void {
      reservations.set(stand, [createStay(stand, specs, from, Number.POSITIVE_INFINITY)]);
    },

    /**
     * Gives a reserved stand to its aircraft, which has arrived, and ends the reservation. Returns false if the stand
     * is not free yet.
     */
    claimReserved(stand: Stand, specs: AircraftSpecs, from: number): boolean {
      const reservation = reservations.get(stand);
      reservations.delete(stand); // otherwise the stand would seem to be taken
      const stay = createStay(stand, specs, from, Number.POSITIVE_INFINITY);
      const isFree = hasRoom(stay) && tightNeighboursOf(stay, stays).length === 0;
      if (reservation && !isFree) reservations.set(stand, reservation);
      return isFree;
    },

    cancelReservation(stand: Stand): void {
      reservations.delete(stand);
    },
  };
}

const createStay = (stand: Stand, specs: AircraftSpecs, from: number, until: number): Stay => {
  return { pose: parkingPoseOn(stand, specs), from, until, isTight: false };
};

function areCloserThan(metres: number, first: ParkingPose, second: ParkingPose): boolean {
  const east = second.point[0] - first.point[0];
  const north = second.point[1] - first.point[1];
  return isBoxWithinMargins(first.box, second.box, east, north, metres, metres);
}

/** Whether a stand is large enough for an aircraft. Cargo aircraft have stands of their own. */
export const fitsOn = (stand: Stand, { length, span }: AircraftSpecs, { kind }: Service): boolean =>
  stand.length >= length - 0.01 && stand.span >= span - 0.01 && stand.freight === (kind === 'cargo');

/**
 * Whether a stand is meant for this kind of flight. Always true for cargo: `fitsOn` checks whether it can use a stand.
 */
export const acceptsService = ({ serviceKinds }: Stand, { kind }: Service): boolean =>
  kind === 'cargo' || serviceKinds.includes(kind);

/** Returns how unsuitable a stand is for a flight. `next` is the flight for which the aircraft will leave the stand. */
function penaltyOf(stand: Stand, { span }: AircraftSpecs, service: Service, next: Service | undefined): number {
  const { kind, terminal, airline } = service;
  const needsOtherTerminal = kind !== 'cargo' && terminal !== undefined && !isReachableFrom(stand, terminal);
  let penalty = 0;
  if (!acceptsService(stand, service)) penalty += PENALTIES.wrongServiceKind;
  if (!stand.gate) penalty += PENALTIES.noGate;
  if (stand.byBus) penalty += PENALTIES.bus;
  if (needsOtherTerminal) penalty += PENALTIES.otherTerminal;
  penalty += (stand.span - span) / 100; // large stands are kept for large aircraft
  penalty += airlinePreferencePenalty(stand.ref, airline);
  if (next && !acceptsService(stand, next)) penalty += PENALTIES.wrongServiceKind;
  return penalty;
}

/** Whether passengers can get from a terminal to the stand without going to another terminal. */
const isReachableFrom = (stand: Stand, terminal: string): boolean =>
  stand.terminal === terminal || stand.lounges?.[terminal] !== undefined;

/**
 * Returns a random penalty from 0 to 1, which is always the same for a stand and an airline. So each airline has its
 * own favourite stands. Otherwise only the first gates of a pier would be used.
 */
function airlinePreferencePenalty(standRef: string, airline: string): number {
  let hash = 0;
  for (const character of standRef + airline) hash = (hash * 31 + character.charCodeAt(0)) % 97;
  return hash / 97;
}
