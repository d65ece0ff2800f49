// Not built yet: the Taichung scene. Without a builder, its page says so.
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { SceneBuilder } from '../../scene/contracts/scene-model';

export const buildTaichung = undefined as SceneBuilder<AirportSceneData, { surroundings?: unknown }> | undefined;
