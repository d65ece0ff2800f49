import { waitForRetry } from '../../runtime/page/picture-turn';

const OWN_IMAGE_PREFIX = '/static/'; // only the app's own pictures are handled here
/** Elements with changing pictures, such as one for day and one for night. */
const PHOTO_CONTAINERS = '.app-trips-hero, .app-home-airport-photo';

const targetImage = ({ target }: Event): HTMLImageElement | null =>
  target instanceof HTMLImageElement ? target : null;
const findPhotoContainer = (image: HTMLImageElement | null) => image?.closest(PHOTO_CONTAINERS);

/** Returns an empty picture of the same size, because browsers draw a border around a missing one. */
function blankImageUrl(image: HTMLImageElement): string {
  const width = image.getAttribute('width') ?? 1;
  const height = image.getAttribute('height') ?? 1;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"/>`;
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

/**
 * Tries again to load pictures that have failed. Meanwhile, elements with changing pictures show the previous one, and
 * others a blank one.
 */
export function replaceMissingPictures(page: Document = document): void {
  /** A copy of the last picture that each element has loaded. It stays in memory, so that it also appears offline. */
  const loadedImages = new WeakMap<Element, HTMLImageElement>();

  function onLoad(event: Event): void {
    const image = targetImage(event);
    const container = findPhotoContainer(image);
    if (container && image!.getAttribute('src')?.startsWith(OWN_IMAGE_PREFIX))
      loadedImages.set(container, image!.cloneNode() as HTMLImageElement);
  }

  function replacementUrl(image: HTMLImageElement, failedUrl: string): string {
    const container = findPhotoContainer(image);
    const lastUrl = container && loadedImages.get(container)?.getAttribute('src');
    return lastUrl && lastUrl !== failedUrl ? lastUrl : blankImageUrl(image);
  }

  async function onError(event: Event): Promise<void> {
    const image = targetImage(event);
    const failedUrl = image?.getAttribute('src');
    if (!failedUrl?.startsWith(OWN_IMAGE_PREFIX)) return;
    // A hidden picture is only preloaded, and keeps its URL, because the code that shows it later looks for this URL.
    const urlUntilRetry = image!.hidden ? failedUrl : replacementUrl(image!, failedUrl);
    if (urlUntilRetry !== failedUrl) image!.src = urlUntilRetry;
    await waitForRetry();
    const isStillWanted = image!.isConnected && image!.getAttribute('src') === urlUntilRetry;
    if (isStillWanted) image!.src = failedUrl;
  }

  page.addEventListener('load', onLoad, true); // capturing, because these events do not bubble
  page.addEventListener('error', onError, true);
}
