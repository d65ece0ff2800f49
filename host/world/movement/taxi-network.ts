import { popCheapest, pushByCost } from '../../../data/lib/cost-heap';
import { apart, courseBetween, type RegionPoint, turnBetween } from '../region';
import type { RunwayEnd } from './airfield';

const SHARPEST_TURN_DEG = 100;
const TURN_COST_M = 1; // a degree of turning is worth this detour
const ON_RUNWAY_M = 3;

export type TaxiRoute = { points: readonly RegionPoint[]; cost: number };
type Place = { point: RegionPoint; near: number[]; runway?: string };

/**
 * The taxiways as places joined by straight pieces. Aircraft neither turn on the spot nor use runways as taxiways, so
 * the shortest way is sought over pieces with a direction.
 */
export function createTaxiNetwork(lines: readonly (readonly RegionPoint[])[], runways: readonly RunwayEnd[]) {
  const places: Place[] = [];
  const numbers = new Map<string, number>();

  function placeAt(point: RegionPoint): number {
    const key = keyOf(point);
    let number = numbers.get(key);
    if (number === undefined) {
      number = places.length;
      numbers.set(key, number);
      const on = runways.find((runway) => {
        const { along, aside } = placeOnRunway(runway, point);
        return aside < ON_RUNWAY_M && along > -80 && along < runway.length + 80;
      });
      places.push({ point, near: [], ...(on && { runway: on.runway }) });
    }
    return number;
  }

  for (const line of lines) {
    for (let index = 1; index < line.length; index++) {
      const from = placeAt(line[index - 1]);
      const to = placeAt(line[index]);
      if (from === to || (places[from].runway && places[to].runway)) continue;
      if (!places[from].near.includes(to)) places[from].near.push(to);
      if (!places[to].near.includes(from)) places[to].near.push(from);
    }
  }

  /** Places where taxiways meet a runway, with their distance from its start. */
  function junctions(end: RunwayEnd): { point: RegionPoint; along: number }[] {
    return places
      .filter(({ runway, near }) => runway === end.runway && near.length)
      .map(({ point }) => ({ point, along: placeOnRunway(end, point).along }));
  }

  /**
   * The cheapest ways from a place, leaving it on the given course, to every place that the caller wants.
   * `finish` says what it costs to end at a place when arriving on a course; infinite: not there.
   */
  function route(
    start: RegionPoint,
    course: number,
    finish: (point: RegionPoint, course: number) => number,
  ): TaxiRoute | undefined {
    const first = numbers.get(keyOf(start));
    if (first === undefined) return undefined;
    type Piece = { from: number; to: number; course: number; cost: number; before?: Piece };
    const open: Piece[] = [];
    const done = new Set<number>();
    const size = places.length;
    const push = (from: number, to: number, arriving: number, cost: number, before?: Piece) => {
      const onward = courseBetween(places[from].point, places[to].point);
      const turn = Math.abs(turnBetween(arriving, onward));
      if (turn > SHARPEST_TURN_DEG || done.has(from * size + to)) return;
      const length = apart(places[from].point, places[to].point);
      pushByCost(open, {
        from,
        to,
        course: onward,
        cost: cost + length + turn * TURN_COST_M,
        ...(before && { before }),
      });
    };
    for (const next of places[first].near) push(first, next, course, 0);

    let best: { piece: Piece; cost: number } | undefined;
    while (open.length) {
      const piece = popCheapest(open);
      if (best && piece.cost >= best.cost) break;
      const key = piece.from * size + piece.to;
      if (done.has(key)) continue;
      done.add(key);
      const place = places[piece.to];
      const end = piece.cost + finish(place.point, piece.course);
      if (end < (best?.cost ?? Number.POSITIVE_INFINITY)) best = { piece, cost: end };
      if (place.runway) continue; // a runway ends a route, it is never crossed
      for (const next of place.near) if (next !== piece.from) push(piece.to, next, piece.course, piece.cost, piece);
    }
    if (!best) return undefined;
    const points: RegionPoint[] = [];
    for (let piece: Piece | undefined = best.piece; piece; piece = piece.before) {
      points.unshift(places[piece.to].point);
      if (!piece.before) points.unshift(places[piece.from].point);
    }
    return { points, cost: best.cost };
  }

  const pieces = places.flatMap(({ point, near }, from) =>
    near.filter((to) => to > from).map((to): readonly [RegionPoint, RegionPoint] => [point, places[to].point]),
  );

  return { junctions, route, pieces };
}

const keyOf = ([east, north]: RegionPoint): string => `${Math.round(east * 2)},${Math.round(north * 2)}`;

/** Metres past the runway's start and from its middle line. */
export function placeOnRunway({ from, to, length }: RunwayEnd, [east, north]: RegionPoint) {
  const u = [(to[0] - from[0]) / apart(from, to), (to[1] - from[1]) / apart(from, to)];
  const [dx, dy] = [east - from[0], north - from[1]];
  return { along: ((dx * u[0] + dy * u[1]) * length) / apart(from, to), aside: Math.abs(dx * u[1] - dy * u[0]) };
}
