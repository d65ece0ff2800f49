import { installHomeTheme } from './theme';

const theme = globalThis.airportSceneTheme; // installed by the script before this one
if (theme) installHomeTheme({ theme, scriptData: document.currentScript?.dataset ?? {} });
