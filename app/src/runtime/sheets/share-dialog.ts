/*
 * Adds a share button to the page and runs the dialog behind it. Opening the dialog resets it and
 * starts a capture, whose picture must load as a preview before it can be shared; the link tab
 * works without one. The flags for capturing, sharing and copying keep these tasks from
 * overlapping and decide which buttons are disabled. Native calls can finish after the dialog has
 * closed, so a result is used only if its opening number is still current. Sharing first builds
 * the request, then closes the dialog and only then calls the native share function.
 */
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

/**
 * `share` and `toPageUrl` default to the native bridge and can be replaced, as the tests do.
 */
export type ShareButtonOptions = {
  airport: string;
  config: Pick<AppConfig, 'airports' | 'apiBaseUrl'>;
  maps: Pick<MapPackagesPlugin, 'captureScene' | 'copyAirportLink'>;
  share?: (request: ShareRequest) => Promise<unknown>;
  /** Converts a native file URI into a URL that the page can load. */
  toPageUrl?: (uri: string) => string;
};

const CAPTURING_CLASS = 'app-capturing-scene';
/**
 * Also rejects an empty string, which stands for a capture without a URI.
 */
const SCREENSHOT_URI = /^(file|content):\/\//;
/**
 * Cancelling arrives as a rejected promise and can be told from a failure only by its message,
 * such as "Share CANCELLED".
 */
const CANCELLED_BY_USER = /cancel|dismiss/i;
const PREVIEW_TIMEOUT_MS = 15_000;
const NOTICE_MS = 4000;
const COPIED_MS = 2200;

