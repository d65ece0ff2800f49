// Not built yet: wing-tip trails and tyre smoke of landing aircraft. There are none.
import { type Camera, Group, type Object3D } from 'three';
import type { ObservedAircraft } from './observed-aircraft';

export type LandingAirflow = {
  root: Object3D;
  update(
    aircraft: Iterable<ObservedAircraft>,
    dt: number,
    options?: { lost?(aircraft: ObservedAircraft): boolean; night?: boolean },
  ): void;
  dispose(): void;
  readonly activeCount: number;
};

export function createLandingAirflow(_options: { group: Object3D; camera: Camera }): LandingAirflow {
  return { root: new Group(), update() {}, dispose() {}, activeCount: 0 };
}
