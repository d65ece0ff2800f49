import type { Object3D } from 'three';
import { nearestPointOnPolyline, type Polyline, pointInPolygon } from '../../../core/plan';
import {
  addBridgeRailings,
  type BridgeRailingBatch,
  flushBridgeRailings,
} from '../../../scene/blocks/roads/bridge-railings';
import { type Deck, locateOnDeck } from './deck';

const MIN_DROP_M = 0.6; // lower edges need no railing
const EDGE_MARGIN_M = 0.5;
const MAX_LEVEL_GAP_M = 1.3; // decks join if their heights differ by less

/**
 * Adds railings along the edges of the decks, except where decks join, at the pavements in front of the terminals, and
 * near the ground.
 */
export function addDeckRailings(group: Object3D, decks: readonly Deck[], pavements: readonly Polyline[]): void {
  const isOnPavement = (x: number, z: number) => pavements.some((outline) => pointInPolygon(outline, x, z));
  const joinsDeck = (x: number, z: number, y: number) =>
    decks.some((deck) => {
      const { distance, along } = nearestPointOnPolyline(deck.points, [x, z]);
      const { width, height } = locateOnDeck(deck, along);
      return distance < width / 2 - EDGE_MARGIN_M && Math.abs(height - y) < MAX_LEVEL_GAP_M;
    });
  const needsNoRailing = (x: number, z: number, y: number) =>
    y < MIN_DROP_M || isOnPavement(x, z) || joinsDeck(x, z, y);

  const batch: BridgeRailingBatch = {};
  const addsSidesOfDeck = false; // the slabs of the decks already have them
  for (const { points, heights, widths } of decks) {
    addBridgeRailings(batch, points, heights, { width: widths }, addsSidesOfDeck, needsNoRailing);
  }
  flushBridgeRailings(group, batch, 'of the departure road');
}
