import { installHomeEnvironment } from './theme';

const theme = globalThis.airportSceneTheme; // set by the previous script, scene-theme.js
if (theme) installHomeEnvironment({ theme, scriptData: document.currentScript?.dataset ?? {} });
