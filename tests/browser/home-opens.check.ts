import { type CheckTools, expectThat } from './check';

export const name = 'The home page opens';

export async function run({ open, picture }: CheckTools): Promise<void> {
  const page = await open('home', { until: 'load' });
  await picture(page, 'home');
  expectThat((await page.title()) === 'Quillbay', 'the page has its title');
  expectThat(await page.evaluate(() => 'Capacitor' in window), 'the native bridge is there');
}
