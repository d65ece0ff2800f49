/*
 * Renders the tool panels for camera views, aircraft, weather, metro and APM as HTML strings. Each
 * panel starts hidden and has a heading with a close button; the tool bar refers to it by the id
 * of its section. The markup holds placeholders such as dashes and loading texts, which scripts
 * replace through the ids. Airport facts and capabilities change names, notes and optional tabs.
 * Whether the APM panel is rendered at all is decided by the caller, not here.
 */
import { AIRPORT_PAGES, SCENE_CAPABILITIES } from '../../airports/facts';
import { OFFICIAL_PAGES } from '../../core/sources';
import { iconButton, type PageAirport, panelHeading } from '../../runtime/page/markup';
import { ctaIcon } from '../../runtime/page/page-utilities';

/**
 * The name field and the button belong to one form, so pressing Enter in the field submits it just
 * like the button does. A handler therefore belongs on the submit event and has to prevent the
 * default, or the page would reload. The limit of 24 characters applies to what a user types, not
 * to a value set by a script.
 */
export const renderCameraPanel =
  (): string => `<section id="camera-panel" class="tool-panel camera-panel glass" aria-label="儲存的視角" hidden>
      ${panelHeading('視角', 'close-camera')}
      <div id="camera-presets" class="camera-presets"></div>
      <form id="camera-preset-form" class="camera-preset-form">
        <label for="camera-preset-name">視角名稱</label>
        <input type="text" id="camera-preset-name" maxlength="24" placeholder="例如：航廈夜景" autocomplete="off" enterkeyhint="done" />
        <button type="submit" id="save-camera" class="primary">儲存目前視角</button>
      </form>
      <p id="camera-preset-status" class="note" role="status"></p>
    </section>`;

/**
 * Renders the list of aircraft. At airports without a schedule, it has only observed aircraft. An official flight board
 * adds a tab of its own later.
 */
export function renderFlightList({ icao }: PageAirport): string {
  // This one flag controls both the extra tab and the wording of the stands tab, so the two cannot
  // contradict each other.
  const hasSchedule = SCENE_CAPABILITIES[icao].ready.includes('schedule');
  // Without a schedule, the tab promises only what was observed on the ground and does not mention
  // parked aircraft.
  const stands = hasSchedule ? '地面與停靠' : '地面觀測';
  // The empty string leaves just two tabs. Code that looks for the schedule tab must expect to
  // find none at such airports.
  const schedule = hasSchedule ? '<button type="button" data-traffic-tab="schedule">班表</button>' : '';
  // All tabs share the single container flights-content, so changing the tab means replacing its
  // content, not switching between panels. Positions is the tab marked active at the start. The
  // dot begins as offline and the texts as waiting, which holds until a first answer arrives. The
  // source link has neither address nor text yet and stays hidden until it gets them.
  return `<section id="flight-list" class="tool-panel flight-list glass" aria-label="航機動態" hidden>
      ${panelHeading('航機動態', 'close-flights', iconButton('traffic-refresh', '更新航機動態', 'refresh'))}
      <div class="traffic-meta">
        <p><i id="traffic-dot" class="traffic-dot offline" aria-hidden="true"></i><strong id="flight-count">讀取位置觀測…</strong></p>
        <p><span id="traffic-status" role="status">正在連接位置來源…</span><span id="traffic-updated">等待來源回應</span></p>
      </div>
      <div class="traffic-tabs segmented">
        <button type="button" data-traffic-tab="positions" class="active">航機位置</button>
        <button type="button" data-traffic-tab="stands">${stands}</button>${schedule}
      </div>
      <p id="traffic-coverage" class="note"></p>
      <p id="schedule-status" class="note" role="status" hidden></p>
      <div id="flights-content" class="row-list"></div>
      <a id="traffic-source" class="source-line" target="_blank" rel="noopener noreferrer" hidden></a>
    </section>`;
}

/**
 * The dash stands for a value that is not known yet. The id sits on the value and not on the row,
 * so a script can set the text without touching the label.
 */
const reading = (label: string, id: string) => `<div><dt>${label}</dt><dd id="${id}">—</dd></div>`;

/**
 * The readings form two lists: the first holds observed weather, the second the light and the sun.
 * The airport's own lighting note replaces the general one only if it is not null or undefined.
 * The simulation is a checkbox, which keeps its own state, while the night preview is a button
 * whose aria-pressed value a script has to keep up to date.
 */
