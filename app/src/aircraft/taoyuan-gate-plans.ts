// Not built yet: the gates' nose-in plans; until then the mapped guide lines are painted as they are.
import type { AirportSceneData, BridgeLine, PlanPoint, SceneFeature } from '../scene/scene-data';

/** How an aircraft stops at a Taoyuan gate: nose direction, nose-wheel stop point and the bridge end it is measured from. */
export type RctpGatePlan = { u: PlanPoint; stop: PlanPoint; anchor: PlanPoint; angle: number; corner: boolean };

export function rctpGatePlanFor(_data: AirportSceneData, _gate: SceneFeature): RctpGatePlan | null {
  return null;
}

/** The bridge's points from the terminal to the stand. Callers must not change the list. */
export function bridgePointsOrdered(_data: AirportSceneData, bridge: BridgeLine): PlanPoint[] {
  return bridge.points;
}

export function standGuideSegments(data: AirportSceneData): PlanPoint[][] {
  return data.stands.map((stand) => stand.points);
}
