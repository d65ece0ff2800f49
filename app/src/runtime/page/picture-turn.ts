/** Loads hidden pictures after the visible ones, because all share one connection. */

const CHECK_MS = 250; // How often to check whether the visible pictures have loaded.
const RETRY_MS = 60_000; // Maximum wait before a retry, because not every phone reports when its network is back.
// Selects hidden pages. They keep their layout, so their pictures would otherwise count as visible.
const HIDDEN_PAGES = '.app-home-page[aria-hidden="true"]';

type QueuedPicture = { load: () => unknown; page: string | undefined };

let queue: QueuedPicture[] = [];
let isWorking = false;

const isVisibleAndLoading = (image: HTMLImageElement): boolean =>
  !image.complete &&
  image.getClientRects().length > 0 &&
  image.getBoundingClientRect().top < window.innerHeight &&
  !image.closest(HIDDEN_PAGES);

/** Returns the next picture that may be loaded now, or undefined if all of them must wait. */
function nextAllowedPicture(): QueuedPicture | undefined {
  const { homePage } = document.documentElement.dataset;
  const pictureOfOpenPage = queue.find(({ page }) => page !== undefined && page === homePage);
  if (pictureOfOpenPage) return pictureOfOpenPage;
  const mustWaitForVisiblePictures = [...document.querySelectorAll('img')].some(isVisibleAndLoading);
  return mustWaitForVisiblePictures ? undefined : queue[0];
}

async function loadQueuedPictures(): Promise<void> {
  isWorking = true;
  while (queue.length > 0) {
    const next = nextAllowedPicture();
    if (next) {
      queue = queue.filter((picture) => picture !== next);
      await next.load();
    } else await new Promise((done) => setTimeout(done, CHECK_MS));
  }
  isWorking = false;
}

/**
 * Loads pictures one after the other, once all visible ones have loaded or failed. Loads a picture earlier if the user
 * opens its `page`. `load` must not reject.
 */
export function loadAfterVisiblePictures(load: () => unknown, page?: string): void {
  queue.push({ load, page });
  if (!isWorking) void loadQueuedPictures();
}

/**
 * Resolves when it makes sense to request a failed picture again: after a minute, when the network is back or when the
 * user opens another page.
 */
export async function waitForRetry(): Promise<void> {
  const listeners = new AbortController();
  const { signal } = listeners;
  await new Promise((done) => {
    setTimeout(done, RETRY_MS);
    window.addEventListener('online', done, { signal });
    document.addEventListener('airport-home-page-change', done, { signal });
  });
  listeners.abort();
}
