import type { AirportCode } from '../../../app/src/core/capabilities';
import {
  centroid,
  distance,
  edgesOf,
  nearestPointOnPolyline,
  type PlanBounds,
  type PlanPoint,
  type Polyline,
  polylineLength,
} from '../../../app/src/core/plan';
import { projectorOf } from '../../frames';
import { isWithin, splitLineAtBounds } from '../../lib/core-bounds';
import { memoize } from '../../lib/once';
import { round2, roundPoint } from '../../lib/plan';
import { readRecord } from '../../lib/records';
import { TAOYUAN_BOUNDS } from '../../surroundings/taoyuan-city';
import { railNetwork, stationOf } from '../network';
import { lineBetween } from '../rail-lines';
import { joinLooseEnds, separateStubs, spreadTracks } from './double-track';
import { type MappedTrack, mappedRailOf, mappedRailRecord } from './mapped-rail';
import { joinTracks, type RailwayTrack, splitAtJunctions } from './railway-tracks';
import { TAIPEI_BOUNDS } from './taipei-lines';

const BOUNDS: Record<AirportCode, PlanBounds> = {
  RCTP: TAOYUAN_BOUNDS,
  RCSS: TAIPEI_BOUNDS,
  RCKH: [-9000, 9000, -14_500, 4000],
  RCMQ: [-12_000, 12_000, -12_000, 12_000],
};

const MAX_STATION_OFFSET_M = 250;
const MAX_SIDING_OFFSET_M = 350;
/**
 * A passing loop is longer than `minLengthM` and lies within `maxOffsetM` of its station. Tracks at a station that are
 * no more than `minSpacingM` apart are pieces of the same one.
 */
const PASSING_LOOP = { maxOffsetM: 40, minSpacingM: 3, minLengthM: 400 };
const MAX_YARD_TRACK_OFFSET_M = 45; // small, to include only the platform tracks that are mapped as part of a yard
const MIN_PLATFORM_LENGTH_M: Record<string, number> = { THSR: 250, TRA: 80 }; // smaller outlines are only parts of a platform
const MIN_VIADUCT_M = 400; // shorter bridges stay at ground level, because the scene has no ramps for them
const GROUND_BEFORE_TUNNEL_M = 700; // length of high-speed track at ground level before a tunnel
// The high-speed line runs at ground level near its southern terminus.
const GROUND_LEVEL_TERMINUS = { station: 'THSR:1070', withinM: 2500 };
// Taichung's railway has run on a viaduct between these stations since 2016, but the map shows it at ground level.
const TAICHUNG_VIADUCT = ['豐原', '栗林', '潭子', '頭家厝', '松竹', '太原', '精武', '臺中', '五權', '大慶'];
const MAX_VIADUCT_OFFSET_M = 600;

/** The station's id in the scenes, such as "THSR-桃園". */
export function railwaySceneId(stationId: string): string {
  const { system, name } = stationOf(stationId);
  return `${system}-${name}`;
}

export const railwayStationsAround = memoize((icao: AirportCode) => {
  const project = projectorOf(icao);
  return railNetwork().stations.filter(
    ({ system, position }) => (system === 'THSR' || system === 'TRA') && isWithin(project(position), BOUNDS[icao]),
  );
});

