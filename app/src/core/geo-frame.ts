/** The frame of an airport scene: where its origin lies and how its axes turn. Scene metres, y up. */
export type SceneGeoFrame = {
  icao?: string;
  coordinate_frame?: string;
  /** True bearing of the scene's +x axis turned against north, degrees. */
  bearing?: number;
  origin?: FrameOrigin;
  lat?: number;
  lon?: number;
};
type FrameOrigin = { lat: number; lon: number; bearing?: number; elevation_m?: number };

export type GeoPoint = { latitude: number; longitude: number };

export type CompassReading = { heading: number; reference: string; reliable: boolean; timestamp: number };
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

/** A position is where the device is for this long. Clocks may differ a little. */
export const FIX_AGE_MS = { min: -2000, max: 15_000 };

/** Of a position: the clock that dated it has been put back since, and newer ones seem older. */
export const isOfFuture = (timestamp: number, now: number): boolean => timestamp > now - FIX_AGE_MS.min;

const EQUIRECTANGULAR = 'legacy-equirectangular-v1';
const EAST_NORTH_UP = 'wgs84-enu-surface-v1';
const METRES_PER_DEGREE = 111320;
const WGS84 = { semiMajorM: 6378137, eccentricity2: 0.0066943799901413165 };
const POLAR_LIMIT_DEG = 89.9;
const TAIWAN = { south: 21.8, north: 26.45, west: 118.05, east: 122.15 };

/** Where a place on the map stands in the scene: [x, z] in metres. Throws on a bad place or frame. */
export function geoToScene(point: GeoPoint, frame: SceneGeoFrame): [number, number] {
  checkCoordinate(point.latitude, point.longitude);
  const { latitude, longitude, bearing, kind } = readFrame(frame);
  const [east, north] =
    kind === EAST_NORTH_UP ? surfaceOffset(point, latitude, longitude) : flatOffset(point, latitude, longitude);
  const turn = toRadians(bearing);
  const sin = Math.sin(turn);
  const cos = Math.cos(turn);
  return [east * sin + north * cos, east * cos - north * sin];
}

export function isInTaiwan({ latitude, longitude }: GeoPoint): boolean {
  return latitude >= TAIWAN.south && latitude <= TAIWAN.north && longitude >= TAIWAN.west && longitude <= TAIWAN.east;
}

/** The street map's box, from south-west to north-east with the latitude first, and its view of the whole. */
export const taiwanMapView = {
  bounds: [
    [TAIWAN.south, TAIWAN.west],
    [TAIWAN.north, TAIWAN.east],
  ] as [number, number][],
  center: [24.125, 120.1] as [number, number],
  zoom: 6,
};

/** Degrees from 0 up to 360, turned back by the offset. */
export const normalizeHeading = (heading: number, offset = 0): number => (((heading - offset) % 360) + 360) % 360;

export function isCompassHeadingUsable(reading: CompassReading | null | undefined, now = Date.now()): boolean {
  if (reading?.reliable !== true || reading.reference !== 'true') return false;
  const age = now - reading.timestamp;
  return (
    Number.isFinite(reading.heading) && reading.heading >= 0 && reading.heading < 360 && age >= -2000 && age <= 2500
  );
}

export function isPositionFixUsable(fix: GeoPositionFix | null | undefined, now = Date.now()): boolean {
  const coords = fix?.coords;
  if (!fix || !coords) return false;
  const age = now - fix.timestamp;
  return (
    Number.isFinite(coords.latitude) &&
    Math.abs(coords.latitude) <= 90 &&
    Number.isFinite(coords.longitude) &&
    Math.abs(coords.longitude) <= 180 &&
    Number.isFinite(coords.accuracy) &&
    coords.accuracy >= 0 &&
    coords.accuracy <= 80 &&
    coords.accuracyAuthorization !== 'reduced' &&
    age >= FIX_AGE_MS.min &&
    age <= FIX_AGE_MS.max
  );
}

function readFrame(frame: SceneGeoFrame) {
  const origin = frame.origin ?? (frame as FrameOrigin);
  const bearing = frame.bearing ?? origin.bearing;
  const kind = frame.coordinate_frame ?? EQUIRECTANGULAR;
  checkCoordinate(origin.lat, origin.lon);
  if (typeof bearing !== 'number' || !Number.isFinite(bearing) || Math.abs(origin.lat) >= POLAR_LIMIT_DEG) {
    throw new Error('Invalid local frame');
  }
  const known = kind === EAST_NORTH_UP || (kind === EQUIRECTANGULAR && frame.icao !== 'RCMQ');
  if (!known) throw new Error('Unsupported scene projection');
  return { latitude: origin.lat, longitude: origin.lon, bearing, kind };
}

function checkCoordinate(latitude: number, longitude: number): void {
  const valid =
    Number.isFinite(latitude) && Number.isFinite(longitude) && Math.abs(latitude) <= 90 && Math.abs(longitude) <= 180;
  if (!valid) throw new Error('Invalid geographic coordinate');
}

function flatOffset(point: GeoPoint, latitude: number, longitude: number): [number, number] {
  return [
    (point.longitude - longitude) * METRES_PER_DEGREE * Math.cos(toRadians(latitude)),
    (point.latitude - latitude) * METRES_PER_DEGREE,
  ];
}

/** East and north of the origin in its tangent plane, both places taken on the ellipsoid's surface. */
function surfaceOffset(point: GeoPoint, latitude: number, longitude: number): [number, number] {
  const place = earthCentred(point.latitude, point.longitude);
  const origin = earthCentred(latitude, longitude);
  const dx = place[0] - origin[0];
  const dy = place[1] - origin[1];
  const dz = place[2] - origin[2];
  const phi = toRadians(latitude);
  const lambda = toRadians(longitude);
  return [
    -Math.sin(lambda) * dx + Math.cos(lambda) * dy,
    -Math.sin(phi) * Math.cos(lambda) * dx - Math.sin(phi) * Math.sin(lambda) * dy + Math.cos(phi) * dz,
  ];
}

function earthCentred(latitude: number, longitude: number): [number, number, number] {
  const phi = toRadians(latitude);
  const lambda = toRadians(longitude);
  const radius = WGS84.semiMajorM / Math.sqrt(1 - WGS84.eccentricity2 * Math.sin(phi) ** 2);
  return [
    radius * Math.cos(phi) * Math.cos(lambda),
    radius * Math.cos(phi) * Math.sin(lambda),
    radius * (1 - WGS84.eccentricity2) * Math.sin(phi),
  ];
}

function toRadians(degrees: number): number {
  return (degrees * Math.PI) / 180;
}
