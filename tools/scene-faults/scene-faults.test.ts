import { beforeAll, expect, test, vi } from 'vitest';
import type { AirportCode } from '../../app/src/core/capabilities';
import { runSteps } from '../../data/lib/steps';
import { steps } from '../../data/steps';
import { buildScene } from './built-scene';
import { findFaults } from './faults';

const AIRPORTS: readonly AirportCode[] = ['RCTP', 'RCSS', 'RCKH', 'RCMQ'];
/**
 * How many faults of a kind each airport may have, at most. Whoever mends some lowers the number; nobody raises one:
 * what is new has to stand where it can. A kind that is missing here may not occur at all.
 */
const LEFT: Record<string, readonly number[]> = {
  // Streets give way to houses, but keep half their width: a house that takes more is wrong on the map.
  'building in a lane': [4, 17, 4, 3],
  'building in the air': [0, 0, 0, 1],
  'lamp in a lane': [0, 1, 0, 0],
  'lamp in the air': [0, 1, 0, 0],
  // Streets give way to the columns and stairs of metros, too, and keep as much. Piers that stand where a road branches.
  'pier in a lane': [0, 3, 0, 0],
  // Stairs that come down on a street across, or between a station and houses.
  'railway in a lane': [3, 9, 0, 0],
  'road in the ground': [0, 0, 0, 3],
  // Bridges beside which a road still climbs to meet their end. Songshan: a pier of 圓山大橋 over another street, and
  // bends of steep mountain roads.
  'road structure in a lane': [9, 7, 9, 0],
  'track in the ground': [0, 1, 0, 0],
};
const SHOWN = 10;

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
  vi.useFakeTimers({ toFake: ['setTimeout'] }); // on a busy machine the page would not wait for its surroundings
});

test.each(AIRPORTS)('at %s nothing stands in lanes, in buildings, in the air or in the ground', async (airport) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const faults = findFaults(await buildScene(airport));
  const tooMany = [...new Set(faults.map(({ title }) => title))].flatMap((title) => {
    const found = faults.filter((fault) => fault.title === title);
    const max = LEFT[title]?.[AIRPORTS.indexOf(airport)] ?? 0;
    if (found.length <= max) return [];
    const worst = found.sort((a, b) => b.size - a.size).slice(0, SHOWN);
    return [
      `${title}: ${found.length}, at most ${max}`,
      ...worst.map(({ place, size, name }) => `  ${place.map(Math.round).join()} ${size.toFixed(1)} m ${name}`),
    ];
  });
  expect(tooMany).toEqual([]);
});
