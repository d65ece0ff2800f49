import { distanceToSegment, type PlanPoint } from '../../app/src/core/plan';
import type { EntityKind, FollowTarget } from '../../app/src/scene/contracts/entity';
import type { VisibleEntity } from '../../app/src/scene/start/scene-diagnostics';

/** A coach may have halted since its last report, or driven on: a page that stays has it up to 430 m from its true place. */
export const COACH_OFF_M = 450;
/** So many metres from its place, a thing is in a wrong one. */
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

/** An aircraft that leaves its stand is another thing from then on, with the same name. */
export const SAME_PLACE_M = 30;

/** What a page draws, by kind and id. */
export type Things = ReadonlyMap<string, VisibleEntity>;
/** Somewhere on this line a thing really is; scene metres. */
export type TrueWay = readonly [from: PlanPoint, to: PlanPoint];
type Misplaced = { thing: VisibleEntity; fault: string };

export const metresApart = ({ place }: VisibleEntity, other: VisibleEntity): number =>
  Math.hypot(...place.map((value, axis) => value - other.place[axis]));

type Knowledge = {
  /** Nothing, if nobody knows. */
  truthOf(thing: FollowTarget): TrueWay | undefined;
  /** One page may rightly draw it and the other not. */
  mayBeAlone(thing: FollowTarget): boolean;
};

/**
 * What only one of two pages draws, and what `here` is in a worse place than on the page beside it. Both may have to
 * guess, and the other may know less: that counts which is farther from the true place.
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

function howMisplaced(here: VisibleEntity, beside: VisibleEntity, truth: TrueWay | undefined): string | undefined {
  const maxM = MAX_OFF_M[beside.kind as keyof typeof MAX_OFF_M];
  const apartM = metresApart(here, beside);
  if (!truth) return apartM > maxM ? `is ${Math.round(apartM)} m from its place` : undefined;
  const [hereM, besideM] = [here, beside].map(({ place: [x, , z] }) => distanceToSegment(...truth, x, z));
  if (hereM <= Math.max(maxM, besideM + SAME_PLACE_M)) return undefined;
  return `is ${Math.round(hereM)} m from its true place, and ${Math.round(besideM)} m on the page beside it`;
}

const nameOf = ({ name }: VisibleEntity) => name.split(' · ', 1)[0]; // what follows says how its place is known

const sameThing = (thing: VisibleEntity, things: Things): VisibleEntity | undefined =>
  things.get(`${thing.kind}:${thing.id}`) ??
  [...things.values()].find((other) => nameOf(other) === nameOf(thing) && metresApart(other, thing) < SAME_PLACE_M);
