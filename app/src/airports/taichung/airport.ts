/*
 * Connects Taichung to the general airport viewer: it loads the inputs, merges places into the
 * scene data, starts the model build and supplies labels and panel texts. The modules are
 * required, while the transport guide and the surroundings may be missing, and the later steps
 * allow for that. What `loadInputs` returns under `taichung` is handed to the other hooks.
 */
import { escapeHtml } from '../../core/text';
import type { Airport } from '../../scene/contracts/airport';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import { addBuildingCount, replaceCount } from '../../scene/panels/count-in-text';
import type { TransportGuideData } from '../../transit/buses/taichung-guide';
import { taichungContextFramePoints } from './context-frame';
import type { TaichungSurroundingsData } from './surroundings/data';

/** Where labels are crowded, those with the lowest rank stay. Features of other kinds have no label. */
const LABEL_RANKS: Partial<Record<string, number>> = { terminal: 0, place: 1, facility: 2, tower: 2 };
/**
 * Infinity marks a kind without a label, and the filter for labelled features tests for it.
 */
const labelRank = ({ kind }: SceneFeature) => LABEL_RANKS[kind] ?? Number.POSITIVE_INFINITY;

export type TaichungInputs = {
  /**
   * Derived from the loader, so a module added there appears here by itself.
   */
  taichung: Awaited<ReturnType<typeof loadModules>> & {
    guide: TransportGuideData | undefined;
    surroundings: TaichungSurroundingsData | undefined;
  };
};

export const airport: Airport<TaichungInputs> = {
  async loadInputs({ load, loadOptional }) {
    // The three loads run side by side. A failure in `loadModules` rejects the whole call.
    const [modules, guide, surroundings] = await Promise.all([
      loadModules(),
      loadOptional(load('/static/airports/RCMQ/transport-guide.json') as Promise<TransportGuideData>),
      loadOptional(load('/static/airports/RCMQ/surroundings.json.gz') as Promise<TaichungSurroundingsData>),
    ]);
    return { taichung: { ...modules, guide, surroundings } };
  },
  mergeInputs({ data, busStops, taichung: { guide, taichungPlaces } }) {
    if (!guide) return;
    const stops = new Set(busStops.map(({ id }) => id));
    // Extends the shared list in place, leaving out places whose id already belongs to a bus stop,
    // which would otherwise appear twice.
    data.features.push(...taichungPlaces(data, guide).filter(({ id }) => !stops.has(id)));
  },
  async loadModelBuild({ data, taichung: { buildTaichungInSlices, surroundings } }) {
    // Passes undefined instead of an options object if there are no surroundings.
    return buildTaichungInSlices(data, surroundings && { surroundings });
  },
  viewsSetMinDistance: true,
  framingPoints: ({ taichung: { surroundings } }) => (surroundings ? taichungContextFramePoints() : []),
  labels: {
    labelledBuildings(features) {
      // A missing `label_visible` counts as visible. Filtering makes a new array, so the sort
      // below leaves the order of the scene's features alone.
      const labelled = features.filter(
        (feature) => feature.label_visible !== false && Number.isFinite(labelRank(feature)),
      );
      // The sort is stable: features of equal rank keep their order in the data.
      return labelled.sort((a, b) => labelRank(a) - labelRank(b)).map(({ id }) => id);
    },
    maxFacilityDistanceM: 900, // farther away, the labels of the thirty hangars would overlap
    hasCrowdedLabels: true,
    // The label is inserted as markup, so names from the data must be escaped.
    customLabel: (feature) => ({ markup: escapeHtml(labelText(feature)) }),
    railStationClass: 'metro-station',
  },
  modelTexts: {
    describeSurroundings({ statistics, note }, { data, busStops, model, taichung }) {
      const { buildingCount = 0, roadCount = 0 } = model.surroundings!;
      // Bus stops are subtracted so that they do not count as facilities.
      replaceCount(statistics, '個設施', () => data.features.length - busStops.length);
      addBuildingCount(statistics, buildingCount, '棟周邊建物');
      replaceCount(statistics, '座空橋模型', () => model.passengerBridges?.count ?? 0);
      const taxiways = taichung.surroundings?.taxiways?.length ?? 0;
      // Adds the taxiways of the surroundings to the number already in the text and changes the
      // wording after it.
      replaceCount(statistics, '段滑行道', (known) => known + taxiways, '段來源滑行道（僅外觀）');
      statistics.append(` 周邊 ${roadCount} 段道路。`);
      note.textContent = '周邊環境依公開圖資重建。建物外觀、道路高差、塔台及燈光配置為模型估計；跑道燈種參照 AIP。';
    },
  },
};

function labelText({ id, kind, name, ref, label_name }: SceneFeature): string | undefined {
  if (kind === 'terminal') return id === 'RCMQ-DOM' ? '國內線航廈' : '國際線航廈';
  // Places prefer their short label over the name; other kinds show `ref`, which for the tower is
  // "塔台".
  return kind === 'place' ? (label_name ?? name) : ref;
}

async function loadModules() {
  // Dynamic imports defer these modules until the airport's inputs are loaded.
  const [{ buildTaichungInSlices }, { taichungPlaces }, { bindTransportGuide }] = await Promise.all([
    import('./build-taichung'),
    import('./places'),
    import('../../transit/buses/taichung-guide'),
  ]);
  return { buildTaichungInSlices, taichungPlaces, bindTransportGuide };
}
