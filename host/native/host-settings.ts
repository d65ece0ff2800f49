type HostSettings = {
  /** Whether the host's panel is shown beside the page. */
  panel: boolean;
  /** Whether pages treat all available map packages as installed. */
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
  // screenshots and automatic checks have no panel, and start with an empty device, on which they cannot install maps
  const allMapsInstalled = injected.__hostAutoInstall ?? !hasPanel;
  const isPanelHidden = new URLSearchParams(page.location.search).get('host-panel') === '0';
  return { panel: hasPanel && !isPanelHidden, allMapsInstalled };
}
