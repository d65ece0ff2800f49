import type { Page } from 'playwright-core';
import type { SchedulePayload } from '../../app/src/flights/schedule-payload';
import { createScheduleResponse } from '../../host/world/responses/schedules';
import { midnightOf, secondsAfterMidnight } from '../../host/world/taipei';
import { CHECKED_DATE, type CheckTools, expectThat } from './check';

export const name =
  'Without reports, Taichung simulates the arrival that is due: it taxies in, can be followed, and is on the board';

const WITHOUT_AIRCRAFT_REPORTS = { hasNoTaichungReceivers: true };
const TAXI_DELAY_S = 240;
const SIZE = { width: 900, height: 1000 }; // high enough for the label above a followed aircraft
const TAXI_PHASE = '離開跑道・滑行至機坪';
const CARD = '#detail';
const AIRCRAFT_LABEL = '.map-label.flight.inferred-arrival';

/** Returns the flight that lands last on this day, and the hour at which it taxies in. After it, nothing else moves. */
function findLastArrival(): { code: string; taxiHour: number } {
  const endOfDay = midnightOf(CHECKED_DATE) + secondsAfterMidnight('23:55');
  const withFeeds = false;
  const { rows = [] } = createScheduleResponse('RCMQ', endOfDay, withFeeds) as SchedulePayload;
  const [latest] = rows
    .filter(({ direction, completed }) => direction === 'arrival' && completed)
    .sort((a, b) => b.expected_or_actual_clock!.localeCompare(a.expected_or_actual_clock!));
  const taxiHour = (secondsAfterMidnight(latest.expected_or_actual_clock!) + TAXI_DELAY_S) / 3600;
  return { code: latest.flight_display.split(' ')[0], taxiHour };
}

export async function run({ open, screenshot }: CheckTools): Promise<void> {
  const { code, taxiHour } = findLastArrival();
  const simulation = { hour: taxiHour, weather: 'clear', ...WITHOUT_AIRCRAFT_REPORTS } as const;
  const page = await open('RCMQ', { simulation, size: SIZE });
  await followSimulatedArrival(page);
  await screenshot(page, 'taichung-night');
  await expectArrivalToMove(page);
  await expectArrivalOnBoard(page, code);
}

async function followSimulatedArrival(page: Page): Promise<void> {
  const operationsEntry = page.locator('[data-operation-simulation]').filter({ hasText: TAXI_PHASE }).first();
  await operationsEntry.waitFor({ state: 'attached' });
  await operationsEntry.dispatchEvent('click'); // not a real click, because the operations bar may be folded
  const card = page.locator(CARD);
  await card.locator('[data-sim-phase]').filter({ hasText: TAXI_PHASE }).waitFor();
  await card.locator('[data-sim-follow][aria-pressed="true"]').waitFor();
  await page.locator(AIRCRAFT_LABEL).filter({ hasText: '模擬' }).waitFor({ state: 'attached' });
}

async function expectArrivalToMove(page: Page): Promise<void> {
  // When the camera no longer follows, only the aircraft can move its label.
  const card = page.locator(CARD);
  await card.locator('[data-sim-follow]').click();
  await card.locator('[data-sim-follow][aria-pressed="false"]').waitFor();
  const labelPosition = await page.locator(AIRCRAFT_LABEL).evaluate(({ style }) => style.transform);
  const hasMoved = ([label, from]: string[]) => document.querySelector<HTMLElement>(label)!.style.transform !== from;
  await page
    .waitForFunction(hasMoved, [AIRCRAFT_LABEL, labelPosition])
    .catch(() => expectThat(false, `the aircraft moves from ${labelPosition}`));
}

/** Opens an arrival from the board, and expects its card to say that the position of the aircraft is unknown. */
async function expectArrivalOnBoard(page: Page, code: string): Promise<void> {
  await page.locator('#flights-button').dispatchEvent('click');
  await page.click('[data-traffic-tab="schedule"]');
  await page.locator('.board-row').filter({ hasText: code }).click();
  await page.locator(CARD).filter({ hasText: code }).filter({ hasText: '暫無航機位置' }).waitFor();
}
