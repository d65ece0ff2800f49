import type { Airfield, Stand } from '../movement/airfield';
import { areNeighbours, blockEachOther, type ParkingPose, parkingPoseOn } from '../movement/ground-ways';
import type { Performance } from './fleet';
import { areBoxesClose } from './reservations';
import type { Service } from './timetable';

/** An aircraft that is or will be on a stand. */
export type Stay = {
  pose: ParkingPose;
  from: number;
  /** Infinity while the departure is not planned. */
  until: number;
  /**
   * Whether another aircraft stands or passes so close that pages should not show both. The aircraft then transmits
   * only for the usual time.
   */
  isTight: boolean;
};

const ROOM_M = 1;
const KEPT_STAYS = 3;
/**
 * Aircraft get the stand with the lowest rank. These numbers are added to it if the stand is meant for another kind of
 * flight, if it has no gate, if passengers need a bus, or if they must change terminals.
 */
const RANK_PENALTIES = { wrongRoute: 20, noGate: 4, bus: 2, otherTerminal: 3 };
const CLEARANCE_M = 4.6; // with less, their wings seem to touch

/**
 * Creates a record of which aircraft is on which stand of an airport, and which stands are reserved. Its functions must
 * be called in the order of time.
 */
export function createStandReservations({ icao, stands }: Pick<Airfield, 'icao' | 'stands'>) {
  /**
   * The stays on each stand, in the order of their times. A late aircraft may get a stand while another one is still on
   * it.
   */
  const stays = new Map<Stand, Stay[]>();
  const reservations = new Map<Stand, Stay[]>();
  const neighbours = new Map<Stand, readonly Stand[]>();
  const rankedStands = new Map<Service, readonly Stand[]>();
  // If aircraft are too close to each other, some of them do not transmit. At Taichung all transmit, so there they need
  // more room.
  const minRoomM = icao === 'RCMQ' ? CLEARANCE_M : ROOM_M;

  /** Returns the stand itself, and the stands whose aircraft could get in the way. */
  function nearbyStands(stand: Stand): readonly Stand[] {
    let near = neighbours.get(stand);
    if (!near) neighbours.set(stand, (near = stands.filter((other) => areNeighbours(stand, other))));
    return near;
  }

  /**
   * Returns all stands that fit an aircraft, the best first. The list is stored, because an aircraft that gets no stand
   * tries again a little later.
   */
  function fittingStands(service: Service, performance: Performance, next?: Service): readonly Stand[] {
    let fitting = rankedStands.get(service);
    if (!fitting) rankedStands.set(service, (fitting = rankStands(stands, service, performance, next)));
    return fitting;
  }

  /** Returns the stays at the same time, on the same stand and on its neighbours. */
  const overlappingStays = (own: Stay, staysByStand: ReadonlyMap<Stand, readonly Stay[]>): Stay[] =>
    nearbyStands(own.pose.stand).flatMap((stand) =>
      (staysByStand.get(stand) ?? []).filter((stay) => stay.until > own.from && stay.from < own.until),
    );

  /**
   * Whether the stand is free and the aircraft on neighbouring stands leave room. Some pairs of stands have room for
   * one large aircraft or for two small ones.
   */
  const hasRoom = (own: Stay): boolean =>
    [stays, reservations].every((staysByStand) =>
      overlappingStays(own, staysByStand).every(
        ({ pose }) => pose.stand !== own.pose.stand && !isWithin(minRoomM, own.pose, pose),
      ),
    );

  /** Returns neighbouring aircraft that this one could not pass at a sufficient distance. */
  const tightNeighboursOf = (own: Stay, staysByStand = stays): Stay[] =>
    overlappingStays(own, staysByStand).filter(
      ({ pose }) => isWithin(CLEARANCE_M, own.pose, pose) || blockEachOther(icao, own.pose, pose, own.from),
    );

  return {
    /**
     * Returns free stands that fit the aircraft, the best first. Stands where it would be close to a neighbour are
     * returned only if there are no others. `next` is the aircraft's next flight from the same stand. It may be another
     * kind of flight, such as an international one after a domestic one.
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

    /** Reserves a stand for an aircraft that arrives later and stays for the night. */
    reserve: (stand: Stand, performance: Performance, from: number): void =>
      void reservations.set(stand, [createStay(stand, performance, from, Number.POSITIVE_INFINITY)]),

    /** Ends the reservation of a stand if its aircraft can use it now. Returns whether it can. */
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

/** Whether passengers get from a terminal to the stand without changing to another terminal. */
const isReachableFrom = (stand: Stand, terminal: string): boolean =>
  stand.terminal === terminal || stand.lounges?.[terminal] !== undefined;

/**
 * Returns a number from 0 to 1 that gives each airline its favourite gates. Otherwise only the first gates of a pier
 * would be busy.
 */
function airlinePreference(ref: string, airline: string): number {
  let sum = 0;
  for (const character of ref + airline) sum = (sum * 31 + character.charCodeAt(0)) % 97;
  return sum / 97;
}
