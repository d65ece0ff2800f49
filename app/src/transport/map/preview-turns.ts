import type { TransportRouteMap } from './map-types';

type Card = { onReplaced(): void };

/**
 * Lets several cards share the map for their route previews. A new preview replaces that of another card, and calls the
 * other card's `onReplaced`. A card can only remove its own preview.
 */
export function createPreviewMapSharing(map: TransportRouteMap) {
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
