import type { Airfield, Stand } from '../movement/airfield';
import { areNeighbours, blocksTheWay, type Place, placeOn } from '../movement/ground-ways';
import type { Performance } from './fleet';
import { boxesTouch } from './reservations';
import type { Service } from './timetable';

/** An aircraft on a stand, or one that will come there. */
export type Stay = {
  place: Place;
  from: number;
  /** Infinite while nobody knows when it leaves. */
  until: number;
  /** Somebody came or left so near to it that it had better not be heard just then. */
  isTight: boolean;
};

const ROOM_M = 1;
const KEPT_STAYS = 3;
const WRONG_ROUTE = 20; // the other terminal's apron, when all else is full
const CLEARANCE_M = 4.6; // with less, it looks as if their wings touch

/** Who has which stand of an airport, and which ones are kept for somebody. Asked in the order of the day. */
export function createStandBook({ icao, stands }: Pick<Airfield, 'icao' | 'stands'>) {
  /** By stand, in the order of their times: a late aircraft may get a stand while another is still on it. */
  const stays = new Map<Stand, Stay[]>();
  const kept = new Map<Stand, Stay[]>();
  const neighbours = new Map<Stand, readonly Stand[]>();
  const wanted = new Map<Service, readonly Stand[]>();
  // Elsewhere whoever has come too near to others goes unheard. At Taichung receivers hear everybody.
  const minRoomM = icao === 'RCMQ' ? CLEARANCE_M : ROOM_M;

  /** The stands on which anybody could be in the way of an aircraft on this one, itself among them. */
  function around(stand: Stand): readonly Stand[] {
    let near = neighbours.get(stand);
    if (!near) neighbours.set(stand, (near = stands.filter((other) => areNeighbours(stand, other))));
    return near;
  }

  /** All that an aircraft could use, best first. Who finds none asks again a little later. */
  function fittingStands(service: Service, performance: Performance, next?: Service): readonly Stand[] {
    let fitting = wanted.get(service);
    if (!fitting) wanted.set(service, (fitting = bestFirst(stands, service, performance, next)));
    return fitting;
  }

  /** Who is at the same time on the stand of a stay or on a neighbour. */
  const presentNear = (own: Stay, book: ReadonlyMap<Stand, readonly Stay[]>): Stay[] =>
    around(own.place.stand).flatMap((stand) =>
      (book.get(stand) ?? []).filter((stay) => stay.until > own.from && stay.from < own.until),
    );

  /** Some neighbouring stands have room for one large aircraft or two small ones, never for both. */
  const hasRoom = (own: Stay): boolean =>
    [stays, kept].every((book) =>
      presentNear(own, book).every(
        ({ place }) => place.stand !== own.place.stand && !comesWithin(minRoomM, own.place, place),
      ),
    );

  /** The neighbours past whom an aircraft would have to squeeze. */
  const squeezedBy = (own: Stay, book = stays): Stay[] =>
    presentNear(own, book).filter(
      ({ place }) => comesWithin(CLEARANCE_M, own.place, place) || blocksTheWay(icao, own.place, place, own.from),
    );

  return {
    /**
     * Free stands on which the aircraft fits, best first; those with a tight way there only when there is no other. From
     * the same stand it leaves as `next`, which may be a flight abroad after one at home.
     */
    free(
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
        const stay = stayOn(stand, performance, from, until);
        if (!hasRoom(stay) || squeezedBy(stay, kept).length) continue;
        (squeezedBy(stay).length ? tight : found).push(stand);
        if (found.length === max) break;
      }
      return found.length ? found : tight.slice(0, max);
    },

    hold(stand: Stand, performance: Performance, from: number, until: number): Stay {
      const stay = stayOn(stand, performance, from, until);
      for (const neighbour of squeezedBy(stay)) neighbour.isTight = stay.isTight = true;
      stays.set(stand, [...(stays.get(stand) ?? []).slice(1 - KEPT_STAYS), stay]);
      return stay;
    },

    leave(stand: Stand, until: number): void {
      const stay = stays.get(stand)?.at(-1);
      if (stay) stay.until = until;
    },

    /** Keeps a stand for an aircraft that comes later and stays for the night. */
    keep: (stand: Stand, performance: Performance, from: number): void =>
      void kept.set(stand, [stayOn(stand, performance, from, Number.POSITIVE_INFINITY)]),

    /** Whether the aircraft for which a stand was kept can have it now. Until it comes, nobody else can. */
    takeKept(stand: Stand, performance: Performance, from: number): boolean {
      const own = kept.get(stand);
      kept.delete(stand);
      const stay = stayOn(stand, performance, from, Number.POSITIVE_INFINITY);
      const isFree = hasRoom(stay) && squeezedBy(stay).length === 0;
      if (own && !isFree) kept.set(stand, own);
      return isFree;
    },

    giveUp: (stand: Stand): void => void kept.delete(stand),
  };
}

const stayOn = (stand: Stand, performance: Performance, from: number, until: number): Stay => {
  return { place: placeOn(stand, performance), from, until, isTight: false };
};

function comesWithin(metres: number, { point, box }: Place, other: Place): boolean {
  return boxesTouch(box, other.box, other.point[0] - point[0], other.point[1] - point[1], metres, metres);
}

function bestFirst(
  stands: readonly Stand[],
  service: Service,
  performance: Performance,
  next: Service | undefined,
): readonly Stand[] {
  return stands
    .filter((stand) => fitsOn(stand, performance, service))
    .map((stand) => ({
      stand,
      rank: rankOf(stand, service, performance.span) + (next && !admits(stand, next) ? WRONG_ROUTE : 0),
    }))
    .sort((left, right) => left.rank - right.rank)
    .map(({ stand }) => stand);
}

export const fitsOn = (stand: Stand, { length, span }: Performance, { kind }: Service): boolean =>
  stand.length >= length - 0.01 && stand.span >= span - 0.01 && stand.freight === (kind === 'cargo');

const admits = ({ routes }: Stand, { kind }: Service): boolean => kind === 'cargo' || routes.includes(kind);

function rankOf(stand: Stand, service: Service, span: number): number {
  const { kind, terminal, airline } = service;
  return (
    (admits(stand, service) ? 0 : WRONG_ROUTE) +
    (stand.gate ? 0 : 4) +
    (stand.byBus ? 2 : 0) +
    (kind !== 'cargo' && terminal && !leadsTo(stand, terminal) ? 3 : 0) +
    (stand.span - span) / 100 +
    spread(stand.ref, airline)
  );
}

/** Whether passengers of a terminal get to the stand without changing to another one. */
const leadsTo = (stand: Stand, terminal: string): boolean =>
  stand.terminal === terminal || stand.lounges?.[terminal] !== undefined;

/** Airlines have their favourite gates; without this the first gates of a pier would be the only busy ones. */
function spread(ref: string, airline: string): number {
  let sum = 0;
  for (const character of ref + airline) sum = (sum * 31 + character.charCodeAt(0)) % 97;
  return sum / 97;
}
