/** On a slow line every picture holds up the others: those that nobody sees yet wait for those that one sees. */

const LOOK_AGAIN_MS = 250;
const OTHER_PAGES = '.app-home-page[aria-hidden="true"]'; // they keep their place while another one shows

const isAwaited = (image: HTMLImageElement): boolean =>
  !image.complete &&
  image.getClientRects().length > 0 &&
  image.getBoundingClientRect().top < window.innerHeight &&
  !image.closest(OTHER_PAGES);

/** Resolves when all pictures that one sees have come or failed, or as soon as somebody opens that page of the app. */
export async function untilPictureTurn(page?: string): Promise<void> {
  const root = document.documentElement;
  while ([...document.querySelectorAll('img')].some(isAwaited) && (!page || root.dataset['homePage'] !== page))
    await new Promise((done) => setTimeout(done, LOOK_AGAIN_MS));
}
