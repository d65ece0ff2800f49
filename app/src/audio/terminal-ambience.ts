// Not built yet: the sound of the terminals' surroundings. There is none.
import type { Vector3 } from 'three';
import type { AirportSceneData } from '../scene/contracts/scene-data';

export type AmbienceController = {
  /** `enclosed`: the view is inside a station or a train. */
  update(view: { target: Vector3; camera: Vector3; enclosed: boolean }): void;
  dispose(): void;
};

export function createTerminalAmbience(_options: { data: AirportSceneData }): AmbienceController | undefined {
  return undefined;
}
