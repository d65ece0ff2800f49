import type { SceneContext } from './scene-context';

/**
 * Lets go of the outlines that only builders read. They are hundreds of thousands of objects, and the browser visits
 * each whenever it looks for garbage, which halts the page.
 */
export function forgetPlans({
  data,
  model,
  taichung,
  buildingReview,
}: Pick<SceneContext, 'data' | 'model' | 'taichung' | 'buildingReview'>): void {
  const { city, surroundings, contextReviewLights = [] } = model;
  for (const [record, ...plans] of [
    [data, 'context', 'landcover'],
    [buildingReview, 'tags', 'landmarks'],
    [data.surfaceLayout, 'terrain', 'roads', 'landcover'],
    [city?.data, 'buildings', 'greenSurface', 'roads'],
    [surroundings?.data, 'buildings', 'landcover', 'roads'],
    [taichung?.surroundings, 'buildings', 'landcover', 'inland_water'],
    [taichung?.surroundings?.elevation, 'sea_cells', 'coast_cells'],
    [taichung?.surroundings?.horizon_elevation, 'sea_cells', 'coast_cells'],
  ] as const) {
    for (const plan of plans) if (record) Object.assign(record, { [plan]: [] });
  }
  data.roads = data.roads.filter(({ highway }) => highway === 'service'); // vehicles look for their ways there
  delete model.roadSurface;
  for (const network of [city?.streetLights, surroundings?.roadLights, ...contextReviewLights]) {
    if (!network) continue;
    network.lamps = [];
    for (const tile of network.tiles ?? []) tile.sources = [];
  }
}
