import { type KaohsiungBridge, VISUAL_ESTIMATE } from '../scene-data';

export const ENCLOSED_GEOMETRY = 'estimated-enclosed-source-path';

/** A boarding bridge with walls and a roof, whose sizes are known. */
export type EnclosedBridge = KaohsiungBridge & { width: number; height: number; base_height: number };

export const isPositive = (value: number | undefined): boolean => Number.isFinite(value) && value! > 0;

/**
 * Whether a bridge is enclosed and has usable sizes, which are always estimates. Enclosed bridges without them are not
 * drawn.
 */
export function isDrawableEnclosedBridge(bridge: KaohsiungBridge | undefined): bridge is EnclosedBridge {
  if (bridge?.geometry !== ENCLOSED_GEOMETRY) return false;
  const { width, height, base_height, width_status, height_status } = bridge;
  const hasEstimatedSizes = width_status === VISUAL_ESTIMATE && height_status === VISUAL_ESTIMATE;
  return hasEstimatedSizes && [width, height, base_height].every(isPositive);
}
