/**
 * Where an airport scene lies on the earth: the latitude and longitude of its origin, and how its axes are turned. The
 * scene itself is in metres, with y up.
 */
export type SceneGeoFrame = {
  icao?: string;
  coordinate_frame?: string;
  /** Compass direction of the scene's +x axis, in degrees clockwise from true north. */
  bearing?: number;
  origin?: FrameOrigin;
  lat?: number;
  lon?: number;
};
type FrameOrigin = { lat: number; lon: number; bearing?: number; elevation_m?: number };

export type GeoPoint = { latitude: number; longitude: number };

export type HeadingReading = { heading: number; reference: string; reliable: boolean; timestamp: number };
export type GeoPositionFix = {
  coords?: {
    latitude: number;
    longitude: number;
    accuracy: number;
    accuracyAuthorization?: string;
    speed?: number | null;
    heading?: number | null;
  };
  timestamp: number;
};

/** A phone's sensors may date their values this far in the future, because clocks differ a little. */
const MAX_CLOCK_DIFFERENCE_MS = 2000;

/** Allowed age of a position from the phone's location service. */
export const FIX_AGE_MS = { min: -MAX_CLOCK_DIFFERENCE_MS, max: 15_000 };

const COMPASS_AGE_MS = { min: -MAX_CLOCK_DIFFERENCE_MS, max: 2500 };
const MAX_FIX_ERROR_M = 80;

/**
 * Whether a fix is dated in the future. That happens when the device's clock is set back, and newer fixes would then
 * seem older than this one.
 */
export const isTimeInFuture = (timestamp: number, now: number): boolean => timestamp > now + MAX_CLOCK_DIFFERENCE_MS;

const EQUIRECTANGULAR = 'legacy-equirectangular-v1';
const EAST_NORTH_UP = 'wgs84-enu-surface-v1';
const METRES_PER_DEGREE = 111_320; // Along the equator.
const WGS84 = { semiMajorM: 6378137, eccentricity2: 0.0066943799901413165 };
const POLAR_LIMIT_DEG = 89.9;
const TAIWAN_BOUNDS = { south: 21.8, north: 26.45, west: 118.05, east: 122.15 };

/** Converts coordinates to scene metres, [x, z]. Throws if the coordinates or the frame are invalid. */
export function geoToScene(point: GeoPoint, frame: SceneGeoFrame): [number, number] {
  assertCoordinate(point);
  const { origin, bearing, projection } = readFrame(frame);
  const [east, north] =
    projection === EAST_NORTH_UP ? eastNorthOffset(point, origin) : equirectangularOffset(point, origin);
  const sin = Math.sin(toRadians(bearing));
  const cos = Math.cos(toRadians(bearing));
  const alongBearing = east * sin + north * cos;
  const rightOfBearing = east * cos - north * sin;
  return [alongBearing, rightOfBearing]; // The scene's +x axis points along the bearing, and +z to the right of it.
}

export function isInTaiwan({ latitude, longitude }: GeoPoint): boolean {
  return (
    latitude >= TAIWAN_BOUNDS.south &&
    latitude <= TAIWAN_BOUNDS.north &&
    longitude >= TAIWAN_BOUNDS.west &&
    longitude <= TAIWAN_BOUNDS.east
  );
}

/** The limits of the street map, and its first view, which shows all of Taiwan. Points are [latitude, longitude]. */
export const taiwanMapView = {
  bounds: [
    [TAIWAN_BOUNDS.south, TAIWAN_BOUNDS.west],
    [TAIWAN_BOUNDS.north, TAIWAN_BOUNDS.east],
  ] as [number, number][],
  center: [24.125, 120.1] as [number, number],
  zoom: 6,
};

/** Subtracts the offset from a heading and returns the result in degrees, from 0 up to but not including 360. */
export const normalizeHeading = (heading: number, offset = 0): number => (((heading - offset) % 360) + 360) % 360;

export function isCompassHeadingUsable(reading: HeadingReading | null | undefined, now = Date.now()): boolean {
  if (reading?.reliable !== true || reading.reference !== 'true') return false;
  const age = now - reading.timestamp;
  const isRecent = age >= COMPASS_AGE_MS.min && age <= COMPASS_AGE_MS.max;
  return isRecent && Number.isFinite(reading.heading) && reading.heading >= 0 && reading.heading < 360;
}

