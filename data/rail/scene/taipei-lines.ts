import { nearestPointOnPolyline, type PlanBounds } from '../../../app/src/core/plan';
import { TAIPEI_PIER_SPACING_M } from '../../../app/src/transit/taipei-metro/wenhu-line';
import { projectorOf } from '../../frames';
import { isWithin } from '../../lib/core-bounds';
import { sourceLinks } from '../../lib/credits';
import { once } from '../../lib/once';
import { codeOf, NETWORK_RECORD, patternOf, type RailPattern, shortNameOf, stationOf } from '../network';
import { OPERATOR_PAGES } from '../operator-pages';
import { type Alignment, alignLine, holdNear } from './alignment';
import { mappedRailOf } from './mapped-rail';
import { pierPlanOf, placeMetroPiers } from './pier-places';
import { transferOf } from './songshan';
import { AIRPORT_MRT_LINE } from './taoyuan';
import { heightsOf, type LaidTrack, layTrack, layTrackPair, spacePoint } from './tracks';

/** Songshan's city, with its eastern reach to 南港. */
export const TAIPEI_REACH: PlanBounds = [-6000, 7200, -5400, 5700];

// The lines have different depths, so that they pass over one another where they cross. All are estimates.
const LINES = [
  { pattern: 'TRTC:R-1:0:all', tunnelM: -24 },
  { pattern: 'TRTC:G-1:0:all', tunnelM: -17 },
  { pattern: 'TRTC:O-1:0:all', tunnelM: -29 },
  { pattern: 'TRTC:BL-1:0:all', tunnelM: -12 },
];
const VIADUCT_M = 9;
const OVERRUN_M = 160;
// The scene puts a platform 5.1 m to each side of track S: track N must clear the inner one.
const STATION_SPREAD = { halfGapM: 4.1, holdM: 90, fadeM: 120 };

const TERMINUS = { code: 'A1', tunnelM: -22, overrunM: 110, holdM: 115, fadeM: 215, hallsWithinM: 150 };
/** The stations of the Airport MRT in Songshan's scene. */
export const TAIPEI_AIRPORT_LINE_STATIONS = ['A1', 'A2'];
const [LAST_AIRPORT_LINE_STATION] = TAIPEI_AIRPORT_LINE_STATIONS.slice(-1);
// Metres to the right of the line's middle at A1: each kind of train has an island between its two tracks.
const TERMINUS_TRACKS = { 'A-S': -2.3, 'A-N': -13.4, 'A-C-S': 13.4, 'A-C-N': 2.3 };

function codesInReach(pattern: RailPattern): string[] {
  const project = projectorOf('RCSS');
  return pattern.stations.filter((id) => isWithin(project(stationOf(id).position), TAIPEI_REACH)).map(codeOf);
}

/** The stations of lines R, G, O and BL that the scene has. */
export const taipeiSceneStations = once(
  () => new Set(LINES.flatMap(({ pattern }) => codesInReach(patternOf(pattern)))),
);

/** Taipei's other lines and the end of the Airport MRT, round Songshan. Heights are the scene's own. */
export function taipeiRegionalRail() {
  const lines = [...LINES.map(({ pattern, tunnelM }) => cityLine(patternOf(pattern), tunnelM)), airportLine()];
  const terminus = projectorOf('RCSS')(stationOf(`TYMC:${TERMINUS.code}`).position);
  return {
    tracks: placeMetroPiers(
      pierPlanOf('RCSS'),
      lines.flatMap(({ tracks }): LaidTrack[] => tracks),
      TAIPEI_PIER_SPACING_M,
    ),
    stations: lines.flatMap(({ stations }) => stations),
    buildings: mappedRailOf('RCSS')
      .halls.filter(({ ring }) => nearestPointOnPolyline(ring, terminus).distance < TERMINUS.hallsWithinM)
      .map(({ id, name, ring }) => ({ id, name, points: ring, underground: true })),
    sources: sourceLinks(NETWORK_RECORD),
  };
}

function stationsOf({ system, line: code }: RailPattern, line: Alignment, heights: readonly number[]) {
  return [...line.stations].map(([id, at]) => ({
    id,
    name: shortNameOf(`${system}:${id}`),
    line: code,
    position: spacePoint(line.middle[at], heights[at]),
    underground: line.tunnel[at],
    platform_layout: 'side',
    ...transferOf(id),
  }));
}

function spreadAtStations(line: Alignment): Alignment {
  const { halfGapM, holdM, fadeM } = STATION_SPREAD;
  for (const at of line.stations.values()) holdNear(line.halfGaps, at, halfGapM, holdM, fadeM);
  return line;
}

function cityLine(pattern: RailPattern, tunnelM: number) {
  const codes = codesInReach(pattern);
  const line = spreadAtStations(alignLine('RCSS', pattern, { from: codes[0], to: codes.at(-1), overrunM: OVERRUN_M }));
  const heights = heightsOf(line, { tunnelM, openM: VIADUCT_M });
  return { tracks: layTrackPair(`${pattern.line}-`, line, heights), stations: stationsOf(pattern, line, heights) };
}

function airportLine() {
  const pattern = patternOf(AIRPORT_MRT_LINE);
  const line = spreadAtStations(
    alignLine('RCSS', pattern, { to: LAST_AIRPORT_LINE_STATION, overrunM: TERMINUS.overrunM }),
  );
  const heights = heightsOf(line, { tunnelM: TERMINUS.tunnelM, openM: VIADUCT_M });
  const lastM = pattern.metres[line.stations.size - 1];
  const tracks = Object.entries(TERMINUS_TRACKS).map(([id, offsetM]) => {
    const offsets = line.halfGaps.map((gap) => (id.endsWith('S') ? gap : -gap));
    holdNear(offsets, Number(line.stations.get(TERMINUS.code)), offsetM, TERMINUS.holdM, TERMINUS.fadeM);
    const track = layTrack(id, line, heights, offsets);
    // The stations beyond the scene, so that a train to one of them runs at its true speed.
    const end = track.stations[LAST_AIRPORT_LINE_STATION].distance;
    const beyond = pattern.stations.map(
      (station, at) => [codeOf(station), { distance: Math.round(end + pattern.metres[at] - lastM) }] as const,
    );
    return { ...track, references: Object.fromEntries(beyond.slice(line.stations.size)) };
  });
  const islands = {
    platform_layout: 'service-twin-island',
    platform_services: [
      { name: '直達車月台', service: 'express', tracks: ['A-S', 'A-N'] },
      { name: '普通車月台', service: 'commuter', tracks: ['A-C-S', 'A-C-N'] },
    ],
    platform_source: OPERATOR_PAGES.TYMC,
  };
  const stations = stationsOf(pattern, line, heights).map((station) =>
    station.id === TERMINUS.code ? { ...station, ...islands } : station,
  );
  return { tracks, stations };
}
