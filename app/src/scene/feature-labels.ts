// Not built yet: the names of buildings, gates, runways, car parks and bus stops.
import type { SceneContext } from './scene-context';

export function addFeatureLabels(_context: SceneContext): void {}
