/*
 * Turns the mapped route of a metro line into two tracks with heights, and places its stations on
 * them. The route between the two end stations is traced first; a height profile is then derived
 * from it and shared by both tracks and the stations. The map only tells whether a place is in a
 * tunnel, so heights come from two fixed levels with ramps between them. Distances along a track
 * are measured in plan, without the slope, and count from that track's own start.
 */
import type { AirportCode } from '../../app/src/core/capabilities';
import type { PlanPoint } from '../../app/src/scene/contracts/scene-data';
import { projectorOf } from '../frames';
import { distance, nearestOnLine, round2, simplifyLine } from '../lib/plan';
import { brokenSource, readMap } from '../lib/sources';
import { linesOf } from '../surroundings/map-shapes';
import { METRO_LINES, type ShownLine } from './metro-lines';
import { shiftLine, traceLine } from './rail-lines';

/**
 * x, height and z in metres; the height is in the middle, so plan calculations use indexes 0 and
 * 2.
 */
type SpacePoint = [number, number, number];
type StationProperties = { operator: string; id: string; name_zh: string; lines: [string, number][] };
/** Null where the map says nothing. */
type TunnelTest = (point: PlanPoint) => boolean | null;

// Estimates in metres: the map tells tunnels from viaducts but not how deep or high they are.
const VIADUCT_M = 11;
const TUNNEL_M = -16;
/**
 * Length over which a change between the two levels is spread.
 */
const RAMP_M = 400;
const STEP_M = 25;
const HALF_TRACKS_M = 2.2; // from the line's middle to each track
/**
 * A mapped track this far from a point, or farther, says nothing about it.
 */
const SAME_LINE_M = 40;

const SOURCES = [
  { title: '交通部 TDX 運輸資料流通服務 · 捷運路線與車站', url: 'https://tdx.transportdata.tw/', date: '2026 年 7 月' },
  {
    title: '© OpenStreetMap 貢獻者（ODbL 1.0）· 隧道位置',
    url: 'https://www.openstreetmap.org/copyright',
    date: '2021 年 10 月',
  },
];

/** The body of /api/metro/network: stations and tracks near the airport; null where there is no metro. */
export function buildMetroNetwork(icao: AirportCode) {
  const lines = METRO_LINES[icao];
  if (!lines) return null;
  const isTunnel = createTunnelTest(icao);
  const parts = lines.map((line) => buildLine(icao, line, isTunnel));
  return {
    version: 1,
    meta: { airport: icao, note: '路線與車站依公開資料；軌道高程為估計。' },
    stations: parts.flatMap(({ stations }) => stations),
    tracks: parts.flatMap(({ tracks }) => tracks),
    entrances: [],
    sources: SOURCES,
  };
}

function buildLine(icao: AirportCode, shown: ShownLine, isTunnel: TunnelTest) {
  const project = projectorOf(icao);
  const pieces = readMap<{ operator: string; line: string }>('rail/metro-hsr-lines.geojson.gz')
    .filter(({ properties }) => properties.operator === shown.operator && properties.line === shown.line)
    .flatMap(({ geometry }) => linesOf(geometry).map((line) => line.map(project)));
  const all = readMap<StationProperties>('rail/metro-hsr-stations.geojson.gz')
    .filter(
      ({ properties: { operator, lines } }) =>
        operator === shown.operator && lines.some(([line]) => line === shown.line),
    )
    .map(({ properties, geometry }) => ({ ...properties, place: project(geometry.coordinates as number[]) }));
  // Both end stations of a shown line must be in the station map under its operator and line;
  // otherwise this throws.
  const placeOf = (id: string) => all.find((station) => station.id === id)!.place;
  const middle = traceLine(pieces, placeOf(shown.from), placeOf(shown.to));
  if (!middle.length) throw brokenSource('rail/metro-hsr-lines.geojson.gz', `has a gap in line ${shown.line}`);

  // Drops the line's stations that lie 150 m or more from the traced stretch.
  const served = all.filter(({ place }) => nearestOnLine(place, middle).distance < 150);
  const profile = createProfile(middle, isTunnel);
  const tracks = shown.tracks.map((id, index) => {
    // Trains keep to the right: the second track runs the other way on the other side.
    const side = shiftLine(simplifyLine(middle, 0.5), HALF_TRACKS_M);
    // The second track is reversed, so its distances count from the other end of the stretch.
    const plan = index ? shiftLine(simplifyLine(middle, 0.5), -HALF_TRACKS_M).reverse() : side;
    const points = divide(plan).map(([x, z]): SpacePoint => [round2(x), profile.heightAt([x, z]), round2(z)]);
    // Built from the rounded points, so station distances, the visible range and the tunnel ranges
    // are all measured on the same line.
    const flat = points.map(([x, , z]): PlanPoint => [x, z]);
    const length = lengthOf(flat);
    return {
      id,
      line: shown.line,
      points,
      stations: Object.fromEntries(
        served.map(({ id: station, place }) => {
          // The position is on this track, while the station's own position further down is on the
          // middle line.
          const { along, point } = nearestOnLine(place, flat);
          const position = [round2(point[0]), profile.heightAt(point), round2(point[1])];
          return [station, { distance: round2(along), position }];
        }),
      ),
      visible_range: [0, round2(length)],
      tunnel_ranges: findRanges(points),
    };
  });
  const stations = served.map(({ id, name_zh, place }) => {
    const { point } = nearestOnLine(place, middle);
    const height = profile.heightAt(point);
    return {
      id,
      name: name_zh.replace(/站$/, ''),
      line: shown.line,
      position: [round2(point[0]), height, round2(point[1])],
      underground: height < 0,
    };
  });
  return { stations, tracks };
}

