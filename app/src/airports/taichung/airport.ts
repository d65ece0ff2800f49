import { escapeHtml } from '../../core/text';
import type { Airport } from '../../scene/contracts/airport';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import type { TransportGuideData } from '../../transit/buses/taichung-guide';
import { taichungContextFramePoints } from './context-frame';
import type { TaichungSurroundingsData } from './surroundings/data';

/** Terminals first, then places, then the rest. */
const LABEL_RANKS: Partial<Record<string, number>> = { terminal: 0, place: 1, facility: 2, tower: 2 };
const rankOf = ({ kind }: SceneFeature) => LABEL_RANKS[kind] ?? Number.POSITIVE_INFINITY;

export type TaichungInputs = {
  taichung: Awaited<ReturnType<typeof loadModules>> & {
    guide: TransportGuideData | undefined;
    surroundings: TaichungSurroundingsData | undefined;
  };
};

export const airport: Airport<TaichungInputs> = {
  async load({ load, optional }) {
    const [modules, guide, surroundings] = await Promise.all([
      loadModules(),
      optional(load('/static/airports/RCMQ/transport-guide.json') as Promise<TransportGuideData>),
      optional(load('/static/airports/RCMQ/surroundings.json.gz') as Promise<TaichungSurroundingsData>),
    ]);
    return { taichung: { ...modules, guide, surroundings } };
  },
  join({ data, busStops, taichung: { guide, taichungPlaces } }) {
    if (!guide) return;
    const stops = new Set(busStops.map(({ id }) => id));
    data.features.push(...taichungPlaces(data, guide).filter(({ id }) => !stops.has(id)));
  },
  async openBuild({ data, taichung: { buildTaichungSteps, surroundings } }) {
    return buildTaichungSteps(data, surroundings && { surroundings });
  },
  viewsLimitNearness: true,
  framingPoints: ({ taichung: { surroundings } }) => (surroundings ? taichungContextFramePoints(surroundings) : []),
  labels: {
    buildings(features) {
      const labelled = features.filter(
        (feature) => feature.label_visible !== false && Number.isFinite(rankOf(feature)),
      );
      return labelled.sort((a, b) => rankOf(a) - rankOf(b)).map(({ id }) => id);
    },
    facilitiesWithinM: 900, // thirty hangars
    areCentred: true,
    labelOf: (feature) => ({ markup: escapeHtml(labelText(feature)) }),
    railStationClass: 'metro-station',
  },
};

function labelText({ id, kind, name, ref, label_name }: SceneFeature): string | undefined {
  if (kind === 'terminal') return id === 'RCMQ-DOM' ? '國內線航廈' : '國際線航廈';
  return kind === 'place' ? (label_name ?? name) : ref;
}

async function loadModules() {
  const [{ buildTaichungSteps }, { taichungPlaces }, { bindTransportGuide }] = await Promise.all([
    import('./build-taichung'),
    import('./places'),
    import('../../transit/buses/taichung-guide'),
  ]);
  return { buildTaichungSteps, taichungPlaces, bindTransportGuide };
}
