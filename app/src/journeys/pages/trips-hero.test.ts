// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { AirportAppRuntime } from '../../runtime/runtime-object';
import { guidanceSummarySlot, refreshGuidanceSummarySlots } from './trips-hero';

test('keeps the focus on the guidance card while its text changes', () => {
  const summary = { phase: 'riding', label: '乘車中', nextStation: '國父紀念館', transportSystem: null };
  globalThis.airportAppRuntime = { transportGuidance: { summary } } as unknown as AirportAppRuntime;
  document.body.innerHTML = guidanceSummarySlot();
  const card = document.querySelector('button')!;
  card.focus();
  summary.nextStation = '忠孝敦化';
  refreshGuidanceSummarySlots();
  expect([document.activeElement, card.querySelector('strong')!.textContent]).toEqual([card, '忠孝敦化']);
});
