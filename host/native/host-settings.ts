type HostSettings = {
  /** Whether the host's panel is shown beside the page. */
  panel: boolean;
  /** Whether pages treat all available map packages as installed. */
  treatsMapsAsInstalled: boolean;
};

type InjectedSettings = Window & { __hostPanel?: boolean; __hostAutoInstall?: boolean };

/**
 * Reads the settings that the server writes into each page before the bridge script. "?host-panel=0" in the address
 * hides the panel.
 */
export function readHostSettings(page: Window): HostSettings {
  const injected = page as InjectedSettings;
  const hasPanel = injected.__hostPanel ?? false;
  // Without the panel, pages are opened by screenshots and automatic checks. Those do not install any maps before.
  const isAutomated = !hasPanel;
  const treatsMapsAsInstalled = injected.__hostAutoInstall ?? isAutomated;
  const isPanelHidden = new URLSearchParams(page.location.search).get('host-panel') === '0';
  return { panel: hasPanel && !isPanelHidden, treatsMapsAsInstalled };
}
