import { Group, Mesh, MeshStandardMaterial, PerspectiveCamera, PlaneGeometry } from 'three';
import { taoyuanTerrainPair } from '../../app/src/airports/taoyuan/surroundings/terrain';
import type { ContextBuilding } from '../../app/src/scene/blocks/buildings/classes';
import { buildContextBuildingsAsync } from '../../app/src/scene/blocks/buildings/context-buildings';
import { createDistantBlockLod } from '../../app/src/scene/blocks/buildings/distant-blocks';
import { applyBuildingReview } from '../../app/src/scene/blocks/buildings/review';
import type { RenderProfile } from '../../app/src/scene/contracts/render-profile';
import { createSceneLights } from '../../app/src/scene/contracts/scene-lights';
import type { StageScene, StageView } from '../model-picture/page';
import { chooseViews } from '../model-picture/stage-views';

// The mapped buildings around Taoyuan's airport. Needs the files of `npm run data`. Settings of `npm run model`:
// - `--set view=street,town`: only some of the views below
// - `--set at=x,y,z,targetX,targetY,targetZ`: position and target of the camera, scene metres
// - `--night --set hour=3`: lights the windows as at this hour, by default 20
// - `--set far=1`: shows all blocks in their simplified form for large distances
// - `--set facades=0`: leaves out the drawn facades

const VIEWS: Record<string, Omit<StageView, 'name'>> = {
  town: { position: [-1700, 130, 4550], target: [-2150, 0, 5000] },
  street: { position: [-1980, 9, 4780], target: [-2150, 8, 4960] },
  roofs: { position: [-2020, 90, 4850], target: [-2150, 0, 4980] },
  region: { position: [300, 700, 2300], target: [-2000, 0, 5200] },
};

export default async function cityStage({
  night,
  query,
}: {
  night: boolean;
  query: URLSearchParams;
}): Promise<StageScene> {
  const fetchJson = async (path: string) => (await fetch(path)).json();
  const surroundings = await fetchJson('/build/static/data/taoyuan-surroundings.json');
  const facadeTags = await fetchJson('/build/static/data/context-facade-tags-taoyuan.json');
  const { terrain } = taoyuanTerrainPair(surroundings);
  const buildings = applyBuildingReview(surroundings.buildings as ContextBuilding[], facadeTags);

  const root = new Group();
  const ground = new Mesh(new PlaneGeometry(18_000, 14_500), new MeshStandardMaterial({ color: 0x748264 }));
  ground.rotation.x = -Math.PI / 2;
  ground.position.set(0, -0.1, 1250);
  root.add(ground);

  const startedAt = performance.now();
  let maxSliceMs = 0;
  let sliceStartedAt = startedAt;
  const city = await buildContextBuildingsAsync(
    root,
    buildings,
    {
      terrainHeight: terrain.height,
      softEdges: true,
      sparseLighting: true,
      edgeOpacity: () => 1,
      lightingOptions: { range: [12_000, 22_000], strength: 1 },
      facadePilot: { bounds: surroundings.meta.bounds, enabled: query.get('facades') !== '0' },
    },
    {
      async yieldControl() {
        maxSliceMs = Math.max(maxSliceMs, performance.now() - sliceStartedAt);
        await new Promise((done) => setTimeout(done));
        sliceStartedAt = performance.now();
      },
    },
  );
  const { buildingCount, facadePilotStyles, facadePilotWindows } = city.userData;
  console.log(
    `${buildingCount} buildings: ${Math.round(performance.now() - startedAt)} ms, longest step ${maxSliceMs} ms`,
  );
  console.log(JSON.stringify({ facadePilotStyles, facadePilotWindows }));
  const { lights, setCityLightingState } = createSceneLights();
  const hour = Number(query.get('hour') ?? 20);
  if (night) setCityLightingState({ date: new Date(Date.UTC(2025, 2, 4, hour - 8)), altitude: -30 });
  lights.add(city.lighting);
  if (query.get('far')) simplifyAllBlocks(root);

  const views = chooseViews(query, VIEWS);
  return { object: root, views, shadowReach: 400 };
}

/** Switches all blocks to the simplified form for large distances, as if the camera were high above the city. */
function simplifyAllBlocks(root: Group): void {
  const camera = new PerspectiveCamera(60, 1, 1, 100_000);
  camera.position.set(0, 30_000, 0);
  camera.lookAt(0, 0, 0);
  camera.updateMatrixWorld();
  const usualProfile = {} as RenderProfile;
  const { stats, update } = createDistantBlockLod({ root, camera, profile: () => usualProfile });
  const areAllSimplified = () => stats.active === stats.registered;
  for (let timeMs = 0; !areAllSimplified(); timeMs += 1000) update(timeMs);
  console.log(JSON.stringify(stats));
}
