import { type CheckTools, expectThat, waitForExpectation } from './check';

export const name = 'At nine in the evening the airport is lit, and the day can be previewed';

export async function run({ open, screenshot }: CheckTools): Promise<void> {
  const page = await open('RCTP', { simulation: { hour: 21, weather: 'clear' } });
  const readLighting = () =>
    page.evaluate(() => {
      const { sceneLightingPhase, lighting } = document.documentElement.dataset;
      return `${sceneLightingPhase}, lamps ${lighting}`;
    });
  await page.waitForSelector('#weather-summary [data-weather-icon="moon"]');
  expectThat((await readLighting()) === 'night, lamps on', `it is night, not ${await readLighting()}`);
  await screenshot(page, 'taoyuan-night');

  await page.click('#day-night');
  await page.click('#night-preview');
  // The light changes only after the shader programs for the new light have been compiled, so that no frame has to wait
  // for them.
  await waitForExpectation(async () => {
    const lighting = await readLighting();
    return lighting === 'day, lamps off' ? undefined : `the preview shows the day, not ${lighting}`;
  });
  const phase = await page.textContent('#environment-phase');
  expectThat(phase === '白天場景預覽（非目前日照）', `the panel says that it is a preview, not ${phase}`);
}
