// Not built yet: fins keep the colour with which their model was built.
import type { Object3D } from 'three';

/** Paints the fin for the airline that flies the aircraft or schedule row. */
export function applyTailLivery(_model: Object3D, _record: object): void {}
