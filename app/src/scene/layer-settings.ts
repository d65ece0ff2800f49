// Not built yet: which layers and labels are shown. Everything is, and nothing is kept.
import type { AirportCode, ScenarioName } from './capabilities';

/** Label category to shown; a missing one counts as shown. */
export type LabelState = Record<string, boolean>;

export function bindLayerSettings(_options: {
  airport: AirportCode;
  scenario: ScenarioName;
  scenarios: readonly ScenarioName[];
  onScenario(scenario: ScenarioName): void;
  onLabels(anyShown: boolean): void;
  onLighting(on: boolean): void;
  onStorageError(): void;
}): LabelState {
  return {};
}
