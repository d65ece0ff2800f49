/*
 * Builds the HTML of the data source page as one string: an introduction, an article for each card
 * in the order of the list, and a closing note. Titles, paragraphs, labels and addresses pass
 * through escapeHtml, while the introduction and the note are inserted as they are, so they must
 * stay free of markup characters.
 */
import { escapeHtml } from '../../core/text';
import { SOURCE_CARDS, type SourceCard } from './data-source-cards';

const INTRO = '這裡說明航班、交通與地圖資料從哪裡來，以及畫面上哪些是實際觀測、哪些是模擬。';
const CLOSING = '本頁隨 App 提供，離線也能閱讀；外部網站需要連線才能開啟。';

const paragraph = (text: string) => `<p>${escapeHtml(text)}</p>`;

function cardMarkup({ title, paragraphs, links, transport: isTransportSource }: SourceCard): string {
  // Starts with a space because it directly follows the closing quote of `rel`.
  const transportAttribute = isTransportSource ? ' data-app-transport-source' : '';
  const anchors = links.map(
    ({ label, url }) =>
      `<a href="${escapeHtml(url)}" target="_blank" rel="noopener noreferrer"${transportAttribute}>${escapeHtml(label)}<span aria-hidden="true"> ↗</span></a>`,
  );
  return `<article class="app-source-card"><h2>${escapeHtml(title)}</h2>${paragraphs.map(paragraph).join('')}<div class="app-source-links">${anchors.join('')}</div></article>`;
}

/** The page that lists all data sources, and explains which data are observed and which are simulated. */
export const dataSourcesMarkup = (): string =>
  `<p class="app-settings-intro">${INTRO}</p>${SOURCE_CARDS.map(cardMarkup).join('')}<p class="app-setting-note">${CLOSING}</p>`;
