/*
 * Connects this airport to the shared viewer through one object of hooks. Downloads that can
 * arrive late are started early and handed on as pending promises, while the model and lighting
 * code is imported when its hook runs.
 */
import type { Airport, AirportFiles } from '../../scene/contracts/airport';
import type { AirportSceneData, SceneDataLoader } from '../../scene/contracts/scene-data';
import { addBuildingCount } from '../../scene/panels/count-in-text';
import type { TaoyuanSurroundingsData } from './surroundings/surroundings';

const BUILDINGS = ['T1', 'T2', 'T3', 'T3N', 'T3S', 'TOWER', 'MFB'];

export type TaoyuanInputs = { pendingDownloads: Partial<ReturnType<typeof startLateFiles>> };

export const airport: Airport<TaoyuanInputs> = {
  // The promises sit inside an object, so awaiting `loadInputs` does not wait for the downloads
  // themselves.
  loadInputs: async (files) => ({ pendingDownloads: startLateFiles(files) }),
  mergeInputs({ data }) {
    data.context = []; // the buildings around the airport are in a file of their own, which arrives later
  },
  async loadModelBuild({ data }) {
    const { buildTaoyuanInSlices } = await import('./build-taoyuan');
    return buildTaoyuanInSlices(data);
  },
  async addLamps(model, { data }) {
    const { addTaoyuanParkingLighting } = await import('./parking/lighting');
    addTaoyuanParkingLighting(model, data);
  },
  hasLargeSurroundings: true,
  labels: { labelledBuildings: () => BUILDINGS, railStationClass: 'metro-station' },
  modelTexts: {
    note: '第三航廈南廊廳 S 編號為內部模型編號，位置與數量待官方配置校準。',
    describeSurroundings({ statistics, introduction, note }, { model: { surroundings } }) {
      // Without surroundings, the text falls back to an empty string and the building count to 0.
      const { note: text = '' } = (surroundings?.data ?? {}) as { note?: string };
      addBuildingCount(statistics, surroundings?.buildingCount ?? 0);
      note.textContent = text;
      introduction.append(` ${text}`);
    },
  },
};

/**
 * Both downloads start here at once, and neither waits for the other.
 */
function startLateFiles({ load, loadOptional }: AirportFiles) {
  const buildings = load('/api/airport?airport=RCTP&view=context') as Promise<Pick<AirportSceneData, 'context'>>;
  return { contextBuildings: loadOptional(buildings), taoyuanSurroundings: loadOptional(loadSurroundings(load)) };
}

async function loadSurroundings(load: SceneDataLoader) {
  // Code and data load in parallel. If one of the three fails, the whole promise rejects, so a
  // caller does not get data without the code that attaches it.
  const [{ attachTaoyuanSurroundingsAsync }, { taoyuanTerrainPair }, data] = await Promise.all([
    import('./surroundings/surroundings'),
    import('./surroundings/terrain'),
    load('/static/data/taoyuan-surroundings.json') as Promise<TaoyuanSurroundingsData>,
  ]);
  return { attachTaoyuanSurroundingsAsync, taoyuanTerrainPair, data };
}
