/*
 * Renders the flight board and the footer as they look before any flights are loaded: the totals
 * show a dash, the list is empty and marked as busy, and the status texts say that data are
 * awaited. The ids and the `data-kind` attributes are the handles by which scripts can find the
 * parts to fill in.
 */
import { EXTERNAL_PAGES } from '../../core/sources';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { AVAILABLE_AIRPORTS, SOON, UPCOMING_AIRPORTS } from './airport-table';

/**
 * `data-name` holds the name alone, because the visible text also contains the code.
 */
const availableOptionMarkup = ({ icao, iata, name }: (typeof AVAILABLE_AIRPORTS)[number]) =>
  `<option value="${icao}" data-name="${name}" data-time-basis="dated">${name} · ${iata}</option>`;
/**
 * Disabled options can be seen but not chosen, so the picker cannot select an airport without a 3D
 * page.
 */
const upcomingOptionMarkup = ({ icao, iata, name }: (typeof UPCOMING_AIRPORTS)[number]) =>
  `<option value="${icao}" disabled>${name} · ${iata} · ${SOON}</option>`;

/**
 * Built once when the module loads, so the two option functions must be defined above it. No
 * option is marked as selected, so the browser selects the first enabled one, which is the first
 * available airport.
 */
const AIRPORT_PICKER = `<label class="airport-picker">
          <span>查看機場</span>
          <select id="board-airport">
            <optgroup label="已開放">
              ${AVAILABLE_AIRPORTS.map(availableOptionMarkup).join('\n              ')}
            </optgroup>
            <optgroup label="${SOON}">
              ${UPCOMING_AIRPORTS.map(upcomingOptionMarkup).join('\n              ')}
            </optgroup>
          </select>
        </label>`;

/**
 * The initial choices must agree with each other: departures are pressed, the column heading names
 * the destination, and the link leads to the airport that the picker selects first.
 */
export const renderFlightBoard = (): string => `<section class="flight-board" aria-labelledby="board-title">
        <header class="board-heading">
          <div>
            <p class="eyebrow">官方航班資訊</p>
            <h2 id="board-title">航班動態</h2>
          </div>
          <span id="feed-state" class="feed-state" role="status">讀取中</span>
        </header>
        ${AIRPORT_PICKER}
        <div class="board-controls">
          <div class="board-directions segmented" role="group" aria-label="航班方向">
            <button type="button" data-kind="departure" aria-pressed="true">${ctaIcon('departure')}<span>出發</span><b id="departure-total">—</b></button>
            <button type="button" data-kind="arrival" aria-pressed="false">${ctaIcon('arrival')}<span>抵達</span><b id="arrival-total">—</b></button>
          </div>
          <button type="button" id="refresh-board" class="small-icon" title="更新班表" aria-label="更新班表">${ctaIcon('refresh')}</button>
        </div>
        <div class="board-columns" aria-hidden="true"><span>時間</span><span id="route-heading">航班 / 目的地</span><span>狀態</span></div>
        <div id="home-flights" class="home-flights" aria-label="航班" aria-busy="true"></div>
        <p id="board-summary-note" class="note">列出近 30 分鐘至未來 3 小時的航班。</p>
        <a id="enter-airport" class="primary" href="/?airport=${AVAILABLE_AIRPORTS[0]!.icao}">進入機場${ctaIcon('forward')}</a>
      </section>`;

/**
 * The source links open in a new tab, and `noopener noreferrer` gives that page neither a handle
 * on this window nor its address.
 */
export const renderFooter = (): string => `<footer class="home-footer">
        <p>Quillbay</p>
        <p id="board-updated" role="status">正在連接機場官方班表</p>
        <p class="home-footer-sources">
          <a id="schedule-source" href="${EXTERNAL_PAGES.transportExchange}" target="_blank" rel="noopener noreferrer">班機資料：交通部 TDX（等待資料）</a>
          <a href="${EXTERNAL_PAGES.openStreetMap}" target="_blank" rel="noopener noreferrer">地圖資料：© OpenStreetMap contributors</a>
        </p>
      </footer>`;
