import { MathUtils, type Vector3Like } from 'three';
import { distanceToSegment, midpoint, type PlanPoint, type Polyline, planLine, pointInPolygon } from '../../core/plan';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { TrackPoint } from '../../transit/kit/network-data';
import { createTrackPath } from '../../transit/kit/track-path';
import { apmRoutes, STOP_INSET_M } from '../../transit/people-mover/routes';

const CORRIDOR_IDS = ['T1-LINK-A', 'T1-LINK-B'];
const MAX_VOLUME = 0.22;
const FAR_END_FACTOR = 0.15;
/** Start and end of each fade: beside a corridor, along it, and with the camera's distance from its target. */
const FADE = { besideM: [2, 12], alongShare: [0.05, 0.95], cameraM: [900, 1400] } as const;
const UNDERGROUND_Y = -2;
const STATION_HALL = { halfLengthM: 14.5, halfWidthM: 4.25, axisSampleM: 3 };

/** The music is loudest at `origin`, and fades along `axis`, a unit vector, over `span` metres. */
export type Corridor = { points: Polyline; sound?: { origin: PlanPoint; axis: PlanPoint; span: number } };
/** A stop of the people mover, where no music is heard. `axis` is the direction of the track. */
export type StationHall = { id: string; point: Readonly<TrackPoint>; axis: PlanPoint };

function directionBetween(from: PlanPoint, to: PlanPoint): PlanPoint {
  const { ux, uz } = planLine(from, to);
  return [ux, uz];
}

/** Returns how far a point lies from `origin` along `axis` and to the right of it. */
function toLocal(origin: PlanPoint, axis: PlanPoint, [x, z]: PlanPoint): [along: number, across: number] {
  const [dx, dz] = [x - origin[0], z - origin[1]];
  return [dx * axis[0] + dz * axis[1], dz * axis[0] - dx * axis[1]];
}

export function ambienceCorridors({ features }: Pick<AirportSceneData, 'features'>): Corridor[] {
  return features.flatMap((feature) => {
    const { id, points, center } = feature;
    if (!CORRIDOR_IDS.includes(id) || !points || points.length < 2) return [];
    const origin = midpoint(points[0], points[1]);
    const axis = directionBetween(origin, center);
    const span = Math.max(...points.map((point) => toLocal(origin, axis, point)[0]));
    return [{ ...feature, points, sound: { origin, axis, span } }];
  });
}

export const peopleMoverHalls = (): StationHall[] =>
  apmRoutes.flatMap((route) => {
    const path = createTrackPath(route);
    return route.stops.map(({ id }, index) => {
      const pointFromEnd = (metres: number) => path.sample(index === 0 ? metres : path.length - metres);
      const [point, inner] = [pointFromEnd(STOP_INSET_M), pointFromEnd(STOP_INSET_M + STATION_HALL.axisSampleM)];
      return { id, point, axis: directionBetween([point[0], point[2]], [inner[0], inner[2]]) };
    });
  });

function isInStationHall({ point, axis }: StationHall, { x, z }: Vector3Like): boolean {
  const [along, across] = toLocal([point[0], point[2]], axis, [x, z]);
  return Math.abs(along) <= STATION_HALL.halfLengthM && Math.abs(across) <= STATION_HALL.halfWidthM;
}

const fadeOut = (value: number, range: readonly [number, number]) =>
  1 - MathUtils.smoothstep(value, range[0], range[1]);

function corridorVolume({ points, sound }: Corridor, { x, z }: Vector3Like): number {
  let distance = pointInPolygon(points, x, z) ? 0 : Infinity;
  for (let i = 0; i < points.length; i++)
    distance = Math.min(distance, distanceToSegment(points[i], points[(i + 1) % points.length], x, z));
  const share = sound?.span ? toLocal(sound.origin, sound.axis, [x, z])[0] / sound.span : 0;
  const lengthFactor = FAR_END_FACTOR + (1 - FAR_END_FACTOR) * fadeOut(share, FADE.alongShare);
  return MAX_VOLUME * fadeOut(distance, FADE.besideM) * lengthFactor;
}

/** Returns the volume at the camera's target, 0 to 0.22. `enclosed` means inside a station or a train. */
export function ambienceLevel(
  corridors: readonly Corridor[],
  target: Vector3Like,
  camera: Vector3Like,
  { enclosed = false, rooms = [] }: { enclosed?: boolean; rooms?: readonly StationHall[] } = {},
): number {
  if (enclosed || target.y < UNDERGROUND_Y || camera.y < UNDERGROUND_Y) return 0;
  for (const room of rooms) if (isInStationHall(room, target)) return 0;
  let level = 0;
  for (const corridor of corridors) level = Math.max(level, corridorVolume(corridor, target));
  return level * fadeOut(Math.hypot(camera.x - target.x, camera.y - target.y, camera.z - target.z), FADE.cameraM);
}
