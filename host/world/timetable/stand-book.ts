import type { Airfield, Stand } from '../movement/airfield';
import { areNeighbours, blockEachOther, type ParkingPose, parkingPoseOn } from '../movement/ground-ways';
import type { Performance } from './fleet';
import { areBoxesClose } from './reservations';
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

const ROOM_M = 1;
const KEPT_STAYS = 3;
/**
 * Used to choose a stand: the one with the lowest rank is the best. These numbers are added to a stand's rank if it is
 * meant for another kind of flight, if it has no gate, if passengers need a bus, or if they have to change terminals.
 */
const RANK_PENALTIES = { wrongRoute: 20, noGate: 4, bus: 2, otherTerminal: 3 };
const CLEARANCE_M = 4.6; // at smaller distances, the wings of two aircraft seem to touch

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
  const neighbours = new Map<Stand, readonly Stand[]>();
  const rankedStands = new Map<Service, readonly Stand[]>();
  // Aircraft may be parked close together if one of them does not transmit. At Taichung all aircraft transmit, so they
  // need more room there.
  const minRoomM = icao === 'RCMQ' ? CLEARANCE_M : ROOM_M;

  /** Returns the stand itself and all stands that are close to it. */
  function nearbyStands(stand: Stand): readonly Stand[] {
    let near = neighbours.get(stand);
    if (!near) neighbours.set(stand, (near = stands.filter((other) => areNeighbours(stand, other))));
    return near;
  }

  /**
   * Returns all stands that are large enough for an aircraft, with the best first. The list is stored, because an
   * aircraft that finds no free stand tries again a little later.
   */
  function fittingStands(service: Service, performance: Performance, next?: Service): readonly Stand[] {
    let fitting = rankedStands.get(service);
    if (!fitting) rankedStands.set(service, (fitting = rankStands(stands, service, performance, next)));
    return fitting;
  }

  /** Returns the other stays that overlap with `own` in time, on the same stand or on one close to it. */
  const overlappingStays = (own: Stay, staysByStand: ReadonlyMap<Stand, readonly Stay[]>): Stay[] =>
    nearbyStands(own.pose.stand).flatMap((stand) =>
      (staysByStand.get(stand) ?? []).filter((stay) => stay.until > own.from && stay.from < own.until),
    );

  /**
   * Whether an aircraft can use a stand: it is free, and aircraft on the stands beside it leave enough room. Some pairs
   * of stands have room for one large aircraft or for two small ones.
   */
  const hasRoom = (own: Stay): boolean =>
    [stays, reservations].every((staysByStand) =>
      overlappingStays(own, staysByStand).every(
        ({ pose }) => pose.stand !== own.pose.stand && !isWithin(minRoomM, own.pose, pose),
      ),
    );

  /** Returns the aircraft on nearby stands that are so close that they would be in the way of this one. */
  const tightNeighboursOf = (own: Stay, staysByStand = stays): Stay[] =>
    overlappingStays(own, staysByStand).filter(
      ({ pose }) => isWithin(CLEARANCE_M, own.pose, pose) || blockEachOther(icao, own.pose, pose, own.from),
    );

  return {
    /**
     * Returns the free stands for an aircraft, with the best first. Includes stands that are very close to another
     * aircraft only if there are no others. `next` is the flight for which the aircraft will leave the stand. It can be
     * of another kind, such as an international flight after a domestic one.
     */
    findFreeStands(
      performance: Performance,
      service: Service,
      from: number,
      until: number,
      max: number,
      next?: Service,
    ): Stand[] {
      const found: Stand[] = [];
      const tight: Stand[] = [];
      for (const stand of fittingStands(service, performance, next)) {
        if ((stays.get(stand)?.at(-1)?.until ?? 0) > from) continue;
        const stay = createStay(stand, performance, from, until);
        if (!hasRoom(stay) || tightNeighboursOf(stay, reservations).length) continue;
        (tightNeighboursOf(stay).length ? tight : found).push(stand);
        if (found.length === max) break;
      }
      return found.length ? found : tight.slice(0, max);
    },

    occupy(stand: Stand, performance: Performance, from: number, until: number): Stay {
      const stay = createStay(stand, performance, from, until);
      for (const neighbour of tightNeighboursOf(stay)) neighbour.isTight = stay.isTight = true;
      stays.set(stand, [...(stays.get(stand) ?? []).slice(1 - KEPT_STAYS), stay]);
      return stay;
    },

    endStay(stand: Stand, until: number): void {
      const stay = stays.get(stand)?.at(-1);
      if (stay) stay.until = until;
    },

    /** Reserves a stand for an aircraft that will arrive later and spend the night there. */
    reserve: (stand: Stand, performance: Performance, from: number): void =>
      void reservations.set(stand, [createStay(stand, performance, from, Number.POSITIVE_INFINITY)]),

    /**
     * Gives a reserved stand to its aircraft, which has arrived, and ends the reservation. Returns false if the stand
     * is not free yet.
     */
    claimReserved(stand: Stand, performance: Performance, from: number): boolean {
      const own = reservations.get(stand);
      reservations.delete(stand);
      const stay = createStay(stand, performance, from, Number.POSITIVE_INFINITY);
      const isFree = hasRoom(stay) && tightNeighboursOf(stay).length === 0;
      if (own && !isFree) reservations.set(stand, own);
      return isFree;
    },

    cancelReservation: (stand: Stand): void => void reservations.delete(stand),
  };
}

