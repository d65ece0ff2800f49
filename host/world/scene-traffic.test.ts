/*
 * Plays reported traffic at an airport in steps of 0.1 s and looks at the scene after each step.
 * The first test passes each frame to a scene watch, keeps the last position and speed of each
 * flight to find sudden changes, and finally expects every list of faults to be empty. It also
 * needs moving and labelled aircraft, so an empty scene cannot pass. The second test follows only
 * parked aircraft, and fails if one disappears and comes back.
 */
import { Vector3 } from 'three';
import { expect, test, vi } from 'vitest';
import type { AirportCode } from '../../app/src/core/capabilities';
import { measureAccuracy } from '../../tools/watch/accuracy';
import { createSceneWatch } from '../../tools/watch/scene-watch';
import { openTraffic } from './scene-traffic.fixture';
import { midnightOf, secondsAfterMidnight } from './taipei';
import { parkingPositionsOf } from './true-places';

const PLAYED_S = 600;
const STEP_S = 0.1;
/** Maximum change of an aircraft's speed from one frame to the next, even when a simulated movement starts or ends. */
const MAX_CHANGE_MPS = 6;
const SILENT_S = 40; // an aircraft that has left the receivers' area is continued for some seconds, and then stops

test.each<[AirportCode, string, string]>([
  ['RCTP', '2026-03-20', '09:00'],
  // Here the reports of a departure end just before it turns off. At gate C3, an aircraft that is known only from the
  // board replaces one that was received.
  ['RCTP', '2026-12-26', '10:29'],
  ['RCSS', '2026-03-20', '09:00'],
  ['RCKH', '2026-03-20', '09:00'],
])(
  '%s on %s from %s: for ten minutes, the reported traffic moves smoothly, and each aircraft has a place of its own',
  async (icao, date, clock) => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const start = midnightOf(date) + secondsAfterMidnight(clock);
    const { layer, group, play } = openTraffic(icao, { start });
    const watch = createSceneWatch({
      group,
      stands: parkingPositionsOf(icao),
      flightCodeOf: ({ userData: { flightId, boardingKey } }) =>
        layer.flights.get(flightId)?.flight_code ?? layer.parked.get(boardingKey)?.flight.code,
    });
    const last = new Map<string, Vector3>();
    const speeds = new Map<string, number>();
    const jolts = new Set<string>();
    await play(PLAYED_S, STEP_S, (time) => {
      watch.check(time);
      for (const { id, object, label, observed_at } of layer.flights.values()) {
        // A hidden or new aircraft has no earlier position, so its speed is NaN. Comparisons with
        // NaN are false, so neither this frame nor the next one counts as a jolt.
        const before = object.visible ? last.get(id) : undefined;
        const speed = (before ? before.distanceTo(object.position) : Number.NaN) / STEP_S;
        const isHeard = start + time - observed_at < SILENT_S;
        // With steps of 0.1 s, 6 m/s is only 0.6 m: moving 7 m in one frame and 7.7 m in the next
        // is already a jolt.
        if (isHeard && Math.abs(speed - speeds.get(id)!) > MAX_CHANGE_MPS) {
          jolts.add(`${label.textContent} changes its speed at once after ${Math.round(time)} s`);
        }
        speeds.set(id, speed);
        // Overwrites the vector in `before`, so the speed must be calculated first. The position
        // is copied because three.js objects keep one position vector that changes in place.
        last.set(id, (before ?? new Vector3()).copy(object.position));
      }
    });
    const { faults, relocations, moving, drawnPositions } = watch.report();
    const accuracy = measureAccuracy(icao, drawnPositions);
    console.info(icao, accuracy.lines);
    expect([...faults, ...relocations, ...jolts, ...accuracy.faults]).toEqual([]);
    expect(warn.mock.calls).toEqual([]);
    expect(moving).toBeGreaterThan(0);
    const shown = [...layer.flights.values()].filter(({ object }) => object.visible);
    expect(shown.filter(({ matchedService, label }) => matchedService && label.textContent).length).toBeGreaterThan(0);
  },
);

test('aircraft at the northern stands of Kaohsiung stay while a wide-body aircraft taxies past', async () => {
  const start = midnightOf('2026-12-12') + secondsAfterMidnight('06:56');
  const { layer, play } = openTraffic('RCKH', { start });
  const standing = new Set<string>();
  const vanished = new Set<string>();
  const returned = new Set<string>();
  await play(150, STEP_S, () => {
    for (const [key, { gate }] of layer.parked) {
      if (!gate.ref?.startsWith('5')) continue;
      standing.add(key);
      // Leaving for good is allowed. Only a key that was missing in an earlier frame and is parked
      // again counts as returned.
      if (vanished.has(key)) returned.add(key);
    }
    for (const key of standing) if (!layer.parked.has(key)) vanished.add(key);
  });
  expect(standing.size).toBeGreaterThan(2);
  expect([...returned]).toEqual([]);
});
