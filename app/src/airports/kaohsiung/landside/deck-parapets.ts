import type { Object3D } from 'three';
import { nearestPointOnPolyline, type Polyline, pointInPolygon } from '../../../core/plan';
import {
  addBridgeRailings,
  type BridgeRailingBatch,
  flushBridgeRailings,
} from '../../../scene/blocks/roads/bridge-railings';
import { type Deck, placeOnDeck } from './deck';

// Metres.
const FROM_HEIGHT = 0.6;
const INSIDE = 0.5;
const SAME_LEVEL = 1.3;

/**
 * Adds parapets along the edges of the decks, except where decks join, at the kerbs in front of the terminals, and near
 * the ground.
 */
export function addDeckParapets(group: Object3D, decks: readonly Deck[], kerbs: readonly Polyline[]): void {
  const isOpen = (x: number, z: number, y: number): boolean =>
    y < FROM_HEIGHT ||
    kerbs.some((kerb) => pointInPolygon(kerb, x, z)) ||
    decks.some((deck) => {
      const { distance, along } = nearestPointOnPolyline(deck.points, [x, z]);
      const { width, height } = placeOnDeck(deck, along);
      return distance < width / 2 - INSIDE && Math.abs(height - y) < SAME_LEVEL;
    });
  const batch: BridgeRailingBatch = {};
  for (const { points, heights, widths } of decks) {
    addBridgeRailings(batch, points, heights, { width: widths }, false, isOpen);
  }
  flushBridgeRailings(group, batch, 'of the departure road');
}