export const renderEnvironmentPanel = ({
  icao,
}: PageAirport): string => `<section id="environment-panel" class="tool-panel environment-panel glass" aria-label="天氣與日照" hidden>
      ${panelHeading('天氣與日照', 'close-environment', iconButton('weather-refresh', '更新天氣', 'refresh'))}
      <p class="environment-now"><span id="weather-description">讀取天氣觀測…</span><strong id="weather-temperature">—</strong></p>
      <dl class="readings">
        ${reading('風', 'weather-wind')}
        ${reading('能見度', 'weather-visibility')}
        ${reading('觀測時間', 'weather-observed')}
      </dl>
      <p id="weather-quality" class="note" role="status"></p>
      <dl class="readings">
        ${reading('日照', 'environment-phase')}
        ${reading('太陽高度', 'solar-altitude')}
        ${reading('太陽方位', 'solar-azimuth')}
        ${reading('當地時間', 'environment-local-time')}
      </dl>
      <label class="check-row"><span>模擬晴天</span><input type="checkbox" class="switch" id="sunny-simulation" /></label>
      <div class="night-preview-controls">
        <button type="button" id="night-preview" class="button" aria-pressed="false">預覽夜間照明</button>
        <p class="note">${AIRPORT_PAGES[icao].lightingNote ?? '建築、道路與機坪照明依當地時間切換，非實際燈具遙測。'}</p>
      </div>
      <details class="explanation"><summary>原始氣象報告</summary><p id="weather-metar">尚未取得 METAR</p></details>
    </section>`;

/** Renders the panel of the airport's metro. Every page has it, but without a metro there is no button to open it. */
export function renderMetroPanel({ icao }: PageAirport): string {
  // These facts are read at each airport, even where no metro capability is ready, because the
  // page always includes this panel. An entry in AIRPORT_PAGES without a metro object would make
  // this line throw and stop the whole page from rendering.
  const { name, listTitle, hasExpressTrains } = AIRPORT_PAGES[icao].metro;
  // Where there are no express trains, the group of train filters is hidden but stays in the
  // markup, so its buttons can still be looked up. The filter for all trains is the active one, so
  // the hidden group does not suggest a narrower choice. The underground view starts checked; code
  // that reads the checkbox at startup gets true unless a script has changed it first.
  return `<section id="metro-panel" class="tool-panel metro-panel glass" aria-label="${name}資訊" hidden>
      ${panelHeading(name, 'close-metro', iconButton('metro-refresh', '更新捷運動態', 'refresh'))}
      <p id="metro-status" class="metro-quality" role="status">讀取官方動態…</p>
      <p id="metro-updated" class="metro-updated"></p>
      <div class="metro-options">
        <button type="button" id="metro-overview" class="button">${ctaIcon('route')}路線全景</button>
        <label><input type="checkbox" id="metro-xray" checked />地下透視</label>
      </div>
      <div class="metro-filters segmented" role="group" aria-label="列車種類"${hasExpressTrains ? '' : ' hidden'}>
        <button type="button" data-metro-filter="all" class="active">全部</button>
        <button type="button" data-metro-filter="commuter">普通車</button>
        <button type="button" data-metro-filter="express">直達車</button>
      </div>
      <div id="metro-stations" class="metro-stations row-list"></div>
      <div class="metro-list-heading"><strong>${listTitle}</strong><small id="metro-train-count"></small></div>
      <div id="metro-trains" class="row-list"></div>
      <p class="metro-footnote note">列車位置依官方區間與時刻推估，非 GPS 定位。</p>
      <a class="metro-model-link source-line" href="/metro-models" target="_blank" rel="noopener noreferrer">列車模型檢視 ↗</a>
    </section>`;
}

/** Renders the panel of the people mover between Taoyuan's terminals. */
export const renderApmPanel =
  (): string => `<section id="apm-panel" class="tool-panel metro-panel apm-panel glass" aria-label="航廈電車 APM" hidden>
      ${panelHeading('航廈電車 APM', 'close-apm')}
      <p id="apm-status" class="metro-quality" role="status"></p>
      <p class="metro-updated">官方班距 2–6 分鐘 · 模型採 4 分鐘 · 非即時位置</p>
      <div class="metro-options">
        <button type="button" id="apm-overview" class="button">${ctaIcon('route')}路線全景</button>
        <button type="button" id="apm-preview" class="button" aria-pressed="false">預覽日間運行 · 60 秒</button>
      </div>
      <div id="apm-stations" class="metro-stations row-list"></div>
      <div class="metro-list-heading"><strong>管制區內接駁 · 推估列車</strong></div>
      <div id="apm-trains" class="row-list"></div>
      <p class="metro-footnote note">05:00–24:00 官方班距 2–6 分鐘；00:00–05:00 依月台呼叫。模型假設每端 4 分鐘一班、行車 95 秒與停站 25 秒，相位不代表實際發車。軌道輪廓參考 OSM；高程、車體與月台為示意。維修與臨時停駛未納入。</p>
      <p class="metro-footnote note">管制區外電車自 2026/07/01 停駛，此處只呈現管制區內 A↔D、B↔C 接駁。</p>
      <a class="metro-model-link source-line" href="${OFFICIAL_PAGES.RCTP}" target="_blank" rel="noopener noreferrer">桃園國際機場服務說明與每月維修表 ↗</a>
    </section>`;
