import type { AirportCode, ScenarioName } from '../../core/capabilities';
import { bindTabList } from '../../runtime/page/tab-list';

/** For each category of labels, whether they are visible. Labels of a missing category are visible. */
export type LabelState = Record<string, boolean>;

export type LayerSettingsOptions = {
  airport?: AirportCode;
  storage?: () => Storage;
  /** The initial scenario, if none is stored. */
  scenario?: ScenarioName;
  scenarios?: readonly ScenarioName[];
  onScenario(scenario: ScenarioName): void;
  onLabels(anyShown: boolean): void;
  onLighting(on: boolean): void;
  onStorageError(): void;
};

const VERSION = 1;

/** The settings that the device stores for one airport. */
export type SceneLayerSettings = {
  version: typeof VERSION;
  /** For each switch, whether its objects are visible. */
  objects: Record<string, boolean>;
  labels: LabelState;
  tab: string;
  scenario: ScenarioName;
};
type StoredSettings = Partial<Record<keyof SceneLayerSettings, unknown>>;

const LIGHTING = 'lighting-visible';
/** Ids of those switches whose layers are not part of the scene model. They are also keys in the stored settings. */
const OTHER_LAYER_SWITCHES = [
  'parking-inferred-toggle',
  'metro-visible',
  'apm-visible',
  'national-rail-visible',
  LIGHTING,
];

/**
 * Binds the layer panel and restores the airport's stored settings. The switches' `change` events update the scene.
 * Returns for each category whether its labels are visible. This object is updated in place, because the label layout
 * reads it in every frame.
 */
export function bindLayerSettings({
  airport = (document.body.dataset['airport'] as AirportCode) || 'RCTP',
  storage = () => localStorage,
  scenario = 'planned',
  scenarios = ['current', 'planned'],
  onScenario,
  onLabels,
  onLighting,
  onStorageError,
}: LayerSettingsOptions): LabelState {
  const key = `airport-scene-layers-v1:${airport}`;
  const layerSwitches = collectLayerSwitches();
  const labelSwitches = collectSwitches('labelCategory', '[data-label-category]');
  const allLabelsSwitch = document.getElementById('labels-toggle') as HTMLInputElement | null;
  const tabs = [...document.querySelectorAll<HTMLElement>('[data-layer-tab]')];
  const labels: LabelState = {};
  let currentTab = tabs[0];
  let isErrorReported = false;

  function reportStorageError(cause: unknown): void {
    console.warn('Could not store the layer settings', cause);
    if (!isErrorReported) onStorageError();
    isErrorReported = true;
  }

  function readSettings(): StoredSettings {
    let text: string | null = null;
    try {
      text = storage().getItem(key);
    } catch (cause) {
      reportStorageError(cause);
    }
    return parseSettings(text);
  }

  function saveSettings(): void {
    const visibility = [...layerSwitches].map(([name, { checked }]) => [name, checked]);
    const settings: SceneLayerSettings = {
      version: VERSION,
      objects: Object.fromEntries(visibility),
      labels,
      tab: currentTab?.dataset['layerTab'] ?? '',
      scenario,
    };
    try {
      storage().setItem(key, JSON.stringify(settings));
      isErrorReported = false;
    } catch (cause) {
      reportStorageError(cause);
    }
  }

  function applyLabelSwitches(): void {
    for (const [category, { checked }] of labelSwitches) labels[category] = checked;
    const visibleCount = [...labelSwitches.values()].filter(({ checked }) => checked).length;
    if (allLabelsSwitch) {
      allLabelsSwitch.checked = visibleCount === labelSwitches.size;
      allLabelsSwitch.indeterminate = visibleCount > 0 && visibleCount < labelSwitches.size;
    }
    onLabels(visibleCount > 0);
  }

  const stored = readSettings();
  const restoredSwitches = restoreSwitches(layerSwitches, stored.objects);
  restoreSwitches(labelSwitches, stored.labels);
  applyLabelSwitches();

  for (const control of labelSwitches.values())
    control.addEventListener('change', () => {
      applyLabelSwitches();
      saveSettings();
    });
  allLabelsSwitch?.addEventListener('change', () => {
    for (const control of labelSwitches.values()) control.checked = allLabelsSwitch.checked;
    applyLabelSwitches();
    saveSettings();
  });

  const updateTabAttributes = bindTabList(tabs, (chosen) => {
    selectTab(chosen);
    saveSettings();
  });
  function selectTab(opened: HTMLElement): void {
    currentTab = opened;
    for (const tab of tabs) tab.classList.toggle('active', tab === opened);
    updateTabAttributes(opened);
  }

  const lightingSwitch = layerSwitches.get(LIGHTING);
  lightingSwitch?.addEventListener('change', () => onLighting(lightingSwitch.checked));
  // Sent before `saveSettings` listens, so that nothing is stored until the user changes a setting.
  for (const control of new Set([...restoredSwitches, ...(lightingSwitch ? [lightingSwitch] : [])]))
    control.dispatchEvent(new Event('change', { bubbles: true }));
  for (const control of layerSwitches.values()) control.addEventListener('change', saveSettings);

  const isAvailableScenario = (name: unknown): name is ScenarioName => (scenarios as readonly unknown[]).includes(name);
  if (isAvailableScenario(stored.scenario)) {
    scenario = stored.scenario;
    onScenario(scenario);
  }
  for (const button of document.querySelectorAll<HTMLElement>('[data-scenario]'))
    button.addEventListener('click', () => {
      const chosen = button.dataset['scenario'];
      if (!isAvailableScenario(chosen)) return;
      scenario = chosen;
      saveSettings();
    });

  const lastTab = tabs.find(({ dataset }) => dataset['layerTab'] === stored.tab) ?? tabs[0];
  if (lastTab) selectTab(lastTab);
  return labels;
}

type Switches = Map<string, HTMLInputElement>;

function collectSwitches(name: string, selector: string): Switches {
  const found = document.querySelectorAll<HTMLInputElement>(selector);
  return new Map([...found].map((control) => [control.dataset[name]!, control]));
}

function collectLayerSwitches(): Switches {
  const switches = collectSwitches('layer', '[data-layer]');
  for (const id of OTHER_LAYER_SWITCHES) {
    const control = document.getElementById(id) as HTMLInputElement | null;
    if (control) switches.set(id, control);
  }
  return switches;
}

/** Sets the switches to their stored values. Returns those that had one. */
function restoreSwitches(switches: Switches, stored: unknown): HTMLInputElement[] {
  const values = (stored ?? {}) as Record<string, unknown>;
  const restored = [];
  for (const [name, control] of switches) {
    const isVisible = Object.hasOwn(values, name) ? values[name] : undefined;
    if (typeof isVisible !== 'boolean') continue;
    control.checked = isVisible;
    restored.push(control);
  }
  return restored;
}

/** Returns an empty object if the text is invalid or if an incompatible version of the app has stored it. */
function parseSettings(text: string | null): StoredSettings {
  try {
    const settings = JSON.parse(text ?? 'null') as StoredSettings | null;
    return settings?.version === VERSION && !Array.isArray(settings) ? settings : {};
  } catch {
    return {};
  }
}
