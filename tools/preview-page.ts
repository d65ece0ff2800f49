import type { Page } from 'playwright-core';
import type { SceneCapabilities } from '../app/src/core/capabilities';

/** The record of a preview page: it has no ground model, and shows the model's own movements instead. */
export const asPreview = <Record extends Pick<SceneCapabilities, 'preview' | 'ready'>>(shipped: Record): Record => ({
  ...shipped,
  preview: true,
  ready: shipped.ready.filter((tag) => tag !== 'ground'),
});

const SCENE_DATA = /\/map-package-files\/.*\?path=airport\.json$/;

/**
 * Changes the page's own record and that of its scene data on their way to the app: the two must agree. The page's is
 * changed once it is parsed, because a document that was answered by the tools may not reach the host's sockets.
 */
export async function openAsPreview(page: Page): Promise<void> {
  await page.addInitScript(`document.addEventListener('readystatechange', () => {
    const record = document.getElementById('scene-capabilities');
    if (record) record.textContent = JSON.stringify((${asPreview})(JSON.parse(record.textContent)));
  }, { once: true });`);
  await page.route(SCENE_DATA, async (route) => {
    const response = await route.fetch();
    const data = await response.json();
    await route.fulfill({ response, json: { ...data, capabilities: asPreview(data.capabilities) } });
  });
}
