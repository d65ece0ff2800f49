// Not built yet: boarding bridges that swing to an aircraft's door. They stay as the airport's builder made them.
import type { Object3D } from 'three';
import type { AirportSceneData } from '../scene-data';

export type DockableAircraft = {
  object: Object3D;
  /** Type designator. */
  model: string;
  gateId?: string | undefined;
  /** The ground plan; `push`, `departureTaxi` and `tug` mean that it is leaving. */
  phase?: { push?: boolean; departureTaxi?: boolean; tug?: unknown } | undefined;
  ground: boolean;
  /** km/h */
  speed: number;
};

export type BoardingBridgeSet = { update(dt: number): void; dispose(): void };

export function createBoardingBridges(_options: {
  data: AirportSceneData;
  group: Object3D;
  getAircraft?(): DockableAircraft[];
}): BoardingBridgeSet {
  return { update() {}, dispose() {} };
}
