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
import { cutLine } from '../rail-lines';
import { joinLooseEnds, spreadTracks, takeOffStubs } from './double-track';
import { type MappedTrack, mappedRailOf, mappedRailRecord } from './mapped-rail';
import { joinTracks, type RailwayTrack, splitAtJunctions } from './railway-tracks';
import { TAIPEI_REACH } from './taipei-lines';

const BOUNDS: Record<AirportCode, PlanBounds> = {
  RCTP: TAOYUAN_BOUNDS,
  RCSS: TAIPEI_REACH,
  RCKH: [-9000, 9000, -14_500, 4000],
  RCMQ: [-12_000, 12_000, -12_000, 12_000],
};

const AT_STATION_M = 250;
const STATION_TRACKS_M = 350;
const PASSING = { besideM: 40, apartM: 3, minM: 400 };
const YARD_TRACKS_M = 45; // some platform tracks are mapped as a yard's
const MIN_PLATFORM_M: Record<string, number> = { THSR: 250, TRA: 80 }; // a shorter outline is only a part of one
const MIN_VIADUCT_M = 400; // the scene has no ramps, so a shorter bridge stays at the level of its line
const OUT_OF_TUNNEL_M = 700; // the high-speed line stays on the ground for this far from a tunnel
// The high-speed line's terminus lies on the ground.
const ON_THE_GROUND = { station: 'THSR:1070', withinM: 2500 };
// Taichung's railway has run on a viaduct between these stations since 2016; the map has it on the ground.
const TAICHUNG_VIADUCT = ['豐原', '栗林', '潭子', '頭家厝', '松竹', '太原', '精武', '臺中', '五權', '大慶'];
const ON_VIADUCT_M = 600;

/** The id of a station in the scenes, which have names where the map has no numbers: "THSR-桃園". */
export function railwaySceneId(stationId: string): string {
  const { system, name } = stationOf(stationId);
  return `${system}-${name}`;
}

export const railwayStationsRound = memoize((icao: AirportCode) => {
  const project = projectorOf(icao);
  return railNetwork().stations.filter(
    ({ system, position }) => (system === 'THSR' || system === 'TRA') && isWithin(project(position), BOUNDS[icao]),
  );
});

