import { DRAWN_STATUS, type KaohsiungBridge } from '../scene-data';

export const ENCLOSED_GEOMETRY = 'estimated-enclosed-source-path';

/** A bridge that is drawn as an enclosed tube. */
export type EnclosedBridge = KaohsiungBridge & { width: number; height: number; base_height: number };

export const isPositive = (value: number | undefined): boolean => Number.isFinite(value) && value! > 0;

/**
 * Whether a bridge is drawn as an enclosed tube. The sizes of such bridges are not mapped, so they are estimates.
 * Enclosed bridges without usable ones are left out.
 */
export function isDrawnAsTube(bridge: KaohsiungBridge | undefined): bridge is EnclosedBridge {
  if (bridge?.geometry !== ENCLOSED_GEOMETRY) return false;
  const { width, height, base_height, width_status, height_status } = bridge;
  const isMarkedForDrawing = width_status === DRAWN_STATUS && height_status === DRAWN_STATUS;
  return isMarkedForDrawing && [width, height, base_height].every(isPositive);
}
