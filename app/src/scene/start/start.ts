/*
 * Binds the page's panels before the scene starts, then passes one shared `start` object to both
 * the start and its failure handler.
 */
import { bindPovCaptionPanel } from '../../traffic/boarding/caption-panel';
import '../panels/display-settings-dialog';
import { bindSmallScreenPanelInsets } from '../panels/panel-insets';
import { type SceneStart, startAirportScene } from './start-airport-scene';
import { showSceneFailure } from './start-failure';

bindSmallScreenPanelInsets();
bindPovCaptionPanel();

const start: SceneStart = {};
startAirportScene(start).catch((error) => showSceneFailure(error, start));
