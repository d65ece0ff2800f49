import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { splitLineAtBounds } from './core-bounds';
import { type DataStep, runSteps } from './steps';

const folder = mkdtempSync(join(tmpdir(), 'map-data-'));

test("a failing step keeps its previous files, an incomplete record makes the step run again, and manifests list the packages' files with their request paths", async () => {
  const step: DataStep = {
    name: 'trial',
    inputs: [],
    run: (output) => output.writePackageFile('RCTP', 'airport.json', '/api/airport', { version: 1, name: '桃園' }),
  };
  await runSteps([step], { root: folder });
  const failing: DataStep = {
    ...step,
    run(output) {
      output.writePackageFile('RCTP', 'airport.json', '/api/airport', { version: 2 });
      throw new Error('the map is broken');
    },
  };
  await expect(runSteps([failing], { root: folder, force: true })).rejects.toThrow('the map is broken');

  writeFileSync(join(folder, 'build/data-steps/trial.json'), '{"inputs":"'); // cut off, as after a power failure
  await runSteps([step], { root: folder });

  const read = (name: string) => JSON.parse(readFileSync(join(folder, 'build/packages/RCTP', name), 'utf8'));
  expect(read('airport.json')).toEqual({ version: 1, name: '桃園' });
  expect(read('manifest.json')).toMatchObject({
    icao: 'RCTP',
    rendererContract: 'airport-scene-v3',
    files: [{ path: 'airport.json', apiPath: '/api/airport', bytes: 35 }],
  });
});

test('steps run in parallel, each after those whose files it reads, and a failing one stops only its dependents', async () => {
  const story: string[] = [];
  const step = (name: string, after: string[] = []): DataStep => ({
    name,
    inputs: [],
    after,
    async run() {
      story.push(`${name} begins`);
      if (name === 'roads') throw new Error('a road is broken');
      if (name === 'rails') await vi.waitFor(() => expect(story).toContain('roads begins'));
      story.push(`${name} ends`);
    },
  });
  const steps = [step('rails'), step('roads'), step('buses', ['roads']), step('trains', ['rails'])];
  await expect(runSteps(steps, { root: folder, maxParallel: 2 })).rejects.toThrow('roads: a road is broken');
  const others = story.filter((line) => line !== 'roads begins'); // either of the first two steps may end first
  expect(others).toEqual(['rails begins', 'rails ends', 'trains begins', 'trains ends']);
});

test('splits a line at the border of a rectangle, where both parts share a point', () => {
  const { inside, outside } = splitLineAtBounds(
    [
      [0, 0],
      [20, 0],
      [20, 5],
      [0, 5],
    ],
    [-10, 10, -10, 10],
  );
  expect(inside).toEqual([
    [
      [0, 0],
      [10, 0],
    ],
    [
      [10, 5],
      [0, 5],
    ],
  ]);
  expect(outside).toEqual([
    [
      [10, 0],
      [20, 0],
      [20, 5],
      [10, 5],
    ],
  ]);
});
