/*
 * Starts the airport page. Helpers for the whole page are installed first, one after the other,
 * and `bootAirportPage` then receives the remaining work as named steps that it can call when
 * their turn comes. The scene and the entry sounds are reached through dynamic imports, so their
 * modules need not be loaded before this code can run.
 */
import { preloadPageAmbience } from '../audio/ambience/preload';
import { bindAirportMusicPanel } from '../audio/music/panel';
import { loadAppConfig, rendererContractFor } from '../runtime/app-config';
import { startMemberPreferenceSync } from '../runtime/member/preference-sync';
import { bindAirportBackLink, installBackNavigation } from '../runtime/native/back-navigation';
import { signalLaunchFinished, watchWhetherPageIsCovered } from '../runtime/native/launch';
import { syncSystemBars } from '../runtime/native/system-bars';
import { MapPackages } from '../runtime/packages/map-packages';
import { bindJourneyButtons, forwardRunwayFocus } from '../runtime/page/handoffs';
import { waitForLoadingArt } from '../runtime/page/loading-overlay';
import { markLoadingStatuses } from '../runtime/page/loading-placeholder';
import { reloadWhenRestored, returnToHome } from '../runtime/page/navigation-memory';
import { patchDialogFocus, removeFocusAfterTouch } from '../runtime/page/page-utilities';
import { bindPageZoom } from '../runtime/page/page-zoom';
import { installSceneRuntime } from '../runtime/scene-runtime';
import { bindSettingsStorageStatus } from '../runtime/settings/settings-storage-status';
import { installSelectSheets } from '../runtime/sheets/select-sheets';
import { placeSettingsButton, wrapDetailShell } from './page/page-shell';
import { layoutToolPanels } from './panels/tool-panels';
import { bindLoadingBackground } from './start/loading-screen';
import { bootAirportPage } from './start/page-bootstrap';

// These calls stand before the boot, so that dialogs, zoom, the back link and the loading screen
// do not depend on how far its steps have come.
patchDialogFocus();
removeFocusAfterTouch();
bindPageZoom();
bindAirportBackLink();
bindLoadingBackground(document.getElementById('loading'));
reloadWhenRestored();
watchWhetherPageIsCovered();

void bootAirportPage({
  maps: MapPackages,
  steps: {
    syncSystemBars,
    wrapDetailShell,
    returnToHome,
    waitForLoadingArt,
    installBackNavigation,
    markLoadingStatuses,
    loadAppConfig,
    installSceneRuntime(airport, config) {
      // Starts loading the scene's modules now, in parallel with the vehicle package, which takes longest. The scene
      // itself starts later.
      import('./start/start-airport-scene').catch((cause) =>
        console.warn('The scene was not loaded in advance', cause),
      );
      // The import above is not awaited and its failure is only logged, so it can neither delay
      // this step nor make it fail.
      return installSceneRuntime(airport, config);
    },
    bindPageControls(airport, config) {
      placeSettingsButton();
      bindSettingsStorageStatus();
      // Must run after `placeSettingsButton`, because it inserts its button before the settings button.
      bindAirportMusicPanel({ airport, config });
      preloadPageAmbience();
      layoutToolPanels();
      bindJourneyButtons();
      forwardRunwayFocus();
    },
    rendererContractFor,
    installSelectSheets,
    startMemberPreferenceSync,
    // Nothing is fetched until this function is called. Once a module has loaded, further calls
    // give the same instance.
    loadEntrySound: () => import('../audio/entry-sounds'),
    loadScene: () => import('./start/start'),
    signalLaunchFinished,
  },
});
