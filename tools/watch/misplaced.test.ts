/*
 * Sets out which fault texts are expected when two pages place an entity differently, and which
 * when one entity moves between checks. Both parts use small maps built by the same helpers, with
 * positions that differ only in x, so distances can be read directly from the numbers in the
 * tables.
 */
import { expect, test } from 'vitest';
import type { FollowTarget } from '../../app/src/scene/contracts/entity';
import type { PlacedEntity } from '../../app/src/scene/start/scene-diagnostics';
import { createJumpWatch } from './leaps';
import { findMisplaced } from './misplaced';

/**
 * `entity` is spread last, so a case can replace the kind, id and name of the default coach and
 * keep its position.
 */
const coachAt = (x: number, entity: Partial<PlacedEntity> = {}): PlacedEntity => ({
  kind: 'bus',
  id: '1961',
  name: '1961',
  place: [x, 2, 0],
  ...entity,
});
const entitiesOf = (...entities: PlacedEntity[]) =>
  new Map(entities.map((entity) => [`${entity.kind}:${entity.id}`, entity]));
const train = { kind: 'nationalTrain', id: '117', name: '自強 117' } as const;
/**
 * nameOf cuts the name at ' · ', which leaves "CI1", the same as for `flying`.
 */
const parked = { kind: 'parked', id: 'CI1', name: 'CI1 · 推估模型' } as const;
const flying = { kind: 'flight', id: 'abc123', name: 'CI1' } as const;

// Each row holds the tested page's entity, the other page's entity and the expected faults;
// undefined means that the page lacks it. In the last two rows the keys differ, so only name and
// distance can pair the aircraft: 20 m is below SAME_PLACE_M, 400 m is not.
test.each<[string, PlacedEntity | undefined, PlacedEntity | undefined, string[]]>([
  ['nearer to its true place', coachAt(28), coachAt(556), []],
  [
    'farther from its true place',
    coachAt(556),
    coachAt(28),
    ['is 556 m from its true place, and 28 m on the page beside it'],
  ],
  ['no farther off than one may be that has halted meanwhile', coachAt(-390), coachAt(0), []],
  ['elsewhere, and nobody knows the truth', coachAt(50, train), coachAt(0, train), ['is 50 m from its place']],
  ['gone', undefined, coachAt(0), ['is missing']],
  ['not gone for the other page', coachAt(0), undefined, ['is only here']],
  ['leaving its stand on one page, and there on the other', coachAt(20, flying), coachAt(0, parked), []],
  ['at its stand, and far away', coachAt(400, flying), coachAt(0, parked), ['is missing', 'is only here']],
])('a thing that is %s', (_what, here, reference, faults) => {
  const trueLineOf = ({ kind }: FollowTarget) =>
    kind === 'bus'
      ? ([
          [0, 0],
          [0, 0],
        ] as const)
      : undefined;
  // An undefined entity becomes an empty map, not a map with an undefined value.
  const [left, other] = [here, reference].map((entity) => entitiesOf(...(entity ? [entity] : [])));
  expect(findMisplaced(left, other, { trueLineOf, mayBeAlone: () => false }).map(({ fault }) => fault)).toEqual(faults);
});

test('steady movement is no jump, however long the time between two checks', () => {
  const findJumps = createJumpWatch();
  const check = (x: number, time: number) => findJumps(entitiesOf(coachAt(x)), time);
  // All four positions lie on a steady 10 m/s, although the intervals are 0.5 s and 3 s.
  expect([check(0, 0), check(5, 0.5), check(35, 3.5), check(40, 4)].flat()).toEqual([]);
  // The texts give only the unexplained part: 155 m less 5.4 m, then 150 m less 5.4 m, rounded.
  expect([check(195, 4.5), check(200, 5), check(50, 5.5)].flat()).toEqual([
    'bus:1961 1961 leaps by 150 m',
    'bus:1961 1961 leaps by 145 m',
  ]);
});

test.each<[string, PlacedEntity[]]>([
  ['gains speed on the runway while nobody looks', [coachAt(0), coachAt(28), coachAt(299)]],
  [
    'was expected at another stand until it is heard',
    [coachAt(0, parked), coachAt(0, parked), coachAt(299, { ...parked, name: 'CI1' })],
  ],
])('an aircraft that %s does not leap', (_what, [first, second, third]) => {
  const findJumps = createJumpWatch();
  const check = (entity: PlacedEntity | undefined, time: number) => findJumps(entitiesOf(entity!), time);
  // The runway case covers 28 m in 0.5 s, then 271 m in 4.5 s, which is about 60 m/s after 56 m/s.
  expect([check(first, 0), check(second, 0.5), check(third, 5)].flat()).toEqual([]);
});
