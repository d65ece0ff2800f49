/*
 * Plays two busy half hours at one airport and compares the scene with the flight plan that feeds
 * it. During the play, the runway phases of each aircraft are recorded and a watch collects drawn
 * positions. Afterwards, each planned landing and take-off must show its phases in order, and the
 * positions must pass the accuracy measurement.
 */
import { expect, test, vi } from 'vitest';
import { measureAccuracy } from '../../tools/watch/accuracy';
import { createSceneWatch } from '../../tools/watch/scene-watch';
import { openTraffic } from './scene-traffic.fixture';
import { HOUR, midnightOf } from './taipei';
import { parkingPositionsOf } from './true-places';
import { flightsOfDaysAround } from './world';

const MIDNIGHT = midnightOf('2026-03-20');
const PLAYED_S = HOUR / 2;
const STEP_S = 0.25;
/** Margin at both ends, so that the page sees a movement begin and end. */
const MARGIN_S = 180;
/**
 * Matched as one piece of the joined phases, so none may be missing or out of order; other phases
 * may come before or after.
 */
const PHASES = { arrival: 'flare touchdown rollout exit', departure: 'roll rotation climb' };

/** Hours with as many landings as take-offs. */
const BUSY = [15, 15.5];

test.each(BUSY)(
  'half an hour from %f o’clock at Taoyuan: all landings and take-offs go through their phases at the true positions',
  async (hour) => {
    const start = MIDNIGHT + hour * HOUR;
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { layer, group, play } = openTraffic('RCTP', { start });
    const watch = createSceneWatch({ group, stands: parkingPositionsOf('RCTP'), flightCodeOf: () => undefined });
    const seen = new Map<string, string[]>();
    await play(PLAYED_S, STEP_S, (time) => {
      watch.check(time);
      for (const { id, runwayLifecycle } of layer.flights.values()) {
        const phases = seen.get(id) ?? [];
        seen.set(id, phases);
        // Only changes are recorded: frames in roll, roll, rotation give "roll rotation".
        if (runwayLifecycle && runwayLifecycle.phase !== phases.at(-1)) phases.push(runwayLifecycle.phase);
      }
    });

    const movements = flightsOfDaysAround(start).flatMap((flight) =>
      (['arrival', 'departure'] as const).flatMap((kind) => {
        // A movement elsewhere gets runway time 0, which puts it far before the start, so the
        // margin test below drops it.
        const since = (flight[kind]?.airport === 'RCTP' ? flight[kind].runwayTime : 0) - start;
        // Keeps runway times from 180 to 1620 seconds after the start.
        if (since < MARGIN_S || since > PLAYED_S - MARGIN_S) return [];
        // An aircraft that was never drawn gets an empty text and so fails the phase check instead
        // of being skipped.
        return [{ code: flight.service.code, kind, phases: seen.get(flight.aircraft.address)?.join(' ') ?? '' }];
      }),
    );
    // Without enough movements, the next check would pass on an empty list.
    expect(movements.length).toBeGreaterThan(8);
    expect(movements.filter(({ kind, phases }) => !phases.includes(PHASES[kind]))).toEqual([]);

    const { drawnPositions, counts } = watch.report();
    const { lines, faults } = measureAccuracy('RCTP', drawnPositions);
    console.info(lines, counts);
    expect(faults).toEqual([]);
    // Each kind of thing that the watch counts must have occurred at least once.
    expect(Math.min(...Object.values(counts))).toBeGreaterThan(0);
  },
);
