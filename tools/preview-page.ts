import type { Page } from 'playwright-core';
import type { SceneCapabilities } from '../app/src/core/capabilities';

/**
 * Turns the capabilities of an airport's page into those of its preview page, which has no ground services, and shows
 * simulated movements instead.
 */
export const toPreviewCapabilities = <Record extends Pick<SceneCapabilities, 'preview' | 'ready'>>(
  capabilities: Record,
): Record => ({
  ...capabilities,
  preview: true,
  ready: capabilities.ready.filter((tag) => tag !== 'ground'),
});

const SCENE_DATA_URL = /\/map-package-files\/.*\?path=airport\.json$/;

/**
 * Turns the airport's page that is loaded next into its preview page. The capabilities in its HTML and in its scene
 * data must agree, so both are changed.
 */
export async function turnIntoPreviewPage(page: Page): Promise<void> {
  // Changes the HTML in the page, after it has been parsed. Playwright's `page.route` cannot do it: if it supplies a
  // page, the browser blocks the page's requests to a local server.
  await page.addInitScript(`document.addEventListener('readystatechange', () => {
    const script = document.getElementById('scene-capabilities');
    if (script) script.textContent = JSON.stringify((${toPreviewCapabilities})(JSON.parse(script.textContent)));
  }, { once: true });`);
  await page.route(SCENE_DATA_URL, async (route) => {
    const response = await route.fetch();
    const data = await response.json();
    await route.fulfill({ response, json: { ...data, capabilities: toPreviewCapabilities(data.capabilities) } });
  });
}
