import type { Page } from 'playwright-core';
import type { SceneCapabilities } from '../app/src/core/capabilities';

/** The record of a preview page: it has no ground model, and shows the model's own movements instead. */
export const asPreview = <Record extends Pick<SceneCapabilities, 'preview' | 'ready'>>(shipped: Record): Record => ({
  ...shipped,
  preview: true,
  ready: shipped.ready.filter((tag) => tag !== 'ground'),
});

const PAGE_RECORD = /(?<=<script type="application\/json" id="scene-capabilities">).*?(?=<\/script>)/s;

/** Changes the page's own record and that of its scene data on their way to the browser: the two must agree. */
export async function openAsPreview(page: Page, url: string): Promise<void> {
  const { pathname } = new URL(url);
  await page.route(
    (asked) => asked.pathname === pathname,
    async (route) => {
      const response = await route.fetch();
      const body = (await response.text()).replace(PAGE_RECORD, (json) => JSON.stringify(asPreview(JSON.parse(json))));
      await route.fulfill({ response, body });
    },
  );
  await page.route('**/airport.json', async (route) => {
    const response = await route.fetch();
    const data = await response.json();
    await route.fulfill({ response, json: { ...data, capabilities: asPreview(data.capabilities) } });
  });
}
