import type { SceneContext } from './scene-context';

/**
 * Lets go of the outlines that only builders read. They are hundreds of thousands of objects, and the browser visits
 * each whenever it looks for garbage, which halts the page.
 */
export function forgetPlans({ data, model, taichung }: Pick<SceneContext, 'data' | 'model' | 'taichung'>): void {
  const { city, surroundings, contextReviewLights = [] } = model;
  for (const [record, ...plans] of [
    [data, 'context', 'landcover'],
    [data.surfaceLayout, 'terrain', 'roads', 'landcover'],
    [city?.data, 'buildings', 'greenSurface'],
    [surroundings?.data, 'buildings', 'landcover'],
    [taichung?.surroundings, 'buildings', 'landcover', 'inland_water'],
  ] as const) {
    for (const plan of plans) if (record) Object.assign(record, { [plan]: [] });
  }
  for (const network of [city?.streetLights, surroundings?.roadLights, ...contextReviewLights]) {
    if (!network) continue;
    network.lamps = [];
    for (const tile of network.tiles ?? []) tile.sources = [];
  }
}
