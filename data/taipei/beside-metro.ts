import {
  boundsOf,
  boundsRing,
  distance,
  distanceToSegment,
  edgesOf,
  type PlanLine,
  type PlanPoint,
  type Polyline,
  placeFrom,
  planLine,
  pointInPolygon,
  resample,
} from '../../app/src/core/plan';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { roundPoint } from '../lib/plan';
import { indexRings } from '../surroundings/land-use';
import { createJunctionTest, thinBetween } from '../surroundings/roads';
import { type MetroBody, metroBodies } from './metro-feet';

/** Two narrow lanes, which each carriageway keeps, and its kerb. */
const HALF_STREET_M = 3.3;
const FROM_HOUSES_M = 2.4;
/** What lies farther to the right than the middle of a street has it on its other side. */
const MOST_RIGHT_M = 4;
const REACH_M = 14;
const PARALLEL_COS = 0.94;
const SAMPLE_M = 8;
const EASED = 0.1; // metres aside on each metre ahead
const LEAST_M = 0.2;
const TOLERANCE_M = 0.2;
const PASSES = 3; // pieces of a street that hand on how far they move

type Sample = { point: PlanPoint; direction: PlanPoint; aside: number };

/**
 * The metro stands on medians, which the map draws narrower than its columns and stations. Each carriageway moves to its
 * right until it is clear of them, as far as houses allow, and takes along the ends of the streets that meet it.
 */
export function layBesideMetro(
  streets: readonly RoadSegment[],
  houses: readonly { points: Polyline }[],
): RoadSegment[] {
  const bodies = metroBodies().map((body) => ({ ...body, line: planLine(body.from, body.to) }));
  const near = indexRings(bodies.map(({ from, to, half }) => boundsRing(boundsOf([from, to], half + REACH_M))));
  const lanes = new Map<RoadSegment, Sample[]>();
  for (const street of streets) {
    if (!street.oneway || street.bridge) continue;
    const samples = samplesOf(street.points);
    for (const sample of samples) {
      for (const found of near.search(...sample.point, ...sample.point))
        sample.aside = Math.max(sample.aside, asideOf(sample, bodies[found]));
    }
    lanes.set(street, samples);
  }
  for (let pass = 0; pass < PASSES; pass++) handOn([...lanes.values()]);

  const isFree = createRoomTest(houses);
  const onBridges = new Set(streets.filter(({ bridge }) => bridge).flatMap(({ points }) => points.map(String)));
  const moved = new Map<string, PlanPoint>();
  for (const [street, samples] of lanes) {
    if (samples.every(({ aside }) => aside < LEAST_M)) {
      lanes.delete(street);
      continue;
    }
    for (const sample of samples) {
      if (onBridges.has(String(sample.point))) sample.aside = 0;
      while (sample.aside > 0 && !isFree(placeOf(sample))) sample.aside -= 0.5;
    }
    ease(samples, (own, next, change) => Math.min(own, next + change));
    for (const sample of samples) {
      const key = String(sample.point);
      if (sample.aside >= LEAST_M && !moved.has(key)) moved.set(key, roundPoint(placeOf(sample)));
    }
  }
  const follow = (point: PlanPoint) => moved.get(String(point)) ?? point;
  const laid = streets.map((street) => {
    const points = lanes.get(street)?.map(({ point }) => point) ?? street.points;
    return street.bridge ? street : { ...street, points: points.map(follow) };
  });
  const isJunction = createJunctionTest(laid);
  return laid.map((street, i) =>
    lanes.has(streets[i]) ? { ...street, points: thinBetween(street.points, isJunction, TOLERANCE_M) } : street,
  );
}

function samplesOf(line: Polyline): Sample[] {
  const points = resample(line, SAMPLE_M).map(roundPoint);
  return points.map((point, i) => {
    const { ux, uz } = planLine(points[Math.max(0, i - 1)], points[Math.min(points.length - 1, i + 1)]);
    return { point, direction: [ux, uz], aside: 0 };
  });
}

const placeOf = ({ point, direction, aside }: Sample): PlanPoint => placeFrom(point, direction, 0, aside);

/** How far a street has to move to its right here, until a part of the metro stands on its left. */
function asideOf({ point, direction }: Sample, { line, half }: MetroBody & { line: PlanLine }): number {
  const cos = direction[0] * line.ux + direction[1] * line.uz;
  const [along, across] = line.toLocal(point);
  if (Math.abs(cos) < PARALLEL_COS || along < -SAMPLE_M || along > line.length + SAMPLE_M) return 0;
  const toRight = -Math.sign(cos) * across;
  return toRight > MOST_RIGHT_M ? 0 : toRight + half + HALF_STREET_M;
}

/** Nowhere does a street move aside faster than cars could follow, nor where one piece of it goes on as the next. */
function handOn(lanes: readonly Sample[][]): void {
  const ends = new Map<string, PlanPoint>();
  for (const samples of lanes) {
    ease(samples, (own, next, change) => Math.max(own, next - change));
    for (const { point, direction, aside } of [samples[0], samples.at(-1)!]) {
      const known = ends.get(String(point));
      if (!known || Math.hypot(...known) < aside) ends.set(String(point), placeFrom([0, 0], direction, 0, aside));
    }
  }
  for (const samples of lanes) {
    for (const end of [samples[0], samples.at(-1)!]) {
      const [dx, dz] = ends.get(String(end.point))!;
      end.aside = Math.max(end.aside, dz * end.direction[0] - dx * end.direction[1]);
    }
  }
}

function ease(samples: Sample[], limit: (own: number, next: number, change: number) => number): void {
  for (const inOrder of [samples, samples.toReversed()]) {
    for (let i = 1; i < inOrder.length; i++) {
      const [before, sample] = [inOrder[i - 1], inOrder[i]];
      sample.aside = limit(sample.aside, before.aside, EASED * distance(before.point, sample.point));
    }
  }
}

function createRoomTest(houses: readonly { points: Polyline }[]): (place: PlanPoint) => boolean {
  const index = indexRings(houses.map(({ points }) => boundsRing(boundsOf(points, FROM_HOUSES_M))));
  return ([x, z]) =>
    !index.search(x, z, x, z).some((found) => {
      const { points } = houses[found];
      return (
        pointInPolygon(points, x, z) ||
        edgesOf(points).some(([from, to]) => distanceToSegment(from, to, x, z) < FROM_HOUSES_M)
      );
    });
}
