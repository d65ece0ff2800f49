// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { replaceMissingPictures } from './missing-pictures';

test('loads failed pictures again, and meanwhile shows the previous one or a blank', async () => {
  replaceMissingPictures();
  // One own picture outside a photo container, one from another site, and one inside a container.
  document.body.innerHTML = `<img src="/static/logo.webp" width="20" height="10"><img src="https://example.com/face.png"><div class="app-trips-hero"><img src="/static/day.webp"></div>`;
  const [logo, face, hero] = document.querySelectorAll('img');
  hero!.dispatchEvent(new Event('load'));
  hero!.setAttribute('src', '/static/night.webp');
  const asked = vi.spyOn(HTMLImageElement.prototype, 'src', 'set');
  // These events do not bubble, so only capturing listeners on the document receive them.
  for (const image of [logo, face, hero]) image!.dispatchEvent(new Event('error'));
  const nothing = expect.stringMatching(/^data:image\/svg.*20.*10/);
  // The other site's picture is never assigned a new URL.
  expect(asked.mock.calls).toEqual([[nothing], ['/static/day.webp']]);
  window.dispatchEvent(new Event('online'));
  // The retry continues after an awaited promise, so the test yields once before it looks.
  await new Promise((done) => setTimeout(done));
  expect(asked.mock.calls.slice(2)).toEqual([['/static/logo.webp'], ['/static/night.webp']]);
});
