import { type CheckTools, expectThat } from './check';

export const name = 'The Taoyuan page opens its scene';

export async function run({ open, picture }: CheckTools): Promise<void> {
  const page = await open('RCTP');
  await picture(page, 'taoyuan');
  expectThat(await page.locator('canvas').first().isVisible(), 'the scene is on the screen');
}
