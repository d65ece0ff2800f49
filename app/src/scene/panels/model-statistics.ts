import type { ModelParagraphs } from '../contracts/airport';
import type { SceneContext } from '../start/scene-context';
import type { SceneInputs } from '../start/scene-inputs';
import { addBuildingCount } from './count-in-text';

/** Returns the statistics that are known before the model is built. */
export function initialStatistics(inputs: SceneInputs): string {
  const { statistics, bridgeNoun = '座空橋模型', note } = inputs.airportDefinition.modelTexts ?? {};
  if (statistics) return statistics(inputs);
  const { data } = inputs;
  return `${data.features.length} 個設施 · ${data.context.length} 棟周邊白模 · ${data.taxiways.length} 段滑行道 · ${data.bridges.length} ${bridgeNoun}。${note ?? data.meta.note ?? ''}`;
}

type TextChange = {
  /** Whether the part of the model that the change is about has been built. */
  isPartBuilt(context: SceneContext): unknown;
  /** Adds sentences to the texts about the model, or corrects them. Called once. */
  updateTexts(texts: ModelParagraphs, context: SceneContext): void;
};

/** Changes to the page's description of the model, one for each part. Each is applied once its part has been built. */
export const MODEL_TEXT_CHANGES: readonly TextChange[] = [
  {
    isPartBuilt: ({ model }) => model.surroundings || model.city,
    updateTexts: (texts, context) => context.airportDefinition.modelTexts?.describeSurroundings?.(texts, context),
  },
  {
    isPartBuilt: ({ model }) => model.parkingLighting,
    updateTexts: ({ statistics }) => statistics.append(' 停車場及中央聯絡道路照明依既有模型示意，燈位與亮度未實測。'),
  },
  {
    isPartBuilt: ({ model }) => model.airportLighting,
    updateTexts: ({ statistics }) => statistics.append(' 機場夜間照明依既有跑滑道與停機位模型示意，燈位與亮度未實測。'),
  },
  {
    isPartBuilt: ({ contextBuildings }) => contextBuildings,
    updateTexts: ({ statistics }, { contextBuildings }) =>
      addBuildingCount(statistics, contextBuildings!.userData['buildingCount'] ?? 0),
  },
  {
    isPartBuilt: ({ model }) => model.highwayLighting?.lamps.length,
    updateTexts({ statistics }, { model }) {
      const { roadCount, lamps } = model.highwayLighting!;
      statistics.append(` 國道與匝道 ${roadCount} 段來源道路，補入 ${lamps.length} 座示意路燈。`);
    },
  },
];
