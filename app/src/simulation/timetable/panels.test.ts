// @vitest-environment happy-dom
import { Group, PerspectiveCamera } from 'three';
import { expect, test } from 'vitest';
import { openTestSelection } from '../../scene/selection/entity-selection.fixture';
import { findElement, openTaichungPage } from '../taichung-page.fixture';
import type { FlightPlan, FlightPlans } from './flight-plans';
import { bindSimulationPanels } from './panels';
import type { ShownFlight } from './simulated-aircraft';

test('the card of an expected flight offers to follow it once it is shown, and closes when it is over', () => {
  openTaichungPage();
  const flight = {
    key: 'K',
    direction: 'arrival',
    flight_display: 'AE761',
    scheduled_clock: '12:00',
    status_display: '準時',
    reported_completed: false,
  };
  // Holds the same `flight` object, so changing that object later also changes what the panels
  // read.
  const plan = { flight, equipment: { model: 'AT76', basis: '國內線' } } as unknown as FlightPlan;
  const root = new Group();
  let shown: ShownFlight | null = null;
  const { members } = bindSimulationPanels({
    doc: document,
    camera: new PerspectiveCamera(),
    group: new Group(),
    root,
    plans: { find: (key?: string) => (key === 'K' ? plan : undefined) } as FlightPlans,
    // Reads the variable on every call, so assigning `shown` below is enough to show or remove the
    // flight.
    getShownFlight: () => shown,
    isAwaitingCrew: () => false,
    now: () => 0,
    getBoard: () => null,
    // `selection` is declared further down, which works only because this callback runs after
    // that.
    selectEntity: (kind, id) => selection.selectEntity(kind, id),
  });
  const selection = openTestSelection(members.entitySources);
  selection.selectEntity('taichung-simulation', 'K');
  // The plan is found by its key although nothing is shown, so the card opens with the expected
  // phase and without a follow button.
  expect([findElement('[data-sim-phase]').textContent, findElement('#sim-follow'), selection.followedName()]).toEqual([
    '等待進場',
    null,
    undefined,
  ]);

  flight.reported_completed = true; // while another flight is shown
  selection.update(1000);
  expect(findElement('[data-sim-phase]').textContent).toBe('已抵達');

  // The shown flight's own phase now takes precedence over the reported arrival, and the card
  // gains its buttons.
  shown = { plan, model: new Group(), phase: '落地減速' } as unknown as ShownFlight;
  selection.update(2000);
  expect(findElement('[data-sim-phase]').textContent).toBe('落地減速');
  findElement('#sim-follow').click();
  expect([findElement('#sim-follow').textContent, selection.followedName()]).toEqual(['停止跟隨', 'AE761 · 模擬']);

  // `plans.find` still returns the plan, so the card closes only because the entity remembers that
  // its flight was shown before.
  shown = null; // its plan is still listed for a while
  selection.update(3000);
  expect([findElement('#detail').hidden, selection.followedName()]).toEqual([true, undefined]);
});
