/**
 * A point on a track. `atS` is the time at which it is reached, in seconds after the start. `silent` means that the
 * phone has no signal from here to the next point.
 */
export type TrackPoint = { latitude: number; longitude: number; atS: number; silent?: true };
export type Track = { id: string; label: string; points: readonly TrackPoint[] };

/**
 * Ways in which a simulated traveller can follow the app's route guidance: correctly, without a signal in tunnels, or
 * with a mistake. The panel offers them as location sources.
 */
export const REPLAY_VARIANTS = [
  { id: 'guidance', label: '跟隨乘車引導' },
  { id: 'tunnels', label: '跟隨乘車引導：隧道內無定位' },
  { id: 'wrong-way', label: '跟隨乘車引導：搭錯方向' },
  { id: 'past-stop', label: '跟隨乘車引導：坐過站' },
] as const;
export type ReplayVariant = (typeof REPLAY_VARIANTS)[number]['id'];

const METRES_PER_DEGREE = 111_320; // of longitude at the equator

const WALK_MPS = 1.3;
const TRAIN_MPS = 18; // average speed including the stops, about 65 km/h according to the timetable

/** Longitude and latitude. */
type Corner = readonly [number, number];

/** Tracks at the airports, drawn by hand. They are used to test features that depend on the position. */
export const TRACKS: readonly Track[] = [
  createTrack('rctp-walk', '桃園機場：第二航廈走到捷運站', WALK_MPS, [
    [121.233, 25.0782],
    [121.2326, 25.0777],
    [121.23213, 25.07735],
  ]),
  createTrack('tymc-ride', '桃園機場捷運：第二航廈到山鼻', TRAIN_MPS, [
    [121.23213, 25.07735],
    [121.23783, 25.0814],
    [121.26637, 25.08646],
    [121.28476, 25.0808],
  ]),
  createTrack('rcss-walk', '松山機場：捷運站走到航廈', WALK_MPS, [
    [121.55162, 25.06311],
    [121.5519, 25.0637],
    [121.5525, 25.0642],
  ]),
  createTrack('rckh-ride', '高雄捷運：高雄國際機場到前鎮高中', TRAIN_MPS, [
    [120.341772, 22.570166],
    [120.328569, 22.580354],
    [120.321686, 22.588482],
  ]),
  createTrack('rcmq-walk', '臺中機場：國際線走到國內線航廈', WALK_MPS, [
    [120.5995, 24.254],
    [120.6, 24.2548],
    [120.6005, 24.2556],
  ]),
];

function createTrack(id: string, label: string, speedMps: number, corners: readonly Corner[]): Track {
  const points: TrackPoint[] = [];
  for (const [longitude, latitude] of corners) {
    const place = { latitude, longitude };
    const previous = points.at(-1);
    const atS = previous ? previous.atS + distanceAndBearing(previous, place).distance / speedMps : 0;
    points.push({ ...place, atS });
  }
  return { id, label, points };
}

type Place = { latitude: number; longitude: number };

/** Returns the distance in metres, and the direction in degrees, clockwise from north. */
function distanceAndBearing(from: Place, to: Place): { distance: number; bearing: number } {
  const northM = (to.latitude - from.latitude) * METRES_PER_DEGREE;
  const eastM = (to.longitude - from.longitude) * METRES_PER_DEGREE * Math.cos((from.latitude * Math.PI) / 180);
  const bearing = (Math.atan2(eastM, northM) * 180) / Math.PI;
  return { distance: Math.hypot(northM, eastM), bearing: (bearing + 360) % 360 };
}

export const pointBetween = (from: Place, to: Place, share: number): Place => ({
  latitude: from.latitude + (to.latitude - from.latitude) * share,
  longitude: from.longitude + (to.longitude - from.longitude) * share,
});

/** Returns the two neighbouring points of a track between which the traveller is `trackTimeS` after the start. */
function findSegment(points: readonly TrackPoint[], trackTimeS: number): { from: TrackPoint; to: TrackPoint } {
  if (points.length === 1) return { from: points[0]!, to: points[0]! };
  const toIndex = points.findIndex(({ atS }, index) => index > 0 && atS >= trackTimeS);
  return { from: points[toIndex - 1]!, to: points[toIndex]! };
}

/**
 * Returns the position after a time. The traveller moves to the end of the track, then back to its start, again and
 * again.
 */
export function positionOnTrack(
  { points }: Pick<Track, 'points'>,
  elapsedS: number,
): Place & { speed: number; heading: number } {
  const oneWayS = points.at(-1)!.atS;
  const roundTripS = 2 * oneWayS;
  const sinceLastStartS = roundTripS ? Math.max(0, elapsedS) % roundTripS : 0;
  const isReturning = sinceLastStartS > oneWayS;
  const trackTimeS = isReturning ? roundTripS - sinceLastStartS : sinceLastStartS;

  const { from, to } = findSegment(points, trackTimeS);
  const segmentS = to.atS - from.atS;
  const shareOfSegment = segmentS ? (trackTimeS - from.atS) / segmentS : 0;
  const { distance, bearing } = distanceAndBearing(from, to);
  return {
    ...pointBetween(from, to, shareOfSegment),
    speed: segmentS ? distance / segmentS : 0,
    heading: isReturning ? (bearing + 180) % 360 : bearing,
  };
}

/**
 * Reads a track that was recorded by a phone or sports watch. Throws an error if it has fewer than two points with
 * times.
 */
export function readGpx(text: string, label: string): Track {
  const document = new DOMParser().parseFromString(text, 'application/xml');
  const points: TrackPoint[] = [];
  for (const element of document.querySelectorAll('trkpt')) {
    const latitude = Number(element.getAttribute('lat') ?? Number.NaN);
    const longitude = Number(element.getAttribute('lon') ?? Number.NaN);
    const atS = Date.parse(element.querySelector('time')?.textContent ?? '') / 1000;
    const isValid = Math.abs(latitude) <= 90 && Math.abs(longitude) <= 180 && Number.isFinite(atS);
    if (isValid) points.push({ latitude, longitude, atS });
  }
  points.sort((a, b) => a.atS - b.atS);
  const startS = points.at(0)?.atS;
  const endS = points.at(-1)?.atS;
  if (startS === undefined || startS === endS) throw new Error('這個檔案沒有含時間的 GPX 軌跡。');
  // the recorded times are seconds since 1970
  return { id: 'recorded', label, points: points.map((point) => ({ ...point, atS: point.atS - startS })) };
}
