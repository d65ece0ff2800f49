// Not built yet: a tap on the scene selects nothing.
import type { SceneContext } from './scene-context';

/** Selects what a tap on the canvas hits. */
export function bindScenePicking(_context: SceneContext): void {}
