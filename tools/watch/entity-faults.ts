import { distanceToSegment, type PlanPoint } from '../../app/src/core/plan';
import type { EntityKind, FollowTarget } from '../../app/src/scene/contracts/entity';
import type { PlacedEntity } from '../../app/src/scene/start/scene-diagnostics';

/**
 * Maximum error of a coach's position, metres. On a page that is always visible it reaches 430 m, because a coach may
 * have stopped or driven on since its last report.
 */
export const MAX_COACH_ERROR_M = 450;
/** Maximum distance from the right position for each kind of entity, metres. */
const MAX_ERROR_M = {
  flight: 30,
  parked: 30,
  'scheduled-apron': 30,
  'context-aircraft': 30,
  observation: 30,
  'taichung-simulation': 30,
  bus: MAX_COACH_ERROR_M,
  metro: 20,
  apm: 20,
  nationalTrain: 20,
} satisfies Partial<Record<EntityKind, number>>;
export const COMPARED_KINDS = Object.keys(MAX_ERROR_M) as (keyof typeof MAX_ERROR_M)[];

/** Entities that are closer together than this count as being in the same place, metres. */
export const SAME_PLACE_M = 30;

/** Everything that a page draws. The keys are "kind:id". */
export type EntityMap = ReadonlyMap<string, PlacedEntity>;
/** The two ends of a straight line on which the true position of an entity lies, scene metres. */
export type ActualPath = readonly [from: PlanPoint, to: PlanPoint];
type EntityFault = { entity: PlacedEntity; fault: string };

export const distanceBetween = ({ place }: PlacedEntity, other: PlacedEntity): number =>
  Math.hypot(...place.map((value, axis) => value - other.place[axis]));

type ComparisonOptions = {
  /** Returns the part of its route on which an entity really is, or undefined if that is unknown. */
  findActualPath(entity: FollowTarget): ActualPath | undefined;
  /** Whether it can be right that only one of the two pages shows this entity. */
  mayBeMissingOnOnePage(entity: FollowTarget): boolean;
};

/**
 * Compares what the tested page shows with another page. Returns the entities that only one of them shows, and those
 * that the tested page shows at a worse position. Both pages may have to guess a position, so the tested one is wrong
 * only if it is farther from the truth.
 */
export function findEntityFaults(
  testedEntities: EntityMap,
  otherEntities: EntityMap,
  { findActualPath, mayBeMissingOnOnePage }: ComparisonOptions,
): EntityFault[] {
  const faults: EntityFault[] = [];
  for (const entity of otherEntities.values()) {
    const sameEntity = findSameEntity(entity, testedEntities);
    if (sameEntity) {
      const fault = describeMisplacement(sameEntity, entity, findActualPath(entity));
      if (fault) faults.push({ entity, fault });
    } else if (!mayBeMissingOnOnePage(entity)) faults.push({ entity, fault: 'is missing' });
  }
  for (const entity of testedEntities.values())
    if (!findSameEntity(entity, otherEntities) && !mayBeMissingOnOnePage(entity))
      faults.push({ entity, fault: 'is only on the tested page' });
  return faults;
}

function describeMisplacement(
  testedEntity: PlacedEntity,
  otherEntity: PlacedEntity,
  actualPath: ActualPath | undefined,
): string | undefined {
  const maxErrorM = MAX_ERROR_M[otherEntity.kind as keyof typeof MAX_ERROR_M];
  const distanceM = distanceBetween(testedEntity, otherEntity);
  if (!actualPath)
    return distanceM > maxErrorM ? `is ${Math.round(distanceM)} m from its position on the other page` : undefined;
  const [testedErrorM, otherErrorM] = [testedEntity, otherEntity].map(({ place: [x, , z] }) =>
    distanceToSegment(...actualPath, x, z),
  );
  const isAlmostAsGood = testedErrorM <= otherErrorM + SAME_PLACE_M;
  if (testedErrorM <= maxErrorM || isAlmostAsGood) return undefined;
  return `is ${Math.round(testedErrorM)} m from its true position, and only ${Math.round(otherErrorM)} m on the other page`;
}

const shortNameOf = ({ name }: PlacedEntity) => name.split(' · ', 1)[0]; // the rest says how the position is known

/** Finds an entity in the state of another page or moment. An aircraft gets a new key when it leaves its stand. */
const findSameEntity = (entity: PlacedEntity, entities: EntityMap): PlacedEntity | undefined =>
  entities.get(`${entity.kind}:${entity.id}`) ??
  [...entities.values()].find(
    (other) => shortNameOf(other) === shortNameOf(entity) && distanceBetween(other, entity) < SAME_PLACE_M,
  );
