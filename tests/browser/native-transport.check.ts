/*
 * Plays a whole visit to the transport page as an Android app would show it, from choosing the
 * airport to leaving with the back button. A wrapper around the native bridge keeps a copy of the
 * pages sent and counts the closes, while the calls still reach the simulated host. The steps
 * build on one another, since guidance needs a planned route and the correction needs running
 * guidance. The recorded messages are judged at the end, when the whole visit is in them.
 */
import type { NativeTransportPage } from '../../app/src/transport/native/records';
import { type CheckTools, expectThat } from './check';

export const name = 'On Android, the native transport page plans a ride, starts its guidance and opens a correction';

type Bridge = { nativePromise(plugin: string, method: string, options: unknown): Promise<unknown> };
type Watched = { Capacitor: Bridge; sentPages: NativeTransportPage[]; closeCount: number };

export async function run({ open, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('home', {
    simulation: { hour: 10 },
    size: { width: 412, height: 915 },
    // The platform has to be stored before the page's scripts run, because they choose between the
    // native and the web page.
    beforeLoad: () =>
      localStorage.setItem('host:device', JSON.stringify({ platform: 'android', locationSource: 'off' })),
  });
  await page.evaluate(() => {
    const watched = Object.assign(window as unknown as Watched, { sentPages: [], closeCount: 0 }) as Watched;
    const { nativePromise } = watched.Capacitor;
    // Returns the promise of the original call, so the page receives the same answers as without
    // the wrapper.
    watched.Capacitor.nativePromise = (plugin, method, options) => {
      if (method === 'renderTransportPage') watched.sentPages.push(options as NativeTransportPage);
      if (method === 'closeTransportPage') watched.closeCount += 1;
      return nativePromise(plugin, method, options);
    };
  });
  const screen = page.locator('quillbay-transport');
  // Takes the first button that contains the text, so a short text can match a longer label.
  const press = (text: string) => screen.locator('button', { hasText: text }).first().click();
  const choose = (select: string, label: string) => screen.locator(select).selectOption({ label });

  await page.click('#app-dashboard [data-j-action="transport"]');
  await press('選擇機場');
  await press('桃園');
  await choose('select[aria-label*="航廈"]', '第二航廈');
  await choose('select[aria-label="交通情境"]', '離開機場');
  // This select is found by one of its options, the value of the station A1.
  await choose('select:has(option[value="TYMC:A1"])', '台北車站 · A1');
  await optionalScreenshot(page, 'native-inputs');
  await press('規劃行程');
  await screen.locator('.routeTimeline', { hasText: '台北車站' }).waitFor();
  await screen.locator('.map polyline').first().waitFor();
  expectThat((await screen.locator('.primary').count()) === 1, 'the footer is the only primary button');
  await screen.locator('button.details').click();
  await screen.locator('.routeStop').first().waitFor();
  await optionalScreenshot(page, 'native-routes');

  // Switches to night mode until the native app has been sent a dark version of the transport page. The class must be
  // set repeatedly, because the page soon removes it: it is day.
  await page.waitForFunction(() => {
    document.documentElement.classList.add('night');
    return (window as unknown as Watched).sentPages.some(({ dark }) => dark);
  });
  await press('開始乘車引導');
  await page.locator('quillbay-host dialog[open]').waitFor();
  await page.keyboard.press('Escape'); // declines the tracking
  await optionalScreenshot(page, 'native-guidance');
  await press('修正');
  await screen.locator('.modal .modalOption').first().waitFor();
  await optionalScreenshot(page, 'native-correction');
  await press('關閉');
  await screen.locator('.modal').waitFor({ state: 'detached' });

  await press('查看步行路線');
  await press('起點 · 尚未選擇');
  // A tap on the map sets the starting point. The button then shows its coordinates, whose whole
  // degrees, 25 and 121, lie in northern Taiwan.
  await screen.locator('.map').click({ position: { x: 60, y: 100 } });
  await screen.locator('button', { hasText: /起點 · 25\.\d+, 121\.\d+/ }).waitFor();

  // Goes back through four screens, of which the first two have the same heading. The last press
  // leaves the transport page, so its element must disappear.
  for (const title of ['乘車引導', '乘車引導', '乘車路線', '機場交通']) {
    await screen.locator('h1', { hasText: title }).waitFor();
    await press('‹');
  }
  await screen.waitFor({ state: 'detached' });

  const { sentPages, closeCount, hasOnlyColours } = await page.evaluate(() => {
    const { sentPages, closeCount } = window as unknown as Watched;
    const colours = sentPages.flatMap(({ theme }) => Object.values(theme));
    // Both conditions are needed: ten pages must give 90 values, and each must be valid as a CSS
    // colour. This is tested in the browser because Node has no CSS.supports.
    const hasOnlyColours =
      colours.length === sentPages.length * 9 && colours.every((colour) => CSS.supports('color', colour));
    return { sentPages, closeCount, hasOnlyColours };
  });
  // The sequence number is set to 0 in the copies; otherwise two equal pages would differ by it.
  // Only neighbours are compared, so a page may return after a different one.
  const contents = sentPages.map((sentPage) => JSON.stringify({ ...sentPage, sequence: 0 }));
  expectThat(
    contents.every((content, index) => content !== contents[index - 1]),
    'an unchanged page is not sent again',
  );
  expectThat(closeCount === 1, `leaving sends one close, not ${closeCount}`);
  // Exactly two backgrounds are expected, one for day and one for the night mode forced above.
  expectThat(new Set(sentPages.map(({ theme }) => theme.bg)).size === 2, 'the theme follows day and night');
  expectThat(hasOnlyColours, 'the nine values of the theme are colours');
}