export function isPositionFixUsable(fix: GeoPositionFix | null | undefined, now = Date.now()): boolean {
  const coords = fix?.coords;
  if (!fix || !coords) return false;
  const age = now - fix.timestamp;
  return (
    isWgs84Coordinate(coords) &&
    Number.isFinite(coords.accuracy) &&
    coords.accuracy >= 0 &&
    coords.accuracy <= MAX_FIX_ERROR_M &&
    coords.accuracyAuthorization !== 'reduced' &&
    age >= FIX_AGE_MS.min &&
    age <= FIX_AGE_MS.max
  );
}

/** Checks a frame and returns its values. The coordinates are in its `origin` or, without one, in the frame itself. */
function readFrame(frame: SceneGeoFrame) {
  const originRecord = frame.origin ?? frame;
  const origin = { latitude: originRecord.lat, longitude: originRecord.lon };
  assertCoordinate(origin);
  const bearing = frame.bearing ?? frame.origin?.bearing;
  if (typeof bearing !== 'number' || !Number.isFinite(bearing) || Math.abs(origin.latitude) >= POLAR_LIMIT_DEG) {
    throw new Error('Invalid local frame');
  }
  const projection = frame.coordinate_frame ?? EQUIRECTANGULAR;
  const requiresEastNorthUp = frame.icao === 'RCMQ'; // Taichung's scene data exist only in that projection.
  const isSupported = projection === EAST_NORTH_UP || (projection === EQUIRECTANGULAR && !requiresEastNorthUp);
  if (!isSupported) throw new Error('Unsupported scene projection');
  return { origin, bearing, projection };
}

/** Whether latitude and longitude are within their ranges, the poles included. */
export const isWgs84Coordinate = (point: Partial<GeoPoint> | null | undefined): point is GeoPoint =>
  Number.isFinite(point?.latitude) &&
  Number.isFinite(point?.longitude) &&
  Math.abs(point!.latitude!) <= 90 &&
  Math.abs(point!.longitude!) <= 180;

function assertCoordinate(point: Partial<GeoPoint>): asserts point is GeoPoint {
  if (!isWgs84Coordinate(point)) throw new Error('Invalid geographic coordinate');
}

/** Metres east and north of the origin, as if the earth were flat. */
function equirectangularOffset(point: GeoPoint, origin: GeoPoint): [number, number] {
  return [
    (point.longitude - origin.longitude) * METRES_PER_DEGREE * Math.cos(toRadians(origin.latitude)),
    (point.latitude - origin.latitude) * METRES_PER_DEGREE,
  ];
}

/** Metres east and north of the origin, in the plane that touches the WGS84 ellipsoid there. */
function eastNorthOffset(point: GeoPoint, origin: GeoPoint): [number, number] {
  const [x, y, z] = toEarthCentred(point);
  const [originX, originY, originZ] = toEarthCentred(origin);
  const dx = x - originX;
  const dy = y - originY;
  const dz = z - originZ;
  const latitude = toRadians(origin.latitude);
  const longitude = toRadians(origin.longitude);
  const east = -Math.sin(longitude) * dx + Math.cos(longitude) * dy;
  const north =
    -Math.sin(latitude) * Math.cos(longitude) * dx -
    Math.sin(latitude) * Math.sin(longitude) * dy +
    Math.cos(latitude) * dz;
  return [east, north];
}

/**
 * Converts a point on the ellipsoid to metres from the earth's centre: x and y in the plane of the equator, z to the
 * north.
 */
function toEarthCentred(point: GeoPoint): [number, number, number] {
  const latitude = toRadians(point.latitude);
  const longitude = toRadians(point.longitude);
  const radius = WGS84.semiMajorM / Math.sqrt(1 - WGS84.eccentricity2 * Math.sin(latitude) ** 2);
  return [
    radius * Math.cos(latitude) * Math.cos(longitude),
    radius * Math.cos(latitude) * Math.sin(longitude),
    radius * (1 - WGS84.eccentricity2) * Math.sin(latitude),
  ];
}

function toRadians(degrees: number): number {
  return (degrees * Math.PI) / 180;
}
