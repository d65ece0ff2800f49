// Not built yet: the scene takes no notice of a page that is hidden, resized or left.
import type { SceneContext } from './scene-context';

export function bindPageLifecycle(_context: SceneContext): void {}
