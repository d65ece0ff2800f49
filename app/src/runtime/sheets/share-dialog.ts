import type { AppConfig } from '../app-config';
import { convertFileSrc, nativeShare, type ShareRequest } from '../native/native-bridge';
import type { MapPackagesPlugin } from '../packages/map-packages';
import { ctaIcon } from '../page/page-utilities';
import { bindTabList } from '../page/tab-list';
import {
  COPIED_LABEL,
  COPY_LABEL,
  MAX_CAPTION_LENGTH,
  type ShareTab,
  SUBMIT_LABELS,
  shareDialogMarkup,
} from './share-dialog-markup';
import { createSheetDialog } from './sheet-dialog';
import './share-dialog.css';

export type ShareButtonOptions = {
  airport: string;
  config: Pick<AppConfig, 'airports' | 'apiBaseUrl'>;
  maps: Pick<MapPackagesPlugin, 'captureScene' | 'copyAirportLink'>;
  share?: (request: ShareRequest) => Promise<unknown>;
  /** Turns a native address into one that the page can show. */
  toPageUrl?: (uri: string) => string;
};

const CAPTURING = 'app-capturing-scene';
const SCREENSHOT = /^(file|content):\/\//;
const BACKED_OUT = /cancel|dismiss/i;
const PREVIEW_MS = 15_000;
const NOTICE_MS = 4000;
const COPIED_MS = 2200;

