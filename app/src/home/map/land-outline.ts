const OUTLINE_URL = '/static/data/regional-land.json';

/** Draws the land on the island map. If its outline cannot be loaded, the map shows only the sea and the airports. */
export async function drawLandOutline(page: Document = document, fetcher: typeof fetch = fetch): Promise<void> {
  try {
    const response = await fetcher(OUTLINE_URL);
    const { path } = (await response.json()) as { path?: unknown };
    if (typeof path !== 'string') throw new Error('The response contains no outline');
    page.getElementById('regional-land')?.setAttribute('d', path);
  } catch (cause) {
    console.error('The outline of the land could not be loaded', cause);
  }
}
