import { type CheckTools, expectThat } from './check';

export const name = 'Taoyuan draws take-offs and landings between two reports, and says that they are modelled';

const MODELLED = ['起飛滑跑', '離地爬升', '最後進場', '落地減速', '脫離跑道'].map((phase) => `模擬 · ${phase}`);

export async function run({ open }: CheckTools): Promise<void> {
  const page = await open('RCTP', { clock: { hour: 9.03 } });
  const label = await page.waitForFunction(
    (phases) => {
      const labels = [...document.querySelectorAll('.map-label.flight')].map(({ textContent }) => textContent ?? '');
      return labels.find((text) => phases.some((phase) => text.includes(phase)));
    },
    MODELLED,
    { timeout: 120_000 },
  );
  const text = await label.jsonValue();
  expectThat(text && !text.includes('模型推估'), `the mark stands in front of the phase: ${text}`);
}
