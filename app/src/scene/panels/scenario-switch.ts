/*
 * Switches the scene between its scenarios and keeps the buttons that carry `data-scenario` in
 * step with the choice. The function from `createScenarioSwitch` passes a scenario on to the
 * session, the model, the buttons and the highlight, in that order. A button click instead goes
 * through the scene's selection, and its notice is then chosen by the scenario that the session
 * holds.
 */
import type { ScenarioName, SceneCapabilities } from '../../core/capabilities';
import type { SceneBeforeSelection, SceneContext } from '../start/scene-context';
import { showToast } from './toast';

const CURRENT_ONLY_NOTICE: Record<ScenarioName, string> = { current: '已切換現況', planned: '已切換現況' };
const NOTICES: Partial<Record<SceneCapabilities['scene_builder'], Record<ScenarioName, string>>> = {
  kaohsiung: CURRENT_ONLY_NOTICE,
  taichung: CURRENT_ONLY_NOTICE,
  songshan: { current: '已切換現況 · 未完工建築以基地示意', planned: '已切換建築完工規劃' },
};
const DEFAULT_NOTICE: Record<ScenarioName, string> = {
  current: '已切換現況 · T3 主體為施工示意',
  planned: '已切換第三航廈完工規劃',
};

const scenarioButtons = () => document.querySelectorAll<HTMLElement>('[data-scenario]');

function updateScenarioButtons(scenario: ScenarioName): void {
  for (const button of scenarioButtons()) {
    const isChosen = button.dataset['scenario'] === scenario;
    button.classList.toggle('active', isChosen);
    button.setAttribute('aria-pressed', String(isChosen));
  }
}

type ScenarioOptions = { closeDetail(): void; refreshHighlight(): void };

/** Returns a function that shows the airport in its current state or as it is planned. */
export function createScenarioSwitch(
  { capabilities, session, model, featureIndex }: SceneBeforeSelection,
  { closeDetail, refreshHighlight }: ScenarioOptions,
): (scenario: ScenarioName) => void {
  return (scenario) => {
    // A scenario that the airport does not offer is dropped before anything changes, so session,
    // model and buttons keep agreeing.
    if (!capabilities.scenarios.includes(scenario)) return;
    session.scenario = scenario;
    model.scenario(scenario);
    updateScenarioButtons(scenario);
    refreshHighlight();
    const { selection } = session;
    // A selection of another kind, or an id that the index lacks, counts as not planned and leaves
    // the card open.
    const isPlannedFeature = selection?.kind === 'feature' && featureIndex.get(selection.id)?.status === 'planned';
    if (isPlannedFeature) closeDetail(); // the scenarios show planned buildings in different states
  };
}

export function bindScenarioButtons({ capabilities, session, selection }: SceneContext): void {
  updateScenarioButtons(session.scenario);
  const notices = NOTICES[capabilities.scene_builder] ?? DEFAULT_NOTICE;
  for (const button of scenarioButtons()) {
    button.addEventListener('click', () => {
      selection.setScenario(button.dataset['scenario'] as ScenarioName);
      // Reads the session after the call instead of the button, so a request that left the session
      // unchanged is not announced as a switch.
      showToast(notices[session.scenario]);
    });
  }
}
