import { isPageVisible } from '../../runtime/page/page-visibility';
import { overlaps, type Rect } from './label-room';

const EDGE_PX = 12;
const FROM_DOT_PX = 22;
const ABOVE_ROOM_PX = 30;
const BELOW_STRIP_PX = 8;
const CONNECTOR_INSET_PX = 10;
const FADE_MS = { out: 70, in: 110 };

type Size = { width: number; height: number };

/** Where the name of the airport at a dot goes: above it, or below where there is no room or the map's strip lies. */
export function placeTag(dot: { x: number; y: number }, tag: Size, mapWidth: number, strip?: Rect) {
  const left = Math.max(EDGE_PX, Math.min(dot.x - tag.width / 2, mapWidth - tag.width - EDGE_PX));
  let top = dot.y < tag.height + ABOVE_ROOM_PX ? dot.y + FROM_DOT_PX : dot.y - tag.height - FROM_DOT_PX;
  if (strip && overlaps({ left, top, ...tag }, strip))
    top = Math.max(dot.y + FROM_DOT_PX, strip.top + strip.height + BELOW_STRIP_PX);
  const connectorX = Math.max(left + CONNECTOR_INSET_PX, Math.min(dot.x, left + tag.width - CONNECTOR_INSET_PX));
  return { left, top, connectorX };
}

/** On the map, of the airport that a card is about. */
function findDot({ ownerDocument, dataset }: HTMLElement): Element | null {
  const icao = dataset['cardAirport'];
  return ownerDocument.querySelector(
    `[data-map-airport="${icao}"] .airport-dot, [data-upcoming-airport="${icao}"] .upcoming-dot`,
  );
}

export type CardMarkerOptions = { document: Document; isCalm: () => boolean };

/** The ring on the airport of the card in front, and its name beside it. */
export function createCardMarker({ document, isCalm }: CardMarkerOptions) {
  const island = document.getElementById('island-map');
  const marker = document.getElementById('airport-map-marker');
  const tag = document.getElementById('airport-map-tag');
  const radar = document.getElementById('airport-map-radar');
  const connector = marker?.querySelector<HTMLElement>('.airport-map-connector');
  const strip = document.getElementById('map-hud');
  let shown: HTMLElement | undefined;
  let animation: Animation | undefined;
  let generation = 0;

  /** All measuring comes before all writing. */
  function place(): void {
    const dot = shown && findDot(shown);
    if (!island || !marker || !tag || !dot) return;
    marker.hidden = false;
    tag.hidden = false;
    const map = island.getBoundingClientRect();
    const within = (element: Element): Rect => {
      const { left, top, width, height } = element.getBoundingClientRect();
      return { left: left - map.left, top: top - map.top, width, height };
    };
    const spot = within(dot);
    const centre = { x: spot.left + spot.width / 2, y: spot.top + spot.height / 2 };
    const size = { width: tag.offsetWidth, height: tag.offsetHeight };
    const { left, top, connectorX } = placeTag(centre, size, island.clientWidth, strip ? within(strip) : undefined);

    const isBelow = top > centre.y;
    const from = isBelow ? centre.y : top + size.height;
    const until = isBelow ? top : centre.y;
    tag.style.transform = `translate(${left}px, ${top}px)`;
    if (radar) radar.style.transform = `translate(${centre.x}px, ${centre.y}px)`;
    if (!connector) return;
    connector.style.transform = `translate(${connectorX}px, ${from}px)`;
    connector.style.height = `${Math.max(0, until - from)}px`;
  }

  function show(card: HTMLElement): void {
    shown = card;
    if (!marker || !tag) return;
    marker.classList.toggle('is-upcoming', card.hasAttribute('data-upcoming-card'));
    const [name, code] = [tag.querySelector('strong'), tag.querySelector('span')];
    if (name) name.textContent = card.querySelector('strong')?.textContent ?? '';
    if (code) code.textContent = card.querySelector('.airport-card-code')?.textContent ?? '';
    place();
  }

  function cancel(): void {
    generation += 1;
    animation?.cancel();
    animation = undefined;
  }

  async function fade(frames: number[], duration: number): Promise<void> {
    animation = marker!.animate({ opacity: frames }, { duration, fill: 'forwards' });
    await animation.finished;
  }

  async function fadeTo(card: HTMLElement): Promise<void> {
    const from = Number(getComputedStyle(marker!).opacity);
    cancel();
    const current = generation;
    await fade([from, 0], FADE_MS.out);
    if (current !== generation) return;
    const gone = animation;
    show(card);
    const back = fade([0, 1], FADE_MS.in);
    gone?.cancel();
    await back;
    if (current === generation) cancel();
  }

  function swap(card: HTMLElement): void {
    if (shown && marker && !isCalm() && isPageVisible(document) && typeof marker.animate === 'function') {
      fadeTo(card).catch(() => undefined); // a newer card has cancelled it
      return;
    }
    cancel();
    show(card);
  }

  return {
    swap,
    place,
    /** A page that nobody sees neither pulses nor fades. */
    setPaused(paused: boolean, card?: HTMLElement): void {
      marker?.classList.toggle('is-paused', paused);
      if (!paused) return;
      cancel();
      if (card) show(card);
    },
    dispose: cancel,
  };
}
