/**
 * A point on a track. `atS` is the time at which it is reached, in seconds after the start. `silent` means that the
 * phone has no signal from here to the next point.
 */
export type TrackPoint = { latitude: number; longitude: number; atS: number; silent?: true };
export type Track = { id: string; label: string; points: readonly TrackPoint[] };

/**
 * Simulated travellers on the route of the current guidance, without mistakes or with one. The panel offers them as
 * location sources.
 */
export const REPLAY_VARIANTS = [
  { id: 'guidance', label: '跟隨乘車引導' },
  { id: 'tunnels', label: '跟隨乘車引導：隧道內無定位' },
  { id: 'wrong-way', label: '跟隨乘車引導：搭錯方向' },
  { id: 'past-stop', label: '跟隨乘車引導：坐過站' },
] as const;
export type ReplayVariant = (typeof REPLAY_VARIANTS)[number]['id'];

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
    const last = points.at(-1);
    const point = { latitude, longitude, atS: 0 };
    if (last) point.atS = last.atS + distanceAndBearing(last, point).distance / speedMps;
    points.push(point);
  }
  return { id, label, points };
}

type Place = { latitude: number; longitude: number };

function distanceAndBearing(from: Place, to: Place): { distance: number; bearing: number } {
  const north = (to.latitude - from.latitude) * 111_320;
  const east = (to.longitude - from.longitude) * 111_320 * Math.cos((from.latitude * Math.PI) / 180);
  return { distance: Math.hypot(north, east), bearing: ((Math.atan2(east, north) * 180) / Math.PI + 360) % 360 };
}

export const pointBetween = (from: Place, to: Place, share: number): Place => ({
  latitude: from.latitude + (to.latitude - from.latitude) * share,
  longitude: from.longitude + (to.longitude - from.longitude) * share,
});

/**
 * Returns the position after a time. At the end of the track, the movement turns round and goes back, again and again.
 */
export function positionOnTrack(
  { points }: Pick<Track, 'points'>,
  elapsedS: number,
): Place & { speed: number; heading: number } {
  const lengthS = points.at(-1)!.atS;
  const cycle = lengthS ? Math.max(0, elapsedS) % (2 * lengthS) : 0;
  const isReturning = cycle > lengthS;
  const at = isReturning ? 2 * lengthS - cycle : cycle;
  const next = Math.max(
    1,
    points.findIndex((point) => point.atS >= at),
  );
  const [from, to] = [points[next - 1]!, points[next] ?? points[next - 1]!];
  const span = to.atS - from.atS;
  const share = span ? (at - from.atS) / span : 0;
  const { distance, bearing } = distanceAndBearing(from, to);
  return {
    ...pointBetween(from, to, share),
    speed: span ? distance / span : 0,
    heading: isReturning ? (bearing + 180) % 360 : bearing,
  };
}

/**
 * Reads a track that was recorded by a phone or sports watch. Throws an error if it has fewer than two points with
 * times.
 */
export function readGpx(text: string, label: string): Track {
  const document = new DOMParser().parseFromString(text, 'application/xml');
  const points = [...document.querySelectorAll('trkpt')].flatMap((point): TrackPoint[] => {
    const latitude = Number(point.getAttribute('lat') ?? Number.NaN);
    const longitude = Number(point.getAttribute('lon') ?? Number.NaN);
    const atS = Date.parse(point.querySelector('time')?.textContent ?? '') / 1000;
    return Math.abs(latitude) <= 90 && Math.abs(longitude) <= 180 && Number.isFinite(atS)
      ? [{ latitude, longitude, atS }]
      : [];
  });
  points.sort((a, b) => a.atS - b.atS);
  const start = points[0]?.atS ?? 0;
  if (points.length < 2 || points.at(-1)!.atS === start) throw new Error('這個檔案沒有含時間的 GPX 軌跡。');
  return { id: 'recorded', label, points: points.map((point) => ({ ...point, atS: point.atS - start })) };
}
