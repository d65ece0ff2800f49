import type { Stand } from './airfield';
import type { Performance } from './fleet';
import { noseCourse, parkedPoint } from './ground-moves';
import type { RegionPoint } from './region';
import { type Box, boxesTouch } from './reservations';
import type { Service } from './timetable';

type Stay = { until: number; box: Box; point: RegionPoint };

const CLEARANCE_M = 1;

/** Who has which stand of an airport. Asked in the order of the day, so only the end of the last stay matters. */
export function createStandBook(stands: readonly Stand[]) {
  const stays = new Map<Stand, Stay>();

  function parked(stand: Stand, performance: Performance): { box: Box; point: RegionPoint } {
    const { length, span } = performance;
    const course = (noseCourse(stand) * Math.PI) / 180;
    return {
      point: parkedPoint(stand, performance),
      box: { length, span, sin: Math.sin(course), cos: Math.cos(course) },
    };
  }

  /** Some neighbouring stands have room for one large aircraft or two small ones, never for both. */
  function isRoomBeside(stand: Stand, performance: Performance, from: number): boolean {
    const own = parked(stand, performance);
    for (const [other, { until, box, point }] of stays) {
      if (other === stand || until <= from) continue;
      const [east, north] = [point[0] - own.point[0], point[1] - own.point[1]];
      if (boxesTouch(own.box, box, east, north, CLEARANCE_M, CLEARANCE_M)) return false;
    }
    return true;
  }

  return {
    /** Free stands on which the aircraft fits, best first. */
    free(performance: Performance, service: Service, from: number): Stand[] {
      const { length, span } = performance;
      return stands
        .filter(
          (stand) =>
            stand.length >= length - 0.01 &&
            stand.span >= span - 0.01 &&
            stand.freight === (service.kind === 'cargo') &&
            (stays.get(stand)?.until ?? 0) <= from &&
            isRoomBeside(stand, performance, from),
        )
        .map((stand) => ({ stand, rank: rankOf(stand, service, span) }))
        .sort((left, right) => left.rank - right.rank)
        .map(({ stand }) => stand);
    },

    /** `until` is infinite while nobody knows when the aircraft leaves. */
    hold(stand: Stand, performance: Performance, until: number): void {
      stays.set(stand, { until, ...parked(stand, performance) });
    },
  };
}

function rankOf(stand: Stand, { kind, terminal, airline }: Service, span: number): number {
  return (
    (kind === 'cargo' || stand.routes.includes(kind) ? 0 : 20) + // the other terminal's apron, when all else is full
    (stand.gate ? 0 : 4) +
    (stand.byBus ? 2 : 0) +
    (kind !== 'cargo' && terminal && stand.terminal !== terminal ? 3 : 0) +
    (stand.span - span) / 100 +
    spread(stand.ref, airline)
  );
}

/** Airlines have their favourite gates; without this the first gates of a pier would be the only busy ones. */
function spread(ref: string, airline: string): number {
  let sum = 0;
  for (const character of ref + airline) sum = (sum * 31 + character.charCodeAt(0)) % 97;
  return sum / 97;
}
