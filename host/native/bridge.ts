import { enterHostFrame, fillHostFrame, isHostFrame } from '../panel/host-frame';
import { readHostSettings } from './host-settings';
import { installNativeShell } from './native-shell';

// The first script of every page: its modules then find the native bridge where a phone has it.
const { panel, autoInstall } = readHostSettings(window);
if (isHostFrame(window)) fillHostFrame(window);
else if (panel && window.parent === window) enterHostFrame(window);
else installNativeShell({ page: window, fetcher: window.fetch.bind(window), autoInstall, feelsLoad: panel });
