import { Group } from 'three';
import { expect, test } from 'vitest';
import { createSceneWatch } from './scene-watch';

const SPEED_MPS = 75;

/**
 * Watches an aircraft for twenty seconds on a page with some long frames. After a long frame, the page draws the
 * aircraft late, and a little behind its position.
 */
function watchPageWithLongFrames(jumpM: number) {
  const group = new Group();
  const aircraft = new Group();
  aircraft.userData = { family: 'A320', flightId: 'abc123' };
  aircraft.position.y = 300;
  group.add(aircraft);
  const watch = createSceneWatch({ group, stands: [], flightCodeOf: () => 'CI1' });
  let time = 1;
  let renderTime = 1e9;
  let behindM = 0;
  for (let frame = 0; frame < 1000; frame += 1) {
    // how long the page is blocked after it has placed the aircraft for this frame
    const blockedS = frame % 50 === 49 ? 0.4 : 0;
    const catchUpS = frame % 50 === 0 && frame > 0 ? 0.4 * 1.25 : 0;
    const frameS = frame % 50 === 2 ? 0.12 : 0.02;
    renderTime += frameS + catchUpS;
    behindM = catchUpS ? (catchUpS - 0.15) * SPEED_MPS : behindM * 0.995;
    aircraft.position.x = (renderTime - 1e9) * SPEED_MPS - behindM + (frame > 500 ? jumpM : 0);
    group.userData['renderTime'] = renderTime;
    time += frameS + blockedS;
    watch.check(time);
  }
  return watch.report().faults;
}

test('reports a jump of some metres, but not that an aircraft catches up after a long frame', () => {
  expect(watchPageWithLongFrames(0)).toEqual([]);
  expect(watchPageWithLongFrames(8)).toEqual([expect.stringMatching(/^CI1 jumps /)]);
});