/** The tracks, stations and platforms of both railways around an airport. */
export const railwaysAround = memoize((icao: AirportCode) => {
  const mapped = mappedRailOf(icao);
  const project = projectorOf(icao);
  const mappedTracks = assignUnnamedToHighSpeed(
    mapped.tracks.filter(({ line }) => line === 'THSR' || line === 'TRA'),
  ).flatMap((track) =>
    splitLineAtBounds(track.points, BOUNDS[icao]).inside.map((points) => ({
      ...track,
      points: points.map(roundPoint),
    })),
  );
  const loops = findPassingLoops(icao, mappedTracks);
  const running = splitAtJunctions(
    mappedTracks.filter((track) => !track.service || loops.has(track)).map(asRailwayTrack),
  );
  const { running: mainTracks, stubs } = separateStubs(joinLooseEnds(joinTracks(running)));
  const tracks = spreadTracks(joinTracks(assignLevels(icao, mainTracks)));

  const stations = railwayStationsAround(icao).flatMap(({ id, system, name, position }) => {
    const nearest = nearestTrack(project(position), tracks, system);
    if (!nearest || nearest.distance > MAX_STATION_OFFSET_M) return [];
    const platforms = mapped.platforms
      .filter(
        ({ near: ids, ring }) => ids.includes(id) && findPlatformSystem(ring, mappedTracks, mapped.tracks) === system,
      )
      .filter(({ ring }) => polylineLength([...ring, ring[0]]) / 2 > MIN_PLATFORM_LENGTH_M[system])
      .map(({ ring }) => ({ ref: '', ring: [...ring, ring[0]] }));
    const [longitude, latitude] = position;
    const station = {
      id: railwaySceneId(id),
      system,
      name,
      latitude,
      longitude,
      point: roundPoint(nearest.point),
      track: nearest.index,
    };
    return [{ ...station, distance: round2(nearest.along), ...(platforms.length && { platforms }) }];
  });

  const stationTracks = mappedTracks
    .filter((track) => track.service && !loops.has(track))
    .flatMap((siding) => {
      const track = asRailwayTrack(siding);
      const reachM =
        siding.service === 'siding' || siding.service === 'crossover' ? MAX_SIDING_OFFSET_M : MAX_YARD_TRACK_OFFSET_M;
      const station = stations.find(
        ({ system, point }) => system === track.system && nearestPointOnPolyline(track.points, point).distance < reachM,
      );
      return station ? [{ ...track, level: tracks[station.track].level }] : [];
    });

  const [{ date }] = readRecord(mappedRailRecord(icao)).sources;
  return {
    airport: icao,
    bounds: BOUNDS[icao],
    source: '© OpenStreetMap contributors · ODbL；車站：交通部 TDX 運輸資料流通服務；高架區段與雙軌間距依規則推估',
    snapshot: `${date}-01T00:00:00Z`,
    tracks,
    station_tracks: [...stationTracks, ...stubs],
    stations,
  };
});

/** Returns the sidings on which trains pass each other at the stations of single-track lines. */
function findPassingLoops(icao: AirportCode, tracks: readonly MappedTrack[]): Set<MappedTrack> {
  const project = projectorOf(icao);
  const conventional = tracks.filter(({ line }) => line === 'TRA');
  const running = conventional.filter(({ service }) => !service);
  const onRunning = new Set(running.flatMap(({ points }) => points.map(String)));
  const isConnected = (end: PlanPoint) =>
    onRunning.has(String(end)) || end.some((metres) => BOUNDS[icao].includes(metres));
  const isLoop = ({ service, points }: MappedTrack) =>
    service && [points[0], points[points.length - 1]].every(isConnected);
  return new Set(
    railwayStationsAround(icao).flatMap(({ system, position }) => {
      const stationPoint = project(position);
      const isNearStation = (track: MappedTrack) =>
        nearestPointOnPolyline(track.points, stationPoint).distance < PASSING_LOOP.maxOffsetM;
      if (system !== 'TRA' || hasTwoTracks(running.filter(isNearStation), stationPoint)) return [];
      return conventional
        .filter(
          (track) => isNearStation(track) && isLoop(track) && polylineLength(track.points) > PASSING_LOOP.minLengthM,
        )
        .sort((a, b) => polylineLength(b.points) - polylineLength(a.points))
        .slice(0, 1);
    }),
  );
}

/**
 * Whether the railway has two tracks at a position. The pieces of a single track meet there, so their nearest points
 * are the same.
 */
function hasTwoTracks(tracks: readonly MappedTrack[], position: PlanPoint): boolean {
  const points = tracks.map((track) => nearestPointOnPolyline(track.points, position).point);
  return points.some((point) => distance(point, points[0]) > PASSING_LOOP.minSpacingM);
}

const asRailwayTrack = ({ line, level, points }: MappedTrack): RailwayTrack => ({
  system: line === 'THSR' ? 'THSR' : 'TRA',
  level,
  points,
});

/** Assigns unnamed tracks to the high-speed line if they are connected to it. */
function assignUnnamedToHighSpeed(tracks: readonly MappedTrack[]): MappedTrack[] {
  const assigned = tracks.map((track) => ({ ...track }));
  const highSpeedPoints = new Set(
    assigned.filter(({ line }) => line === 'THSR').flatMap(({ points }) => points.map(String)),
  );
  const isJoined = ({ line, name, points }: MappedTrack) =>
    line === 'TRA' && !name && points.some((point) => highSpeedPoints.has(String(point)));
  for (let track = assigned.find(isJoined); track; track = assigned.find(isJoined)) {
    track.line = 'THSR';
    for (const point of track.points) highSpeedPoints.add(String(point));
  }
  return assigned;
}

