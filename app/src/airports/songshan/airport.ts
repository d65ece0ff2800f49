import { escapeHtml } from '../../core/text';
import type { Airport, SharedInputs } from '../../scene/contracts/airport';
import type { TaipeiRegionalRail } from '../../transit/taipei-metro/rail-data';
import type { LandmarkSite } from './scene-data';

const AIR_BASE = 'AIRBASE';
const BUILDINGS = [AIR_BASE, 'T1', 'T2', 'TOWER', 'P1', 'P2', 'P3', 'P6', 'CAA'];

export type SongshanInputs = {
  songshan: { landmarkSites: LandmarkSite[] | undefined; rail: TaipeiRegionalRail | undefined };
};

export const airport: Airport<SongshanInputs> = {
  async load({ load, optional }) {
    const [landmarks, rail] = await Promise.all([
      optional(load('/static/data/taipei-landmark-sites.json') as Promise<{ sites: LandmarkSite[] }>),
      optional(load('/static/data/taipei-rail.json') as Promise<TaipeiRegionalRail>),
    ]);
    return { songshan: { landmarkSites: landmarks?.sites, rail } };
  },
  join(inputs) {
    if (inputs.songshan.rail) joinTaipeiRail(inputs, inputs.songshan.rail);
  },
  async openBuild({ data, songshan: { landmarkSites } }) {
    const { buildSongshanSteps } = await import('./build-songshan');
    return buildSongshanSteps(data, { landmarkSites });
  },
  labels: {
    buildings: () => BUILDINGS,
    labelOf: ({ id, name }) => (id === AIR_BASE ? { markup: escapeHtml(name), heightM: 30 } : undefined),
    railStationClass: 'metro-train',
  },
  fog: { near: [2500, 6000], far: [12_000, 20_000] },
};

function joinTaipeiRail({ data, metroData }: SharedInputs, rail: TaipeiRegionalRail): void {
  const known = new Set(metroData.stations.map(({ id }) => id));
  metroData['regional'] = rail;
  metroData.stations.push(...rail.stations.filter(({ id }) => !known.has(id)));
  const built = new Set(rail.buildings.map(({ id }) => String(id)));
  data.context = data.context.filter(({ id }) => !built.has(String(id)));
}
