import {
  type DispatchActorKind,
  type GroundPose,
  serviceActorFootprint,
} from '../../aircraft/motion/ground/pushback-crew';
import type { Footprint } from '../../aircraft/placement/footprints';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import { distanceToSegment, pointInPolygon } from '../../scene/blocks/geometry/plan-functions';
import type { PlanPoint } from '../../scene/blocks/geometry/surface-geometry';
import type { AirportSceneData, Taxiway } from '../../scene/contracts/scene-data';

const USUAL_WIDTH_M = 23;
const EDGE_M = 0.3;
const NOT_BUILT = 'unconfirmed-alternate-bend-not-current-paving';

export type ServicePose = GroundPose & {
  data: Pick<AirportSceneData, 'aprons' | 'taxiways'>;
  /** A placer that knows the paving better than the map is asked instead. */
  layout: Pick<StandPlacer, 'clear'> & { servicePaved?(point: PlanPoint): boolean };
  kind: DispatchActorKind;
  occupied?: readonly Footprint[];
};

/** Whether a tug or a member of the crew can be there: on paving, and in nobody's way. */
export function isServicePoseClear({ data, layout, point, yaw, kind, occupied = [] }: ServicePose): boolean {
  const isPaved = (corner: PlanPoint): boolean => {
    if (layout.servicePaved) return layout.servicePaved(corner);
    const [x, z] = corner;
    return (
      data.aprons.some(({ points }) => pointInPolygon(points, x, z)) ||
      (kind === 'tug' && data.taxiways.some((taxiway) => isOnTaxiway(taxiway, x, z)))
    );
  };
  const footprint = serviceActorFootprint({ kind, point, yaw });
  return footprint.wheels.every(isPaved) && layout.clear(footprint, occupied);
}

function isOnTaxiway({ points, width = USUAL_WIDTH_M, current_status }: Taxiway, x: number, z: number): boolean {
  if (current_status === NOT_BUILT) return false;
  const reach = width / 2 - EDGE_M;
  return points.some((to, index) => index > 0 && distanceToSegment(points[index - 1], to, x, z) < reach);
}
