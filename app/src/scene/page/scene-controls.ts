/*
 * Renders the controls that lie over the scene: top bar, tool bar, status messages, camera buttons
 * and footer. Two small helpers build most of the buttons, so that the tooltip and the accessible
 * name of such a button come from one text. The tool bar depends on the airport's capabilities,
 * while the other parts are the same at each airport apart from the name in the top bar. The
 * strings carry no behaviour; ids and aria-controls connect them with scripts and with panels
 * rendered elsewhere.
 */
import { AIRPORT_PAGES, SCENE_CAPABILITIES } from '../../airports/facts';
import type { PageAirport } from '../../runtime/page/markup';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { ADSB_CREDIT } from '../../runtime/requests/adsb-credit';

/**
 * Extra attributes are appended as raw text with one space before them; an empty string adds
 * nothing, not even the space. The helper writes no class itself, so a caller can pass one here
 * without creating a second class attribute.
 */
const toolButton = (id: string, name: string, content: string, attributes = '') =>
  `<button type="button" id="${id}" title="${name}" aria-label="${name}"${attributes && ` ${attributes}`}>${content}</button>`;
/**
 * Passing "layer-panel" gives aria-controls="layer-panel". The value must be the id of an element
 * that is on the page, which the page test checks for each airport.
 */
const panelButton = (id: string, name: string, content: string, panel: string) =>
  toolButton(id, name, content, `aria-controls="${panel}"`);

/**
 * Renders the top bar: the link to the home page, the name of the current view, the local time and the weather. The
 * share button is added by other code.
 */
export const renderTopBar = ({ name }: { name: string }): string => `<header class="topbar">
      <a class="airport-back glass" href="/" title="返回機場列表" aria-label="返回機場列表">${ctaIcon('back')}</a>
      <div class="topbar-place glass">
        <h1 class="visually-hidden">${name}</h1>
        <strong id="view-name">${name}</strong>
        <p><time id="clock" aria-label="當地時間">--:--:--</time><span id="weather-summary">讀取天氣…</span></p>
      </div>
      <button type="button" id="open-settings" class="settings-trigger glass" title="設定" aria-label="設定">${ctaIcon('settings')}</button>
    </header>`;

/** Returns the HTML of the tool bar. Layers that load later insert their buttons after the flight list button. */
export function renderToolBar({ icao }: PageAirport): string {
  // Metro is looked up in the list of ready capabilities, whereas the APM has a flag of its own.
  const { ready, apm } = SCENE_CAPABILITIES[icao];
  // The APM button depends on the same flag as the APM panel in the page template. If only one of
  // the two conditions changed, the button could point to a panel that does not exist. The metro
  // panel is on each page, so there only the button is conditional. The APM button shows short
  // text in place of an icon, and its full name comes from the label.
  return `<nav class="scene-tools glass" aria-label="場景工具">
      ${toolButton('open-search', '搜尋', ctaIcon('search'), 'aria-haspopup="dialog"')}
      ${panelButton('layers-button', '圖層', ctaIcon('layers'), 'layer-panel')}
      ${panelButton('camera-presets-button', '視角', ctaIcon('camera'), 'camera-panel')}
      ${panelButton('flights-button', '航機動態', ctaIcon('plane'), 'flight-list')}
      ${ready.includes('metro') ? panelButton('metro-button', AIRPORT_PAGES[icao].metro.name, ctaIcon('metro'), 'metro-panel') : ''}
      ${apm ? panelButton('apm-button', '航廈電車 APM（推估）', '<span class="tool-text">APM</span>', 'apm-panel') : ''}
      ${panelButton('day-night', '天氣與日照', ctaIcon('sun'), 'environment-panel')}
      ${toolButton('fullscreen', '全螢幕', ctaIcon('fullscreen'))}
    </nav>`;
}

/**
 * Renders the elements for messages about missing parts of the scene and about light previews. When a tool panel is
 * open, they appear below it.
 */
export const renderSceneStatus = (): string => `<div class="scene-status">
      <div id="scene-load-status" class="scene-load-status glass" role="status" hidden></div>
      <div id="lighting-preview-status" class="lighting-preview-status glass" role="status" hidden>
        <span id="lighting-preview-label"></span><button type="button" id="end-lighting-preview" class="text-button">結束預覽</button>
      </div>
    </div>`;

/**
 * The follow status and its stop button are hidden separately, so showing the status does not yet
 * offer the button. The restore button has no aria-label, because its visible name is the text put
 * into follow-target. Among the corner buttons, only camera-mode and locate-me carry aria-pressed,
 * since they are toggles with a state; the others perform a single action. Those marked
 * pointer-only pass that class through the extra attributes.
 */
export const renderCameraControls = (): string => `<div id="follow-status" class="follow-status glass" hidden>
      <button type="button" id="restore-follow" title="回到跟隨視角">${ctaIcon('follow')}<span id="follow-target"></span></button>
      <button type="button" id="stop-follow" class="text-button" hidden>停止跟隨</button>
    </div>
    <div class="scene-corner">
      <div class="scene-hud glass" role="group" aria-label="鏡頭">
        ${toolButton('home-view', '全區視角', ctaIcon('overview'))}
        ${toolButton('top-view', '俯視全區', ctaIcon('top-view'))}
        ${toolButton('camera-mode', '切換為平移模式', ctaIcon('orbit'), 'aria-pressed="false"')}
        ${toolButton('orbit-left', '向左旋轉', ctaIcon('orbit-left'), 'class="pointer-only"')}
        ${toolButton('orbit-right', '向右旋轉', ctaIcon('orbit-right'), 'class="pointer-only"')}
        ${toolButton('zoom-out', '縮小', ctaIcon('minus'), 'class="pointer-only"')}
        ${toolButton('zoom-in', '放大', ctaIcon('plus'), 'class="pointer-only"')}
      </div>
      ${toolButton('compass', '由南向北檢視', ctaIcon('north'), 'class="round-tool glass"')}
      ${toolButton('locate-me', '顯示我的位置', ctaIcon('locate'), 'class="round-tool glass" aria-pressed="false"')}
    </div>`;

/**
 * The scale, version and frame rate start without text. The credit for aircraft positions is a
 * shared piece of markup that starts hidden and is revealed once its source is reported. The
 * gesture hint follows the footer as a sibling, so code that replaces or measures the footer does
 * not include it.
 */
export const renderMapFooter = (): string => `<footer class="map-footer">
      <span class="scale"><i></i><small id="scale-label"></small></span>
      <button type="button" id="open-sources" aria-haspopup="dialog"><span>© OpenStreetMap </span><span>資料來源</span></button>
      ${ADSB_CREDIT}
      <span class="scene-version"><span data-app-version></span> <span id="fps"></span></span>
    </footer>
    <p id="gesture-hint" class="gesture-hint"></p>`;
