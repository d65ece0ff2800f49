import { fillHostPage, isHostPage, openHostPage } from '../panel/host-page';
import { readHostSettings } from './host-settings';
import { installNativeShell } from './native-shell';

// Shows the app's page in the host's own page with the panel, or else simulates the phone around it.
// Runs before all other scripts of a page, so that they find the native bridge in `window`, as on phones.
const { panel, allMapsInstalled } = readHostSettings(window);
if (isHostPage(window)) fillHostPage(window);
else if (panel && window.parent === window) openHostPage(window);
else installNativeShell({ page: window, fetcher: window.fetch.bind(window), allMapsInstalled, measuresLoad: panel });
