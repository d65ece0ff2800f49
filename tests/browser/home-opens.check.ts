import { type CheckTools, expectThat } from './check';

export const name = 'The home page opens';

export async function run({ open, picture }: CheckTools): Promise<void> {
  const page = await open('home');
  await picture(page, 'home');
  expectThat((await page.innerText('body')).trim(), 'the page shows text');
}
