// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { AirportCode } from '../../core/capabilities';
import { renderLayerPanel } from '../page/layer-panel';
import { bindLayerSettings } from './layer-settings';

/**
 * Must equal the prefix that `bindLayerSettings` puts before the airport code, or the tests would
 * read and write another entry.
 */
const KEY = 'airport-scene-layers-v1:';
const element = <Kind extends HTMLElement = HTMLInputElement>(selector: string) =>
  document.querySelector<Kind>(selector)!;
const stored = (airport = 'RCTP') => JSON.parse(localStorage.getItem(KEY + airport) ?? 'null');
let changes: string[];

beforeEach(() => localStorage.clear());

/**
 * Builds a new panel and listens on its wrapper before binding, so `changes` also records the
 * events that are sent while the settings are restored. The wrapper is replaced with the page, so
 * no listener carries over to the next test.
 */
function bind({ airport = 'RCTP' as AirportCode, ...more }: Partial<Parameters<typeof bindLayerSettings>[0]> = {}) {
  document.body.innerHTML = `<div>${renderLayerPanel({ icao: airport })}</div>`;
  changes = [];
  document.body.firstElementChild!.addEventListener('change', ({ target }) => {
    const control = target as HTMLInputElement;
    // Switches outside the scene model have no `data-layer` and are recorded by their id, such as
    // "lighting-visible".
    changes.push(`${control.dataset['layer'] ?? control.id} ${control.checked}`);
  });
  const calls = { onScenario: vi.fn(), onLabels: vi.fn(), onLighting: vi.fn(), onStorageError: vi.fn() };
  return { labels: bindLayerSettings({ airport, ...calls, ...more }), ...calls };
}

test('restores what was visible, reports it to the scene once, and stores nothing by itself', () => {
  // The value "no" is not a boolean, so the gates switch must keep its state from the HTML and
  // send no event.
  const record = {
    version: 1,
    objects: { roads: false, 'lighting-visible': false, gates: 'no' },
    labels: { gate: false },
    tab: 'labels',
    scenario: 'current',
  };
  localStorage.setItem(`${KEY}RCTP`, JSON.stringify(record));
  const { labels, onScenario, onLabels, onLighting } = bind();
  // Lighting is both a restored switch and one that is always announced, yet it may appear only
  // once. The binding collects the switches in a set for this.
  expect(changes).toEqual(['roads false', 'lighting-visible false']);
  expect([onScenario.mock.calls, onLabels.mock.lastCall, onLighting.mock.calls]).toEqual([
    [['current']],
    [true],
    [[false]],
  ]);
  // Only "gate" was stored, so "runway" keeps its initial state. With some categories on and some
  // off, the master switch is indeterminate.
  expect([labels['gate'], labels['runway'], element('#labels-toggle').indeterminate]).toEqual([false, true, true]);
  expect([element('#layer-objects').hidden, element('#layer-labels').hidden]).toEqual([true, false]);
  // Saving would have replaced the "no" for gates with a boolean, so an equal record shows that
  // nothing was written.
  expect(stored()).toEqual(record);

  element('[data-layer="roads"]').click();
  // The first click saves the state of all layer switches, not just the clicked one, which is why
  // gates is now `true`.
  expect(stored()).toMatchObject({ objects: { roads: true, gates: true }, labels: { gate: false }, tab: 'labels' });
});

test('the switch for all labels sets the categories, and shows their common state', () => {
  const { labels, onLabels } = bind();
  const master = element('#labels-toggle');
  // The master switch starts checked, so one click clears it and its handler copies that state to
  // each category.
  master.click();
  expect([Object.values(labels).some(Boolean), onLabels.mock.lastCall, master.checked]).toEqual([
    false,
    [false],
    false,
  ]);
  element('[data-label-category="gate"]').click();
  // `labels` is still the object returned by the binding. It must change in place, because its
  // readers keep the reference.
  expect([labels['gate'], onLabels.mock.lastCall, master.indeterminate]).toEqual([true, [true], true]);
  expect(stored().labels).toEqual(labels);
});

test('opens tabs with arrow keys, and remembers the scenario', () => {
  bind();
  const tab = element<HTMLElement>('#layer-objects-tab');
  tab.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowLeft', bubbles: true }));
  expect([document.activeElement?.id, element('#layer-labels').hidden]).toEqual(['layer-labels-tab', false]);
  // This click saves the scenario together with the tab that the arrow key opened.
  element('[data-scenario="current"]').click();
  expect(stored()).toMatchObject({ version: 1, tab: 'labels', scenario: 'current' });
});

// The first two records are discarded when parsed, the list because it has no `version`. The third
// is parsed, but its scenario is missing from `scenarios`.
test.each([
  ['of another version', { version: 2, objects: { roads: false } }],
  ['that is a list', [1]],
  ['with a scenario that the page does not offer', { version: 1, scenario: 'planned' }],
])('ignores stored settings %s', (_name, record) => {
  localStorage.setItem(`${KEY}RCMQ`, JSON.stringify(record));
  const { onScenario } = bind({ airport: 'RCMQ', scenario: 'current', scenarios: ['current'] });
  // The lighting state is announced even when nothing is restored, so one change is expected and
  // no scenario.
  expect([changes, onScenario.mock.calls]).toEqual([['lighting-visible true'], []]);
});

test('reports an error of the storage once, until storing works again', () => {
  // Each failed write also logs a warning, not just the one that is reported.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  let works = false;
  const setItem = () => {
    if (!works) throw new DOMException('full', 'QuotaExceededError');
  };
  const { onStorageError } = bind({ storage: () => ({ getItem: () => null, setItem }) as unknown as Storage });
  const press = () => element('[data-layer="bus"]').click();
  press();
  press();
  // Four presses in all: the first failure is reported, the second is not, the third press
  // succeeds and resets the flag, and the fourth is reported again.
  expect(onStorageError).toHaveBeenCalledTimes(1);
  works = true;
  press();
  works = false;
  press();
  expect(onStorageError).toHaveBeenCalledTimes(2);
});
