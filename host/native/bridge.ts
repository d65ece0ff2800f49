import { fillHostPage, isHostPage, openHostPage } from '../panel/host-page';
import { readHostSettings } from './host-settings';
import { installNativeShell } from './native-shell';

// Runs before all other scripts of each page. If the user opens a page of the app in a tab, the host's page replaces
// it, and shows it in a frame beside the panel. In that frame, or if there is no panel, the page gets the simulated
// native bridge, which its scripts expect in `window`, as on phones.
const { panel, allMapsInstalled } = readHostSettings(window);
const isInFrame = window.parent !== window;
if (isHostPage(window)) fillHostPage(window);
else if (panel && !isInFrame) openHostPage(window);
else installNativeShell({ page: window, fetcher: window.fetch.bind(window), allMapsInstalled, measuresLoad: panel });
