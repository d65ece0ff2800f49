import { popCheapest, pushByCost } from '../../../data/lib/cost-heap';
import { apart, courseBetween, type RegionPoint, turnBetween } from '../region';
import type { RunwayEnd } from './airfield';

const SHARPEST_TURN_DEG = 100;
const TURN_COST_M = 1; // a degree of turning is worth this detour
const ON_RUNWAY_M = 3;

export type TaxiRoute = { points: readonly RegionPoint[]; cost: number };
type Place = { point: RegionPoint; near: Piece[]; runway?: string };

/** A straight piece of taxiway in one direction; `number` is its own among all. */
type Piece = { number: number; from: Place; to: Place; course: number; length: number };

/** A search from one start. It goes on where it stopped, as many stands are sought from the same runway exit. */
type Search = { open: Step[]; done: Uint8Array; reached: Step[] };
type Step = { piece: Piece; cost: number; before: Step | undefined };

/**
 * The taxiways as places joined by straight pieces. Aircraft neither turn on the spot nor use runways as taxiways, so
 * the shortest way is sought over pieces with a direction.
 */
export function createTaxiNetwork(lines: readonly (readonly RegionPoint[])[], runways: readonly RunwayEnd[]) {
  const places = new Map<string, Place>();
  const pieces: (readonly [RegionPoint, RegionPoint])[] = [];
  let count = 0; // of pieces, each way its own

  function placeAt(point: RegionPoint): Place {
    const key = keyOf(point);
    let place = places.get(key);
    if (!place) {
      const on = runways.find((runway) => {
        const { along, aside } = placeOnRunway(runway, point);
        return aside < ON_RUNWAY_M && along > -80 && along < runway.length + 80;
      });
      places.set(key, (place = { point, near: [], ...(on && { runway: on.runway }) }));
    }
    return place;
  }

  function connect(from: Place, to: Place): void {
    const course = courseBetween(from.point, to.point);
    from.near.push({ number: count++, from, to, course, length: apart(from.point, to.point) });
  }

  for (const line of lines) {
    for (let index = 1; index < line.length; index++) {
      const from = placeAt(line[index - 1]);
      const to = placeAt(line[index]);
      if (from === to || (from.runway && to.runway) || from.near.some((piece) => piece.to === to)) continue;
      pieces.push([from.point, to.point]);
      connect(from, to);
      connect(to, from);
    }
  }

  /** Places where taxiways meet a runway, with their distance from its start. */
  function junctions(end: RunwayEnd): { point: RegionPoint; along: number }[] {
    return [...places.values()]
      .filter(({ runway, near }) => runway === end.runway && near.length)
      .map(({ point }) => ({ point, along: placeOnRunway(end, point).along }));
  }

  const searches = new Map<string, Search>();

  function searchFrom(start: RegionPoint, course: number): Search | undefined {
    const first = places.get(keyOf(start));
    if (!first) return undefined;
    const key = `${keyOf(start)} ${course}`;
    let search = searches.get(key);
    if (!search) {
      searches.set(key, (search = { open: [], done: new Uint8Array(count), reached: [] }));
      for (const next of first.near) push(search, next, course, 0);
    }
    return search;
  }

  /**
   * The cheapest way from a place, leaving it on the given course, to any place that the caller wants.
   * `finish` says what it costs to end at a place when arriving on a course; infinite: not there.
   */
  function route(
    start: RegionPoint,
    course: number,
    finish: (point: RegionPoint, course: number) => number,
  ): TaxiRoute | undefined {
    const search = searchFrom(start, course);
    if (!search) return undefined;
    let best: { step: Step; cost: number } | undefined;
    for (let index = 0; ; index++) {
      const step = search.reached[index] ?? advance(search);
      if (!step || (best && step.cost >= best.cost)) break;
      const cost = step.cost + finish(step.piece.to.point, step.piece.course);
      if (cost < (best?.cost ?? Number.POSITIVE_INFINITY)) best = { step, cost };
    }
    if (!best) return undefined;
    const points: RegionPoint[] = [];
    for (let step: Step | undefined = best.step; step; step = step.before) {
      points.push(step.piece.to.point);
      if (!step.before) points.push(step.piece.from.point);
    }
    return { points: points.reverse(), cost: best.cost };
  }

  return { junctions, route, pieces };
}

function push({ open, done }: Search, piece: Piece, arriving: number, cost: number, before?: Step): void {
  const turn = Math.abs(turnBetween(arriving, piece.course));
  if (turn > SHARPEST_TURN_DEG || done[piece.number]) return;
  pushByCost(open, { piece, cost: cost + piece.length + turn * TURN_COST_M, before });
}

/** The next cheapest piece that the search reaches. */
function advance(search: Search): Step | undefined {
  while (search.open.length) {
    const step = popCheapest(search.open);
    const { piece, cost } = step;
    if (search.done[piece.number]) continue;
    search.done[piece.number] = 1;
    search.reached.push(step);
    // a runway ends a route, it is never crossed
    if (!piece.to.runway)
      for (const next of piece.to.near) if (next.to !== piece.from) push(search, next, piece.course, cost, step);
    return step;
  }
  return undefined;
}

const keyOf = ([east, north]: RegionPoint): string => `${Math.round(east * 2)},${Math.round(north * 2)}`;

/** Metres past the runway's start and from its middle line. */
export function placeOnRunway({ from, to, length }: RunwayEnd, [east, north]: RegionPoint) {
  const u = [(to[0] - from[0]) / apart(from, to), (to[1] - from[1]) / apart(from, to)];
  const [dx, dy] = [east - from[0], north - from[1]];
  return { along: ((dx * u[0] + dy * u[1]) * length) / apart(from, to), aside: Math.abs(dx * u[1] - dy * u[0]) };
}
