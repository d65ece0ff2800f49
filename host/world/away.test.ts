import type { Vector3 } from 'three';
import { expect, test, vi } from 'vitest';
import { openTraffic } from './scene-traffic.fixture';

const START = Date.parse('2026-12-27T17:10:00+08:00') / 1000;
const STEP_S = 0.1;
const SETTLED_S = 3;
/** Seconds for which the page is visible, then seconds for which it is hidden. */
const VISITS = [
  [120, 10],
  [60, 40],
  [60, 10],
  [90, 300],
  [60, 25],
  [60, 120],
];
const MAX_APART_M = 30;
/**
 * Aircraft farther away are not compared: only their last position is known, and a page that was hidden knows an older
 * one.
 */
const REACH_M = 35_000;

type Seen = { at: Vector3; speed: number; phase: string };

/** Returns all drawn aircraft three seconds after each return to the page. */
async function sightings(icao: string, leaves: boolean): Promise<Map<string, Seen>[]> {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const page = openTraffic(icao, { start: START });
  const seen: Map<string, Seen>[] = [];
  for (const [here, away] of VISITS) {
    await page.play(here, STEP_S, () => {});
    if (leaves) await page.leave(away);
    else await page.play(away, STEP_S, () => {});
    await page.play(SETTLED_S, STEP_S, () => {});
    const drawn = [...page.layer.flights.values()].filter(
      ({ object, visibility }) => object.visible && !visibility.lost && object.position.length() < REACH_M,
    );
    seen.push(
      new Map(
        drawn.map(({ id, object, renderState }) => [
          id,
          { at: object.position.clone(), speed: renderState?.speed ?? 0, phase: String(renderState?.phase) },
        ]),
      ),
    );
  }
  window.dispatchEvent(new window.Event('pagehide'));
  return seen;
}

test('after the page was hidden, every aircraft is where a page that stayed visible draws it', async () => {
  const steady = await sightings('RCTP', false);
  const left = await sightings('RCTP', true);
  const faults: string[] = [];
  steady.forEach((drawn, visit) => {
    for (const [id, { at, speed, phase }] of drawn) {
      const other = left[visit].get(id);
      const apart = other ? other.at.distanceTo(at) : Number.NaN;
      if (!(apart < MAX_APART_M))
        faults.push(
          `${VISITS[visit]} ${id} ${phase} ${Math.round(speed)} km/h: ${Math.round(apart)} m, ${other?.phase}`,
        );
    }
  });
  expect(faults).toEqual([]);
});

test('after the page was hidden until its board is outdated, the same aircraft are at their stands', async () => {
  const page = openTraffic('RCTP', { start: START });
  await page.play(20, STEP_S, () => {});
  const models = [...page.layer.parked.values()].map(({ object }) => object);
  await page.leave(320);
  await page.play(SETTLED_S, STEP_S, () => {});
  const kept = models.filter((model) => model.parent);
  window.dispatchEvent(new window.Event('pagehide'));
  expect(models.length).toBeGreaterThan(5);
  expect(kept.length).toBeGreaterThan(models.length - 3); // some have departed in the meantime
});