/** Heights above the local ground along a line, with even ramps between tunnel and viaduct. */
function createProfile(line: readonly PlanPoint[], isTunnel: TunnelTest) {
  const places = divide(line, STEP_M);
  const known = places.map(isTunnel);
  // Places before the first known one take its value. If the map knows none of them, the whole
  // line is a viaduct. For example, null, tunnel, null, open gives the levels -16, -16, -16, 11.
  let below = known.find((tunnel) => tunnel !== null) ?? false;
  const levels = known.map((tunnel) => {
    below = tunnel ?? below; // a gap in the map goes on as it began
    return below ? TUNNEL_M : VIADUCT_M;
  });
  // 400 / 25 / 2 gives 8 places on each side, so a height is the average of up to 17 levels. Past
  // a single change from tunnel to viaduct it climbs 27 / 17, or about 1.6 m, per place.
  const reach = Math.round(RAMP_M / STEP_M / 2);
  const heights = levels.map((_, index) => {
    // The window is cut off at both ends of the line, hence the division by its real length.
    const window = levels.slice(Math.max(index - reach, 0), index + reach + 1);
    return window.reduce((sum, level) => sum + level, 0) / window.length;
  });
  return {
    heightAt(point: PlanPoint): number {
      let nearest = 0;
      for (let index = 1; index < places.length; index++) {
        // Compares in plan only, and on a tie the earlier place wins.
        if (distance(places[index], point) < distance(places[nearest], point)) nearest = index;
      }
      return round2(heights[nearest]);
    },
  };
}

function createTunnelTest(icao: AirportCode): TunnelTest {
  const project = projectorOf(icao);
  const tracks = readMap<{ class: string; brunnel?: string }>(`osm/${icao.toLowerCase()}-roads.geojson.gz`)
    .filter(({ properties }) => ['subway', 'monorail', 'rail'].includes(properties.class))
    .flatMap(({ properties, geometry }) =>
      linesOf(geometry).map((line) => ({ tunnel: properties.brunnel === 'tunnel', points: line.map(project) })),
    );
  return (point) => {
    // Starting at the limit with null means that only a closer track can set the answer. The
    // nearest track decides, whether it is a tunnel or not.
    let nearest: { distance: number; tunnel: boolean | null } = { distance: SAME_LINE_M, tunnel: null };
    for (const { tunnel, points } of tracks) {
      const away = nearestOnLine(point, points).distance;
      if (away < nearest.distance) nearest = { distance: away, tunnel };
    }
    return nearest.tunnel;
  };
}

/** Stretches below the ground, in metres along the track. */
function findRanges(points: readonly SpacePoint[]): [number, number][] {
  const ranges: [number, number][] = [];
  let along = 0;
  let from: number | null = null;
  points.forEach((point, index) => {
    if (index) along += Math.hypot(point[0] - points[index - 1][0], point[2] - points[index - 1][2]);
    // `??=` keeps the start of a stretch that is already open. With points 60 m apart at heights
    // 2, -1, -3 and 1, the range is [60, 180]: it ends at the first point that is no longer below.
    if (point[1] < -0.5) from ??= along;
    else if (from !== null) {
      ranges.push([round2(from), round2(along)]);
      from = null;
    }
  });
  // Closes a stretch that is still below ground where the track ends.
  if (from !== null) ranges.push([round2(from), round2(along)]);
  return ranges;
}

/**
 * Adds points so that no step is longer than `longest`, and keeps the original ones. A step of 130
 * m becomes three of about 43 m.
 */
function divide(line: readonly PlanPoint[], longest = 60): PlanPoint[] {
  return line.flatMap((point, index) => {
    if (!index) return [point];
    const before = line[index - 1];
    // At least 1, so that a repeated point is kept and does not divide by zero.
    const count = Math.max(Math.ceil(distance(before, point) / longest), 1);
    return Array.from({ length: count }, (_, step): PlanPoint => {
      const share = (step + 1) / count;
      return [before[0] + (point[0] - before[0]) * share, before[1] + (point[1] - before[1]) * share];
    });
  });
}

function lengthOf(line: readonly PlanPoint[]): number {
  return line.reduce((sum, point, index) => sum + (index ? distance(line[index - 1], point) : 0), 0);
}
