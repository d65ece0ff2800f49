export type AirportPhotosOptions = {
  document?: Document;
  matchMedia?: typeof window.matchMedia;
  MutationObserver?: typeof globalThis.MutationObserver;
};

/** Loads a photo into an image element. Calls `onEnd` at once if it has been loaded before. */
function loadPhoto(slot: HTMLImageElement, photo: string, onEnd: (hasLoaded: boolean) => void): void {
  slot.onload = () => onEnd(true);
  slot.onerror = () => onEnd(false);
  if (slot.getAttribute('src') !== photo) slot.src = photo;
  if (slot.complete) onEnd(slot.naturalWidth > 0);
}

/** Shows the selected airport's photo, by day or by night, behind the cards of a narrow screen. */
export function bindAirportPhotos({
  document = globalThis.document,
  matchMedia = (query) => window.matchMedia(query),
  MutationObserver = globalThis.MutationObserver,
}: AirportPhotosOptions = {}): { select(card: HTMLElement): void; dispose(): void } {
  const backdrop = document.getElementById('airport-photo-backdrop');
  const slots = [...(backdrop?.querySelectorAll('img') ?? [])];
  if (!backdrop || slots.length < 2) return { select() {}, dispose() {} };
  const root = document.documentElement;
  const narrow = matchMedia('(max-width: 767px)');
  let card: HTMLElement | undefined;
  /** Number of the latest choice of a photo. If an earlier choice loads later, it is not shown. */
  let generation = 0;

  function showSlot(visible: HTMLImageElement | undefined, airport = ''): void {
    for (const slot of slots) slot.hidden = slot !== visible;
    if (visible) backdrop!.dataset['airport'] = airport;
    else delete backdrop!.dataset['airport'];
  }

  /** Shows the photo of the selected card. The previous one stays visible until the new one has loaded. */
  function updatePhoto(): void {
    generation += 1;
    const ownGeneration = generation;
    const { photoDay, photoNight, cardAirport } = card?.dataset ?? {};
    const photo = root.classList.contains('night') ? photoNight : photoDay;
    if (!narrow.matches || !photo) {
      showSlot(undefined);
      return;
    }
    const visibleSlot = slots.find((slot) => !slot.hidden);
    if (visibleSlot?.getAttribute('src') === photo) return;

    const hiddenSlot = slots.find((slot) => slot !== visibleSlot)!;
    loadPhoto(hiddenSlot, photo, (hasLoaded) => {
      if (ownGeneration === generation) showSlot(hasLoaded ? hiddenSlot : undefined, cardAirport);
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
