export type AirportPhotosOptions = {
  document?: Document;
  matchMedia?: typeof window.matchMedia;
  MutationObserver?: typeof globalThis.MutationObserver;
};

/** Loads a photo into an image element. Calls `onEnd` at once if it has been loaded before. */
function loadPhoto(image: HTMLImageElement, photo: string, onEnd: (hasLoaded: boolean) => void): void {
  image.onload = () => onEnd(true);
  image.onerror = () => onEnd(false);
  if (image.getAttribute('src') !== photo) image.src = photo;
  if (image.complete) onEnd(image.naturalWidth > 0);
}

/**
 * On narrow screens, shows a photo of the selected airport behind the cards. Each airport has one for the light theme
 * and one for the dark theme.
 */
export function bindAirportPhotos({
  document = globalThis.document,
  matchMedia = (query) => window.matchMedia(query),
  MutationObserver = globalThis.MutationObserver,
}: AirportPhotosOptions = {}): { select(card: HTMLElement): void; dispose(): void } {
  const backdrop = document.getElementById('airport-photo-backdrop');
  const images = [...(backdrop?.querySelectorAll('img') ?? [])];
  if (!backdrop || images.length < 2) return { select() {}, dispose() {} };
  const root = document.documentElement;
  const narrow = matchMedia('(max-width: 767px)');
  let card: HTMLElement | undefined;
  /** Increases whenever a photo is chosen, so that one that finishes loading after a newer choice is ignored. */
  let generation = 0;

  function showOnlyImage(shownImage: HTMLImageElement | undefined, airport = ''): void {
    for (const image of images) image.hidden = image !== shownImage;
    if (shownImage) backdrop!.dataset['airport'] = airport;
    else delete backdrop!.dataset['airport'];
  }

  /** Shows the photo of the selected card. The previous one stays visible until the new one has loaded. */
  function updatePhoto(): void {
    generation += 1;
    const ownGeneration = generation;
    const { photoDay, photoNight, cardAirport } = card?.dataset ?? {};
    const photo = root.classList.contains('night') ? photoNight : photoDay;
    if (!narrow.matches || !photo) {
      showOnlyImage(undefined);
      return;
    }
    const visibleImage = images.find((image) => !image.hidden);
    if (visibleImage?.getAttribute('src') === photo) return;

    const hiddenImage = images.find((image) => image !== visibleImage)!;
    loadPhoto(hiddenImage, photo, (hasLoaded) => {
      if (ownGeneration === generation) showOnlyImage(hasLoaded ? hiddenImage : undefined, cardAirport);
    });
  }

  const observer = new MutationObserver(updatePhoto);
  observer.observe(root, { attributes: true, attributeFilter: ['class'] });
  narrow.addEventListener('change', updatePhoto);
  return {
    select(next) {
      card = next;
      updatePhoto();
    },
    dispose() {
      generation += 1;
      observer.disconnect();
      narrow.removeEventListener('change', updatePhoto);
    },
  };
}
