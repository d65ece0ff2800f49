// Not built yet: the list of data sources, and what the model is made of.
import type { SceneContext } from './scene-context';
import type { SceneInputs } from './scene-inputs';

/** Once the data are there: the sources, the first figures and the texts that differ between airports. */
export function describeSceneInputs(_inputs: SceneInputs): void {}

export type SourcesDialog = {
  /** Writes the figures and notes again, after something joined the model. */
  refresh(): void;
};

export function bindSourcesDialog(_context: SceneContext): SourcesDialog {
  return { refresh() {} };
}
