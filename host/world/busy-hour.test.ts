import { expect, test, vi } from 'vitest';
import { measureAccuracy } from '../../tools/watch/accuracy';
import { createSceneWatch } from '../../tools/watch/scene-watch';
import { openTraffic } from './scene-traffic.fixture';
import { HOUR, midnightOf } from './taipei';
import { standPlacesOf } from './true-places';
import { flightsAround } from './world';

const START = midnightOf('2026-03-20') + 15 * HOUR; // as many landings as take-offs
const STEP_S = 0.25;
/** A movement counts when the page has seen it begin and end. */
const MARGIN_S = 180;
const PHASES = { arrival: 'flare touchdown rollout exit', departure: 'roll rotation climb' };

test('in an hour at Taoyuan every landing and take-off goes through all its phases, close to where it truly is', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { layer, group, play } = openTraffic('RCTP', { start: START });
  const watch = createSceneWatch({ group, stands: standPlacesOf('RCTP'), codeOf: () => undefined });
  const seen = new Map<string, string[]>();
  await play(HOUR, STEP_S, (time) => {
    watch.look(time);
    for (const { id, runwayLifecycle } of layer.flights.values()) {
      const phases = seen.get(id) ?? [];
      seen.set(id, phases);
      if (runwayLifecycle && runwayLifecycle.phase !== phases.at(-1)) phases.push(runwayLifecycle.phase);
    }
  });

  const movements = flightsAround(START).flatMap((flight) =>
    (['arrival', 'departure'] as const).flatMap((kind) => {
      const since = (flight[kind]?.airport === 'RCTP' ? flight[kind].runwayTime : 0) - START;
      if (since < MARGIN_S || since > HOUR - MARGIN_S) return [];
      return [{ code: flight.service.code, kind, phases: seen.get(flight.aircraft.address)?.join(' ') ?? '' }];
    }),
  );
  expect(movements.length).toBeGreaterThan(20);
  expect(movements.filter(({ kind, phases }) => !phases.includes(PHASES[kind]))).toEqual([]);

  const { drawn, counts } = watch.report();
  const { lines, faults } = measureAccuracy('RCTP', drawn);
  console.info(lines, counts);
  expect(faults).toEqual([]);
  expect(Math.min(...Object.values(counts))).toBeGreaterThan(0);
});
