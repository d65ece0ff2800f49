type HostSettings = {
  /** Whether the host's panel is shown beside the page. */
  panel: boolean;
  /**
   * Whether pages treat all available map packages as installed. Used for screenshots and automatic checks, which start
   * with an empty device.
   */
  autoInstall: boolean;
};

type InjectedSettings = { __hostPanel?: boolean; __hostAutoInstall?: boolean };

/**
 * Reads the settings that the server writes into each page before the bridge script. "?host-panel=0" in the address
 * hides the panel.
 */
export function readHostSettings(page: Window): HostSettings {
  const { __hostPanel: panel = false, __hostAutoInstall: autoInstall = !panel } = page as Window & InjectedSettings;
  return { panel: panel && new URLSearchParams(page.location.search).get('host-panel') !== '0', autoInstall };
}
