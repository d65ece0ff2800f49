import { buildTaoyuan } from '../../app/src/airports/taoyuan/build-taoyuan';
import { attachTaoyuanSurroundingsAsync } from '../../app/src/airports/taoyuan/surroundings/surroundings';
import { taoyuanTerrainPair } from '../../app/src/airports/taoyuan/surroundings/terrain';
import { applyBuildingReview } from '../../app/src/scene/blocks/buildings/review';
import type { AirportSceneData } from '../../app/src/scene/contracts/scene-data';
import type { StageScene, StageView } from '../model-picture/page';
import { chooseViews } from '../model-picture/stage-views';

// The land around Taoyuan's airport. Needs the files of `npm run data`. Settings of `npm run model`:
// - `--set view=coast,bridge`: only some of the views below
// - `--set at=x,y,z,targetX,targetY,targetZ`: position and target of the camera, scene metres, with y above the ground
// - `--night --set hour=3`: lights as at this hour, by default 20
// - `--set airport=0`: leaves out the airport itself

type Point = [number, number, number];
const VIEWS: Record<string, Omit<StageView, 'name'>> = {
  landscape: { position: [-3500, 3200, -6500], target: [1500, 0, 3000] },
  coast: { position: [1500, 500, 1200], target: [-1200, 0, -5000] },
  hills: { position: [0, 350, -600], target: [3000, 60, 8000] },
  edge: { position: [-3200, 260, 2600], target: [-4200, 0, 4200] },
  bridge: { position: [-2480, 45, 4250], target: [-2260, 6, 4060] },
  street: { position: [-2262, 7, 4770], target: [-2254, 3, 4880] },
  park: { position: [-7520, 150, 5130], target: [-7660, 0, 4850] },
};

const fetchJson = async (path: string) => (await fetch(path)).json();

/** Returns the data of the land around the airport. Adds facts about single buildings that the map data lack. */
async function fetchSurroundings() {
  const surroundings = await fetchJson('/build/static/data/taoyuan-surroundings.json');
  const facadeTags = await fetchJson('/build/static/data/context-facade-tags-taoyuan.json');
  applyBuildingReview(surroundings.buildings, facadeTags);
  return surroundings;
}

export default async function surroundingsStage({
  night,
  query,
}: {
  night: boolean;
  query: URLSearchParams;
}): Promise<StageScene> {
  const airport = (await fetchJson('/build/packages/RCTP/airport.json')) as AirportSceneData;
  const data = await fetchSurroundings();
  const model = buildTaoyuan({ ...airport, context: [] });
  if (query.get('airport') === '0') {
    for (const group of Object.values(model.groups)) for (const part of group.children) part.visible = false;
  }

  const startedAt = performance.now();
  const terrainPair = taoyuanTerrainPair(data);
  console.log(`terrain: ${Math.round(performance.now() - startedAt)} ms`);
  const maxSliceMs = new Map<string, number>();
  let sliceStartedAt = performance.now();
  const { buildings, roads, roadCount, roadLights } = await attachTaoyuanSurroundingsAsync(model, airport, data, {
    terrainPair,
    facadePilot: { bounds: data.meta.bounds },
    onProgress(step) {
      const name = step.message?.replace(/[\d／ ]+/g, '') ?? 'buildings';
      maxSliceMs.set(name, Math.max(maxSliceMs.get(name) ?? 0, Math.round(performance.now() - sliceStartedAt)));
    },
    async yieldControl() {
      await new Promise((done) => setTimeout(done));
      sliceStartedAt = performance.now();
    },
  });
  console.log(
    `${Math.round(performance.now() - startedAt)} ms; longest steps ${JSON.stringify(Object.fromEntries(maxSliceMs))}`,
  );
  console.log(
    `${buildings.userData['buildingCount']} buildings, ${roadCount} roads in ${roads.children.length} meshes, ` +
      `${roadLights?.lamps.length} lamps in ${roadLights?.tiles.length} tiles`,
  );
  const hour = Number(query.get('hour') ?? (night ? 20 : 12));
  model.setCityLightingState({ date: new Date(Date.UTC(2025, 2, 4, hour - 8)), altitude: night ? -30 : 60 });

  const views = chooseViews(query, VIEWS);
  const aboveGround = ([x, y, z]: Point): Point => [x, y + terrainPair.terrain.height(x, z), z];
  return {
    object: model.root,
    views: views.map(({ name, position, target }) => ({
      name,
      position: aboveGround(position),
      target: aboveGround(target ?? [0, 0, 0]),
    })),
    shadowReach: 400,
  };
}
