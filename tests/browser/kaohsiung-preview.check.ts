/*
 * Drives the tools of the preview page through their form controls and reads the results from
 * their status texts. The playback speed is raised before the taxiing starts, so that the aircraft
 * reaches its stand sooner.
 */
import { type CheckTools, expectThat } from './check';

export const name =
  "Kaohsiung's preview page plays how an aircraft taxies to its stand, and its simulated ground services advance";

const PLAYBACK_SPEED = '6';
const FREE_REMOTE_STAND = '15'; // free on the date of the checks

export async function run({ open }: CheckTools): Promise<void> {
  const page = await open('RCKH', { preview: true });
  // Reads textContent, which also works for elements that are not displayed.
  const textOf = (selector: string) => page.locator(selector).evaluate(({ textContent }) => textContent ?? '');
  const waitForText = (selector: string, text: string | RegExp) =>
    page.locator(selector, { hasText: text }).waitFor({ state: 'attached' });

  const count = await textOf('#khh-aircraft-presence #khh-presence-count');
  // Both numbers must be there, as in "12 架班表情境推估 · 5 架機坪示意".
  expectThat(
    /\d 架班表情境推估 · \d 架機坪示意/.test(count),
    `the flight list counts the aircraft estimated from the schedule, and the examples on the apron, not ${count}`,
  );
  await page.selectOption('#khh-ground-speed', PLAYBACK_SPEED, { force: true });

  await page.selectOption('.khh-parking-preview [data-role=stand]', FREE_REMOTE_STAND, { force: true });
  await page.dispatchEvent('.khh-parking-preview [data-action=play]', 'click');
  await waitForText('.khh-parking-preview [role=status]', `${FREE_REMOTE_STAND} · 停妥（模型估算）`);
  // Any one of these words will do, because the service under way depends on the moment.
  await waitForText('#khh-ground-status', /燃油車|加油|行李|牽引/);
}
