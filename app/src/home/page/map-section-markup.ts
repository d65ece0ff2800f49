import { ctaIcon } from '../../runtime/page/page-utilities';
import { ADSB_CREDIT } from '../../runtime/requests/adsb-credit';
import { renderAirportCards } from './airport-cards-markup';
import { AVAILABLE_AIRPORTS, SOON, UPCOMING_AIRPORTS } from './airport-table';
import { renderIslandMap } from './island-map-markup';

const AIRCRAFT_NOTE =
  '台灣周邊航機 · ADS-B 實際觀測，桃園／高雄可用時另合併Ferrowind，畫面約延遲 20 秒。航跡只連接接收座標，訊號涵蓋可能不完整。';

/** Marks the airport of the current card: a ring around its dot, and a tag with its name. */
const CURRENT_AIRPORT_MARKER = `<div id="airport-map-marker" class="airport-map-marker" hidden>
          <span id="airport-map-radar" class="airport-map-radar" aria-hidden="true"><i></i><i></i></span>
          <span class="airport-map-connector" aria-hidden="true"></span>
          <span id="airport-map-tag" class="airport-map-tag" role="status" aria-atomic="true"><strong></strong><span></span></span>
        </div>`;

const PHOTO_BACKDROP = `<div id="airport-photo-backdrop" class="airport-photo-backdrop" aria-hidden="true"><img alt="" hidden /><img alt="" hidden /></div>`;

/** Info strip over the map. On a phone, a button opens its notes. On a wide screen, they are always open. */
const INFO_STRIP = `<div id="map-hud" class="map-hud">
          <p class="map-hud-line"><strong>${AVAILABLE_AIRPORTS.length} 座機場已開放</strong><span id="island-traffic-state" role="status">正在讀取航機位置…</span></p>
          <button type="button" class="small-icon map-hud-more" popovertarget="map-notes" aria-label="地圖資料說明">${ctaIcon('info')}</button>
          <div id="map-notes" class="map-notes" popover>
            <p id="map-phase-note">白天、晨昏與夜晚依當地日照切換</p>
            <p>${AIRCRAFT_NOTE}</p>
            <p id="island-source-note">正在讀取航機位置來源…</p>
            ${ADSB_CREDIT}
            <button type="button" id="open-upcoming" class="button" aria-haspopup="dialog" aria-controls="upcoming-dialog">其他 ${UPCOMING_AIRPORTS.length} 座機場 · ${SOON}</button>
          </div>
        </div>`;

export const renderMapSection = (): string => `<section class="island-section" aria-label="台灣機場地圖">
      <div id="island-map" class="island-map">
        ${renderIslandMap()}
        ${CURRENT_AIRPORT_MARKER}
        <p class="map-clock"><span>台灣時間</span><time id="home-clock">--:--</time></p>
        ${INFO_STRIP}
      </div>
      ${PHOTO_BACKDROP}
      ${renderAirportCards()}
    </section>`;
