import type { RouteMapPreview, TransportRouteMap } from './map-types';

/** `onReplaced` is called when another card shows its preview instead. */
type Card = { onReplaced(): void };

/**
 * Lets several cards share the map for their route previews. Returns a function that creates the map for a card. On
 * that map, a new preview replaces the one of another card, and the card can remove only its own preview.
 */
export function createPreviewMapSharing(map: TransportRouteMap) {
  let shownCard: Card | undefined;

  function showPreviewOf(card: Card, route: RouteMapPreview): void {
    const previousCard = shownCard;
    shownCard = card;
    if (previousCard !== card) previousCard?.onReplaced();
    map.preview(route);
  }

  function removePreviewOf(card: Card): void {
    if (shownCard !== card) return;
    shownCard = undefined;
    map.preview(null);
  }

  return function createMapForCard(card: Card): TransportRouteMap {
    return { ...map, preview: (route) => (route ? showPreviewOf(card, route) : removePreviewOf(card)) };
  };
}
