import { bindAirportMusicPanel } from '../audio/music-panel';
import { loadAppConfig, rendererContractFor } from '../runtime/app-config';
import { bindAirportBackLink, installBackNavigation } from '../runtime/back-navigation';
import { signalLaunchFinished, watchLaunchContext } from '../runtime/launch';
import { waitForLoadingArt } from '../runtime/loading-overlay';
import { markLoadingStatuses } from '../runtime/loading-placeholder';
import { MapPackages } from '../runtime/map-packages';
import { returnToHome } from '../runtime/navigation-memory';
import { bindTouchBlur, patchDialogFocus } from '../runtime/page-utilities';
import { bindPageZoom } from '../runtime/page-zoom';
import { startMemberPreferenceSync } from '../runtime/preference-sync';
import { installSceneRuntime } from '../runtime/scene-runtime';
import { installSelectSheets } from '../runtime/select-sheets';
import { bindSettingsStorageStatus } from '../runtime/settings-storage-status';
import { syncSystemBars } from '../runtime/system-bars';
import { bindJourneyButtons, forwardRunwayFocus } from './handoffs';
import { bindLoadingBackground } from './loading-screen';
import { bootAirportPage, reloadWhenRestored } from './page-bootstrap';
import { placeSettingsButton, wrapDetailShell } from './page-shell';
import { layoutToolPanels } from './tool-panels';

patchDialogFocus();
bindTouchBlur();
bindPageZoom();
bindAirportBackLink();
bindLoadingBackground(document.getElementById('loading'));
reloadWhenRestored();
watchLaunchContext();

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
      // The scene's modules come beside the vehicle package, which takes longest; the scene itself starts later.
      import('./start-airport-scene').catch((cause) => console.warn('The scene was not loaded in advance', cause));
      return installSceneRuntime(airport, config);
    },
    bindPageControls(airport, config) {
      placeSettingsButton();
      bindSettingsStorageStatus();
      bindAirportMusicPanel({ airport, config }); // its button stands before the settings button
      layoutToolPanels();
      bindJourneyButtons();
      forwardRunwayFocus();
    },
    rendererContractFor,
    installSelectSheets,
    startMemberPreferenceSync,
    loadEntrySound: () => import('../audio/entry-sounds'),
    loadScene: () => import('./start'),
    signalLaunchFinished,
  },
});
