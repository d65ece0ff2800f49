// Not built yet: shelters and signs at the bus stops. The stops' group exists and is empty.
import { Group } from 'three';
import type { SourceLink } from '../../core/capabilities';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import type { SceneModel } from '../../scene/contracts/scene-model';

/** The body of /api/bus. */
export type BusNetwork = {
  airport?: string;
  stops: unknown[];
  sources: SourceLink[];
  notice?: string;
  verified_on?: string;
  stale?: boolean;
  realtime?: unknown;
};

export function busStopFeatures(_network: BusNetwork, _meta: AirportSceneData['meta']): SceneFeature[] {
  return [];
}

export function addBusWaitingAreas(model: SceneModel, _stops: readonly SceneFeature[]): Group {
  const group = new Group();
  group.name = 'Bus waiting areas';
  model.root.add(group);
  model.groups.bus = group;
  return group;
}
