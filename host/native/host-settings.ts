type HostSettings = {
  /** Whether the host's panel is shown beside the page. */
  panel: boolean;
  /**
   * Whether pages treat all available map packages as installed. Used for screenshots and automatic checks, which start
   * with an empty device.
   */
  allMapsInstalled: boolean;
};

type InjectedSettings = Window & { __hostPanel?: boolean; __hostAutoInstall?: boolean };

/**
 * Reads the settings that the server writes into each page before the bridge script. "?host-panel=0" in the address
 * hides the panel.
 */
export function readHostSettings(page: Window): HostSettings {
  const injected = page as InjectedSettings;
  const hasPanel = injected.__hostPanel ?? false;
  const allMapsInstalled = injected.__hostAutoInstall ?? !hasPanel;
  const isPanelHidden = new URLSearchParams(page.location.search).get('host-panel') === '0';
  return { panel: hasPanel && !isPanelHidden, allMapsInstalled };
}