/** Puts a button into the top bar that shares what the scene shows, or a link to the airport. */
export function installShareButton({
  airport,
  config,
  maps,
  share = (request) => nativeShare.share(request),
  toPageUrl = convertFileSrc,
}: ShareButtonOptions): void {
  const shortName = config.airports[airport]?.short_name ?? airport;
  const link = new URL('/', config.apiBaseUrl);
  link.searchParams.set('airport', airport);

  const { body } = document;
  const template = document.createElement('template');
  template.innerHTML = `${shareDialogMarkup(shortName, link)}<button type="button" id="app-share" class="search-trigger glass" title="分享" aria-haspopup="dialog">${ctaIcon('share')}</button><p class="app-share-notice" role="status" hidden></p>`;
  const [dialog, trigger, notice] = template.content.children as unknown as [
    HTMLDialogElement,
    HTMLButtonElement,
    HTMLElement,
  ];
  trigger.setAttribute('aria-label', `分享${shortName}`);
  body.append(dialog, notice);
  document.querySelector('.topbar')?.append(trigger);

  const part = <Part extends HTMLElement = HTMLButtonElement>(selector: string) =>
    dialog.querySelector<Part>(selector)!;
  const preview = part('.app-share-preview');
  const picture = part<HTMLImageElement>('.app-share-preview > img');
  const previewNote = part('figcaption');
  const caption = part<HTMLTextAreaElement>('#app-share-caption');
  const captionCount = part('[data-share-caption-count]');
  const feedback = part('.app-share-feedback');
  const submit = part('[data-share-submit]');
  const recapture = part('[data-share-recapture]');
  const copy = part('[data-share-copy]');
  const sheet = createSheetDialog(dialog, part('.app-dropdown-panel'));

  let tab: ShareTab = 'image';
  let screenshot: string | undefined;
  let capturing = false;
  let sharing = false;
  let copying = false;
  let disposed = false;
  /** Rises with each opening and closing: what began under another number changes nothing. */
  let epoch = 0;
  let endPreview = () => {};
  let noticeTimer: ReturnType<typeof setTimeout> | undefined;
  let copyTimer: ReturnType<typeof setTimeout> | undefined;

  const isStill = (opening: number) =>
    !disposed && epoch === opening && dialog.open && dialog.dataset['appDropdownState'] !== 'closing';

  function updateButtons(): void {
    if (disposed) return;
    trigger.disabled = capturing || sharing;
    submit.disabled = sharing || (tab === 'image' && !screenshot);
    recapture.disabled = capturing || sharing;
    copy.disabled = copying || sharing;
    // A closed dialog gives the focus back, but not to a button that had to rest at that moment.
    if (!dialog.open && !trigger.disabled && document.activeElement === body) trigger.focus({ preventScroll: true });
  }

  function showPreview(state: 'loading' | 'ready' | 'error', note = ''): void {
    preview.dataset['state'] = state;
    preview.setAttribute('aria-busy', String(state === 'loading'));
    picture.hidden = state !== 'ready';
    previewNote.hidden = state === 'ready';
    previewNote.textContent = note;
  }

  function forgetScreenshot(): void {
    screenshot = undefined;
    picture.onload = null;
    picture.onerror = null;
    picture.removeAttribute('src');
  }

  function showFeedback(text = ''): void {
    feedback.textContent = text;
    feedback.hidden = text === '';
  }

  function countCaption(): void {
    captionCount.textContent = `${caption.value.length} / ${MAX_CAPTION_LENGTH}`;
  }

  function hideNotice(): void {
    clearTimeout(noticeTimer);
    notice.hidden = true;
  }

  function resetCopy(): void {
    clearTimeout(copyTimer);
    copy.innerHTML = COPY_LABEL;
  }

  const tabs = [...dialog.querySelectorAll<HTMLElement>('[data-share-tab]')];
  const showTab = bindTabList(tabs, selectTab);
  function selectTab(chosen: HTMLElement): void {
    tab = chosen.dataset['shareTab'] as ShareTab;
    showFeedback();
    part('.app-share-body').scrollTop = 0;
    showTab(chosen);
    submit.innerHTML = SUBMIT_LABELS[tab];
    updateButtons();
  }

  function open(): void {
    if (capturing || sharing || disposed) return;
    epoch++;
    hideNotice();
    caption.value = '';
    countCaption();
    forgetScreenshot();
    selectTab(tabs[0]);
    dialog.showModal();
    void capture();
  }

  async function capture(): Promise<void> {
    if (disposed || capturing || sharing || !dialog.open) return;
    const opening = epoch;
    capturing = true;
    forgetScreenshot();
    showPreview('loading', '正在準備截圖');
    updateButtons();
    try {
      if (document.documentElement.dataset['sceneReady'] !== 'true')
        throw new Error('機場畫面尚未就緒，請稍後重新截圖。');
      const uri = await captureSceneAlone();
      if (!isStill(opening)) return;
      if (!SCREENSHOT.test(uri)) throw new Error('無法讀取截圖，請重新截圖。');
      const isShown = await loadPreview(toPageUrl(uri));
      if (!isStill(opening)) return;
      if (!isShown) throw new Error('截圖預覽未能載入，請重新截圖。');
      screenshot = uri;
      showPreview('ready');
    } catch (cause) {
      console.warn('There is no picture of the scene', cause);
      if (isStill(opening)) showPreview('error', (cause as Error).message || '無法準備截圖，請重新截圖。');
    } finally {
      capturing = false;
      updateButtons();
    }
  }

  async function captureSceneAlone(): Promise<string> {
    body.classList.add(CAPTURING);
    try {
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame); // the style is on the screen then
      const { uri } = await maps.captureScene({ airport });
      return uri ?? '';
    } finally {
      body.classList.remove(CAPTURING);
    }
  }

  /** Whether the picture can be seen. The end of the dialog ends the wait, too. */
  function loadPreview(source: string): Promise<boolean> {
    return new Promise((settle) => {
      const end = (isShown: boolean) => {
        clearTimeout(timer);
        picture.onload = null;
        picture.onerror = null;
        settle(isShown);
      };
      const timer = setTimeout(end, PREVIEW_MS, false);
      endPreview = () => end(false);
      picture.onload = () => end(true);
      picture.onerror = () => end(false);
      picture.src = source;
    });
  }

  function shareRequest(): ShareRequest {
    const title = `${shortName} · Quillbay`;
    const request = { title, url: link.href };
    if (tab === 'link') return { ...request, dialogTitle: '分享機場連結' };
    const text = [caption.value.trim(), title, '目前場景截圖，航機與設施含模型示意。'].filter(Boolean).join('\n');
    return { ...request, dialogTitle: '分享機場截圖', files: [screenshot!], text };
  }

  async function shareNow(): Promise<void> {
    if (sharing || submit.disabled) return;
    const request = shareRequest();
    sharing = true;
    updateButtons();
    try {
      const closed = new Promise((done) => dialog.addEventListener('close', done, { once: true }));
      dialog.close();
      await closed; // the system's sheet comes up when ours is gone
      if (!disposed) await share(request);
    } catch (cause) {
      if (disposed || BACKED_OUT.test((cause as Error).message)) return;
      console.warn('Nothing was shared', cause);
      hideNotice();
      notice.textContent = '分享失敗，請稍後再試。';
      notice.hidden = false;
      noticeTimer = setTimeout(hideNotice, NOTICE_MS);
    } finally {
      sharing = false;
      updateButtons();
    }
  }

  async function copyLink(): Promise<void> {
    if (copying || sharing) return;
    const opening = epoch;
    copying = true;
    showFeedback();
    updateButtons();
    try {
      await maps.copyAirportLink({ airport });
      if (!isStill(opening)) return;
      resetCopy();
      copy.innerHTML = COPIED_LABEL;
      copyTimer = setTimeout(resetCopy, COPIED_MS);
      showFeedback('已複製機場連結。');
    } catch (cause) {
      console.warn('The link was not copied', cause);
      if (isStill(opening)) showFeedback('無法複製，您可長按連結手動複製。');
    } finally {
      copying = false;
      updateButtons();
    }
  }

  trigger.addEventListener('click', open);
  caption.addEventListener('input', countCaption);
  part<HTMLTextAreaElement>('#app-share-url').addEventListener('click', ({ currentTarget }) =>
    (currentTarget as HTMLTextAreaElement).select(),
  );
  part('[data-share-close]').addEventListener('click', () => dialog.close());
  recapture.addEventListener('click', () => void capture());
  submit.addEventListener('click', () => void shareNow());
  copy.addEventListener('click', () => void copyLink());
  dialog.addEventListener('close', () => {
    epoch++;
    endPreview();
    forgetScreenshot();
    resetCopy();
    showFeedback();
    if (!disposed) trigger.focus({ preventScroll: true });
  });
  window.addEventListener(
    'pagehide',
    () => {
      disposed = true;
      epoch++;
      hideNotice();
      resetCopy();
      endPreview();
      forgetScreenshot();
      sheet.dispose();
      dialog.remove();
      notice.remove();
      body.classList.remove(CAPTURING);
    },
    { once: true },
  );
}
