import type { SceneContext } from '../start/scene-context';
import type { SceneInputs } from '../start/scene-inputs';
import { firstStatistics, type ModelTexts, STATISTICS_STAGES } from './model-statistics';
import { sceneSourceLinks, sourceLinksMarkup } from './source-links';

const SONGSHAN_NOTE = [
  '水域依實際河岸繪製，保留島嶼與陸地。',
  '臺北場景以官方列車進站資料呈現五條捷運路線，每 30 秒更新，不提供車次、倒數與連續位置；站間行車時間採 2026 年 7 月 9 日的官方資料，沒有時間資料的延伸路段不作推估。',
  '機場捷運 A1 站採官方列車區間資訊。地圖只標示轉乘站與松山機場站。',
  '軌道間距、樓層與臺北車站外觀為重建估計；雙星工程模型依市府 2026 年公開進度，非即時高度。',
  '航班時刻主要來自交通部 TDX，航機位置來自 ADS-B；登機門依來源顯示，不作推測。',
].join('');

const dialogOf = () => document.getElementById('sources-dialog') as HTMLDialogElement;
const textsOf = (dialog: HTMLElement): ModelTexts => ({
  statistics: dialog.querySelector<HTMLElement>('#model-stats')!,
  introduction: dialog.querySelector<HTMLElement>('p')!,
  note: dialog.querySelector<HTMLElement>('.model-note')!,
});

/** Once the data are there: the sources, the first figures and the texts that only the data know. */
export function describeSceneInputs(inputs: SceneInputs): void {
  const { data, metroData, songshan, arriving } = inputs;
  const { statistics, introduction } = textsOf(dialogOf());
  statistics.textContent = firstStatistics(inputs);
  if (songshan) {
    introduction.textContent = `${data.meta.note ?? ''} ${data.city_context_note ?? ''}${SONGSHAN_NOTE}`;
    const footnote = document.querySelector('#metro-panel .metro-footnote');
    if (footnote && metroData.meta?.note) footnote.textContent = metroData.meta.note;
  }
  void arriving.taoyuanSurroundings?.then((surroundings) => {
    const list = document.getElementById('source-links');
    const links = sceneSourceLinks(inputs, surroundings, document.body.dataset['flightProvider']);
    if (list) list.innerHTML = sourceLinksMarkup(links);
  });
}

export type SourcesDialog = {
  /** Writes the figures and notes again, after something joined the model. */
  refresh(): void;
};

export function bindSourcesDialog(context: SceneContext): SourcesDialog {
  const dialog = dialogOf();
  const texts = textsOf(dialog);
  let untold = STATISTICS_STAGES;

  function refresh(): void {
    const due = untold.filter(({ stands }) => stands(context));
    untold = untold.filter((stage) => !due.includes(stage));
    for (const { tell } of due) tell(texts, context);
  }

  document.getElementById('open-sources')?.addEventListener('click', () => dialog.showModal());
  document.getElementById('close-sources')?.addEventListener('click', () => dialog.close());
  dialog.addEventListener('click', ({ target, clientX: x, clientY: y }) => {
    const { left, top, right, bottom } = dialog.getBoundingClientRect();
    const isInside = x >= left && x <= right && y >= top && y <= bottom;
    if (target === dialog && !isInside) dialog.close();
  });
  refresh();
  return { refresh };
}
