/*
 * Builds the HTML string of a modal share dialog with two tabs, one for a screenshot and one for a
 * link. The string describes the state before any script runs: image tab selected, link panel
 * hidden, preview loading and submit button disabled. `shareDialogMarkup` escapes the place name
 * once and hands it to both panel builders, which insert it as it is. The ids, classes and
 * `data-share-*` attributes are how the dialog's script finds its parts, so the two have to change
 * together.
 */
import { escapeHtml } from '../../core/text';
import { ctaIcon } from '../page/page-utilities';

/**
 * Serves both the `maxlength` of the textarea and the counter below it, so the limit and the total
 * on display stay equal.
 */
export const MAX_CAPTION_LENGTH = 280;
/**
 * The labels contain icon markup, so they have to be assigned through `innerHTML`; `textContent`
 * would show the tags as text.
 */
export const COPY_LABEL = `${ctaIcon('copy')}複製`;
export const COPIED_LABEL = `${ctaIcon('check')}已複製`;

export type ShareTab = 'image' | 'link';
export const SUBMIT_LABELS: Record<ShareTab, string> = {
  image: `${ctaIcon('share')}分享截圖`,
  link: `${ctaIcon('share')}分享連結`,
};

/**
 * The key links a tab to its panel: `image` gives the tab `app-share-tab-image`, which controls
 * `app-share-image`, and the panel has to carry exactly that id. Only the selected tab has
 * `tabindex` 0, so the Tab key stops once at the whole list.
 */
const tab = (key: ShareTab, label: string, selected: boolean) =>
  `<button type="button" role="tab" id="app-share-tab-${key}" data-share-tab="${key}" aria-controls="app-share-${key}" aria-selected="${selected}" tabindex="${selected ? 0 : -1}">${ctaIcon(key)}${label}</button>`;

/**
 * Expects `place` to be escaped already, because it goes into an attribute as well as into text.
 */
const imagePanel = (
  place: string,
) => `<section id="app-share-image" role="tabpanel" aria-labelledby="app-share-tab-image">
      <p class="app-share-place">${ctaIcon('map')}<strong>${place}</strong><span>Quillbay · 機場地圖</span></p>
      <figure class="app-share-preview" data-state="loading" aria-busy="true">
        <img alt="${place}目前視角的機場截圖" hidden />
        <span class="app-share-placeholder" aria-hidden="true"><i class="app-skeleton-bar"></i><i class="app-skeleton-bar"></i><i class="app-skeleton-bar"></i></span>
        <figcaption role="status" aria-live="polite">正在準備截圖</figcaption>
      </figure>
      <p class="app-share-tools"><span>只分享機場畫面 · 附品牌浮水印</span><button type="button" class="text-button" data-share-recapture>${ctaIcon('refresh')}重新截圖</button></p>
      <label for="app-share-caption">寫點分享文字</label>
      <textarea id="app-share-caption" rows="2" maxlength="${MAX_CAPTION_LENGTH}" placeholder="分享這個機場視角…"></textarea>
      <small data-share-caption-count>0 / ${MAX_CAPTION_LENGTH}</small>
    </section>`;

/**
 * Takes the place name escaped but the link raw, and escapes the host name and the address itself.
 */
const linkPanel = (
  place: string,
  link: URL,
) => `<section id="app-share-link" role="tabpanel" aria-labelledby="app-share-tab-link" hidden>
      <div class="app-share-card">${ctaIcon('map')}<p><small>${escapeHtml(link.hostname)}</small><strong>${place}</strong><span>開啟 3D 機場地圖，探索航廈與設施。</span><small>Quillbay</small></p></div>
      <label for="app-share-url">機場連結</label>
      <textarea id="app-share-url" rows="2" readonly aria-label="機場連結">${escapeHtml(link.href)}</textarea>
      <button type="button" class="button" data-share-copy aria-label="複製機場連結">${COPY_LABEL}</button>
      <p class="note">連結會開啟機場地圖，不包含目前的畫面視角。</p>
    </section>`;

/**
 * Takes the raw name. Escaping it in a caller as well would make entities such as `&amp;` visible.
 */
export function shareDialogMarkup(shortName: string, link: URL): string {
  const place = escapeHtml(shortName);
  return `<dialog class="app-dropdown-dialog app-share-dialog" aria-labelledby="app-share-title" aria-modal="true"><section class="app-dropdown-panel">
    <header class="app-dropdown-heading"><h2 id="app-share-title">分享機場</h2><button type="button" class="app-dropdown-dismiss" data-share-close aria-label="關閉分享">${ctaIcon('close')}</button></header>
    <div class="app-share-tabs segmented" role="tablist" aria-label="分享內容">${tab('image', '截圖', true)}${tab('link', '連結', false)}</div>
    <div class="app-share-body">
    ${imagePanel(place)}
    ${linkPanel(place, link)}
    <p class="app-share-feedback" role="status" aria-live="polite" hidden></p>
    </div>
    <footer class="app-share-actions"><button type="button" class="app-share-primary primary" data-share-submit disabled>${SUBMIT_LABELS.image}</button></footer>
  </section></dialog>`;
}
