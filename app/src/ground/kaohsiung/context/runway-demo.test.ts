// @vitest-environment happy-dom
import { Group, Object3D } from 'three';
import { expect, test } from 'vitest';
import { openTestSelection } from '../../../scene/selection/entity-selection.fixture';
import type { ApronScene } from './context-options';
import { bindSimulationPanel } from './context-section';
import { createRunwayDemo } from './runway-demo';

const STEP_S = 0.1;
/**
 * A runway of 3000 m along the x axis, centred on the origin.
 */
const RUNWAY = { kind: 'runway', points: [-1500, 1500].map((x) => [x, 0]) };

/**
 * Replaces the whole page, so each test starts with new controls. The selection looks up `demo`
 * only when asked, which is why it can be created before it.
 */
function openDemo() {
  document.body.innerHTML = '<div id="labels"></div><section id="detail" hidden></section><aside></aside>';
  const group = new Group();
  const observed = new Object3D();
  // Far beyond the 180 m within which an observed aircraft hides the model.
  observed.position.y = 9000;
  const selection = openTestSelection([{ kind: 'runway-demo', find: () => demo.find() }]);
  const scene = {
    data: { features: [RUNWAY] },
    layout: { clear: () => true },
    // With no schedule the model represents no flight, so the names below say A320.
    getSchedule: () => undefined,
    getObserved: () => [{ object: observed }],
    getOccupied: () => [],
    selectEntity: selection.selectEntity,
    isNight: () => false,
    isLightingEnabled: () => true,
    now: () => 0,
    group,
  } as unknown as ApronScene;
  const panel = bindSimulationPanel(document.querySelector('aside')!, () => {});
  const demo = createRunwayDemo(scene, { root: group, panel, enableSimulation() {} });
  let now = 0;
  return {
    demo,
    observed,
    selection,
    // Runs the demonstration in small steps, then updates the selection once, with a time that
    // grows by 1000 however many seconds were played.
    play(seconds: number): void {
      for (let at = 0; at < seconds; at += STEP_S) demo.update(STEP_S);
      selection.update((now += 1000));
    },
  };
}

const find = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)!;
const card = () => find('#detail');

// Both controls end in the same state: the button unticks the checkbox itself.
test.each(['#khh-demo-stop', '#khh-auto-flights'])(
  'a landing is shown on request, hidden while another aircraft is near, and ended by %s',
  (control) => {
    const { demo, observed, selection, play } = openDemo();
    find('#khh-demo-arrival').click();
    expect(card().textContent).toContain('降落進場／減速');
    play(5);
    const { object } = demo.demo!;
    const place = object.position.clone();

    // `copy` returns the observed position, so this puts that aircraft 150 m above the model,
    // within the limit of 180 m.
    observed.position.copy(place).y += 150;
    play(5);
    expect([object.visible, find('#khh-demo-status').textContent]).toEqual([
      false,
      '觀測航機或地面占用優先 · 起降模擬暫停',
    ]);
    observed.position.y += 9000;
    play(STEP_S);
    // Time stands still while the model is hidden. It reappears at most about one step further on,
    // not five seconds further.
    expect([object.visible, object.position.distanceTo(place) < 10]).toEqual([true, true]);

    find('#khh-demo-departure').click();
    expect(card().textContent).toContain('起飛滑跑／爬升');
    expect(selection.followedName()).toBe('A320 · 起降模擬');
    find(control).click();
    // If automatic mode were still on, another aircraft would have started by now.
    play(5);
    expect([demo.demo, card().hidden, selection.followedName()]).toEqual([null, true, undefined]);
    expect(find('#khh-demo-status').textContent).toBe('自動起降模擬已暫停');
  },
);

test('the selection moves to the next aircraft three seconds later', () => {
  const { demo, selection, play } = openDemo();
  find('#khh-demo-arrival').click();
  const kind = () => demo.demo?.kind;
  // Single steps end the loop just as the landing finishes, with the full pause of 3 s still
  // ahead.
  while (kind()) play(STEP_S);
  const button = find<HTMLButtonElement>('#khh-presence-follow');
  expect([button.textContent, button.disabled]).toEqual(['等待下一架', true]);
  // Leaves about 0.5 s of the pause; the next second passes its end.
  play(2.5);
  expect(kind()).toBeUndefined();
  play(1);
  // A departure follows an arrival. It starts without selecting itself, so the name shows that the
  // earlier selection was kept.
  expect([kind(), selection.followedName()]).toEqual(['departure', 'A320 · 起降模擬']);
  expect(card().textContent).toContain('起飛滑跑／爬升');
});
