import type { ModelParagraphs } from '../contracts/airport';
import type { SceneContext } from '../start/scene-context';
import type { SceneInputs } from '../start/scene-inputs';
import { countBuildings } from './count-in-text';

/** What the data alone tell. The surroundings are counted when they stand. */
export function firstStatistics(inputs: SceneInputs): string {
  const { statistics, bridgeNoun = '座空橋模型', note } = inputs.traits.modelTexts ?? {};
  if (statistics) return statistics(inputs);
  const { data } = inputs;
  return `${data.features.length} 個設施 · ${data.context.length} 棟周邊白模 · ${data.taxiways.length} 段滑行道 · ${data.bridges.length} ${bridgeNoun}。${note ?? data.meta.note ?? ''}`;
}

type Stage = {
  /** Whether that stands of which the stage tells. */
  stands(context: SceneContext): unknown;
  /** Corrects and extends the texts as they are, once. */
  tell(texts: ModelParagraphs, context: SceneContext): void;
};

/** In the order in which they are told; some parts of a model join long after the first. */
export const STATISTICS_STAGES: readonly Stage[] = [
  {
    stands: ({ model }) => model.surroundings || model.city,
    tell: (texts, context) => context.traits.modelTexts?.describeSurroundings?.(texts, context),
  },
  {
    stands: ({ model }) => model.parkingLighting,
    tell: ({ statistics }) => statistics.append(' 停車場及中央聯絡道路照明依既有模型示意，燈位與亮度未實測。'),
  },
  {
    stands: ({ model }) => model.airportLighting,
    tell: ({ statistics }) => statistics.append(' 機場夜間照明依既有跑滑道與停機位模型示意，燈位與亮度未實測。'),
  },
  {
    stands: ({ contextBuildings }) => contextBuildings,
    tell: ({ statistics }, { contextBuildings }) =>
      countBuildings(statistics, contextBuildings!.userData['buildingCount'] ?? 0),
  },
  {
    stands: ({ model }) => model.highwayLighting?.lamps.length,
    tell({ statistics }, { model }) {
      const { roadCount, lamps } = model.highwayLighting!;
      statistics.append(` 國道與匝道 ${roadCount} 段來源道路，補入 ${lamps.length} 座示意路燈。`);
    },
  },
];
