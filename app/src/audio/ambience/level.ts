import { MathUtils, type Vector3Like } from 'three';
import { distanceToSegment, midpoint, type PlanPoint, type Polyline, planLine, pointInPolygon } from '../../core/plan';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { TrackPoint } from '../../transit/kit/network-data';
import { createTrackPath } from '../../transit/kit/track-path';
import { type ApmStop, apmRoutes, STOP_INSET_M } from '../../transit/people-mover/routes';

const MUSIC_CORRIDOR_IDS = ['T1-LINK-A', 'T1-LINK-B'];
const MAX_VOLUME = 0.22;
const FAR_END_FACTOR = 0.15;
/** In each range, the music fades from its full volume at the first value to its lowest at the second. */
const FADE = {
  besideM: [2, 12], // metres beside the corridor
  lengthShare: [0.05, 0.95], // share of the corridor's length, from the end where the music is loudest
  cameraM: [900, 1400], // metres from the camera to its target
} as const;
const UNDERGROUND_Y = -2;
const STATION_HALL = { halfLengthM: 14.5, halfWidthM: 4.25, axisSampleM: 3 };

/**
 * A corridor of the terminal. The music in it is loudest at `origin`, and fades along `axis`, a unit vector, over
 * `span` metres. Without `sound`, it is equally loud in the whole corridor.
 */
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

/** Returns the terminal's corridors in which music is heard. */
export function ambienceCorridors({ features }: Pick<AirportSceneData, 'features'>): Corridor[] {
  return features.flatMap((feature) => {
    const { id, points, center } = feature;
    if (!MUSIC_CORRIDOR_IDS.includes(id) || !points || points.length < 2) return [];
    const [loudEndCorner, otherLoudEndCorner] = points; // the outline begins at the end where the music is loudest
    const loudEnd = midpoint(loudEndCorner, otherLoudEndCorner);
    const directionToFarEnd = directionBetween(loudEnd, center);
    const distancesFromLoudEnd = points.map((point) => toLocal(loudEnd, directionToFarEnd, point)[0]);
    const lengthM = Math.max(...distancesFromLoudEnd);
    return [{ ...feature, points, sound: { origin: loudEnd, axis: directionToFarEnd, span: lengthM } }];
  });
}

const toPlan = ([x, , z]: Readonly<TrackPoint>): PlanPoint => [x, z];

/**
 * Returns the station hall at one end of the people mover's line. `trackPointAt` returns the point of the track at a
 * distance from that end, metres.
 */
function hallAtTrackEnd({ id }: ApmStop, trackPointAt: (distanceFromEndM: number) => TrackPoint): StationHall {
  const hallCentre = trackPointAt(STOP_INSET_M);
  const nextTrackPoint = trackPointAt(STOP_INSET_M + STATION_HALL.axisSampleM);
  const trackDirection = directionBetween(toPlan(hallCentre), toPlan(nextTrackPoint));
  return { id, point: hallCentre, axis: trackDirection };
}

export const peopleMoverHalls = (): StationHall[] =>
  apmRoutes.flatMap((route) => {
    const path = createTrackPath(route);
    const [firstStop, lastStop] = route.stops;
    return [
      hallAtTrackEnd(firstStop, (distanceFromStartM) => path.sample(distanceFromStartM)),
      hallAtTrackEnd(lastStop, (distanceFromEndM) => path.sample(path.length - distanceFromEndM)),
    ];
  });

function isInStationHall({ point, axis }: StationHall, { x, z }: Vector3Like): boolean {
  const [along, across] = toLocal(toPlan(point), axis, [x, z]);
  return Math.abs(along) <= STATION_HALL.halfLengthM && Math.abs(across) <= STATION_HALL.halfWidthM;
}

const fadeOut = (value: number, range: readonly [number, number]) =>
  1 - MathUtils.smoothstep(value, range[0], range[1]);

function distanceToPolygon(polygon: Polyline, x: number, z: number): number {
  if (pointInPolygon(polygon, x, z)) return 0;
  let distance = Infinity;
  for (let i = 0; i < polygon.length; i++)
    distance = Math.min(distance, distanceToSegment(polygon[i], polygon[(i + 1) % polygon.length], x, z));
  return distance;
}

/** Returns where a point lies along a corridor: 0 at the end where the music is loudest, 1 at the far end. */
function relativePositionInCorridor({ sound }: Corridor, { x, z }: Vector3Like): number {
  if (!sound?.span) return 0;
  const [along] = toLocal(sound.origin, sound.axis, [x, z]);
  return along / sound.span;
}

function musicVolumeNear(corridor: Corridor, listener: Vector3Like): number {
  const distance = distanceToPolygon(corridor.points, listener.x, listener.z);
  const sideFactor = fadeOut(distance, FADE.besideM);
  const fadeAlong = fadeOut(relativePositionInCorridor(corridor, listener), FADE.lengthShare);
  const lengthFactor = MathUtils.lerp(FAR_END_FACTOR, 1, fadeAlong);
  return MAX_VOLUME * sideFactor * lengthFactor;
}

/**
 * Returns the music's volume at the listener's position, which is the point that the camera looks at. From 0 to 0.22.
 * No music is heard in `rooms`, nor if the listener is `enclosed` in a station or a train.
 */
export function ambienceLevel(
  corridors: readonly Corridor[],
  listener: Vector3Like,
  camera: Vector3Like,
  { enclosed = false, rooms = [] }: { enclosed?: boolean; rooms?: readonly StationHall[] } = {},
): number {
  const isUnderground = listener.y < UNDERGROUND_Y || camera.y < UNDERGROUND_Y;
  if (enclosed || isUnderground) return 0;
  for (const room of rooms) if (isInStationHall(room, listener)) return 0;
  let volume = 0;
  for (const corridor of corridors) volume = Math.max(volume, musicVolumeNear(corridor, listener));
  const cameraDistance = Math.hypot(camera.x - listener.x, camera.y - listener.y, camera.z - listener.z);
  return volume * fadeOut(cameraDistance, FADE.cameraM);
}
