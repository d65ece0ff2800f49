import { type CheckTools, expectThat } from './check';

export const name = 'A running scene counts its frames, spares a loaded device and rests while hidden';

export async function run({ open }: CheckTools): Promise<void> {
  const page = await open('RCTP');
  const settingsSay = (text: string) =>
    page.waitForFunction((wanted) => document.getElementById('display-runtime')?.textContent === wanted, text);
  await settingsSay('自動 · 解析度倍率 1.5');
  await page.waitForFunction(() => /^\d+ FPS$/.test(document.getElementById('fps')?.textContent ?? ''));

  await page.evaluate(() => {
    localStorage.setItem('host:device', JSON.stringify({ loadLevel: 3 }));
    window.dispatchEvent(new StorageEvent('storage', { key: 'host:device' }));
  });
  await settingsSay('自動 · 解析度倍率 0.75');
  const ratio = await page.evaluate(() => {
    const canvas = document.querySelector<HTMLCanvasElement>('#viewport')!;
    return canvas.width / canvas.clientWidth;
  });
  expectThat(Math.abs(ratio - 0.75) < 0.01, 'the picture has fewer pixels at once');

  const requests = await page.evaluate(async () => {
    Object.defineProperty(document, 'hidden', { configurable: true, value: true });
    document.dispatchEvent(new Event('visibilitychange'));
    await new Promise((done) => setTimeout(done, 3000)); // an answer under way may still be written into a list
    const request = window.requestAnimationFrame;
    let count = 0;
    window.requestAnimationFrame = (callback) => {
      count += 1;
      return request(callback);
    };
    await new Promise((done) => setTimeout(done, 1500));
    return count;
  });
  expectThat(requests === 0, 'a hidden page asks for no frame');
}
