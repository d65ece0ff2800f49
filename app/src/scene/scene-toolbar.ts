// Not built yet: the buttons of the tool bar and of the layer panel, except those of the scenarios.
import { bindScenarioButtons } from './scenario-switch';
import type { SceneContext } from './scene-context';

/** Panels, layers, scenarios, full screen, flight list, model export and clock. */
export function bindSceneToolbar(context: SceneContext): void {
  bindScenarioButtons(context);
}

/** The switch for the airport's wall, in the weather panel. */
export function addPerimeterWallSwitch(_context: SceneContext): void {}
