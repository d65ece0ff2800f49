import { openHostFrame } from '../panel/host-frame';
import { readHostSettings } from './host-settings';
import { installNativeShell } from './native-shell';

// The first script of every page: its modules then find the native bridge where a phone has it.
const { panel, autoInstall } = readHostSettings(window);
// With its strip the host shows the page in a frame, so that the strip takes nothing from the page's own layout.
if (panel && window.parent === window) openHostFrame(window);
else installNativeShell({ page: window, fetcher: window.fetch.bind(window), autoInstall });
