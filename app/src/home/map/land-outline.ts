const OUTLINE_URL = '/static/data/regional-land.json';

/** Draws the land on the island map. If its outline cannot be loaded, the map shows only the sea and the airports. */
export async function drawLandOutline(page: Document = document, fetcher: typeof fetch = fetch): Promise<void> {
  try {
    const response = await fetcher(OUTLINE_URL);
    const { path } = (await response.json()) as { path?: unknown };
    if (typeof path !== 'string') throw new Error('no outline in the answer');
    page.getElementById('regional-land')?.setAttribute('d', path);
  } catch (cause) {
    console.error('The map has no land', cause);
  }
}
