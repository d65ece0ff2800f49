/**
 * A point on the map on which all traffic is simulated: metres east and north of the middle of Taiwan. Straight lines
 * on this map are also straight in the 3D scenes of the airports. Distances on it are wrong by 1 % at most.
 */
export type RegionPoint = readonly [east: number, north: number];

export const toRadians = (degrees: number): number => (degrees * Math.PI) / 180;
export const toDegrees = (radians: number): number => (radians * 180) / Math.PI;

const CENTRE = { latitude: 24, longitude: 121 };
const METRES_PER_DEGREE = 111_320;
const EAST_PER_DEGREE = METRES_PER_DEGREE * Math.cos(toRadians(CENTRE.latitude));

export const toRegion = (latitude: number, longitude: number): RegionPoint => [
  (longitude - CENTRE.longitude) * EAST_PER_DEGREE,
  (latitude - CENTRE.latitude) * METRES_PER_DEGREE,
];

export const latitudeOf = (north: number): number => CENTRE.latitude + north / METRES_PER_DEGREE;
export const longitudeOf = (east: number): number => CENTRE.longitude + east / EAST_PER_DEGREE;

/** Area in which the position signals of aircraft can be received, degrees of latitude and longitude. */
const RECEPTION_AREA = { south: 20.9, north: 27, west: 117.4, east: 124 };

export function isInReceptionArea([east, north]: RegionPoint): boolean {
  const area = RECEPTION_AREA;
  const latitude = latitudeOf(north);
  const longitude = longitudeOf(east);
  return latitude > area.south && latitude < area.north && longitude > area.west && longitude < area.east;
}

/** Does not use `Math.hypot`, which is slower: planning a day calls this function millions of times. */
export function distanceBetween(a: RegionPoint, b: RegionPoint): number {
  const east = b[0] - a[0];
  const north = b[1] - a[1];
  return Math.sqrt(east * east + north * north);
}

/** Returns the compass direction of a movement by `east` and `north` metres: 0 to 360 degrees, clockwise from north. */
export const courseOf = (east: number, north: number): number => (toDegrees(Math.atan2(east, north)) + 360) % 360;

/** Returns the compass direction from one point to another. */
export const courseBetween = (from: RegionPoint, to: RegionPoint): number => courseOf(to[0] - from[0], to[1] - from[1]);

export const offsetPoint = ([east, north]: RegionPoint, course: number, metres: number): RegionPoint => {
  const angle = toRadians(course);
  return [east + Math.sin(angle) * metres, north + Math.cos(angle) * metres];
};

/** Returns by how many degrees an aircraft turns from one course to another: −180 to 180, positive to the right. */
export const turnBetween = (from: number, to: number): number => ((((to - from + 540) % 360) + 360) % 360) - 180;
