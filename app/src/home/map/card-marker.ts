import { isPageVisible } from '../../runtime/page/page-visibility';
import { overlaps, type Rect } from './label-room';

const MAP_MARGIN_PX = 12;
const DOT_GAP_PX = 22;
const MIN_SPACE_ABOVE_PX = 30;
const STRIP_GAP_PX = 8;
const CONNECTOR_INSET_PX = 10;
const FADE_MS = { out: 70, in: 110 };

type Size = { width: number; height: number };

/**
 * Returns where to place the tag with an airport's name: above its dot, or below if there is no room or if the info
 * strip is in the way.
 */
export function placeTag(dot: { x: number; y: number }, tag: Size, mapWidth: number, infoStrip?: Rect) {
  const left = Math.max(MAP_MARGIN_PX, Math.min(dot.x - tag.width / 2, mapWidth - tag.width - MAP_MARGIN_PX));
  const topBelowDot = dot.y + DOT_GAP_PX;
  const hasRoomAbove = dot.y >= tag.height + MIN_SPACE_ABOVE_PX;
  let top = hasRoomAbove ? dot.y - tag.height - DOT_GAP_PX : topBelowDot;
  if (infoStrip && overlaps({ left, top, ...tag }, infoStrip))
    top = Math.max(topBelowDot, infoStrip.top + infoStrip.height + STRIP_GAP_PX);
  const connectorX = Math.max(left + CONNECTOR_INSET_PX, Math.min(dot.x, left + tag.width - CONNECTOR_INSET_PX));
  return { left, top, connectorX };
}

/** Returns the dot on the map for the airport of a card. */
function findDot({ ownerDocument, dataset }: HTMLElement): Element | null {
  const icao = dataset['cardAirport'];
  return ownerDocument.querySelector(
    `[data-map-airport="${icao}"] .airport-dot, [data-upcoming-airport="${icao}"] .upcoming-dot`,
  );
}

export type CardMarkerOptions = { document: Document; prefersReducedMotion: () => boolean };

/** Marks the airport of the current card on the map, with a ring and with a tag that shows its name. */
export function createCardMarker({ document, prefersReducedMotion }: CardMarkerOptions) {
  const island = document.getElementById('island-map');
  const marker = document.getElementById('airport-map-marker');
  const tag = document.getElementById('airport-map-tag');
  const radar = document.getElementById('airport-map-radar');
  const connector = marker?.querySelector<HTMLElement>('.airport-map-connector');
  const infoStrip = document.getElementById('map-hud');
  let shownCard: HTMLElement | undefined;
  let currentFade: Animation | undefined;

  /**
   * Moves the marker to the airport's dot. Reads all positions before it changes any, so that the browser calculates
   * the layout only once.
   */
  function updatePosition(): void {
    const dot = shownCard && findDot(shownCard);
    if (!island || !marker || !tag || !dot) return;
    marker.hidden = false;
    tag.hidden = false;
    const map = island.getBoundingClientRect();
    const rectOnMap = (element: Element): Rect => {
      const { left, top, width, height } = element.getBoundingClientRect();
      return { left: left - map.left, top: top - map.top, width, height };
    };
    const dotRect = rectOnMap(dot);
    const centre = { x: dotRect.left + dotRect.width / 2, y: dotRect.top + dotRect.height / 2 };
    const size = { width: tag.offsetWidth, height: tag.offsetHeight };
    const { left, top, connectorX } = placeTag(
      centre,
      size,
      island.clientWidth,
      infoStrip ? rectOnMap(infoStrip) : undefined,
    );

    const isTagBelowDot = top > centre.y;
    const connectorTop = isTagBelowDot ? centre.y : top + size.height;
    const connectorBottom = isTagBelowDot ? top : centre.y;
    tag.style.transform = `translate(${left}px, ${top}px)`;
    if (radar) radar.style.transform = `translate(${centre.x}px, ${centre.y}px)`;
    if (!connector) return;
    connector.style.transform = `translate(${connectorX}px, ${connectorTop}px)`;
    connector.style.height = `${Math.max(0, connectorBottom - connectorTop)}px`;
  }

  /** Moves the marker to the airport of a card, and writes its name and code on the tag. */
  function markAirportOf(card: HTMLElement): void {
    shownCard = card;
    if (!marker || !tag) return;
    marker.classList.toggle('is-upcoming', card.hasAttribute('data-upcoming-card'));
    const nameElement = tag.querySelector('strong');
    const codeElement = tag.querySelector('span');
    if (nameElement) nameElement.textContent = card.querySelector('strong')?.textContent ?? '';
    if (codeElement) codeElement.textContent = card.querySelector('.airport-card-code')?.textContent ?? '';
    updatePosition();
  }

  function cancelFade(): void {
    currentFade?.cancel();
    currentFade = undefined;
  }

  function startFade(opacities: number[], duration: number): Animation {
    currentFade = marker!.animate({ opacity: opacities }, { duration, fill: 'forwards' });
    return currentFade;
  }

  async function fadeTo(card: HTMLElement): Promise<void> {
    const currentOpacity = Number(getComputedStyle(marker!).opacity);
    cancelFade();
    const fadeOut = startFade([currentOpacity, 0], FADE_MS.out);
    await fadeOut.finished;
    if (currentFade !== fadeOut) return; // the card has changed again
    markAirportOf(card);
    const fadeIn = startFade([0, 1], FADE_MS.in);
    fadeOut.cancel(); // only now, because it has kept the marker invisible until here
    await fadeIn.finished;
    if (currentFade === fadeIn) cancelFade();
  }

  function switchTo(card: HTMLElement): void {
    const canFade = typeof marker?.animate === 'function' && !prefersReducedMotion() && isPageVisible(document);
    if (shownCard && canFade) {
      fadeTo(card).catch(() => undefined); // cancelled, because the card has changed again
      return;
    }
    cancelFade();
    markAirportOf(card);
  }

  return {
    switchTo,
    updatePosition,
    /**
     * Stops or restarts the marker's pulse. When it stops, also ends a running fade and marks the airport of `card`.
     */
    setPaused(paused: boolean, card?: HTMLElement): void {
      marker?.classList.toggle('is-paused', paused);
      if (!paused) return;
      cancelFade();
      if (card) markAirportOf(card);
    },
    dispose: cancelFade,
  };
}
