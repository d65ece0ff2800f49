/*
 * Rotates the pictures of the loading screen by cross-fading two stacked layers: the inactive one
 * loads the next picture, then they swap the `is-active` class. One timer drives this, and it is
 * set again only after a picture has loaded or failed. Hiding the page or a changed motion
 * preference cancels a change in progress, and everything is disposed of once the screen is
 * leaving, hidden or removed.
 */
import { markLoadingArtReady } from '../../runtime/page/loading-overlay';
import { landscapePicture, portraitPicture } from '../../runtime/page/loading-screen-markup';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';

export type LoadingBackgroundOptions = {
  interval?: number;
  events?: EventTarget;
  reducedMotion?: MediaQueryList;
};

/** Shows the loading screen's pictures one after the other, with slow transitions. */
export function bindLoadingBackground(
  screen: HTMLElement | null,
  {
    interval = 5000,
    events = window,
    reducedMotion = matchMedia('(prefers-reduced-motion: reduce)'),
  }: LoadingBackgroundOptions = {},
): () => void {
  const layers = [...(screen?.querySelectorAll<HTMLElement>('[data-loading-layer]') ?? [])];
  const names = readSceneNames(screen);
  // The swap needs exactly two layers and at least two names. Otherwise nothing is bound, and the
  // caller still gets a function it can call.
  if (!screen || layers.length !== 2 || names.length < 2) return () => undefined;

  const failedIndexes = new Set<number>();
  // A missing or non-numeric index becomes `NaN`, which falls back to 0.
  let currentIndex = Number(screen.dataset['loadingIndex']) || 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let latestChangeId = 0; // a picture change that is still loading gives up if this is no longer its id
  let isDisposed = false;

  const isScreenGone = () =>
    !screen.isConnected ||
    screen.hidden ||
    screen.classList.contains('is-leaving') ||
    screen.classList.contains('done');
  const canAdvance = () => !isDisposed && !isScreenGone() && isPageVisible() && !reducedMotion.matches;

  function scheduleNext(): void {
    // Clearing first keeps at most one timer pending, however often this is called.
    clearTimeout(timer);
    if (canAdvance()) timer = setTimeout(showNextPicture, interval);
  }

  async function showNextPicture(): Promise<void> {
    // The current picture comes last: with 4 names and index 1, the order is 2, 3, 0, 1. Finding
    // the current index therefore means that all others have failed, and the rotation ends without
    // a new timer.
    const followingIndexes = names.map((_, offset) => (currentIndex + 1 + offset) % names.length);
    const nextIndex = followingIndexes.find((index) => !failedIndexes.has(index));
    if (nextIndex === undefined || nextIndex === currentIndex || !canAdvance()) return;
    latestChangeId += 1;
    const thisChangeId = latestChangeId;
    const activeLayer = layers.find((layer) => layer.classList.contains('is-active')) ?? layers[0];
    const nextLayer = layers.find((layer) => layer !== activeLayer)!;
    const image = nextLayer.querySelector('img')!;
    nextLayer.querySelector('source')!.srcset = portraitPicture(names[nextIndex]);
    image.hidden = false;
    image.src = landscapePicture(names[nextIndex]);
    const isLoaded = await image.decode().then(
      () => true,
      () => false,
    );
    // Nothing is scheduled here, because `restartOrDispose` has already set a new timer if it
    // changed the id.
    if (thisChangeId !== latestChangeId || !canAdvance()) return;
    if (isLoaded) {
      nextLayer.classList.add('is-active');
      activeLayer.classList.remove('is-active');
      currentIndex = nextIndex;
      screen!.dataset['loadingScene'] = names[nextIndex];
    } else {
      // `currentIndex` stays, so the next attempt starts from the same picture and skips this one.
      // It comes a full interval later.
      failedIndexes.add(nextIndex);
    }
    scheduleNext();
  }

  const cancelCurrentChange = () => {
    latestChangeId += 1;
  };
  function restartOrDispose(): void {
    // Must come first, or a picture that is still decoding could swap the layers and set the timer
    // again, cutting the new interval short.
    cancelCurrentChange();
    if (isScreenGone()) dispose();
    else scheduleNext();
  }
  const disposeIfScreenGone = () => {
    if (isScreenGone()) dispose();
  };

  const observer = new MutationObserver(disposeIfScreenGone);
  observer.observe(screen, { attributes: true, attributeFilter: ['class', 'hidden'] });
  // Removing the screen changes no attribute of its own, so its parent has to be observed too.
  if (screen.parentNode) observer.observe(screen.parentNode, { childList: true });
  const abortController = new AbortController();
  onVisibilityChange(restartOrDispose, abortController.signal);
  reducedMotion.addEventListener('change', restartOrDispose);
  events.addEventListener('pagehide', dispose);
  const stopWaitingForArt = markLoadingArtReady(screen);
  scheduleNext();

  function dispose(): void {
    if (isDisposed) return;
    // Set before the cleanup, so that `canAdvance` is false for good and repeated calls return
    // early.
    isDisposed = true;
    cancelCurrentChange();
    clearTimeout(timer);
    stopWaitingForArt();
    observer.disconnect();
    abortController.abort();
    reducedMotion.removeEventListener('change', restartOrDispose);
    events.removeEventListener('pagehide', dispose);
  }
  return dispose;
}

function readSceneNames(screen: HTMLElement | null): string[] {
  try {
    const names: unknown = JSON.parse(screen?.querySelector('[data-loading-scenes]')?.textContent ?? '[]');
    // Entries that are not strings are dropped, so indexes refer to the filtered list.
    return Array.isArray(names) ? names.filter((name) => typeof name === 'string') : [];
  } catch {
    return []; // without a list of pictures, the loading screen keeps the one in its HTML
  }
}
