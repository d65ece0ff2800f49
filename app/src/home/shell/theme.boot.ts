import { installHomeTheme } from './theme';

const theme = globalThis.airportSceneTheme; // installed by the script before this one
if (theme) installHomeTheme({ theme, place: document.currentScript?.dataset ?? {} });
