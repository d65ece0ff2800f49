import type { RouteMapPreview, TransportRouteMap } from './map-types';

/** `onReplaced` is called when the route of another card replaces the one of this card. */
type Card = { onReplaced(): void };

/**
 * The bus card and the road card show their routes on the same map, but only one at a time. Returns a function that
 * creates a `TransportRouteMap` for a card. With it, a card can replace the other card's route, but not remove it.
 */
export function shareMapBetweenCards(map: TransportRouteMap) {
  let shownCard: Card | undefined;

  function showRoute(card: Card, route: RouteMapPreview): void {
    const previousCard = shownCard;
    shownCard = card;
    if (previousCard !== card) previousCard?.onReplaced();
    map.preview(route);
  }

  function removeRoute(card: Card): void {
    if (shownCard !== card) return;
    shownCard = undefined;
    map.preview(null);
  }

  return function createMapForCard(card: Card): TransportRouteMap {
    return {
      ...map,
      preview(route) {
        if (route) showRoute(card, route);
        else removeRoute(card);
      },
    };
  };
}
