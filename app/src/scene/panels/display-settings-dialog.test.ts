// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createDisplaySettingsStore } from '../../runtime/settings/display-settings';
import { renderSettingsDialog } from '../../runtime/settings/settings-dialog';
import { renderProfileFor } from '../../scene/contracts/render-profile';
import type { QualityStatus } from '../../scene/frame/quality-governor';
import { bindDisplaySettings } from './display-settings-dialog';

const $ = <Kind extends HTMLElement>(selector: string) => document.querySelector<Kind>(selector)!;

// The import of `display-settings-dialog` already ran its own binding on a page without the
// dialog, which returned undefined. Each test therefore binds again after this HTML exists.
// Clearing the storage first keeps a mode chosen in one test out of the next, and the button is
// needed because binding gives up without an opener unless the dialog has `data-inline`.
beforeEach(() => {
  localStorage.clear();
  document.body.innerHTML = `<button id="open-settings"></button>${renderSettingsDialog({})}`;
});
afterEach(() => {
  // Tests assign their own runtime, and a leftover `native: true` would change the texts in later
  // tests.
  globalThis.airportAppRuntime = undefined;
});

test('shows the display mode, changes it, and follows changes made elsewhere', () => {
  const settings = createDisplaySettingsStore();
  const bound = bindDisplaySettings({ settings })!;
  const radio = (mode: string) => $<HTMLInputElement>(`input[value="${mode}"]`);
  // Reads the `selected` class of the labels, which the subscription to the settings toggles, and
  // not the radios' own `checked` state.
  const chosen = () =>
    [...document.querySelectorAll('label.selected input')].map((input) => input.getAttribute('value'));
  expect(chosen()).toEqual(['auto']);
  radio('quality').click();
  expect(settings.mode).toBe('quality');
  expect(chosen()).toEqual(['quality']);
  // Goes through the store instead of the page, so the radio can follow only by way of the
  // subscription.
  settings.setMode('auto');
  expect(radio('auto').checked).toBe(true);

  $('#open-settings').click();
  expect($<HTMLDialogElement>('#display-settings').open).toBe(true);
  $('#close-settings').click();
  expect($<HTMLDialogElement>('#display-settings').open).toBe(false);
  bound.dispose();
});

// Each status holds only what matters to its case. The first one sets `fps: 15`, yet its text has
// no frame rate, because the native app's text ends after the resolution.
test.each<{ native: boolean; status: Partial<QualityStatus>; text: string }>([
  { native: true, status: { mode: 'auto', pixelRatio: 0.75, fps: 15 }, text: '自動 · 解析度倍率 0.75' },
  { native: true, status: { mode: 'quality', pixelRatio: 2 }, text: '高畫質 · 解析度倍率 2.0' },
  {
    native: false,
    status: { mode: 'auto', pixelRatio: 1.5 },
    text: '自動 · 目標 60 FPS · 不限制幀率 · 解析度倍率 1.5',
  },
  {
    native: false,
    status: { mode: 'quality', pixelRatio: 1 },
    text: '高畫質 · 最高畫質 · 不限制幀率 · 解析度倍率 1.0',
  },
  {
    native: false,
    status: { mode: 'auto', pixelRatio: 1, fps: 30, powerProtection: '溫度保護' },
    text: '自動 · 最高 30 FPS · 解析度倍率 1.0 · 溫度保護',
  },
])('describes the current quality as "$text"', ({ native, status, text }) => {
  globalThis.airportAppRuntime = { native } as never;
  const bound = bindDisplaySettings()!;
  // The profile fills in the fields that a case omits, such as the target of 60 FPS in the third
  // text.
  const detail = { ...renderProfileFor('auto'), ...status };
  window.dispatchEvent(new CustomEvent('airport-quality-status', { detail }));
  expect($('#display-runtime').textContent).toBe(text);
  bound.dispose();
});

test('the sound switches tell screen readers their state, and unlicensed music is off', () => {
  globalThis.airportAppRuntime = { licensedMusicEnabled: false } as never;
  const bound = bindDisplaySettings()!;
  expect($('#boarding-sound').getAttribute('aria-checked')).toBe('true');
  // The ambience switch must read as off here whatever its stored state, because the runtime says
  // that the music is not licensed.
  expect($('#terminal-ambience-sound').getAttribute('aria-checked')).toBe('false');
  bound.dispose();
});
