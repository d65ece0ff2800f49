/*
 * Checks that reordering happens in place and keeps the relative order within both the kept and
 * the moved objects.
 */
import { Group, SpotLight } from 'three';
import { expect, test } from 'vitest';
import { moveUnlitSpotlightsToEnd } from './light-order';

test('puts dark spotlights after everything that may contain a lit one', () => {
  const [off, five, black, seven] = [
    new SpotLight(0xffffff, 0),
    new SpotLight(0xffffff, 5),
    new SpotLight(0x000000, 5),
    new SpotLight(0xffffff, 7),
  ];
  // The lit spotlight is nested, so the group itself must stay in front.
  const station = new Group().add(new SpotLight(0xffffff, 9));
  const objects = [off, five, black, station, seven];
  moveUnlitSpotlightsToEnd(objects);
  expect(objects).toEqual([five, station, seven, off, black]);
});
