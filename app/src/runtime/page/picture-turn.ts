/** On a slow line every picture holds up the others: those that nobody sees yet wait for those that one sees. */

const LOOK_AGAIN_MS = 250;
const NEXT_TRY_MS = 60_000; // not every phone tells when its network is back
const OTHER_PAGES = '.app-home-page[aria-hidden="true"]'; // they keep their place while another one shows

type Turn = { load: () => unknown; page: string | undefined };

let waiting: Turn[] = [];
let isWorking = false;

const isAwaited = (image: HTMLImageElement): boolean =>
  !image.complete &&
  image.getClientRects().length > 0 &&
  image.getBoundingClientRect().top < window.innerHeight &&
  !image.closest(OTHER_PAGES);

function findNext(): Turn | undefined {
  const { homePage } = document.documentElement.dataset;
  const opened = waiting.find(({ page }) => page !== undefined && page === homePage);
  return opened ?? ([...document.querySelectorAll('img')].some(isAwaited) ? undefined : waiting[0]);
}

async function work(): Promise<void> {
  isWorking = true;
  while (waiting.length > 0) {
    const next = findNext();
    waiting = waiting.filter((turn) => turn !== next);
    await (next ? next.load() : new Promise((done) => setTimeout(done, LOOK_AGAIN_MS)));
  }
  isWorking = false;
}

/**
 * Loads pictures when all that one sees have come or failed, or as soon as somebody opens that page of the app. Others get
 * their turn when `load` has settled; it does not throw.
 */
export function loadInTurn(load: () => unknown, page?: string): void {
  waiting.push({ load, page });
  if (!isWorking) void work();
}

/** Resolves when a picture that did not come may be asked for again. */
export async function untilNextTry(): Promise<void> {
  const leaving = new AbortController();
  const { signal } = leaving;
  await new Promise((done) => {
    setTimeout(done, NEXT_TRY_MS);
    window.addEventListener('online', done, { signal });
    document.addEventListener('airport-home-page-change', done, { signal });
  });
  leaving.abort();
}
