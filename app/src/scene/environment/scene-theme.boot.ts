import { applyFirstTheme, installSceneTheme } from './scene-theme';

installSceneTheme();
if (document.currentScript) applyFirstTheme(document.currentScript.dataset);
