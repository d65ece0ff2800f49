/*
 * Builds the complete HTML document of one airport as a single string. It checks the code first,
 * then looks up the airport's facts and hands either the name or the code to the render functions
 * of the bars, panels and dialogs, whose results are joined in a fixed order. Capability flags
 * decide which optional parts appear. The same capabilities are also embedded as JSON, so that
 * scripts in the page can read them from the markup. Nothing here touches a DOM or keeps state, so
 * equal facts give equal markup.
 */
import { AIRPORT_FACTS, AIRPORT_PAGES, SCENE_CAPABILITIES } from '../../airports/facts';
import type { AirportCode } from '../../core/capabilities';
import { renderLoadingScreen } from '../../runtime/page/loading-screen-markup';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { renderSettingsDialog } from '../../runtime/settings/settings-dialog';
import { renderSearchDialog, renderSourcesDialog } from './dialogs';
import { renderLayerPanel } from './layer-panel';
import { renderBoardingAnnouncement, renderOperationsBar } from './operations-bar-markup';
import {
  renderCameraControls,
  renderMapFooter,
  renderSceneStatus,
  renderToolBar,
  renderTopBar,
} from './scene-controls';
import {
  renderApmPanel,
  renderCameraPanel,
  renderEnvironmentPanel,
  renderFlightList,
  renderMetroPanel,
} from './tool-panels-markup';

/**
 * The steps are hidden from assistive technology. The data-step values identify them apart from
 * their visible text.
 */
const LOADING_STEPS = `
        <ol class="loading-steps" aria-hidden="true"><li data-step="data">地圖</li><li data-step="scene">機場</li><li data-step="surroundings">周邊</li><li data-step="render">畫面</li></ol>`;

const embedJson = (value: unknown) => JSON.stringify(value).replaceAll('<', '\\u003c');

/** Renders the whole markup of an airport page, including every element that the page's features look up. */
export function renderAirportPage(code: string): string {
  // Object.hasOwn accepts own keys only, so an inherited name such as "toString" fails here as
  // well. The check must come before the lookups below, which would otherwise fail later with a
  // less useful error.
  if (!Object.hasOwn(AIRPORT_PAGES, code)) throw new Error(`There is no airport page for ${code}`);
  // The check above is what backs this cast; the type system cannot derive it from hasOwn.
  const icao = code as AirportCode;
  const { name, lat, lon } = AIRPORT_PAGES[icao];
  const airport = { icao };
  // Order matters in this template. The two classic scripts in the head run before the body is
  // parsed, while the module at the end waits until the whole document is parsed and so finds
  // every element. The name is inserted as it stands, also into a quoted attribute, so the facts
  // must hold text that is valid there. Optional parts fall back to an empty string, because a
  // bare false or undefined would be printed as a word.
  return `<!doctype html>
<html lang="zh-Hant-TW">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1, maximum-scale=1, user-scalable=no, viewport-fit=cover" />
    <meta name="theme-color" content="#f3f7f8" />
    <title>${name} · Quillbay</title>
    <script vite-ignore src="/boot/appearance.js"></script>
    <script vite-ignore src="/boot/scene-theme.js" data-airport="${icao}" data-lat="${lat}" data-lon="${lon}"></script>
    <link rel="stylesheet" href="/app/src/runtime/page/base.css" />
    <link rel="stylesheet" href="/app/src/runtime/page/loading-screen.css" />
    <link rel="stylesheet" href="/app/src/runtime/settings/settings.css" />
    <link rel="stylesheet" href="/app/src/scene/page/airport-page.css" />
  </head>
  <body class="airport-page" data-airport="${icao}" data-flight-provider="tdx">
    <canvas id="viewport" class="viewport" aria-label="${name}立體場景" tabindex="-1"></canvas>
    <div id="labels" class="labels"></div>

    ${renderTopBar({ name })}
    ${renderToolBar(airport)}
    ${renderSceneStatus()}
    ${renderCameraControls()}
    ${renderMapFooter()}

    ${renderLayerPanel(airport)}
    ${renderCameraPanel()}
    ${renderFlightList(airport)}
    ${renderMetroPanel(airport)}
    ${SCENE_CAPABILITIES[icao].apm ? renderApmPanel() : ''}
    ${renderEnvironmentPanel(airport)}

    <section id="detail" class="detail glass" aria-label="詳細資訊" hidden></section>
    ${renderBoardingAnnouncement(airport)}
    ${renderOperationsBar(airport)}

    ${renderSettingsDialog({ hasAnnouncements: SCENE_CAPABILITIES[icao].ready.includes('announcements') })}
    ${renderSearchDialog(airport)}
    ${renderSourcesDialog(airport)}
    <div id="toast" class="toast" role="status"></div>

    ${renderLoadingScreen(icao, LOADING_STEPS)}
    <section id="error-panel" class="error-panel" role="alert" hidden>
      ${ctaIcon('warning')}
      <h2>場景載入失敗</h2>
      <p id="error-message"></p>
      <button type="button" id="scene-error-retry" class="primary">${ctaIcon('refresh')}重新載入</button>
      <a class="button airport-back" href="/">返回機場列表</a>
    </section>
    <audio id="airport-loading-sound" src="/static/audio/airplane-beep.mp3?v=1" preload="auto"></audio>
    ${AIRPORT_FACTS[icao].hasAmbience ? '<audio id="terminal-ambience-audio" preload="none" hidden></audio>' : ''}

    <script type="application/json" id="scene-capabilities">${embedJson(SCENE_CAPABILITIES[icao])}</script>
    <script vite-ignore src="/boot/watchdog.js"></script>
    <script type="module" id="scene-entry" src="/app/src/scene/main.ts"></script>
  </body>
</html>
`;
}
