import { installHomeTheme } from './theme';

const theme = globalThis.airportSceneTheme; // set by the previous script, scene-theme.js
if (theme) installHomeTheme({ theme, scriptData: document.currentScript?.dataset ?? {} });
