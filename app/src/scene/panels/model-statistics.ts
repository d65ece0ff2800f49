import type { SceneBuilderName } from '../../core/capabilities';
import type { SceneContext } from '../start/scene-context';
import type { SceneInputs } from '../start/scene-inputs';

/** The paragraphs of the sources dialog that tell how much of the scene was modelled, and how well. */
export type ModelTexts = { statistics: HTMLElement; introduction: HTMLElement; note: HTMLElement };

const BUILDER_NOTES: Partial<Record<SceneBuilderName, string>> = {
  taoyuan: '第三航廈南廊廳 S 編號為內部模型編號，位置與數量待官方配置校準。',
  kaohsiung:
    '國內與國際航廈、封閉聯通橋及支撐依照片與公開輪廓重建；尺寸、立面細節及地下深度仍為估計。東側立體停車場為施工示意，非即時施工進度或已完工外觀。實際登機門與停機位配對未確認。',
};

/** What the data alone tell. The surroundings are counted when they stand. */
export function firstStatistics({ data, metroData, capabilities }: SceneInputs): string {
  const { features, context, taxiways, bridges, meta } = data;
  const builder = capabilities.scene_builder;
  if (builder === 'songshan') {
    return `臺北松山機場 · ${context.length} 棟周邊白模 · ${taxiways.length} 段滑行道 · ${bridges.length} 段空橋 · 臺北捷運與機場捷運A1 ${metroData.stations.length} 站；建築外觀與軌道高程為示意。`;
  }
  const bridgeUnit = builder === 'kaohsiung' ? '筆空橋來源路徑' : '座空橋模型';
  const note = BUILDER_NOTES[builder] ?? meta.note ?? '';
  return `${features.length} 個設施 · ${context.length} 棟周邊白模 · ${taxiways.length} 段滑行道 · ${bridges.length} ${bridgeUnit}。${note}`;
}

type Stage = {
  /** Whether that stands of which the stage tells. */
  stands(context: SceneContext): unknown;
  /** Corrects and extends the texts as they are, once. */
  tell(texts: ModelTexts, context: SceneContext): void;
};

/** In the order in which they are told; some parts of a model join long after the first. */
export const STATISTICS_STAGES: readonly Stage[] = [
  {
    stands: ({ airport, model }) => airport === 'RCKH' && (model.surroundings || model.city),
    tell({ statistics, introduction }, { model, kaohsiung }) {
      countBuildings(statistics, (model.surroundings?.buildingCount ?? 0) + (model.city?.buildingCount ?? 0));
      const notes = [kaohsiung?.kaohsiungSurroundingNote, model.city && kaohsiung?.kaohsiungCityNote];
      for (const note of notes) {
        append(statistics, note);
        append(introduction, note);
      }
    },
  },
  {
    stands: ({ airport, model }) => airport === 'RCMQ' && model.surroundings,
    tell({ statistics, note }, { data, busStops, model, taichung }) {
      const { buildingCount = 0, roadCount = 0 } = model.surroundings!;
      recount(statistics, '個設施', () => data.features.length - busStops.length);
      countBuildings(statistics, buildingCount, '棟周邊建物');
      recount(statistics, '座空橋模型', () => model.passengerBridges?.count ?? 0);
      const taxiways = taichung?.surroundings?.taxiways?.length ?? 0;
      recount(statistics, '段滑行道', (known) => known + taxiways, '段來源滑行道（僅外觀）');
      append(statistics, `周邊 ${roadCount} 段道路。`);
      note.textContent = '周邊環境依公開圖資重建。建物外觀、道路高差、塔台及燈光配置為模型估計；跑道燈種參照 AIP。';
    },
  },
  {
    stands: ({ model }) => model.parkingLighting,
    tell: ({ statistics }) => append(statistics, '停車場及中央聯絡道路照明依既有模型示意，燈位與亮度未實測。'),
  },
  {
    stands: ({ model }) => model.airportLighting,
    tell: ({ statistics }) => append(statistics, '機場夜間照明依既有跑滑道與停機位模型示意，燈位與亮度未實測。'),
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
      append(statistics, `國道與匝道 ${roadCount} 段來源道路，補入 ${lamps.length} 座示意路燈。`);
    },
  },
  {
    stands: ({ airport, model }) => airport === 'RCTP' && model.surroundings,
    tell({ statistics, introduction, note }, { model }) {
      countBuildings(statistics, model.surroundings!.buildingCount ?? 0);
      const { note: text = '' } = (model.surroundings!.data ?? {}) as { note?: string };
      note.textContent = text;
      append(introduction, text);
    },
  },
];

function append(paragraph: HTMLElement, sentence: string | undefined): void {
  if (sentence) paragraph.textContent += ` ${sentence}`;
}

const countBuildings = (statistics: HTMLElement, more: number, unit?: string) =>
  recount(statistics, '棟周邊白模', (known) => known + more, unit);

/** Changes the number that stands before a unit. */
function recount(statistics: HTMLElement, unit: string, count: (known: number) => number, newUnit = unit): void {
  statistics.textContent = statistics.textContent.replace(
    new RegExp(`(\\d+) ${unit}`),
    (_, known) => `${count(Number(known))} ${newUnit}`,
  );
}
