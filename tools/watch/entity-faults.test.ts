/*
 * Checks the comparison of two pages and the detection of jumps over time, both on small maps of
 * entities placed along the x axis. The comparison gets one map per page and must return exactly
 * the expected fault texts, in order. The jump watch remembers what it saw at the previous call,
 * so each test uses its own watch and calls it in order of time.
 */
import { expect, test } from 'vitest';
import type { FollowTarget } from '../../app/src/scene/contracts/entity';
import type { PlacedEntity } from '../../app/src/scene/start/scene-diagnostics';
import { findEntityFaults } from './entity-faults';
import { createJumpWatch } from './jumps';

const coachAt = (x: number, entity: Partial<PlacedEntity> = {}): PlacedEntity => ({
  kind: 'bus',
  id: '1961',
  name: '1961',
  place: [x, 2, 0],
  ...entity,
});
/**
 * The keys must have the form "kind:id", because findSameEntity looks entities up by it first.
 */
const entitiesOf = (...entities: PlacedEntity[]) =>
  new Map(entities.map((entity) => [`${entity.kind}:${entity.id}`, entity]));
const train = { kind: 'nationalTrain', id: '117', name: '自強 117' } as const;
/**
 * Names are compared without the part after ' · ', so this matches `flying` despite its different
 * key.
 */
const parked = { kind: 'parked', id: 'CI1', name: 'CI1 · 推估模型' } as const;
const flying = { kind: 'flight', id: 'abc123', name: 'CI1' } as const;

// An error of 556 m exceeds both the coach limit of 450 m and 28 + 30 m, whereas 390 m is within
// the limit. An aircraft 20 m from its stand is still the same entity (below 30 m); at 400 m it
// gives two faults, the other page's entity first.
test.each<[string, PlacedEntity | undefined, PlacedEntity | undefined, string[]]>([
  ['nearer to its true position than on the other page', coachAt(28), coachAt(556), []],
  [
    'farther from its true position than on the other page',
    coachAt(556),
    coachAt(28),
    ['is 556 m from its true position, and only 28 m on the other page'],
  ],
  ['no farther off than a coach that has stopped since its last report', coachAt(-390), coachAt(0), []],
  [
    'at another position than on the other page, while the true one is unknown',
    coachAt(50, train),
    coachAt(0, train),
    ['is 50 m from its position on the other page'],
  ],
  ['missing on the tested page', undefined, coachAt(0), ['is missing']],
  ['missing on the other page', coachAt(0), undefined, ['is only on the tested page']],
  ['leaving its stand on the tested page, and still there on the other', coachAt(20, flying), coachAt(0, parked), []],
  [
    'far away on the tested page, and at its stand on the other',
    coachAt(400, flying),
    coachAt(0, parked),
    ['is missing', 'is only on the tested page'],
  ],
])('compares an entity that is %s', (_what, testedEntity, otherEntity, faults) => {
  // Both ends are equal, so the path is a point and a coach's error is simply |x|.
  const findActualPath = ({ kind }: FollowTarget) =>
    kind === 'bus'
      ? ([
          [0, 0],
          [0, 0],
        ] as const)
      : undefined;
  const [tested, other] = [testedEntity, otherEntity].map((entity) => entitiesOf(...(entity ? [entity] : [])));
  expect(
    findEntityFaults(tested, other, { findActualPath, mayBeMissingOnOnePage: () => false }).map(({ fault }) => fault),
  ).toEqual(faults);
});

test('steady movement is no jump, however long the time between two checks', () => {
  const findJumps = createJumpWatch();
  const check = (x: number, time: number) => findJumps(entitiesOf(coachAt(x)), time);
  expect([check(0, 0), check(5, 0.5), check(35, 3.5), check(40, 4)].flat()).toEqual([]);
  // At 10 m/s, half a second explains 5 m plus 0.375 m of acceleration: 155 m leaves 150 m, and
  // 150 m back leaves 145 m. A jump does not change the remembered speed.
  expect([check(195, 4.5), check(200, 5), check(50, 5.5)].flat()).toEqual([
    'bus:1961 1961 jumps by 150 m',
    'bus:1961 1961 jumps by 145 m',
  ]);
});

test.each<[string, PlacedEntity[]]>([
  ['gains speed on the runway between two checks', [coachAt(0), coachAt(28), coachAt(299)]],
  [
    'was expected at another stand until its first report',
    [coachAt(0, parked), coachAt(0, parked), coachAt(299, { ...parked, name: 'CI1' })],
  ],
])('an aircraft that %s does not jump', (_what, [first, second, third]) => {
  const findJumps = createJumpWatch();
  const check = (entity: PlacedEntity | undefined, time: number) => findJumps(entitiesOf(entity!), time);
  // From 56 m/s, 4.5 s explain 252 + 30 m, more than the 271 m moved. The parked aircraft exceeds
  // its limit, but loses the mark of an estimate.
  expect([check(first, 0), check(second, 0.5), check(third, 5)].flat()).toEqual([]);
});
