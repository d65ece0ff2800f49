import { beforeAll, expect, test, vi } from 'vitest';
import type { AirportCode } from '../../app/src/core/capabilities';
import { runSteps } from '../../data/lib/steps';
import { steps } from '../../data/steps';
import { buildScene } from './built-scene';
import { findFaults } from './faults';

const AIRPORTS: readonly AirportCode[] = ['RCTP', 'RCSS', 'RCKH', 'RCMQ'];
/**
 * Maximum number of faults of each kind, for each of `AIRPORTS`. When you fix some, lower the number. Never raise one:
 * place new objects properly instead. Kinds that are missing here must not occur at all.
 */
const MAX_FAULTS: Record<string, readonly number[]> = {
  // Streets are narrowed to make room for houses, but at most to half their width. Houses that stand farther in are
  // wrong on the map.
  'building in a lane': [4, 17, 4, 3],
  'building in the air': [0, 0, 0, 1],
  'lamp in a lane': [0, 1, 0, 0],
  'lamp in the air': [0, 1, 0, 0],
  // Streets are narrowed for the columns and stairs of metros in the same way. The other piers stand where roads fork.
  'pier in a lane': [0, 3, 0, 0],
  // Stairs of metros that end on a street below them, or between a station and houses.
  'railway in a lane': [3, 9, 0, 0],
  'road in the ground': [0, 0, 0, 3],
  // Bridges beside a road that still climbs to the level of the bridge. At Songshan also a pier of 圓山大橋 above another
  // street, and bends of steep mountain roads.
  'road structure in a lane': [9, 7, 9, 0],
  'track in the ground': [0, 1, 0, 0],
};
const MAX_SHOWN = 10;

const SCENE_DATA = [
  ...AIRPORTS.map((airport) => `airport-${airport}`),
  'taoyuan-surroundings',
  'taichung-surroundings',
  'taipei-landmarks',
  'airport-files',
  'rail',
  'kaohsiung-city',
  'kaohsiung-ground-cycle',
  'buses',
];

beforeAll(async () => {
  await runSteps(steps, { only: SCENE_DATA });
  // otherwise the page would no longer wait for its surroundings on a busy computer
  vi.useFakeTimers({ toFake: ['setTimeout'] });
});

test.each(AIRPORTS)('at %s nothing stands in lanes, in buildings, in the air or in the ground', async (airport) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const faults = findFaults(await buildScene(airport));
  const newFaults = [...new Set(faults.map(({ title }) => title))].flatMap((title) => {
    const found = faults.filter((fault) => fault.title === title);
    const max = MAX_FAULTS[title]?.[AIRPORTS.indexOf(airport)] ?? 0;
    if (found.length <= max) return [];
    const worst = found.sort((a, b) => b.size - a.size).slice(0, MAX_SHOWN);
    return [
      `${title}: ${found.length}, at most ${max}`,
      ...worst.map(({ position, size, name }) => `  ${position.map(Math.round).join()} ${size.toFixed(1)} m ${name}`),
    ];
  });
  expect(newFaults).toEqual([]);
});