function assignLevels(icao: AirportCode, tracks: readonly RailwayTrack[]): RailwayTrack[] {
  const project = projectorOf(icao);
  const viaduct = TAICHUNG_VIADUCT.map((name) => project(stationOf(`TRA:${name}`).position));
  const terminus = project(stationOf(GROUND_LEVEL_TERMINUS.station).position);
  const [highSpeed, conventional] = ['THSR', 'TRA'].map((name) => tracks.filter(({ system }) => system === name));
  const tunnels = highSpeed.filter(({ level }) => level === 'tunnel');
  const tunnelEnds = new Set(tunnels.flatMap(({ points }) => [points[0], points[points.length - 1]].map(String)));
  const open = joinTracks(
    highSpeed.filter(({ level }) => level !== 'tunnel').map((track) => ({ ...track, level: 'bridge' })),
  );
  return [
    ...tunnels,
    ...open.flatMap((track): RailwayTrack[] =>
      nearestPointOnPolyline(track.points, terminus).distance < GROUND_LEVEL_TERMINUS.withinM
        ? [{ ...track, level: 'surface' }]
        : lowerNearTunnels(track, tunnelEnds),
    ),
    ...conventional.map((track): RailwayTrack => {
      if (track.level === 'tunnel') return track;
      const middle = track.points[track.points.length >> 1];
      const isRaised =
        nearestPointOnPolyline(viaduct, middle).distance < MAX_VIADUCT_OFFSET_M ||
        (track.level === 'bridge' && polylineLength(track.points) > MIN_VIADUCT_M);
      return { ...track, level: isRaised ? 'bridge' : 'surface' };
    }),
  ];
}

/**
 * Puts the high-speed line at ground level near tunnel entrances, because the scene can connect a tunnel to the ground
 * by a ramp, but not to a viaduct.
 */
function lowerNearTunnels(track: RailwayTrack, tunnelEnds: ReadonlySet<string>): RailwayTrack[] {
  const length = polylineLength(track.points);
  const from = tunnelEnds.has(String(track.points[0])) ? GROUND_BEFORE_TUNNEL_M : 0;
  const to = length - (tunnelEnds.has(String(track.points.at(-1))) ? GROUND_BEFORE_TUNNEL_M : 0);
  if (to - from < MIN_VIADUCT_M && to - from < length) return [{ ...track, level: 'surface' }];
  const parts = [
    ['surface', 0, from],
    ['bridge', from, to],
    ['surface', to, length],
  ] as const;
  return parts
    .filter(([, start, end]) => end > start)
    .map(([level, start, end]) => ({ ...track, level, points: lineBetween(track.points, start, end).map(roundPoint) }));
}

function nearestTrack(position: PlanPoint, tracks: readonly RailwayTrack[], system: string) {
  return tracks
    .flatMap((track, index) =>
      track.system === system ? [{ ...nearestPointOnPolyline(track.points, position), index }] : [],
    )
    .sort((left, right) => left.distance - right.distance)[0];
}

/**
 * Returns the line of the track nearest to a platform, because the map does not tell which railway a platform belongs
 * to.
 */
function findPlatformSystem(ring: Polyline, railways: readonly MappedTrack[], mapped: readonly MappedTrack[]): string {
  const centre = centroid(ring);
  const metros = mapped.filter(({ line }) => line.includes(':'));
  const [longest] = edgesOf(ring).sort(([a, b], [c, d]) => distance(c, d) - distance(a, b));
  // The sum of three distances, from the platform's centre and from both ends of its longest side. Otherwise a line
  // that only crosses below the platform could be the nearest.
  const gapTo = ({ points }: MappedTrack) =>
    [centre, ...longest].reduce((sum, point) => sum + nearestPointOnPolyline(points, point).distance, 0);
  return [...railways, ...metros]
    .map((track) => ({ line: track.line, gap: gapTo(track) }))
    .sort((a, b) => a.gap - b.gap)[0].line;
}
