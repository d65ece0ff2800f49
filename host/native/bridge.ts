import { fillHostPage, isHostPage, openHostPage } from '../panel/host-page';
import { readHostSettings } from './host-settings';
import { installNativeShell } from './native-shell';

// Runs before all other scripts of each page. If a page of the app is opened directly in a tab, the tab shows the
// host's page instead: the panel, and beside it a frame with the app's page. In the frame, or if there is no panel,
// this script installs the simulated native bridge in `window`.
const { panel, treatsMapsAsInstalled } = readHostSettings(window);
const isInFrame = window.parent !== window;
if (isHostPage(window)) fillHostPage(window);
else if (panel && !isInFrame) openHostPage(window);
else
  installNativeShell({
    page: window,
    fetcher: window.fetch.bind(window),
    treatsMapsAsInstalled,
    measuresLoad: panel,
  });
