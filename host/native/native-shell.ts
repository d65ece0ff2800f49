/*
 * Builds the simulated native services for one page and joins them in a bridge that the page calls
 * like the one on phones. The services share one device state, one set of dialogs, one file store
 * and one location source, so plugins that use the same one see the same state. They are created
 * in order of dependence, then passed to the bridge as plugins. Network simulation and panel
 * commands are connected afterwards, and the bridge is put on the page at the end. Code that looks
 * for window.Capacitor while loading must therefore run after the installation.
 */
import { createAppService } from './app';
import { createAppHaptics } from './app-haptics';
import { createAppLaunch } from './app-launch';
import { createNativeBridge } from './capacitor-bridge';
import { createDevice } from './device';
import { createDeviceLoad } from './device-load';
import { createDialogPlugin } from './dialog-plugin';
import { createDialogs } from './dialogs';
import { createHostClient } from './host-client';
import { createHttpBridge } from './http-bridge';
import { createFlightJourneys } from './journeys/flight-journeys';
import { createAppHeading } from './location/app-heading';
import { createAppLocation, createLocationPermission } from './location/app-location';
import { createAppPlaces } from './location/app-places';
import { createGuidanceReplay } from './location/guidance-replay';
import { createLocationSource } from './location/source';
import { createMembersPlugin } from './member/members';
import { createMemberScreens } from './member/screens';
import { followDeviceNetwork } from './network';
import { createBrandAssets } from './packages/brand-assets';
import { createDeviceFiles } from './packages/device-files';
import { createMapPackages } from './packages/map-packages';
import { listenForPanelCommands } from './panel-commands';
import { createShare } from './share';
import { createAirportMusic } from './sound/airport-music';
import { createPovAudio } from './sound/pov-audio';
import { openStorage } from './storage';
import { createSystemBars } from './system-bars';
import { createNativeTransportMap } from './transport/transport-map';

type NativeShellOptions = {
  page: Window;
  fetcher: typeof fetch;
  /** Whether pages treat all available map packages as installed. */
  treatsMapsAsInstalled: boolean;
  /**
   * Whether to measure the device's load. Off for screenshots and automatic checks, which need the same load level on
   * every computer.
   */
  measuresLoad?: boolean;
};

/** Adds to a page what the native app adds on phones: the bridge, and all plugins that the pages call. */
export function installNativeShell({
  page,
  fetcher,
  treatsMapsAsInstalled,
  measuresLoad = false,
}: NativeShellOptions): void {
  // Storage is passed as a function because reading page.localStorage can itself throw when the
  // browser blocks it. The failure then happens inside openStorage, where it can be handled, and
  // the installation goes on.
  const storage = openStorage(() => page.localStorage);
  const session = openStorage(() => page.sessionStorage);
  const device = createDevice({ storage, events: page });
  const files = createDeviceFiles();
  const dialogs = createDialogs(page.document);
  const host = createHostClient(fetcher);
  const guidanceReplay = createGuidanceReplay({ host, storage: session });
  const source = createLocationSource({ page, device, storage, guidanceReplay });
  const app = createAppService({ page, device, fetcher, isDialogOpen: dialogs.isOpen });
  const journeys = createFlightJourneys({ page, host, device, dialogs, source, fetcher });
  const screens = createMemberScreens({ host, dialogs, storage, onClose: app.reportState });

  let config: Promise<{ apiBaseUrl: string }> | undefined;
  /** Returns the address of the API server for which the app is configured. Loads the configuration only once. */
  async function apiBaseUrl(): Promise<string> {
    // Keeps the promise and not its result, so calls that arrive during the loading share one
    // request.
    config ??= fetcher('/app-config.json').then((response) => response.json());
    try {
      return (await config).apiBaseUrl;
    } catch (error) {
      config = undefined; // so that the next call tries again
      throw error;
    }
  }

  const bridge = createNativeBridge(
    [
      app.plugin,
      journeys.plugin,
      createAppHaptics(device),
      createAppHeading({ page, device, source }),
      createAppLaunch(session),
      createAppLocation({ device, source }),
      createAppPlaces({ host, device, dialogs }),
      createAirportMusic({ page, device, apiBaseUrl }),
      createBrandAssets({ caches: page.caches, fetcher, device, files }),
      createDeviceLoad({ page, device, measuresLoad }),
      createDialogPlugin(dialogs),
      createHttpBridge({ fetcher, device, apiBaseUrl }),
      createLocationPermission({ device, dialogs }),
      createMapPackages({ page, host, device, dialogs, files, storage, apiBaseUrl, treatsMapsAsInstalled }),
      createMembersPlugin({ host, screens }),
      createPovAudio({ page, device, apiBaseUrl }),
      createShare({ page, dialogs, files, fetcher, apiBaseUrl }),
      createSystemBars(device),
      createNativeTransportMap({ page, fetcher, isAndroid: device.state.platform === 'android' }),
    ],
    files.toPageUrl,
  );

  // From here on, navigator.onLine is false while the device is offline, and the page receives an
  // online or offline event when a device change alters that value.
  followDeviceNetwork(page, device);
  listenForPanelCommands(page, {
    // An open dialog takes the back command first; the app receives it only if closeTopmost
    // returns a false value.
    back: () => dialogs.closeTopmost() || app.pressBack(),
    journey: () => void journeys.openLatestNotification(),
  });
  // The platform name is read once, as is isAndroid above. A later change of the platform in the
  // device state does not reach them until the shell is installed again.
  Object.assign(page, {
    CapacitorCustomPlatform: { name: device.state.platform, plugins: {} },
    Capacitor: bridge,
  });
}
