import type { RouteMapPreview, TransportRouteMap } from './map-types';

/** `onReplaced` is called when the route of another card replaces the one of this card. */
type Card = { onReplaced(): void };

/**
 * The bus card and the card for taxis and walks share one map, which shows the route of only one card at a time.
 * Returns a function that creates a `TransportRouteMap` for a card. When a card shows a route, it replaces the other
 * card's route. When a card removes its route, the other card's route stays.
 */
export function shareMapBetweenCards(map: TransportRouteMap) {
  let cardOfShownRoute: Card | undefined;

  function showRoute(card: Card, route: RouteMapPreview): void {
    const previousCard = cardOfShownRoute;
    cardOfShownRoute = card;
    if (previousCard !== card) previousCard?.onReplaced();
    map.preview(route);
  }

  function removeRoute(card: Card): void {
    if (cardOfShownRoute !== card) return;
    cardOfShownRoute = undefined;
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
