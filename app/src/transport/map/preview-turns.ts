import type { TransportRouteMap } from './map-types';

/**
 * The map as several cards may use it, of which each previews a route of its own: the newest one shows, whoever loses
 * the map to it is told, and nobody takes another's route away.
 */
export function createPreviewTurns(map: TransportRouteMap) {
  let loseMap: (() => void) | undefined;

  return (onLoss: () => void): TransportRouteMap => ({
    ...map,
    preview(route) {
      if (!route && loseMap !== onLoss) return;
      const loser = loseMap === onLoss ? undefined : loseMap;
      loseMap = route ? onLoss : undefined;
      loser?.();
      map.preview(route);
    },
  });
}
