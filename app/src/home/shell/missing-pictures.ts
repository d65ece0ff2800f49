import { untilNextTry } from '../../runtime/page/picture-turn';

const OWN_PICTURES = '/static/'; // others have a stand-in of their own
/** Places that have another picture at another hour. */
const SCENES = '.app-trips-hero, .app-home-airport-photo';

const imageOf = ({ target }: Event): HTMLImageElement | null => (target instanceof HTMLImageElement ? target : null);
const sceneOf = (image: HTMLImageElement | null) => image?.closest(SCENES);

/** A picture of nothing, in the same shape: around a missing one browsers draw a frame. */
function emptyLike(image: HTMLImageElement): string {
  const [width, height] = ['width', 'height'].map((name) => image.getAttribute(name) ?? 1);
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"/>`;
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

/** Asks again for pictures that did not come. A scene shows its last one until then, and other places show none. */
export function replaceMissingPictures(page: Document = document): void {
  /** A copy keeps what was loaded, also without a network. */
  const lastOf = new WeakMap<Element, HTMLImageElement>();

  function onLoad(event: Event): void {
    const image = imageOf(event);
    const scene = sceneOf(image);
    if (scene && image!.getAttribute('src')?.startsWith(OWN_PICTURES))
      lastOf.set(scene, image!.cloneNode() as HTMLImageElement);
  }

  function standInFor(image: HTMLImageElement, missing: string): string {
    if (image.hidden) return missing; // whoever hides it waits for this one
    const scene = sceneOf(image);
    const last = scene && lastOf.get(scene)?.getAttribute('src');
    return last && last !== missing ? last : emptyLike(image);
  }

  async function onError(event: Event): Promise<void> {
    const image = imageOf(event);
    const missing = image?.getAttribute('src');
    if (!missing?.startsWith(OWN_PICTURES)) return;
    const standIn = standInFor(image!, missing);
    if (standIn !== missing) image!.src = standIn;
    await untilNextTry();
    if (image!.isConnected && image!.getAttribute('src') === standIn) image!.src = missing;
  }

  page.addEventListener('load', onLoad, true); // neither of them bubbles
  page.addEventListener('error', onError, true);
}
