/*
 * Renders the search dialog and the dialog about data sources as HTML strings. Both take the
 * airport code, use it to look up one optional text in the airport's facts, and fall back to a
 * general text when there is none. The result, counter and link elements start out empty, and
 * their ids are the contract with the code that fills them.
 */
import { AIRPORT_PAGES } from '../../airports/facts';
import { iconButton, type PageAirport } from '../../runtime/page/markup';
import { ctaIcon } from '../../runtime/page/page-utilities';

/**
 * The fallback applies only when searchHint is null or undefined; an empty hint would stay empty.
 * The hint sits in a quoted attribute, so it cannot contain a plain double quote.
 */
export const renderSearchDialog = ({
  icao,
}: PageAirport): string => `<dialog id="search-dialog" class="page-dialog search-dialog" aria-labelledby="search-title">
      <header class="dialog-heading"><h2 id="search-title">搜尋機場</h2>${iconButton('close-search', '關閉搜尋', 'close')}</header>
      <div class="search-wrap">
        ${ctaIcon('search')}
        <input type="search" id="search" placeholder="${AIRPORT_PAGES[icao].searchHint ?? '搜尋航廈、登機門或航班…'}" aria-label="搜尋機場" autocomplete="off" enterkeyhint="search" />
        <button type="button" id="clear-search" class="text-button">清空</button>
      </div>
      <p id="search-count" class="note" role="status"></p>
      <div id="search-results" class="dialog-body row-list"></div>
    </dialog>`;

/**
 * The airport's own text replaces the whole default paragraph, map attribution included, and is
 * inserted as markup. The export button starts hidden, so it has to be revealed before anyone can
 * use it.
 */
export const renderSourcesDialog = ({
  icao,
}: PageAirport): string => `<dialog id="sources-dialog" class="page-dialog sources-dialog" aria-labelledby="sources-title">
      <header class="dialog-heading"><h2 id="sources-title">資料來源</h2>${iconButton('close-sources', '關閉資料來源', 'close')}</header>
      <div class="dialog-body">
        <p>${AIRPORT_PAGES[icao].sources ?? '班表主要使用交通部 TDX 航班資訊；航機位置來自 ADS-B 觀測。地圖資料 © OpenStreetMap 貢獻者。'}</p>
        <p id="model-stats" class="note"></p>
        <p class="model-note note">建築外觀、高度、燈光與未標示為觀測的動態皆為模型示意。</p>
        <p id="voice-model-note" class="model-note note"></p>
        <div id="source-links" class="source-links"></div>
        <button type="button" id="export-glb" class="button" hidden>${ctaIcon('download')}下載外觀模型</button>
      </div>
    </dialog>`;
