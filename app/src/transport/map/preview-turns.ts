import type { TransportRouteMap } from './map-types';

type Card = { onReplaced(): void };

/**
 * Lets several cards share the map for their route previews. The latest preview replaces the one of another card, whose
 * `onReplaced` is called. A card can only remove its own preview.
 */
export function sharePreviewMap(map: TransportRouteMap) {
  let shownCard: Card | undefined;

  return (onReplaced: () => void): TransportRouteMap => {
    const thisCard: Card = { onReplaced };
    return {
      ...map,
      preview(route) {
        if (!route && shownCard !== thisCard) return;
        const replacedCard = shownCard === thisCard ? undefined : shownCard;
        shownCard = route ? thisCard : undefined;
        replacedCard?.onReplaced();
        map.preview(route);
      },
    };
  };
}
