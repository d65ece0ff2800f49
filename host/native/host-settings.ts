type HostSettings = {
  /** The host's own strip beside the page. */
  panel: boolean;
  /** Every package of the deployment counts as installed: for pictures and checks, which come with an empty device. */
  autoInstall: boolean;
};

type InjectedSettings = { __hostPanel?: boolean; __hostAutoInstall?: boolean };

/** The server writes its settings before the bridge; the address may leave the strip out with "?host-panel=0". */
export function readHostSettings(page: Window): HostSettings {
  const { __hostPanel: panel = false, __hostAutoInstall: autoInstall = !panel } = page as Window & InjectedSettings;
  return { panel: panel && new URLSearchParams(page.location.search).get('host-panel') !== '0', autoInstall };
}
