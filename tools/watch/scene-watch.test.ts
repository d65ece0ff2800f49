import { Group } from 'three';
import { expect, test } from 'vitest';
import { createSceneWatch } from './scene-watch';

const MS = 75;

/**
 * Watches an aircraft for twenty seconds on a page with some long frames. After each it is drawn late, and a little
 * behind.
 */
function watchHalting(jumpM: number) {
  const group = new Group();
  const plane = new Group();
  plane.userData = { family: 'A320', flightId: 'abc123' };
  plane.position.y = 300;
  group.add(plane);
  const watch = createSceneWatch({ group, stands: [], codeOf: () => 'CI1' });
  let time = 1;
  let shown = 1e9;
  let behindM = 0;
  for (let frame = 0; frame < 1000; frame += 1) {
    const halt = frame % 50 === 49 ? 0.4 : 0; // after this frame's aircraft were placed
    const late = frame % 50 === 0 && frame > 0 ? 0.4 * 1.25 : 0;
    const step = frame % 50 === 2 ? 0.12 : 0.02;
    shown += step + late;
    behindM = late ? (late - 0.15) * MS : behindM * 0.995;
    plane.position.x = (shown - 1e9) * MS - behindM + (frame > 500 ? jumpM : 0);
    group.userData['shownTime'] = shown;
    time += step + halt;
    watch.look(time);
  }
  return watch.report().faults;
}

test('reports a jump of some metres, but not that an aircraft catches up after a long frame', () => {
  expect(watchHalting(0)).toEqual([]);
  expect(watchHalting(8)).toEqual([expect.stringMatching(/^CI1 jumps /)]);
});
