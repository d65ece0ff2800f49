import { type KaohsiungBridge, VISUAL_ESTIMATE } from '../scene-data';

export const ENCLOSED_GEOMETRY = 'estimated-enclosed-source-path';

/** A bridge that is drawn as an enclosed tube. */
export type EnclosedBridge = KaohsiungBridge & { width: number; height: number; base_height: number };

export const isPositive = (value: number | undefined): boolean => Number.isFinite(value) && value! > 0;

/**
 * Whether a bridge is drawn as an enclosed tube. The sizes of such bridges are not mapped, so the data must contain
 * estimates. Enclosed bridges without usable ones are left out.
 */
export function isDrawnAsTube(bridge: KaohsiungBridge | undefined): bridge is EnclosedBridge {
  if (bridge?.geometry !== ENCLOSED_GEOMETRY) return false;
  const { width, height, base_height, width_status, height_status } = bridge;
  const areSizesEstimated = width_status === VISUAL_ESTIMATE && height_status === VISUAL_ESTIMATE;
  const areSizesUsable = [width, height, base_height].every(isPositive);
  return areSizesEstimated && areSizesUsable;
}
