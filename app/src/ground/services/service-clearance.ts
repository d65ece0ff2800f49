import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { type Footprint, footprintPart } from '../../aircraft/placement/footprints';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import { distanceToSegment, type PlanPoint, pointInPolygon } from '../../core/plan';
import type { AirportSceneData, Taxiway } from '../../scene/contracts/scene-data';

// Where vehicles and people can stand at Kaohsiung airport.

const USUAL_TAXIWAY_WIDTH_M = 23;
/** Vehicles keep this far from the edges of taxiways. */
const EDGE_M = 0.3;
/** The status that the airport's data gives to taxiways that are not paved. */
const NOT_BUILT = 'unconfirmed-alternate-bend-not-current-paving';
/** Free height under the vehicles. Lower obstacles are not in their way. */
const UNDERSIDE_M = 0.6;

/**
 * Sizes of the vehicles and people at Kaohsiung airport, in metres. `rear` and `front` are positions along the vehicle,
 * from its reference point.
 */
const kaohsiungServiceExtents = {
  fuel: { rear: -4.3, front: 4.3, halfWidth: 1.5, height: 3.5 },
  baggage: { rear: -12, front: 1.6, halfWidth: 1.1, height: 2.2 },
  tug: { rear: -2.3, front: 2.3, halfWidth: 1.3, height: 1.3 },
  marshal: { rear: -0.4, front: 0.4, halfWidth: 0.4, height: 1.9 },
} as const;
export type KaohsiungServiceKind = keyof typeof kaohsiungServiceExtents;

/**
 * Returns the ground that a vehicle or person covers. In a footprint, `wheels` are the points that must be on paving.
 * Here, these are all four corners.
 */
export function kaohsiungServiceFootprint([x, z]: PlanPoint, yaw: number, kind: KaohsiungServiceKind): Footprint {
  const { rear, front, halfWidth, height } = kaohsiungServiceExtents[kind];
  const forwardX = Math.cos(yaw);
  const forwardZ = -Math.sin(yaw);
  // biome-ignore format: four corners
  const corners: PlanPoint[] = [[rear, -halfWidth], [front, -halfWidth], [front, halfWidth], [rear, halfWidth]];
  const part = footprintPart(corners, { minY: UNDERSIDE_M, maxY: height }, ([along, across]) => [
    x + forwardX * along - forwardZ * across,
    z + forwardZ * along + forwardX * across,
  ]);
  const { bounds, polygon: outline } = part;
  const forward: PlanPoint = [forwardX, forwardZ];
  return { model: 'SERVICE', center: [x, z], u: forward, bounds, wheels: outline, parts: [part] };
}

export type ServicePose = GroundPose & {
  data: Pick<AirportSceneData, 'aprons' | 'taxiways'>;
  /**
   * `clear` tests for buildings and other obstacles. `servicePaved` decides which points are paved. Without
   * `servicePaved`, the airport's data decides.
   */
  layout: Pick<StandPlacer, 'clear'> & { servicePaved?(point: PlanPoint): boolean };
  kind: KaohsiungServiceKind;
  occupied?: readonly Footprint[];
};

/** Whether a vehicle or person fits at a pose. It must be on paving, and clear of buildings and of `occupied`. */
export function isServicePoseClear({ data, layout, point, yaw, kind, occupied = [] }: ServicePose): boolean {
  const isPaved = (corner: PlanPoint): boolean =>
    layout.servicePaved ? layout.servicePaved(corner) : isOnMappedPavement(data, kind, corner);
  const footprint = kaohsiungServiceFootprint(point, yaw, kind);
  const isOnPaving = footprint.wheels.every(isPaved);
  return isOnPaving && layout.clear(footprint, occupied);
}

/** Whether a point is paved, according to the airport's data. Only tugs may use the taxiways. */
function isOnMappedPavement(
  { aprons, taxiways }: ServicePose['data'],
  kind: KaohsiungServiceKind,
  [x, z]: PlanPoint,
): boolean {
  if (aprons.some(({ points }) => pointInPolygon(points, x, z))) return true;
  const mayUseTaxiways = kind === 'tug';
  return mayUseTaxiways && taxiways.some((taxiway) => isOnTaxiway(taxiway, x, z));
}

function isOnTaxiway(
  { points, width = USUAL_TAXIWAY_WIDTH_M, current_status }: Taxiway,
  x: number,
  z: number,
): boolean {
  if (current_status === NOT_BUILT) return false;
  const maxDistance = width / 2 - EDGE_M;
  for (let index = 1; index < points.length; index++) {
    if (distanceToSegment(points[index - 1], points[index], x, z) < maxDistance) return true;
  }
  return false;
}