const createStay = (stand: Stand, performance: Performance, from: number, until: number): Stay => {
  return { pose: parkingPoseOn(stand, performance), from, until, isTight: false };
};

function isWithin(metres: number, { point, box }: ParkingPose, other: ParkingPose): boolean {
  return areBoxesClose(box, other.box, other.point[0] - point[0], other.point[1] - point[1], metres, metres);
}

function rankStands(
  stands: readonly Stand[],
  service: Service,
  performance: Performance,
  next: Service | undefined,
): readonly Stand[] {
  return stands
    .filter((stand) => fitsOn(stand, performance, service))
    .map((stand) => ({
      stand,
      rank:
        rankOf(stand, service, performance.span) +
        (next && !acceptsService(stand, next) ? RANK_PENALTIES.wrongRoute : 0),
    }))
    .sort((left, right) => left.rank - right.rank)
    .map(({ stand }) => stand);
}

export const fitsOn = (stand: Stand, { length, span }: Performance, { kind }: Service): boolean =>
  stand.length >= length - 0.01 && stand.span >= span - 0.01 && stand.freight === (kind === 'cargo');

export const acceptsService = ({ routes }: Stand, { kind }: Service): boolean =>
  kind === 'cargo' || routes.includes(kind);

function rankOf(stand: Stand, service: Service, span: number): number {
  const { kind, terminal, airline } = service;
  return (
    (acceptsService(stand, service) ? 0 : RANK_PENALTIES.wrongRoute) +
    (stand.gate ? 0 : RANK_PENALTIES.noGate) +
    (stand.byBus ? RANK_PENALTIES.bus : 0) +
    (kind !== 'cargo' && terminal && !isReachableFrom(stand, terminal) ? RANK_PENALTIES.otherTerminal : 0) +
    (stand.span - span) / 100 +
    airlinePreference(stand.ref, airline)
  );
}

/** Whether passengers can get from a terminal to the stand without going to another terminal. */
const isReachableFrom = (stand: Stand, terminal: string): boolean =>
  stand.terminal === terminal || stand.lounges?.[terminal] !== undefined;

/**
 * Returns a number from 0 to 1 that is added to a gate's rank. It is different for each airline, so that each has its
 * own favourite gates. Otherwise only the first gates of a pier would be used.
 */
function airlinePreference(ref: string, airline: string): number {
  let sum = 0;
  for (const character of ref + airline) sum = (sum * 31 + character.charCodeAt(0)) % 97;
  return sum / 97;
}
