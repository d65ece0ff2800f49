// Not built yet: nothing is selected and no detail card opens. Scenarios switch.
import type { Object3D, Vector3 } from 'three';
import type { ScenarioName } from './capabilities';
import type { SceneContext } from './scene-context';

export type SceneSelectionType =
  | 'feature'
  | 'flight'
  | 'metro'
  | 'apm'
  | 'nationalTrain'
  | 'bus-vehicle'
  | 'scheduled-apron'
  | 'observation'
  | 'simulation'
  | 'context-aircraft';
/**
 * Under `exactOptionalPropertyTypes`, `id` may be passed as undefined, while `kind` has to be left
 * out instead.
 */
export type SceneSelection = { type: SceneSelectionType; id?: string | undefined; kind?: string };

export type SelectionOperations = {
  selectFeature(id: string): void;
  focusFeature(id: string): void;
  selectNationalTrain(serviceKey: string): void;
  /** Once a frame: drops a train that no longer runs. */
  syncNationalRailSelection(): void;
  closeDetail(): void;
  closeNationalRailBoard(): void;
  highlightSelection(object: Object3D | undefined): void;
  clearSelectionHighlight(): void;
  /** After a layer was shown or hidden. */
  refreshSelectionHighlight(): void;
  addMapLabel(id: string, markup: string, type: string, position: Vector3, extraClasses?: string): void;
  setScenario(scenario: ScenarioName): void;
};

/**
 * Takes the three objects out of the context once, at creation. Changes inside them are seen
 * later, but an object that is replaced in the context is not.
 */
export function createSelection({ capabilities, model, session }: SceneContext): SelectionOperations {
  return {
    selectFeature() {},
    focusFeature() {},
    selectNationalTrain() {},
    syncNationalRailSelection() {},
    closeDetail() {},
    closeNationalRailBoard() {},
    highlightSelection() {},
    clearSelectionHighlight() {},
    refreshSelectionHighlight() {},
    addMapLabel() {},
    setScenario(scenario) {
      // A scenario that the capabilities do not list leaves both the session and the model as they
      // were.
      if (!capabilities.scenarios.includes(scenario)) return;
      // Set before the model is told, so whatever runs during `model.scenario` already reads the
      // new name from the session.
      session.scenario = scenario;
      model.scenario(scenario);
    },
  };
}
