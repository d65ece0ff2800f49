import { untilNextTry } from '../../runtime/page/picture-turn';

const OWN_IMAGE_PREFIX = '/static/'; // others have a stand-in of their own
/** Places that have another picture at another hour. */
const PHOTO_CONTAINERS = '.app-trips-hero, .app-home-airport-photo';

const targetImage = ({ target }: Event): HTMLImageElement | null =>
  target instanceof HTMLImageElement ? target : null;
const photoContainerOf = (image: HTMLImageElement | null) => image?.closest(PHOTO_CONTAINERS);

/** A picture of nothing, in the same shape: around a missing one browsers draw a frame. */
function blankImageUrl(image: HTMLImageElement): string {
  const [width, height] = ['width', 'height'].map((name) => image.getAttribute(name) ?? 1);
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"/>`;
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

/** Asks again for pictures that did not come. A scene shows its last one until then, and other places show none. */
export function replaceMissingPictures(page: Document = document): void {
  /** A copy keeps what was loaded, also without a network. */
  const loadedImages = new WeakMap<Element, HTMLImageElement>();

  function onLoad(event: Event): void {
    const image = targetImage(event);
    const container = photoContainerOf(image);
    if (container && image!.getAttribute('src')?.startsWith(OWN_IMAGE_PREFIX))
      loadedImages.set(container, image!.cloneNode() as HTMLImageElement);
  }

  function replacementUrl(image: HTMLImageElement, failedUrl: string): string {
    if (image.hidden) return failedUrl; // whoever hides it waits for this one
    const container = photoContainerOf(image);
    const lastUrl = container && loadedImages.get(container)?.getAttribute('src');
    return lastUrl && lastUrl !== failedUrl ? lastUrl : blankImageUrl(image);
  }

  async function onError(event: Event): Promise<void> {
    const image = targetImage(event);
    const failedUrl = image?.getAttribute('src');
    if (!failedUrl?.startsWith(OWN_IMAGE_PREFIX)) return;
    const replacement = replacementUrl(image!, failedUrl);
    if (replacement !== failedUrl) image!.src = replacement;
    await untilNextTry();
    if (image!.isConnected && image!.getAttribute('src') === replacement) image!.src = failedUrl;
  }

  page.addEventListener('load', onLoad, true); // neither of them bubbles
  page.addEventListener('error', onError, true);
}
