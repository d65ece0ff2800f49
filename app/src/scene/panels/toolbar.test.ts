// @vitest-environment happy-dom

import { Mesh } from 'three';
import { beforeEach, expect, test, vi } from 'vitest';
import { SCENE_CAPABILITIES } from '../../airports/facts';
import { renderSourcesDialog } from '../page/dialogs';
import { renderLayerPanel } from '../page/layer-panel';
import { renderToolBar } from '../page/scene-controls';
import { renderEnvironmentPanel, renderFlightList } from '../page/tool-panels-markup';
import type { SceneContext } from '../start/scene-context';
import { openTestScene } from '../start/scene-context.fixture';
import { addPerimeterWallSwitch, bindSceneToolbar } from './toolbar';

const airport = { icao: 'RCTP' } as const;
const element = (id: string) => document.getElementById(id)!;
let context: SceneContext;

// Builds the page from the real render functions, so the tests depend on the same ids and
// attributes as the app. Timers are faked and run only when a test advances them.
beforeEach(() => {
  vi.useFakeTimers();
  context = openTestScene([{ id: 'T1', kind: 'terminal', center: [0, 0] }]);
  document.body.insertAdjacentHTML(
    'beforeend',
    `<time id="clock"></time>${[renderToolBar, renderLayerPanel, renderFlightList, renderEnvironmentPanel, renderSourcesDialog].map((render) => render(airport)).join('')}`,
  );
  context.capabilities = SCENE_CAPABILITIES.RCTP;
  // Taipei is eight hours ahead of UTC, so this moment is 07:05:09 on the following day there.
  context.layers.environment = { now: () => new Date('2026-03-09T23:05:09Z') } as never;
});

test('opens one panel at a time, and closes the detail card', () => {
  const open = vi.fn();
  context.layers.flightBoard = { open } as never;
  bindSceneToolbar(context);
  // Lists whatever is visible, so one comparison checks both that a panel has opened and that the
  // others have closed.
  const shown = () => ['layer-panel', 'flight-list', 'detail'].filter((id) => !element(id).hidden);
  // The card starts out open, so the first click has to close it as well as open the layers.
  element('detail').hidden = false;
  element('layers-button').click();
  expect(shown()).toEqual(['layer-panel']);
  element('flights-button').click();
  expect(shown()).toEqual(['flight-list']);
  expect(open).toHaveBeenCalledOnce();
  element('close-flights').click();
  expect(shown()).toEqual([]);
});

test('removes the tint of a selected building when its layer is switched off', () => {
  context.model.groups.buildings.add(context.model.features.get('T1')!);
  context.model.root.add(context.model.groups.buildings);
  bindSceneToolbar(context);
  context.selection.selectFeature('T1');
  const tint = context.scene.getObjectByName('Selected facility tint')!;
  const box = document.querySelector<HTMLInputElement>('[data-layer="buildings"]')!;
  // Both steps look at the same object, so the tint has to be hidden and shown again, not just
  // removed from the scene.
  const shown = [false, true].map((on) => {
    box.checked = on;
    // Setting `checked` from a script fires no event, so the change has to be announced by hand.
    box.dispatchEvent(new Event('change'));
    return tint.visible;
  });
  expect(shown).toEqual([false, true]);
});

test('shows Taipei time, and downloads the model', () => {
  bindSceneToolbar(context);
  expect(element('clock').textContent).toBe('07:05:09');
  let fetched = '';
  // Records where the link leads instead of following it. It has to be a `function`, because the
  // link is passed as `this`, and the base address only serves to parse a relative path.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    fetched = `${new URL(this.href, 'http://app').pathname} as ${this.download}`;
  });
  element('export-glb').click();
  expect(fetched).toBe('/models/taoyuan-airport.glb as taoyuan-airport.glb');
});

test('the planned perimeter wall is described as such and can be hidden', () => {
  const root = new Mesh();
  // An empty mesh is enough, since the switch is judged by the `visible` flag of the wall's root.
  context.model.perimeterWall = { root, plan: {}, dispose() {} };
  addPerimeterWallSwitch(context);
  const box = element('environment-panel').querySelector<HTMLInputElement>('.wenhu-animation-toggle input')!;
  expect(box.checked).toBe(true);
  // Unlike setting `checked`, a click both flips the box and fires its change event.
  box.click();
  expect(root.visible).toBe(false);
  // Searches the text of the whole dialog, so the note may stand in any of its paragraphs.
  expect(element('sources-dialog').textContent).toContain('非現場圍牆或法定界址');
});
