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
// maximum distance from a station to its platform tracks that are mapped as part of a yard; the yard's other tracks are
// farther away
const MAX_YARD_TRACK_OFFSET_M = 45;
// smaller outlines are only parts of a platform
const MIN_PLATFORM_LENGTH_M: Record<string, number> = { THSR: 250, TRA: 80 };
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
  const { mainTracks, stubs } = separateStubs(joinLooseEnds(joinTracks(running)));
  const tracks = spreadTracks(joinTracks(assignLevels(icao, mainTracks)));

  const stations = railwayStationsAround(icao).flatMap(({ id, system, name, position }) => {
    const nearest = nearestPointOnTracks(project(position), tracks, system);
    if (!nearest || nearest.distance > MAX_STATION_OFFSET_M) return [];
    const platforms = mapped.platforms
      .filter(
        ({ near: stationIds, ring }) =>
          stationIds.includes(id) && findRailwayOfPlatform(ring, mappedTracks, mapped.tracks) === system,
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
      track: nearest.trackIndex,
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
  const conventionalTracks = tracks.filter(({ line }) => line === 'TRA');
  const mainTracks = conventionalTracks.filter(({ service }) => !service);
  const sidings = conventionalTracks.filter(({ service }) => service);
  const longSidings = selectLongSidings(sidings, mainTracks, BOUNDS[icao]);
  const passingLoops = new Set<MappedTrack>();
  for (const { system, position } of railwayStationsAround(icao)) {
    if (system !== 'TRA') continue;
    const stationPoint = project(position);
    const isNearStation = ({ points }: MappedTrack) =>
      nearestPointOnPolyline(points, stationPoint).distance < PASSING_LOOP.maxOffsetM;
    const isDoubleTrack = hasTwoTracks(mainTracks.filter(isNearStation), stationPoint);
    const longestSiding = longSidings.find(isNearStation);
    if (longestSiding && !isDoubleTrack) passingLoops.add(longestSiding);
  }
  return passingLoops;
}

/** Returns the long sidings that lead from a main track to a main track or out of the scene, the longest first. */
function selectLongSidings(
  sidings: readonly MappedTrack[],
  mainTracks: readonly MappedTrack[],
  bounds: PlanBounds,
): MappedTrack[] {
  const mainTrackPoints = new Set(mainTracks.flatMap(({ points }) => points.map(String)));
  const isOnBorder = (point: PlanPoint) => point.some((coordinate) => bounds.includes(coordinate));
  const isConnected = (end: PlanPoint) => mainTrackPoints.has(String(end)) || isOnBorder(end);
  return sidings
    .filter(({ points }) => isConnected(points[0]) && isConnected(points.at(-1)!))
    .filter(({ points }) => polylineLength(points) > PASSING_LOOP.minLengthM)
    .sort((a, b) => polylineLength(b.points) - polylineLength(a.points));
}

/**
 * Whether the railway has two tracks at a position. Two pieces of a single track that meet at the position do not
 * count, because both have the same nearest point.
 */
function hasTwoTracks(tracks: readonly MappedTrack[], position: PlanPoint): boolean {
  const nearestPoints = tracks.map((track) => nearestPointOnPolyline(track.points, position).point);
  return nearestPoints.some((point) => distance(point, nearestPoints[0]) > PASSING_LOOP.minSpacingM);
}

const asRailwayTrack = ({ line, level, points }: MappedTrack): RailwayTrack => ({
  system: line === 'THSR' ? 'THSR' : 'TRA',
  level,
  points,
});

/** Assigns unnamed tracks to the high-speed line if they are connected to it. */
function assignUnnamedToHighSpeed(tracks: readonly MappedTrack[]): MappedTrack[] {
  const assignedTracks = tracks.map((track) => ({ ...track }));
  const highSpeedPoints = new Set(
    assignedTracks.filter(({ line }) => line === 'THSR').flatMap(({ points }) => points.map(String)),
  );
  const findNextConnected = () =>
    assignedTracks.find(
      ({ line, name, points }) => line === 'TRA' && !name && points.some((point) => highSpeedPoints.has(String(point))),
    );
  for (let track = findNextConnected(); track; track = findNextConnected()) {
    track.line = 'THSR';
    for (const point of track.points) highSpeedPoints.add(String(point));
  }
  return assignedTracks;
}

/** Decides which tracks run on a viaduct, because the map is right only about tunnels. */
function assignLevels(icao: AirportCode, tracks: readonly RailwayTrack[]): RailwayTrack[] {
  return [
    ...assignHighSpeedRailLevels(
      icao,
      tracks.filter(({ system }) => system === 'THSR'),
    ),
    ...assignConventionalRailLevels(
      icao,
      tracks.filter(({ system }) => system === 'TRA'),
    ),
  ];
}

function assignHighSpeedRailLevels(icao: AirportCode, tracks: readonly RailwayTrack[]): RailwayTrack[] {
  const tunnels = tracks.filter(({ level }) => level === 'tunnel');
  const tunnelEnds = new Set(tunnels.flatMap(({ points }) => [String(points[0]), String(points.at(-1))]));
  const openTracks = tracks.filter(({ level }) => level !== 'tunnel');
  const viaducts = joinTracks(openTracks.map((track) => ({ ...track, level: 'bridge' })));
  const terminus = projectorOf(icao)(stationOf(GROUND_LEVEL_TERMINUS.station).position);
  return [
    ...tunnels,
    ...viaducts.flatMap((track): RailwayTrack[] => {
      const isNearTerminus = nearestPointOnPolyline(track.points, terminus).distance < GROUND_LEVEL_TERMINUS.withinM;
      return isNearTerminus ? [{ ...track, level: 'surface' }] : lowerNearTunnels(track, tunnelEnds);
    }),
  ];
}

function assignConventionalRailLevels(icao: AirportCode, tracks: readonly RailwayTrack[]): RailwayTrack[] {
  const taichungViaduct = TAICHUNG_VIADUCT.map((name) => projectorOf(icao)(stationOf(`TRA:${name}`).position));
  return tracks.map((track): RailwayTrack => {
    if (track.level === 'tunnel') return track;
    const middle = track.points[Math.floor(track.points.length / 2)];
    const isOnTaichungViaduct = nearestPointOnPolyline(taichungViaduct, middle).distance < MAX_VIADUCT_OFFSET_M;
    const isLongBridge = track.level === 'bridge' && polylineLength(track.points) > MIN_VIADUCT_M;
    return { ...track, level: isOnTaichungViaduct || isLongBridge ? 'bridge' : 'surface' };
  });
}

/**
 * Puts the high-speed line at ground level near tunnel entrances, because the scene can connect a tunnel to the ground
 * by a ramp, but not to a viaduct.
 */
function lowerNearTunnels(track: RailwayTrack, tunnelEnds: ReadonlySet<string>): RailwayTrack[] {
  const length = polylineLength(track.points);
  const viaductStart = tunnelEnds.has(String(track.points[0])) ? GROUND_BEFORE_TUNNEL_M : 0;
  const viaductEnd = length - (tunnelEnds.has(String(track.points.at(-1))) ? GROUND_BEFORE_TUNNEL_M : 0);
  const viaductLength = viaductEnd - viaductStart;
  if (viaductLength < MIN_VIADUCT_M && viaductLength < length) return [{ ...track, level: 'surface' }];
  const parts = [
    { level: 'surface', from: 0, to: viaductStart },
    { level: 'bridge', from: viaductStart, to: viaductEnd },
    { level: 'surface', from: viaductEnd, to: length },
  ] as const;
  return parts
    .filter(({ from, to }) => to > from)
    .map(({ level, from, to }) => ({ ...track, level, points: lineBetween(track.points, from, to).map(roundPoint) }));
}

function nearestPointOnTracks(position: PlanPoint, tracks: readonly RailwayTrack[], system: string) {
  return tracks
    .flatMap((track, trackIndex) =>
      track.system === system ? [{ ...nearestPointOnPolyline(track.points, position), trackIndex }] : [],
    )
    .sort((left, right) => left.distance - right.distance)[0];
}

/**
 * Returns the line of the track nearest to a platform, because the map does not tell which railway a platform belongs
 * to.
 */
function findRailwayOfPlatform(
  platform: Polyline,
  railwayTracks: readonly MappedTrack[],
  allTracks: readonly MappedTrack[],
): string {
  const metroTracks = allTracks.filter(({ line }) => line.includes(':'));
  const [longestSide] = edgesOf(platform).sort(([a, b], [c, d]) => distance(c, d) - distance(a, b));
  // The sum of three distances, from the platform's centre and from both ends of its longest side. Otherwise a line
  // that only crosses below the platform could be the nearest.
  const measuredPoints = [centroid(platform), ...longestSide];
  const distanceTo = ({ points }: MappedTrack) =>
    measuredPoints.reduce((sum, point) => sum + nearestPointOnPolyline(points, point).distance, 0);
  const [nearest] = [...railwayTracks, ...metroTracks]
    .map((track) => ({ line: track.line, metres: distanceTo(track) }))
    .sort((a, b) => a.metres - b.metres);
  return nearest.line;
}