/** Adds a button to the top bar that shares a screenshot of the scene or a link to the airport. */
export function installShareButton({
  airport,
  config,
  maps,
  share = (request) => nativeShare.share(request),
  toPageUrl = convertFileSrc,
}: ShareButtonOptions): void {
  // An airport without an entry is shown by its code.
  const shortName = config.airports[airport]?.short_name ?? airport;
  const link = new URL('/', config.apiBaseUrl);
  link.searchParams.set('airport', airport);

  const { body } = document;
  const template = document.createElement('template');
  template.innerHTML = `${shareDialogMarkup(shortName, link)}<button type="button" id="app-share" class="search-trigger glass" title="分享" aria-haspopup="dialog">${ctaIcon('share')}</button><p class="app-share-notice" role="status" hidden></p>`;
  // The order has to match the markup above. All three are taken out before any is moved, because
  // `children` is live and shrinks with each move.
  const [dialog, trigger, notice] = template.content.children as unknown as [
    HTMLDialogElement,
    HTMLButtonElement,
    HTMLElement,
  ];
  // Uses the raw name, since `setAttribute` does not parse HTML and needs no escaping.
  trigger.setAttribute('aria-label', `分享${shortName}`);
  body.append(dialog, notice);
  document.querySelector('.topbar')?.append(trigger);

  const query = <Part extends HTMLElement = HTMLButtonElement>(selector: string) =>
    dialog.querySelector<Part>(selector)!;
  const preview = query('.app-share-preview');
  const previewImage = query<HTMLImageElement>('.app-share-preview > img');
  const previewNote = query('figcaption');
  const caption = query<HTMLTextAreaElement>('#app-share-caption');
  const captionCount = query('[data-share-caption-count]');
  const feedback = query('.app-share-feedback');
  const submitButton = query('[data-share-submit]');
  const recaptureButton = query('[data-share-recapture]');
  const copyButton = query('[data-share-copy]');
  // From here on, `dialog.showModal` and `dialog.close` are the animated versions, so the dialog
  // can stay open for a while after `close()` returns.
  const sheet = createSheetDialog(dialog, query('.app-dropdown-panel'));

  let tab: ShareTab = 'image';
  // Holds the native URI, and only once its preview has loaded. The submit button of the image tab
  // depends on it.
  let screenshot: string | undefined;
  let isCapturing = false;
  let isSharing = false;
  let isCopying = false;
  let isDisposed = false;
  /** Increases when the dialog opens or closes, so that results that arrive later are ignored. */
  let openingNumber = 0;
  // Ends the wait for the current preview. Each load replaces it, and calling it again after the
  // load has ended changes nothing.
  let cancelPreview = () => {};
  let noticeTimer: ReturnType<typeof setTimeout> | undefined;
  let copyTimer: ReturnType<typeof setTimeout> | undefined;

  // The number changes on closing only with the `close` event, which follows the animation. The
  // `closing` state covers the time in between.
  const isStillOpen = (numberAtStart: number) =>
    !isDisposed && openingNumber === numberAtStart && dialog.open && dialog.dataset['appDropdownState'] !== 'closing';

  // Derives every disabled state from the flags, so it has to be called after each change of a
  // flag, the tab or the screenshot.
  function updateButtonsAndFocus(): void {
    if (isDisposed) return;
    trigger.disabled = isCapturing || isSharing;
    submitButton.disabled = isSharing || (tab === 'image' && !screenshot);
    recaptureButton.disabled = isCapturing || isSharing;
    copyButton.disabled = isCopying || isSharing;
    // A closing dialog cannot return the focus to the trigger while the trigger is disabled, so it is focused here.
    if (!dialog.open && !trigger.disabled && document.activeElement === body) trigger.focus({ preventScroll: true });
  }

  function showPreview(state: 'loading' | 'ready' | 'error', note = ''): void {
    preview.dataset['state'] = state;
    preview.setAttribute('aria-busy', String(state === 'loading'));
    previewImage.hidden = state !== 'ready';
    previewNote.hidden = state === 'ready';
    previewNote.textContent = note;
  }

  // Detaches the handlers but does not settle a waiting `loadPreview`. Where the dialog closes,
  // `cancelPreview` therefore runs first.
  function clearScreenshot(): void {
    screenshot = undefined;
    previewImage.onload = null;
    previewImage.onerror = null;
    previewImage.removeAttribute('src');
  }

  function showFeedback(text: string): void {
    feedback.textContent = text;
    feedback.hidden = text === '';
  }

  const hideFeedback = () => showFeedback('');

  function updateCaptionCount(): void {
    captionCount.textContent = `${caption.value.length} / ${MAX_CAPTION_LENGTH}`;
  }

  function hideNotice(): void {
    clearTimeout(noticeTimer);
    notice.hidden = true;
  }

  function resetCopyButton(): void {
    clearTimeout(copyTimer);
    copyButton.innerHTML = COPY_LABEL;
  }

  const tabs = [...dialog.querySelectorAll<HTMLElement>('[data-share-tab]')];
  // `selectTab` uses the function returned here, so it must not run before this assignment is
  // complete.
  const showPanelOfTab = bindTabList(tabs, selectTab);
  function selectTab(chosen: HTMLElement): void {
    tab = chosen.dataset['shareTab'] as ShareTab;
    hideFeedback();
    query('.app-share-body').scrollTop = 0;
    showPanelOfTab(chosen);
    submitButton.innerHTML = SUBMIT_LABELS[tab];
    updateButtonsAndFocus();
  }

  function open(): void {
    // A capture can outlast its dialog, so a new opening has to wait until the old one has ended.
    if (isCapturing || isSharing || isDisposed) return;
    openingNumber++;
    hideNotice();
    caption.value = '';
    updateCaptionCount();
    clearScreenshot();
    // Brings back the image tab with its label and scroll position, whichever tab was used last.
    selectTab(tabs[0]);
    dialog.showModal();
    // Has to follow `showModal`, because a capture returns at once while the dialog is closed.
    void captureScreenshot();
  }

  async function captureScreenshot(): Promise<void> {
    if (isDisposed || isCapturing || isSharing || !dialog.open) return;
    const numberAtStart = openingNumber;
    isCapturing = true;
    // Removing the old picture first also disables the submit button, so nobody shares the
    // previous screenshot during a new capture.
    clearScreenshot();
    showPreview('loading', '正在準備截圖');
    updateButtonsAndFocus();
    try {
      // The messages thrown in this block are shown to the user as they are. An error with an
      // empty message gets the general text in `catch`.
      if (document.documentElement.dataset['sceneReady'] !== 'true')
        throw new Error('機場畫面尚未就緒，請稍後重新截圖。');
      const uri = await captureWithoutInterface();
      // Checked again after each wait, since the dialog may have closed meanwhile. `finally` still
      // runs on this return and frees the button.
      if (!isStillOpen(numberAtStart)) return;
      if (!SCREENSHOT_URI.test(uri)) throw new Error('無法讀取截圖，請重新截圖。');
      const isShown = await loadPreview(toPageUrl(uri));
      if (!isStillOpen(numberAtStart)) return;
      if (!isShown) throw new Error('截圖預覽未能載入，請重新截圖。');
      // Stores the native URI, not the page URL, because the share request passes it on as a file.
      screenshot = uri;
      showPreview('ready');
    } catch (cause) {
      console.warn('Cannot capture the scene', cause);
      if (isStillOpen(numberAtStart)) showPreview('error', (cause as Error).message || '無法準備截圖，請重新截圖。');
    } finally {
      isCapturing = false;
      updateButtonsAndFocus();
    }
  }

  async function captureWithoutInterface(): Promise<string> {
    // The class must come off even if the capture fails, hence the `finally` below.
    body.classList.add(CAPTURING_CLASS);
    try {
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame); // until the class is painted
      const { uri } = await maps.captureScene({ airport });
      return uri ?? '';
    } finally {
      body.classList.remove(CAPTURING_CLASS);
    }
  }

  /** Resolves with whether the preview has loaded, and with false when the dialog closes. */
  function loadPreview(source: string): Promise<boolean> {
    return new Promise((settle) => {
      const finish = (isShown: boolean) => {
        clearTimeout(timer);
        previewImage.onload = null;
        previewImage.onerror = null;
        settle(isShown);
      };
      // The last argument is passed to `finish`, so running out of time counts as not shown.
      const timer = setTimeout(finish, PREVIEW_TIMEOUT_MS, false);
      cancelPreview = () => finish(false);
      previewImage.onload = () => finish(true);
      previewImage.onerror = () => finish(false);
      // Set last, when the handlers and the time limit are already in place.
      previewImage.src = source;
    });
  }

  function createShareRequest(): ShareRequest {
    const title = `${shortName} · Quillbay`;
    const request = { title, url: link.href };
    if (tab === 'link') return { ...request, dialogTitle: '分享機場連結' };
    // An empty caption is dropped, so the text then starts with the title instead of a blank line.
    const text = [caption.value.trim(), title, '目前場景截圖，航機與設施含模型示意。'].filter(Boolean).join('\n');
    // The `!` holds because the submit button is disabled on the image tab until there is a
    // screenshot.
    return { ...request, dialogTitle: '分享機場截圖', files: [screenshot!], text };
  }

  async function shareSelection(): Promise<void> {
    if (isSharing || submitButton.disabled) return;
    // Must come before closing, because the `close` listener clears the screenshot that the
    // request reads.
    const request = createShareRequest();
    isSharing = true;
    updateButtonsAndFocus();
    try {
      // Listens before calling `close()`, so the event cannot be missed however fast the dialog
      // closes.
      const closed = new Promise((done) => dialog.addEventListener('close', done, { once: true }));
      dialog.close();
      await closed; // sent after the closing animation; only then may the system's share sheet open
      if (!isDisposed) await share(request);
    } catch (cause) {
      if (isDisposed || CANCELLED_BY_USER.test((cause as Error).message)) return;
      console.warn('Cannot share', cause);
      // Stops the timer of an earlier notice, which would otherwise hide this one too soon.
      hideNotice();
      notice.textContent = '分享失敗，請稍後再試。';
      notice.hidden = false;
      noticeTimer = setTimeout(hideNotice, NOTICE_MS);
    } finally {
      // Stays set until the native call has ended, so the dialog cannot be opened again before
      // that.
      isSharing = false;
      updateButtonsAndFocus();
    }
  }

  async function copyLink(): Promise<void> {
    if (isCopying || isSharing) return;
    const numberAtStart = openingNumber;
    isCopying = true;
    hideFeedback();
    updateButtonsAndFocus();
    try {
      await maps.copyAirportLink({ airport });
      if (!isStillOpen(numberAtStart)) return;
      // Clears the timer of an earlier copy, so the new label gets its full 2200 ms.
      resetCopyButton();
      copyButton.innerHTML = COPIED_LABEL;
      copyTimer = setTimeout(resetCopyButton, COPIED_MS);
      showFeedback('已複製機場連結。');
    } catch (cause) {
      console.warn('Cannot copy the link', cause);
      if (isStillOpen(numberAtStart)) showFeedback('無法複製，您可長按連結手動複製。');
    } finally {
      isCopying = false;
      updateButtonsAndFocus();
    }
  }

  trigger.addEventListener('click', open);
  caption.addEventListener('input', updateCaptionCount);
  query<HTMLTextAreaElement>('#app-share-url').addEventListener('click', ({ currentTarget }) =>
    (currentTarget as HTMLTextAreaElement).select(),
  );
  // The arrow function keeps the click event from being passed to `close` as the return value.
  query('[data-share-close]').addEventListener('click', () => dialog.close());
  recaptureButton.addEventListener('click', () => void captureScreenshot());
  submitButton.addEventListener('click', () => void shareSelection());
  copyButton.addEventListener('click', () => void copyLink());
  dialog.addEventListener('close', () => {
    // Raised before the preview is cancelled, so the waiting capture sees that it is out of date
    // and shows no error.
    openingNumber++;
    cancelPreview();
    clearScreenshot();
    resetCopyButton();
    hideFeedback();
    if (!isDisposed) trigger.focus({ preventScroll: true });
  });
  window.addEventListener(
    'pagehide',
    () => {
      // Set first, so that whatever finishes later neither moves the focus nor starts sharing.
      isDisposed = true;
      openingNumber++;
      hideNotice();
      resetCopyButton();
      cancelPreview();
      clearScreenshot();
      // Closes the dialog without an animation, and has to do so before the element is removed.
      sheet.dispose();
      dialog.remove();
      notice.remove();
      // A capture may still be waiting for its result with the class on the body.
      body.classList.remove(CAPTURING_CLASS);
    },
    { once: true },
  );
}
