import type { TransportRouteMap } from './map-types';

/**
 * Lets several cards share the map for their route previews. The latest preview replaces the others, whose `onLoss` is
 * called. A card can only remove its own preview.
 */
export function sharePreviewMap(map: TransportRouteMap) {
  let notifyCurrentOwner: (() => void) | undefined;

  return (onLoss: () => void): TransportRouteMap => ({
    ...map,
    preview(route) {
      if (!route && notifyCurrentOwner !== onLoss) return;
      const notifyPreviousOwner = notifyCurrentOwner === onLoss ? undefined : notifyCurrentOwner;
      notifyCurrentOwner = route ? onLoss : undefined;
      notifyPreviousOwner?.();
      map.preview(route);
    },
  });
}
