const OUTLINE_URL = '/static/data/regional-land.json';

/** Gives the island map the outline of the land. Without it the map shows the sea and its airports. */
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
