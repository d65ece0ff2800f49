/*
 * Connects Songshan to the app: it loads the optional landmark and railway data, merges the
 * railway into the shared inputs, starts the model's build and supplies labels and texts.
 * `mergeInputs` changes the shared data in place, so it has to run before the model is built from
 * them.
 */
import { escapeHtml } from '../../core/text';
import type { Airport, SharedInputs } from '../../scene/contracts/airport';
import type { TaipeiRegionalRail } from '../../transit/taipei-metro/rail-data';
import type { LandmarkSite } from './scene-data';

const AIR_BASE = 'AIRBASE';
const BUILDINGS = [AIR_BASE, 'T1', 'T2', 'TOWER', 'P1', 'P2', 'P3', 'P6', 'CAA'];

const MODEL_NOTE = [
  '水域依實際河岸繪製，保留島嶼與陸地。',
  '臺北場景以官方列車進站資料呈現五條捷運路線，每 30 秒更新，不提供車次、倒數與連續位置；站間行車時間採 2026 年 7 月 9 日的官方資料，沒有時間資料的延伸路段不作推估。',
  '機場捷運 A1 站採官方列車區間資訊。地圖只標示轉乘站與松山機場站。',
  '軌道間距、樓層與臺北車站外觀為重建估計；雙星工程模型依市府 2026 年公開進度，非即時高度。',
  '航班時刻主要來自交通部 TDX，航機位置來自 ADS-B；登機門依來源顯示，不作推測。',
].join('');

export type SongshanInputs = {
  songshan: { landmarkSites: LandmarkSite[] | undefined; rail: TaipeiRegionalRail | undefined };
};

export const airport: Airport<SongshanInputs> = {
  async loadInputs({ load, loadOptional }) {
    // Both files load at the same time, and either result may be undefined; the airport then does
    // without that data.
    const [landmarks, rail] = await Promise.all([
      loadOptional(load('/static/data/taipei-landmark-sites.json') as Promise<{ sites: LandmarkSite[] }>),
      loadOptional(load('/static/data/taipei-rail.json') as Promise<TaipeiRegionalRail>),
    ]);
    return { songshan: { landmarkSites: landmarks?.sites, rail } };
  },
  mergeInputs(inputs) {
    const { rail } = inputs.songshan;
    // Without railway data, the metro stations and the city's buildings stay as they are.
    if (!rail) return;
    addRegionalRail(inputs, rail);
    removeBuildingsOfRailModel(inputs, rail);
  },
  async loadModelBuild({ data, songshan: { landmarkSites } }) {
    // The import on demand keeps the large builder modules from loading before a model is needed.
    const { buildSongshanInSlices } = await import('./build-songshan');
    return buildSongshanInSlices(data, { landmarkSites });
  },
  labels: {
    labelledBuildings: () => BUILDINGS,
    // The name is escaped because the label is inserted as markup. Other buildings get undefined,
    // meaning no custom label.
    customLabel: ({ id, name }) => (id === AIR_BASE ? { markup: escapeHtml(name), heightM: 30 } : undefined),
    railStationClass: 'metro-train',
  },
  modelTexts: {
    statistics: ({ data: { context, taxiways, bridges }, metroData: { stations } }) =>
      `臺北松山機場 · ${context.length} 棟周邊白模 · ${taxiways.length} 段滑行道 · ${bridges.length} 段空橋 · 臺北捷運與機場捷運A1 ${stations.length} 站；建築外觀與軌道高程為示意。`,
    introduction: ({ data: { meta, city_context_note } }) =>
      `${meta.note ?? ''} ${city_context_note ?? ''}${MODEL_NOTE}`,
  },
  fog: { near: [2500, 6000], far: [12_000, 20_000] },
};

function addRegionalRail({ metroData }: SharedInputs, rail: TaipeiRegionalRail): void {
  metroData['regional'] = rail;
  const metroStationIds = new Set(metroData.stations.map(({ id }) => id));
  // A station whose id the metro data already has is skipped, so the existing entry wins.
  const additionalStations = rail.stations.filter(({ id }) => !metroStationIds.has(id));
  metroData.stations.push(...additionalStations);
}

/** Removes from the city's buildings those that the railway's model contains, too. */
function removeBuildingsOfRailModel({ data }: SharedInputs, rail: TaipeiRegionalRail): void {
  // Ids are compared as text, since a set would treat 12 and '12' as different.
  const railBuildingIds = new Set(rail.buildings.map(({ id }) => String(id)));
  data.context = data.context.filter(({ id }) => !railBuildingIds.has(String(id)));
}
