import { expect, test } from 'vitest';
import type { FollowTarget } from '../../app/src/scene/contracts/entity';
import type { PlacedEntity } from '../../app/src/scene/start/scene-diagnostics';
import { createLeapWatch } from './leaps';
import { findMisplaced } from './misplaced';

const at = (x: number, thing: Partial<PlacedEntity> = {}): PlacedEntity => ({
  kind: 'bus',
  id: '1961',
  name: '1961',
  place: [x, 2, 0],
  ...thing,
});
const thingsOf = (...things: PlacedEntity[]) => new Map(things.map((thing) => [`${thing.kind}:${thing.id}`, thing]));
const train = { kind: 'nationalTrain', id: '117', name: '自強 117' } as const;
const parked = { kind: 'parked', id: 'CI1', name: 'CI1 · 推估模型' } as const;
const flying = { kind: 'flight', id: 'abc123', name: 'CI1' } as const;

test.each<[string, PlacedEntity | undefined, PlacedEntity | undefined, string[]]>([
  ['nearer to its true place', at(28), at(556), []],
  ['farther from its true place', at(556), at(28), ['is 556 m from its true place, and 28 m on the page beside it']],
  ['no farther off than one may be that has halted meanwhile', at(-390), at(0), []],
  ['elsewhere, and nobody knows the truth', at(50, train), at(0, train), ['is 50 m from its place']],
  ['gone', undefined, at(0), ['is missing']],
  ['not gone for the other page', at(0), undefined, ['is only here']],
  ['leaving its stand on one page, and there on the other', at(20, flying), at(0, parked), []],
  ['at its stand, and far away', at(400, flying), at(0, parked), ['is missing', 'is only here']],
])('a thing that is %s', (_what, here, beside, faults) => {
  const truthOf = ({ kind }: FollowTarget) =>
    kind === 'bus'
      ? ([
          [0, 0],
          [0, 0],
        ] as const)
      : undefined;
  const [left, other] = [here, beside].map((thing) => thingsOf(...(thing ? [thing] : [])));
  expect(findMisplaced(left, other, { truthOf, mayBeAlone: () => false }).map(({ fault }) => fault)).toEqual(faults);
});

test('steady movement is no jump, however long the time between two checks', () => {
  const findLeaps = createLeapWatch();
  const look = (x: number, time: number) => findLeaps(thingsOf(at(x)), time);
  expect([look(0, 0), look(5, 0.5), look(35, 3.5), look(40, 4)].flat()).toEqual([]);
  expect([look(195, 4.5), look(200, 5), look(50, 5.5)].flat()).toEqual([
    'bus:1961 1961 leaps by 150 m',
    'bus:1961 1961 leaps by 145 m',
  ]);
});

test.each<[string, PlacedEntity[]]>([
  ['gains speed on the runway while nobody looks', [at(0), at(28), at(299)]],
  [
    'was expected at another stand until it is heard',
    [at(0, parked), at(0, parked), at(299, { ...parked, name: 'CI1' })],
  ],
])('an aircraft that %s does not leap', (_what, [first, second, third]) => {
  const findLeaps = createLeapWatch();
  const look = (thing: PlacedEntity | undefined, time: number) => findLeaps(thingsOf(thing!), time);
  expect([look(first, 0), look(second, 0.5), look(third, 5)].flat()).toEqual([]);
});
