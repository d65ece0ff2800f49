import { type CheckTools, expectThat } from './check';

export const name =
  "Kaohsiung's preview page plays how an aircraft taxies to its stand, and its simulated ground services advance";

export async function run({ open }: CheckTools): Promise<void> {
  const page = await open('RCKH', { preview: true });
  const textOf = (selector: string) => page.locator(selector).evaluate(({ textContent }) => textContent ?? '');
  const waitForText = (selector: string, pattern: RegExp) =>
    page.locator(selector, { hasText: pattern }).waitFor({ state: 'attached' });

  const count = await textOf('#khh-aircraft-presence #khh-presence-count');
  expectThat(
    /\d 架班表情境推估 · \d 架機坪示意/.test(count),
    `the flight list counts the context aircraft, not ${count}`,
  );
  await page.selectOption('#khh-ground-speed', '6', { force: true });

  // Stand 15 is a remote stand, which is free on the date of the checks.
  await page.selectOption('.khh-parking-preview [data-role=stand]', '15', { force: true });
  await page.dispatchEvent('.khh-parking-preview [data-action=play]', 'click');
  await waitForText('.khh-parking-preview [role=status]', /^15 · 停妥（模型估算）$/);
  await waitForText('#khh-ground-status', /燃油車|加油|行李|牽引/);
}
