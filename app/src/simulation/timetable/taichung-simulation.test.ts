// @vitest-environment happy-dom
import { readFileSync } from 'node:fs';
import { gunzipSync } from 'node:zlib';
import { Group, PerspectiveCamera } from 'three';
import { expect, test } from 'vitest';
import type { OfficialDisplayRow } from '../../flights/schedule-payload';
import { playPictures } from '../../runtime/page/played-time.fixture';
import { finishSteps } from '../../scene/blocks/geometry/build-steps';
import { at, boardOf, boardRow, openTaichungPage } from '../taichung-page.fixture';
import { createTaichungSimulationSteps } from './taichung-simulation';

/**
 * Both files are read from the `build` directory, so the airport must be built before these tests
 * run.
 */
const data = JSON.parse(readFileSync('build/packages/RCMQ/airport.json', 'utf8'));
const context = JSON.parse(gunzipSync(readFileSync('build/static/airports/RCMQ/surroundings.json.gz')).toString());

function open(clockText: string, row: Partial<OfficialDisplayRow>) {
  openTaichungPage();
  // `open` returns this same object, so a test that sets `page.row` changes what `getBoard` gives
  // at its next call.
  const page = { now: at(clockText), row: boardRow(row) };
  const simulation = finishSteps(
    createTaichungSimulationSteps({
      data,
      context,
      group: new Group(),
      camera: new PerspectiveCamera(),
      getBoard: () => boardOf([page.row], page.now),
      now: () => page.now,
      choose() {},
    }),
  );
  // Finishes the crew's path searches for the common aircraft types before any time is played.
  finishSteps(simulation.prepareSteps());
  const play = (seconds: number, frameS = 0.1) =>
    playPictures(seconds, frameS, (dt) => {
      // The clock moves before the update, which reads it to decide whether the board is due and
      // how long the simulation was hidden.
      page.now += dt;
      simulation.update(dt);
    });
  return Object.assign(page, { simulation, play });
}

/** Seconds of its timeline after which a departure is pushed back. */
const PUSHED_AFTER_S = 1200;

test.each([
  ['still at its gate with its crew', -20, false],
  ['pushed back', 5, true],
])('a departure that is %s when the board says that it has left', (_, sincePushS, goesOn) => {
  const page = open('11:30:00', { direction: 'departure' });
  page.play(1); // it begins where the timetable has it
  // Plays only what is left until the wanted moment: second 1180 of the timeline in the first
  // case, 1205 in the second.
  page.play(PUSHED_AFTER_S + sincePushS - page.simulation.elapsed);
  expect(page.simulation.model).not.toBeNull();
  page.row = boardRow({ direction: 'departure', status_display: '已飛' });
  // Long enough for the simulation to read the changed board, which it does about once a second.
  page.play(60);
  expect(page.simulation.model !== null).toBe(goesOn);
});

test.each(['departure', 'arrival'] as const)(
  'on a page that draws one picture a second a simulated %s takes no longer',
  (direction) => {
    const progressOf = (frameS: number) => {
      const page = open('11:58:30', { direction });
      page.play(120, frameS);
      return page.simulation.elapsed;
    };
    const smooth = progressOf(1 / 30);
    // Without this check, two flights that never started would also agree, both at 0.
    expect(smooth).toBeGreaterThan(60);
    // With 0 digits, the two results may differ by less than half a second.
    expect(progressOf(1)).toBeCloseTo(smooth, 0);
  },
);
