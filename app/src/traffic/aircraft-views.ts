// Not built yet: view angles on a followed aircraft. The page has no button for them.
import type { Object3D, PerspectiveCamera, Vector3 } from 'three';
import type { SceneControls } from '../scene/orbit-controls';
import type { FollowCandidate } from './follow-candidates';

export type ViewPose = { position: Vector3; target: Vector3 };

export type AircraftViewPresets = {
  /** From the aircraft towards the camera. */
  direction(
    aircraft: Object3D,
    options: { candidate?: FollowCandidate | undefined; fallback: Vector3; key: string },
  ): Vector3;
  /** The user moved the camera. */
  manual(): void;
  update(dt: number, state: { busy: boolean }): void;
  sync(): void;
  dispose(): void;
  /** The view across the aircraft to the airport, while something is followed. */
  airportPose(): ViewPose | null;
  readonly top: boolean;
  readonly free: boolean;
  readonly airport: boolean;
};

export type AircraftViewOptions = {
  camera: PerspectiveCamera;
  controls: SceneControls;
  airportCentre?: readonly [number, number, number];
  viewport(): { width: number; height: number };
  getTarget(): { kind: string; id: string } | null;
  getAircraft(): Object3D | null;
  apply(): void;
  applyAirport(pose: ViewPose): void;
  onFree(change: { manual: boolean }): void;
};

export function createAircraftViewPresets(_options: AircraftViewOptions): AircraftViewPresets {
  return {
    direction: (_aircraft, { fallback }) => fallback,
    manual() {},
    update() {},
    sync() {},
    dispose() {},
    airportPose: () => null,
    top: false,
    free: true,
    airport: false,
  };
}
