import type { Object3D } from 'three';
import { nearestPointOnPolyline, type Polyline, pointInPolygon } from '../../../core/plan';
import {
  addBridgeRailings,
  type BridgeRailingBatch,
  flushBridgeRailings,
} from '../../../scene/blocks/roads/bridge-railings';
import { type Deck, locateOnDeck } from './deck';

// Metres.
const MIN_HEIGHT = 0.6;
const EDGE_MARGIN = 0.5;
const MAX_HEIGHT_DIFFERENCE = 1.3;

/**
 * Adds parapets along the edges of the decks, except where decks join, at the kerbs in front of the terminals, and near
 * the ground.
 */
export function addDeckParapets(group: Object3D, decks: readonly Deck[], kerbs: readonly Polyline[]): void {
  function isOpenEdge(x: number, z: number, y: number): boolean {
    const isNearGround = y < MIN_HEIGHT;
    if (isNearGround || kerbs.some((kerb) => pointInPolygon(kerb, x, z))) return true;
    return decks.some((deck) => {
      const { distance, along } = nearestPointOnPolyline(deck.points, [x, z]);
      const { width, height } = locateOnDeck(deck, along);
      return distance < width / 2 - EDGE_MARGIN && Math.abs(height - y) < MAX_HEIGHT_DIFFERENCE;
    });
  }
  const batch: BridgeRailingBatch = {};
  const hasDeckEdge = false; // the slabs of the decks have sides of their own
  for (const { points, heights, widths } of decks) {
    addBridgeRailings(batch, points, heights, { width: widths }, hasDeckEdge, isOpenEdge);
  }
  flushBridgeRailings(group, batch, 'of the departure road');
}
