import type { Page } from 'playwright-core';

const EMAIL = 'lin@example.tw';

/**
 * Opens the app's native screen for signing in or for registration, fills it in, and waits until the page has the
 * member's data.
 */
export async function signIn(page: Page, view: 'login' | 'register'): Promise<void> {
  await page.waitForFunction(() => globalThis.airportAppRuntime?.cameraPresetSync?.ready);
  await page.evaluate((wanted) => {
    const { Capacitor } = globalThis as unknown as {
      Capacitor: { Plugins: { Members: { open(options: object): Promise<unknown> } } };
    };
    return Capacitor.Plugins.Members.open({ view: wanted, dark: false, appearance: 'time' });
  }, view);
  await page.fill('quillbay-host input[type="email"]', EMAIL);
  await page.fill('quillbay-host input[type="password"]', 'a long password');
  await page.click('quillbay-host button[type="submit"]');
  await page.waitForFunction((email) => sessionStorage.getItem('airport-guidance-member-scope-v1') === email, EMAIL);
}
