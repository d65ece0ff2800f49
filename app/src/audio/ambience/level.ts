import { MathUtils, type Vector3Like } from 'three';
import { distanceToSegment, type PlanPoint, type Polyline, pointInPolygon } from '../../core/plan';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { createTrackPath } from '../../transit/kit/track-path';
import { apmRoutes, STOP_INSET_M } from '../../transit/people-mover/routes';

const CORRIDOR_IDS = ['T1-LINK-A', 'T1-LINK-B'];
const MAX_LEVEL = 0.22;
const FAR_END_FACTOR = 0.15;
/** Start and end of each fade: metres beside a corridor, share of its length, metres from the camera to its target. */
const FADE = { besideM: [2, 12], alongShare: [0.05, 0.95], cameraM: [900, 1400] } as const;
const UNDERGROUND_Y = -2;
const STOP_ROOM = { halfLengthM: 14.5, halfWidthM: 4.25, axisSampleM: 3 };

/** The music is loudest at `origin` and fades along `axis`, a unit vector, over `span` metres. */
export type Corridor = { points: Polyline; sound?: { origin: PlanPoint; axis: PlanPoint; span: number } };
/** The room of a people mover stop, in which the music is not heard. `axis` is a unit vector along the track. */
export type StopRoom = { id: string; point: readonly [x: number, y: number, z: number]; axis: PlanPoint };

function direction(dx: number, dz: number): PlanPoint {
  const length = Math.hypot(dx, dz) || 1;
  return [dx / length, dz / length];
}

const distanceAlongAxis = (origin: PlanPoint, axis: PlanPoint, x: number, z: number) =>
  (x - origin[0]) * axis[0] + (z - origin[1]) * axis[1];

export function ambienceCorridors({ features }: Pick<AirportSceneData, 'features'>): Corridor[] {
  return features.flatMap((feature) => {
    const { id, points, center } = feature;
    if (!CORRIDOR_IDS.includes(id) || !points || points.length < 2) return [];
    const origin: PlanPoint = [(points[0][0] + points[1][0]) / 2, (points[0][1] + points[1][1]) / 2];
    const axis = direction(center[0] - origin[0], center[1] - origin[1]);
    const span = Math.max(...points.map(([x, z]) => distanceAlongAxis(origin, axis, x, z)));
    return [{ ...feature, points, sound: { origin, axis, span } }];
  });
}

export const stopRooms = (): StopRoom[] =>
  apmRoutes.flatMap((route) => {
    const path = createTrackPath(route);
    return route.stops.map(({ id }, index) => {
      const pointFromEnd = (metres: number) => path.sample(index === 0 ? metres : path.length - metres);
      const [point, inner] = [pointFromEnd(STOP_INSET_M), pointFromEnd(STOP_INSET_M + STOP_ROOM.axisSampleM)];
      return { id, point, axis: direction(inner[0] - point[0], inner[2] - point[2]) };
    });
  });

function isInRoom({ point, axis }: StopRoom, { x, z }: Vector3Like): boolean {
  const dx = x - point[0];
  const dz = z - point[2];
  return (
    Math.abs(dx * axis[0] + dz * axis[1]) <= STOP_ROOM.halfLengthM &&
    Math.abs(dz * axis[0] - dx * axis[1]) <= STOP_ROOM.halfWidthM
  );
}

const fadeOut = (value: number, range: readonly [number, number]) =>
  1 - MathUtils.smoothstep(value, range[0], range[1]);

function corridorLevel({ points, sound }: Corridor, { x, z }: Vector3Like): number {
  let distance = pointInPolygon(points, x, z) ? 0 : Infinity;
  for (let i = 0; i < points.length; i++)
    distance = Math.min(distance, distanceToSegment(points[i], points[(i + 1) % points.length], x, z));
  const share = sound?.span ? distanceAlongAxis(sound.origin, sound.axis, x, z) / sound.span : 0;
  const lengthFactor = FAR_END_FACTOR + (1 - FAR_END_FACTOR) * fadeOut(share, FADE.alongShare);
  return MAX_LEVEL * fadeOut(distance, FADE.besideM) * lengthFactor;
}

/** Returns the volume at the camera's target: 0 to 0.22, and always 0 if `enclosed`, in a station or a train. */
export function ambienceLevel(
  corridors: readonly Corridor[],
  target: Vector3Like,
  camera: Vector3Like,
  { enclosed = false, rooms = [] }: { enclosed?: boolean; rooms?: readonly StopRoom[] } = {},
): number {
  if (enclosed || target.y < UNDERGROUND_Y || camera.y < UNDERGROUND_Y) return 0;
  for (const room of rooms) if (isInRoom(room, target)) return 0;
  let level = 0;
  for (const corridor of corridors) level = Math.max(level, corridorLevel(corridor, target));
  return level * fadeOut(Math.hypot(camera.x - target.x, camera.y - target.y, camera.z - target.z), FADE.cameraM);
}
