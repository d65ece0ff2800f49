import { nearestPointOnPolyline, type PlanBounds } from '../../../app/src/core/plan';
import { TAIPEI_PIER_SPACING_M } from '../../../app/src/transit/taipei-metro/wenhu-line';
import { projectorOf } from '../../frames';
import { isWithin } from '../../lib/core-bounds';
import { sourceLinks } from '../../lib/credits';
import { once } from '../../lib/once';
import { codeOf, NETWORK_RECORD, patternOf, type RailPattern, shortNameOf, stationOf } from '../network';
import { OPERATOR_PAGES } from '../operator-pages';
import { type Alignment, alignLine, blendValuesAround } from './alignment';
import { mappedRailOf } from './mapped-rail';
import { addMetroPiers, pierFinderOf } from './pier-places';
import { transferOf } from './songshan';
import { AIRPORT_MRT_LINE } from './taoyuan';
import { type BuiltTrack, buildTrack, buildTrackPair, toTrackPoint, trackHeights } from './tracks';

/** The city around Songshan Airport, extended east to 南港. */
export const TAIPEI_BOUNDS: PlanBounds = [-6000, 7200, -5400, 5700];

// Estimated depths. They differ, so that lines do not meet where they cross.
const LINES = [
  { pattern: 'TRTC:R-1:0:all', tunnelHeightM: -24 },
  { pattern: 'TRTC:G-1:0:all', tunnelHeightM: -17 },
  { pattern: 'TRTC:O-1:0:all', tunnelHeightM: -29 },
  { pattern: 'TRTC:BL-1:0:all', tunnelHeightM: -12 },
];
const VIADUCT_HEIGHT_M = 9;
const OVERRUN_M = 160;
// Half the distance between the tracks at stations. They are 8.2 m apart there, so that the scene places an island
// platform between them.
const TRACK_GAP_AT_STATION = { halfTrackGapM: 4.1, constantWithinM: 90, taperM: 120 };

const TERMINUS = {
  code: 'A1',
  tunnelHeightM: -22,
  beyondStationsM: 110,
  constantWithinM: 115,
  taperM: 215,
  hallsWithinM: 150,
};
/** Stations of the Airport MRT that Songshan's scene contains. */
export const TAIPEI_AIRPORT_LINE_STATIONS = ['A1', 'A2'];
const [LAST_AIRPORT_LINE_STATION] = TAIPEI_AIRPORT_LINE_STATIONS.slice(-1);
// Distance of each track to the right of the centre line at A1, in metres. Express and commuter trains have an island
// platform each, between their two tracks.
const TERMINUS_TRACKS = { 'A-S': -2.3, 'A-N': -13.4, 'A-C-S': 13.4, 'A-C-N': 2.3 };

function stationCodesInBounds(pattern: RailPattern): string[] {
  const project = projectorOf('RCSS');
  return pattern.stations.filter((id) => isWithin(project(stationOf(id).position), TAIPEI_BOUNDS)).map(codeOf);
}

/** Codes of the scene's stations on the metro lines R, G, O and BL. */
export const taipeiSceneStations = once(
  () => new Set(LINES.flatMap(({ pattern }) => stationCodesInBounds(patternOf(pattern)))),
);

/**
 * Taipei's metro lines and the Airport MRT, as far as they are near Songshan Airport. The Wenhu line is not included.
 * Heights are in scene coordinates.
 */
export function taipeiRegionalRail() {
  const lines = [
    ...LINES.map(({ pattern, tunnelHeightM }) => buildCityLine(patternOf(pattern), tunnelHeightM)),
    buildAirportLine(),
  ];
  const airportLineTerminus = projectorOf('RCSS')(stationOf(`TYMC:${TERMINUS.code}`).position);
  return {
    tracks: addMetroPiers(
      pierFinderOf('RCSS'),
      lines.flatMap(({ tracks }): BuiltTrack[] => tracks),
      TAIPEI_PIER_SPACING_M,
    ),
    stations: lines.flatMap(({ stations }) => stations),
    buildings: mappedRailOf('RCSS')
      .halls.filter(({ ring }) => nearestPointOnPolyline(ring, airportLineTerminus).distance < TERMINUS.hallsWithinM)
      .map(({ id, name, ring }) => ({ id, name, points: ring, underground: true })),
    sources: sourceLinks(NETWORK_RECORD),
  };
}

function buildStations({ system, line: lineCode }: RailPattern, alignment: Alignment, heights: readonly number[]) {
  return [...alignment.stations].map(([id, sampleIndex]) => ({
    id,
    name: shortNameOf(`${system}:${id}`),
    line: lineCode,
    position: toTrackPoint(alignment.centreLine[sampleIndex], heights[sampleIndex]),
    underground: alignment.tunnel[sampleIndex],
    platform_layout: 'side',
    ...transferOf(id),
  }));
}

function widenTrackGapAtStations(line: Alignment): Alignment {
  const { halfTrackGapM, constantWithinM, taperM } = TRACK_GAP_AT_STATION;
  for (const sampleIndex of line.stations.values())
    blendValuesAround(line.halfTrackGaps, sampleIndex, halfTrackGapM, constantWithinM, taperM);
  return line;
}

function buildCityLine(pattern: RailPattern, tunnelHeightM: number) {
  const codes = stationCodesInBounds(pattern);
  const line = widenTrackGapAtStations(
    alignLine('RCSS', pattern, { from: codes[0], to: codes.at(-1), beyondStationsM: OVERRUN_M }),
  );
  const heights = trackHeights(line, { tunnelHeightM, openAirHeightM: VIADUCT_HEIGHT_M });
  return { tracks: buildTrackPair(`${pattern.line}-`, line, heights), stations: buildStations(pattern, line, heights) };
}

function buildAirportLine() {
  const pattern = patternOf(AIRPORT_MRT_LINE);
  const line = widenTrackGapAtStations(
    alignLine('RCSS', pattern, { to: LAST_AIRPORT_LINE_STATION, beyondStationsM: TERMINUS.beyondStationsM }),
  );
  const heights = trackHeights(line, { tunnelHeightM: TERMINUS.tunnelHeightM, openAirHeightM: VIADUCT_HEIGHT_M });
  const lastM = pattern.metres[line.stations.size - 1];
  const tracks = Object.entries(TERMINUS_TRACKS).map(([id, offsetM]) => {
    const offsets = line.halfTrackGaps.map((gap) => (id.endsWith('S') ? gap : -gap));
    blendValuesAround(
      offsets,
      Number(line.stations.get(TERMINUS.code)),
      offsetM,
      TERMINUS.constantWithinM,
      TERMINUS.taperM,
    );
    const track = buildTrack(id, line, heights, offsets);
    // Where the stations beyond the scene are, as distances along this track. Trains on their way there need these to
    // run at their true speed.
    const end = track.stations[LAST_AIRPORT_LINE_STATION].distance;
    const distances = pattern.stations.map(
      (station, index) => [codeOf(station), { distance: Math.round(end + pattern.metres[index] - lastM) }] as const,
    );
    return { ...track, references: Object.fromEntries(distances.slice(line.stations.size)) };
  });
  const islands = {
    platform_layout: 'service-twin-island',
    platform_services: [
      { name: '直達車月台', service: 'express', tracks: ['A-S', 'A-N'] },
      { name: '普通車月台', service: 'commuter', tracks: ['A-C-S', 'A-C-N'] },
    ],
    platform_source: OPERATOR_PAGES.TYMC,
  };
  const stations = buildStations(pattern, line, heights).map((station) =>
    station.id === TERMINUS.code ? { ...station, ...islands } : station,
  );
  return { tracks, stations };
}
