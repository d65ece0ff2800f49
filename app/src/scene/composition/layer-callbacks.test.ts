// @vitest-environment happy-dom
import { Object3D, Vector3 } from 'three';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ThingKey } from '../contracts/thing';
import type { SceneContext } from '../start/scene-context';
import { followCallbacks } from './follows';
import { trafficFollowTarget } from './selections';

let calls: string[];
/**
 * What the fake `follow` claims to be following. Since `start` only writes down its call, a test
 * must set this itself before it can check the stopping.
 */
let target: ThingKey | null;
beforeEach(() => {
  calls = [];
  target = null;
});

/** A scene whose camera operations write down what they are asked for. */
function createScene() {
  // Joins the name and the arguments with spaces, and an array becomes a list with commas:
  // `moveCamera([10, 20, 30], 350, true)` is noted as "move 10,20,30 350 true".
  const note = (name: string) => vi.fn((...details: unknown[]) => void calls.push([name, ...details].join(' ').trim()));
  const clearing = (name: string) => ({ clearSelection: note(`clear ${name}`) });
  const aircraft = new Object3D();
  aircraft.position.set(10, 20, 30);
  const kinds = ['flight', 'runway-demo', 'metro'] as const;
  // Each `find` returns a plain string, which makes the thing that was found readable in the
  // notes, as in "start flight CI1".
  const context = {
    things: kinds.map((kind) => ({ kind, find: (id: string) => `${kind} ${id}` })),
    chosen: { leave() {} },
    session: { selection: null, towerPlayer: null },
    follow: {
      isFollowing: (kind: string, id: string) => target?.kind === kind && target.id === id,
      start: note('start'),
    },
    motion: {
      beginFollow: note('begin'),
      stopFollow: note('stop'),
      moveCamera: note('move'),
      updateFollowStatus: note('status'),
    },
    selection: { clearSelectionHighlight: note('tint') },
    layers: {
      traffic: {
        ...clearing('traffic'),
        flights: new Map([['CI1', { object: aircraft }]]),
        // Differs from the aircraft's own position on purpose. The traffic rule uses this result
        // only to check that there is a place, and then moves the camera to the object at 10, 20,
        // 30.
        followPosition: (id: string) => (id === 'CI1' ? new Vector3(1, 2, 3) : null),
      },
      metro: { ...clearing('metro'), trains: new Map() },
      apm: clearing('apm'),
      apronContext: { ...clearing('context'), followPosition: () => null },
    },
  };
  return context as unknown as SceneContext;
}

// A parked aircraft loses its prefix and gets a kind of its own. An entry of the schedule gives no
// target even if it is trackable.
test.each([
  ['CI1', true, { kind: 'flight', id: 'CI1' }],
  ['PARKED-7', true, { kind: 'parked', id: '7' }],
  ['SCHEDULE-7', true, undefined],
  ['APRON-SHUTTLE-1', false, undefined],
])('selecting %s in the traffic (trackable: %s) follows %o', (id, trackable, expected) => {
  expect(trafficFollowTarget(id, trackable)).toEqual(expected);
});

test('the follow button of a flight starts and stops; what has no place is waited for only on the apron', () => {
  const context = createScene();
  const traffic = followCallbacks(context, 'traffic');
  traffic.onFollow('gone');
  expect(calls).toEqual([]);
  traffic.onFollow('CI1');
  // `splice(0)` also empties the list, so that the next expectation sees only later calls.
  expect(calls.splice(0)).toEqual(['start flight CI1', 'move 10,20,30 350 true', 'status']);
  target = { kind: 'flight', id: 'CI1' };
  traffic.onFollow('CI1');
  expect(calls.splice(0)).toEqual(['stop']);

  // The apron has no position for this id, but its rule waits for one: following begins and the
  // status is updated, without a camera move.
  followCallbacks(context, 'apronContext').onFollow('RUNWAY-DEMO');
  expect(calls).toEqual(['begin runway-demo RUNWAY-DEMO', 'status']);
});