/** Both railways round an airport: a line for each track, with the stations and their platforms. */
export const railwaysRound = memoize((icao: AirportCode) => {
  const mapped = mappedRailOf(icao);
  const project = projectorOf(icao);
  const all = tellSystems(mapped.tracks.filter(({ line }) => line === 'THSR' || line === 'TRA')).flatMap((track) =>
    splitLineAtBounds(track.points, BOUNDS[icao]).inside.map((points) => ({
      ...track,
      points: points.map(roundPoint),
    })),
  );
  const loops = passingLoops(icao, all);
  const running = splitAtJunctions(all.filter((track) => !track.service || loops.has(track)).map(asRailwayTrack));
  const { running: through, stubs } = takeOffStubs(joinLooseEnds(joinTracks(running)));
  const tracks = spreadTracks(joinTracks(raiseByRule(icao, through)));

  const stations = railwayStationsRound(icao).flatMap(({ id, system, name, position }) => {
    const near = nearestTrack(project(position), tracks, system);
    if (!near || near.distance > AT_STATION_M) return [];
    const platforms = mapped.platforms
      .filter(({ near: ids, ring }) => ids.includes(id) && systemBeside(ring, all, mapped.tracks) === system)
      .filter(({ ring }) => polylineLength([...ring, ring[0]]) / 2 > MIN_PLATFORM_M[system])
      .map(({ ring }) => ({ ref: '', ring: [...ring, ring[0]] }));
    const [longitude, latitude] = position;
    const station = {
      id: railwaySceneId(id),
      system,
      name,
      latitude,
      longitude,
      point: roundPoint(near.point),
      track: near.index,
    };
    return [{ ...station, distance: round2(near.along), ...(platforms.length && { platforms }) }];
  });

  const stationTracks = all
    .filter((track) => track.service && !loops.has(track))
    .flatMap((siding) => {
      const track = asRailwayTrack(siding);
      const reachM = siding.service === 'siding' || siding.service === 'crossover' ? STATION_TRACKS_M : YARD_TRACKS_M;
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

/** Where a line has one track, trains pass each other at stations, on what the map has as a siding. */
function passingLoops(icao: AirportCode, tracks: readonly MappedTrack[]): Set<MappedTrack> {
  const project = projectorOf(icao);
  const conventional = tracks.filter(({ line }) => line === 'TRA');
  const running = conventional.filter(({ service }) => !service);
  const onRunning = new Set(running.flatMap(({ points }) => points.map(String)));
  const leadsOn = (end: PlanPoint) => onRunning.has(String(end)) || end.some((metres) => BOUNDS[icao].includes(metres));
  const isLoop = ({ service, points }: MappedTrack) => service && [points[0], points[points.length - 1]].every(leadsOn);
  return new Set(
    railwayStationsRound(icao).flatMap(({ system, position }) => {
      const place = project(position);
      const near = (track: MappedTrack) => nearestPointOnPolyline(track.points, place).distance < PASSING.besideM;
      if (system !== 'TRA' || hasTwoTracks(running.filter(near), place)) return [];
      return conventional
        .filter((track) => near(track) && isLoop(track) && polylineLength(track.points) > PASSING.minM)
        .sort((a, b) => polylineLength(b.points) - polylineLength(a.points))
        .slice(0, 1);
    }),
  );
}

/** Pieces of one track meet end to end; two tracks lie apart. */
function hasTwoTracks(tracks: readonly MappedTrack[], place: PlanPoint): boolean {
  const points = tracks.map((track) => nearestPointOnPolyline(track.points, place).point);
  return points.some((point) => distance(point, points[0]) > PASSING.apartM);
}

const asRailwayTrack = ({ line, level, points }: MappedTrack): RailwayTrack => ({
  system: line === 'THSR' ? 'THSR' : 'TRA',
  level,
  points,
});

/** A track without a name belongs to the high-speed line when it is joined to it. */
function tellSystems(tracks: readonly MappedTrack[]): MappedTrack[] {
  const told = tracks.map((track) => ({ ...track }));
  const reached = new Set(told.filter(({ line }) => line === 'THSR').flatMap(({ points }) => points.map(String)));
  const isJoined = ({ line, name, points }: MappedTrack) =>
    line === 'TRA' && !name && points.some((point) => reached.has(String(point)));
  for (let track = told.find(isJoined); track; track = told.find(isJoined)) {
    track.line = 'THSR';
    for (const point of track.points) reached.add(String(point));
  }
  return told;
}

function raiseByRule(icao: AirportCode, tracks: readonly RailwayTrack[]): RailwayTrack[] {
  const project = projectorOf(icao);
  const viaduct = TAICHUNG_VIADUCT.map((name) => project(stationOf(`TRA:${name}`).position));
  const terminus = project(stationOf(ON_THE_GROUND.station).position);
  const [highSpeed, conventional] = ['THSR', 'TRA'].map((name) => tracks.filter(({ system }) => system === name));
  const tunnels = highSpeed.filter(({ level }) => level === 'tunnel');
  const mouths = new Set(tunnels.flatMap(({ points }) => [points[0], points[points.length - 1]].map(String)));
  const open = joinTracks(
    highSpeed.filter(({ level }) => level !== 'tunnel').map((track) => ({ ...track, level: 'bridge' })),
  );
  return [
    ...tunnels,
    ...open.flatMap((track): RailwayTrack[] =>
      nearestPointOnPolyline(track.points, terminus).distance < ON_THE_GROUND.withinM
        ? [{ ...track, level: 'surface' }]
        : lowerAtMouths(track, mouths),
    ),
    ...conventional.map((track): RailwayTrack => {
      if (track.level === 'tunnel') return track;
      const middle = track.points[track.points.length >> 1];
      const isRaised =
        nearestPointOnPolyline(viaduct, middle).distance < ON_VIADUCT_M ||
        (track.level === 'bridge' && polylineLength(track.points) > MIN_VIADUCT_M);
      return { ...track, level: isRaised ? 'bridge' : 'surface' };
    }),
  ];
}

/** The scene ramps a tunnel up only to a track on the ground. */
function lowerAtMouths(track: RailwayTrack, mouths: ReadonlySet<string>): RailwayTrack[] {
  const length = polylineLength(track.points);
  const from = mouths.has(String(track.points[0])) ? OUT_OF_TUNNEL_M : 0;
  const to = length - (mouths.has(String(track.points.at(-1))) ? OUT_OF_TUNNEL_M : 0);
  if (to - from < MIN_VIADUCT_M && to - from < length) return [{ ...track, level: 'surface' }];
  const parts = [
    ['surface', 0, from],
    ['bridge', from, to],
    ['surface', to, length],
  ] as const;
  return parts
    .filter(([, start, end]) => end > start)
    .map(([level, start, end]) => ({ ...track, level, points: cutLine(track.points, start, end).map(roundPoint) }));
}

function nearestTrack(place: PlanPoint, tracks: readonly RailwayTrack[], system: string) {
  return tracks
    .flatMap((track, index) =>
      track.system === system ? [{ ...nearestPointOnPolyline(track.points, place), index }] : [],
    )
    .sort((left, right) => left.distance - right.distance)[0];
}

/** The map does not say whose a platform is: it belongs to the nearest track. */
function systemBeside(ring: Polyline, railways: readonly MappedTrack[], mapped: readonly MappedTrack[]): string {
  const centre = centroid(ring);
  const metros = mapped.filter(({ line }) => line.includes(':'));
  const [longest] = edgesOf(ring).sort(([a, b], [c, d]) => distance(c, d) - distance(a, b));
  // Its middle and both ends of its longest side, so that a line which only crosses below it does not count.
  const gapTo = ({ points }: MappedTrack) =>
    [centre, ...longest].reduce((sum, point) => sum + nearestPointOnPolyline(points, point).distance, 0);
  return [...railways, ...metros]
    .map((track) => ({ line: track.line, gap: gapTo(track) }))
    .sort((a, b) => a.gap - b.gap)[0].line;
}
