import type { Stand } from './airfield';
import type { Performance } from './fleet';
import type { Service } from './timetable';

/** Who has which stand of an airport. Asked in the order of the day, so only the end of the last stay matters. */
export function createStandBook(stands: readonly Stand[]) {
  const busyUntil = new Map<Stand, number>();

  /** Free stands on which the aircraft fits, best first. */
  function free({ length, span }: Performance, service: Service, from: number): Stand[] {
    const { kind, terminal, airline } = service;
    const rank = (stand: Stand): number =>
      (kind === 'cargo' || stand.routes.includes(kind) ? 0 : 20) + // the other terminal's apron, when all else is full
      (stand.gate ? 0 : 4) +
      (stand.byBus ? 2 : 0) +
      (kind !== 'cargo' && terminal && stand.terminal !== terminal ? 3 : 0) +
      (stand.span - span) / 100 +
      spread(stand.ref, airline);
    return stands
      .filter(
        (stand) =>
          stand.length >= length - 0.01 &&
          stand.span >= span - 0.01 &&
          stand.freight === (kind === 'cargo') &&
          (busyUntil.get(stand) ?? 0) <= from,
      )
      .sort((left, right) => rank(left) - rank(right));
  }

  const hold = (stand: Stand, until: number) => {
    busyUntil.set(stand, until);
  };

  return {
    free,
    /** Infinite while nobody knows when the aircraft leaves. */
    hold,
    leave: hold,
  };
}

/** Airlines have their favourite gates; without this the first gates of a pier would be the only busy ones. */
function spread(ref: string, airline: string): number {
  let sum = 0;
  for (const character of ref + airline) sum = (sum * 31 + character.charCodeAt(0)) % 97;
  return sum / 97;
}
