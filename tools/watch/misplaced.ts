import { distanceToSegment, type PlanPoint } from '../../app/src/core/plan';
import type { EntityKind, FollowTarget } from '../../app/src/scene/contracts/entity';
import type { PlacedEntity } from '../../app/src/scene/start/scene-diagnostics';

/**
 * Maximum error of a coach's position, metres. On a page that is always visible it reaches 430 m, because a coach may
 * have stopped or driven on since its last report.
 */
export const COACH_OFF_M = 450;
/** Maximum distance from the right position, metres. */
const MAX_OFF_M = {
  flight: 30,
  parked: 30,
  'scheduled-apron': 30,
  'context-aircraft': 30,
  observation: 30,
  'taichung-simulation': 30,
  bus: COACH_OFF_M,
  metro: 20,
  apm: 20,
  nationalTrain: 20,
} satisfies Partial<Record<EntityKind, number>>;
export const COMPARED_KINDS = Object.keys(MAX_OFF_M) as (keyof typeof MAX_OFF_M)[];

/**
 * Maximum distance, in metres, at which two things with the same name count as one. A parked aircraft becomes another
 * entity when it leaves its stand.
 */
export const SAME_PLACE_M = 30;

/** Everything that a page draws. The keys are "kind:id". */
export type Things = ReadonlyMap<string, PlacedEntity>;
/** A line on which the true position of a thing lies, scene metres. */
export type TrueWay = readonly [from: PlanPoint, to: PlanPoint];
type Misplaced = { thing: PlacedEntity; fault: string };

export const metresApart = ({ place }: PlacedEntity, other: PlacedEntity): number =>
  Math.hypot(...place.map((value, axis) => value - other.place[axis]));

type Knowledge = {
  /** Returns undefined if the true position is unknown. */
  truthOf(thing: FollowTarget): TrueWay | undefined;
  /** Whether it may be right that only one of the two pages draws a thing. */
  mayBeAlone(thing: FollowTarget): boolean;
};

/**
 * Compares the tested page (`here`) with the page beside it. Returns the things that only one of them draws, and those
 * that the tested page draws in a worse position. Both may have to guess a position, so the tested one is wrong only if
 * it is farther from the truth.
 */
export function findMisplaced(here: Things, beside: Things, { truthOf, mayBeAlone }: Knowledge): Misplaced[] {
  const faults: Misplaced[] = [];
  for (const thing of beside.values()) {
    const found = sameThing(thing, here);
    const fault = found ? howMisplaced(found, thing, truthOf(thing)) : !mayBeAlone(thing) && 'is missing';
    if (fault) faults.push({ thing, fault });
  }
  for (const thing of here.values())
    if (!sameThing(thing, beside) && !mayBeAlone(thing)) faults.push({ thing, fault: 'is only here' });
  return faults;
}

function howMisplaced(here: PlacedEntity, beside: PlacedEntity, truth: TrueWay | undefined): string | undefined {
  const maxM = MAX_OFF_M[beside.kind as keyof typeof MAX_OFF_M];
  const apartM = metresApart(here, beside);
  if (!truth) return apartM > maxM ? `is ${Math.round(apartM)} m from its place` : undefined;
  const [hereM, besideM] = [here, beside].map(({ place: [x, , z] }) => distanceToSegment(...truth, x, z));
  if (hereM <= Math.max(maxM, besideM + SAME_PLACE_M)) return undefined;
  return `is ${Math.round(hereM)} m from its true place, and ${Math.round(besideM)} m on the page beside it`;
}

const nameOf = ({ name }: PlacedEntity) => name.split(' · ', 1)[0]; // the rest says how the position is known

const sameThing = (thing: PlacedEntity, things: Things): PlacedEntity | undefined =>
  things.get(`${thing.kind}:${thing.id}`) ??
  [...things.values()].find((other) => nameOf(other) === nameOf(thing) && metresApart(other, thing) < SAME_PLACE_M);
