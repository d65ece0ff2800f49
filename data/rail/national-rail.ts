/*
 * Collects the railways round an airport as plan lines of one level each, and ties the stations to
 * them. Lines are projected, cut to a square around the origin and split where they enter or leave
 * a tunnel. Stations come last because each refers to its track by the index in the finished list.
 * Reordering or filtering the tracks afterwards would break these references.
 */
import type { AirportCode } from '../../app/src/core/capabilities';
import type { PlanPoint } from '../../app/src/scene/contracts/scene-data';
import { projectorOf } from '../frames';
import { type PlanRectangle, splitLine } from '../lib/core-bounds';
import { distance, lineLength, nearestOnLine, round2, roundPoint, simplifyLine } from '../lib/plan';
import { readMap } from '../lib/sources';
import { linesOf } from '../surroundings/map-shapes';

type RailSystem = 'TRA' | 'THSR';
type Level = 'surface' | 'bridge' | 'tunnel';
type RailTrack = { system: RailSystem; level: Level; points: PlanPoint[] };

const BOUNDS: PlanRectangle = [-12_000, 12_000, -12_000, 12_000];
// Away from tunnels the high-speed line runs on viaducts and the older one on the ground.
const OPEN_LEVEL = { THSR: 'bridge', TRA: 'surface' } satisfies Record<RailSystem, Level>;
const SAME_LINE_M = 45;
/**
 * A station must be closer than this to a track of its own system to be kept.
 */
const AT_STATION_M = 250;
const EXACT_M = 0.8;

/** The railways and stations round an airport. */
export function buildNationalRail(icao: AirportCode) {
  const project = projectorOf(icao);
  const isTunnel = createTunnelTest(icao);
  const tracks: RailTrack[] = readLines().flatMap(({ system, line }) => {
    const points = line.map((position) => roundPoint(project(position)));
    // Simplifying comes last, because the level is tested at the middle of each segment. Longer,
    // simplified segments would place the tunnel ends less exactly.
    return splitLine(points, BOUNDS)
      .inside.flatMap((piece) => splitByLevel(piece, (point) => (isTunnel(point) ? 'tunnel' : OPEN_LEVEL[system])))
      .map(({ level, points: piece }) => ({ system, level, points: simplifyLine(piece, EXACT_M) }));
  });
  const stations = readStations().flatMap(({ system, name, position }) => {
    const place = project(position);
    // The limit serves as the first best distance, so a track at 250 m or more never replaces the
    // -1.
    let best = { distance: AT_STATION_M, track: -1, along: 0, point: place };
    tracks.forEach((track, index) => {
      if (track.system !== system) return;
      const near = nearestOnLine(place, track.points);
      if (near.distance < best.distance) best = { ...near, track: index };
    });
    // A station without a track close enough is left out.
    if (best.track < 0) return [];
    // The station moves onto its track, and `distance` is measured along the simplified points
    // that are returned.
    return [
      {
        id: `${system}-${name}`,
        system,
        name,
        point: roundPoint(best.point),
        track: best.track,
        distance: round2(best.along),
      },
    ];
  });
  return {
    airport: icao,
    bounds: BOUNDS,
    source: '© OpenStreetMap contributors · ODbL；交通部 TDX 運輸資料流通服務',
    snapshot: '2026-07-09T00:00:00Z',
    tracks,
    stations,
  };
}

function readLines(): { system: RailSystem; line: number[][] }[] {
  const highSpeed = readMap<{ operator: string }>('rail/metro-hsr-lines.geojson.gz')
    .filter(({ properties }) => properties.operator === 'THSR')
    .flatMap(({ geometry }) => linesOf(geometry).map((line) => ({ system: 'THSR' as const, line })));
  const conventional = readMap('rail/tra-osm.geojson.gz').flatMap(({ geometry }) =>
    linesOf(geometry).map((line) => ({ system: 'TRA' as const, line })),
  );
  return [...highSpeed, ...conventional];
}

function readStations(): { system: RailSystem; name: string; position: number[] }[] {
  const highSpeed = readMap<{ operator: string; name_zh: string }>('rail/metro-hsr-stations.geojson.gz')
    .filter(({ properties }) => properties.operator === 'THSR')
    .map(({ properties, geometry }) => ({
      system: 'THSR' as const,
      name: properties.name_zh,
      position: geometry.coordinates as number[],
    }));
  // This map also supplies the conventional lines, so only points with a station name are taken.
  const conventional = readMap<{ station?: string }>('rail/tra-osm.geojson.gz').flatMap(({ properties, geometry }) =>
    geometry.type === 'Point' && properties.station
      ? [{ system: 'TRA' as const, name: properties.station, position: geometry.coordinates }]
      : [],
  );
  return [...highSpeed, ...conventional];
}

/** Neighbouring pieces share the point where the level changes. */
function splitByLevel(line: readonly PlanPoint[], levelAt: (point: PlanPoint) => Level) {
  const pieces: { level: Level; points: PlanPoint[] }[] = [];
  for (let index = 1; index < line.length; index++) {
    const [a, b] = [line[index - 1], line[index]];
    // The middle of a segment decides its level, so a segment that is partly in a tunnel counts
    // wholly as one or the other.
    const level = levelAt([(a[0] + b[0]) / 2, (a[1] + b[1]) / 2]);
    const last = pieces[pieces.length - 1];
    // `a` is already the last point of that piece, so only `b` is added. With levels surface,
    // surface, tunnel, the points 0 to 3 give the pieces 0-1-2 and 2-3.
    if (last?.level === level) last.points.push(b);
    else pieces.push({ level, points: [a, b] });
  }
  // Drops pieces of 1 m or less; a line with fewer than two points gives none at all.
  return pieces.filter(({ points }) => lineLength(points) > 1);
}

function createTunnelTest(icao: AirportCode): (point: PlanPoint) => boolean {
  const project = projectorOf(icao);
  const tunnels = readMap<{ class: string; brunnel?: string }>(`osm/${icao.toLowerCase()}-roads.geojson.gz`)
    .filter(({ properties }) => properties.class === 'rail' && properties.brunnel === 'tunnel')
    .flatMap(({ geometry }) => linesOf(geometry).map((line) => line.map(project)));
  // The first test spares the search along tunnels that are too far away. A point within 45 m of a
  // line cannot be farther from its start than the line's length plus 45 m: for a tunnel of 300 m,
  // points 345 m or more from its start are ruled out.
  return (point) =>
    tunnels.some(
      (points) =>
        distance(point, points[0]) < lineLength(points) + SAME_LINE_M &&
        nearestOnLine(point, points).distance < SAME_LINE_M,
    );
}
