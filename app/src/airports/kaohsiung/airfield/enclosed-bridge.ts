import { type KaohsiungBridge, VISUAL_ESTIMATE } from '../scene-data';

export const ENCLOSED_GEOMETRY = 'estimated-enclosed-source-path';

/** A bridge that is drawn as an enclosed tube. */
export type EnclosedBridge = KaohsiungBridge & { width: number; height: number; base_height: number };

export const isPositive = (value: number | undefined): boolean => Number.isFinite(value) && value! > 0;

export function isDrawnAsTube(bridge: KaohsiungBridge | undefined): bridge is EnclosedBridge {
  return (
    bridge?.geometry === ENCLOSED_GEOMETRY &&
    bridge.height_status === VISUAL_ESTIMATE &&
    bridge.width_status === VISUAL_ESTIMATE &&
    [bridge.width, bridge.height, bridge.base_height].every(isPositive)
  );
}
