import type { ModelParagraphs } from '../contracts/airport';
import type { SceneContext } from '../start/scene-context';
import type { SceneInputs } from '../start/scene-inputs';
import { closeOnBackdropClick } from './backdrop';
import { initialStatistics, MODEL_TEXT_CHANGES } from './model-statistics';
import { sceneSourceLinks, sourceLinksMarkup } from './source-links';

const getDialog = () => document.getElementById('sources-dialog') as HTMLDialogElement;
const findModelTexts = (dialog: HTMLElement): ModelParagraphs => ({
  statistics: dialog.querySelector<HTMLElement>('#model-stats')!,
  introduction: dialog.querySelector<HTMLElement>('p')!,
  note: dialog.querySelector<HTMLElement>('.model-note')!,
});

/**
 * Fills the dialog about the model and its sources for the first time, before the model is built: with the sources,
 * what is already known about the model's size, and the airport's own introduction.
 */
export function fillSourcesDialog(inputs: SceneInputs): void {
  const { airportDefinition, pendingDownloads } = inputs;
  const { statistics, introduction } = findModelTexts(getDialog());
  statistics.textContent = initialStatistics(inputs);
  const ownIntroduction = airportDefinition.modelTexts?.introduction?.(inputs);
  if (ownIntroduction) introduction.textContent = ownIntroduction;
  // Taoyuan's surroundings are loaded later, and have sources of their own.
  void Promise.resolve(pendingDownloads.taoyuanSurroundings).then((surroundings) => {
    const list = document.getElementById('source-links');
    const links = sceneSourceLinks(inputs, surroundings, document.body.dataset['flightProvider']);
    if (list) list.innerHTML = sourceLinksMarkup(links);
  });
}

export type SourcesDialog = {
  /** Updates the statistics and notes after a part was added to the model. */
  refresh(): void;
};

export function bindSourcesDialog(context: SceneContext): SourcesDialog {
  const dialog = getDialog();
  const texts = findModelTexts(dialog);
  let pendingChanges = MODEL_TEXT_CHANGES;

  function describeBuiltParts(): void {
    const readyChanges = pendingChanges.filter(({ isPartBuilt }) => isPartBuilt(context));
    pendingChanges = pendingChanges.filter((change) => !readyChanges.includes(change));
    for (const { updateTexts } of readyChanges) updateTexts(texts, context);
  }

  document.getElementById('open-sources')?.addEventListener('click', () => dialog.showModal());
  document.getElementById('close-sources')?.addEventListener('click', () => dialog.close());
  closeOnBackdropClick(dialog);
  describeBuiltParts();
  return { refresh: describeBuiltParts };
}
