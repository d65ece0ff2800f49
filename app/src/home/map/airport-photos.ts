export type AirportPhotosOptions = {
  document?: Document;
  matchMedia?: typeof window.matchMedia;
  MutationObserver?: typeof globalThis.MutationObserver;
};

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
  /** Number of the latest update. Photos that earlier updates have requested are ignored when they load. */
  let generation = 0;

  function showSlot(visible: HTMLImageElement | undefined, airport = ''): void {
    for (const slot of slots) slot.hidden = slot !== visible;
    if (visible) backdrop!.dataset['airport'] = airport;
    else delete backdrop!.dataset['airport'];
  }

  function update(): void {
    generation += 1;
    const updateGeneration = generation;
    const { photoDay, photoNight, cardAirport } = card?.dataset ?? {};
    const photo = root.classList.contains('night') ? photoNight : photoDay;
    if (!narrow.matches || !photo) {
      showSlot(undefined);
      return;
    }
    const visibleSlot = slots.find((slot) => !slot.hidden);
    if (visibleSlot?.getAttribute('src') === photo) return;

    const hiddenSlot = slots.find((slot) => slot !== visibleSlot)!;
    const onLoadEnd = (loaded: boolean) => {
      if (updateGeneration === generation) showSlot(loaded ? hiddenSlot : undefined, cardAirport);
    };
    hiddenSlot.onload = () => onLoadEnd(true);
    hiddenSlot.onerror = () => onLoadEnd(false);
    if (hiddenSlot.getAttribute('src') !== photo) hiddenSlot.src = photo;
    if (hiddenSlot.complete) onLoadEnd(hiddenSlot.naturalWidth > 0);
  }

  const observer = new MutationObserver(update);
  observer.observe(root, { attributes: true, attributeFilter: ['class'] });
  narrow.addEventListener('change', update);
  return {
    select(next) {
      card = next;
      update();
    },
    dispose() {
      generation += 1;
      observer.disconnect();
      narrow.removeEventListener('change', update);
    },
  };
}
