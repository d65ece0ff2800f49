import { distance, nearestPointOnPolyline, type PlanPoint } from '../../../app/src/core/plan';
import type { TrackPoint } from '../../../app/src/transit/kit/network-data';
import { sourceLinks } from '../../lib/credits';
import { once } from '../../lib/once';
import { CALENDAR_RECORD } from '../calendar';
import { NETWORK_RECORD, patternOf, shortNameOf } from '../network';
import { type Alignment, alignLine, findTrueRanges } from './alignment';
import { mappedRailOf } from './mapped-rail';
import { buildTrackPair, selectSampleIndices, toTrackPoint } from './tracks';

export type KaohsiungLine = 'R' | 'O' | 'C';

/**
 * For each line its stopping patterns in directions 0 and 1. `lastShownStation` is set if the line runs beyond the
 * scene.
 */
export const KAOHSIUNG_LINES: Record<KaohsiungLine, { patterns: [string, string]; lastShownStation?: string }> = {
  R: { patterns: ['KRTC:R:0:all', 'KRTC:R:1:all'], lastShownStation: 'R16' },
  O: { patterns: ['KRTC:O:0:all', 'KRTC:O:1:all'] },
  C: { patterns: ['KLRT:C:0:all', 'KLRT:C:1:all'] },
};

/** The station at which the Red and the Orange line meet has a code on each line. The scene uses only the Red one. */
const INTERCHANGE = { redCode: 'R10', orangeCode: 'O5' };
export const toSceneStationCode = (code: string): string =>
  code === INTERCHANGE.orangeCode ? INTERCHANGE.redCode : code;

// Track heights above the local ground. All are estimates.
const HEIGHTS_M = { tunnel: -18, orangeTunnel: -11, surface: 0.28, bridge: 5 };
const MAX_TRACK_TO_BRIDGE_M = 8;
const MIN_VIADUCT_SAMPLES = 30; // bridges with fewer samples stay at street level
const SIMPLIFY_OPTIONS = { toleranceM: 0.4, maxLengthM: 400 }; // coarse, because the scene rounds the corners itself
const AIRPORT_SECTION = { from: 'R4A', to: 'R3', beyondStationsM: 180, halfTrackGapM: 2.1 };
const AIRPORT_STATION = { depth_status: 'not-surveyed', structure: { length: 130, estimated_concourse_y_m: -9 } };

// The airport publishes which exits exist, but no open data has their positions. These are estimated, in front of the
// terminals.
const EXITS: { id: string; position: PlanPoint; terminal: string; destination: string }[] = [
  { id: '2', position: [-654, 717], terminal: 'DOM', destination: '國內航廈' },
  { id: '6', position: [-925, 700], terminal: 'INT', destination: '國際航廈' },
];

type SceneLine = { code: KaohsiungLine; system: string; line: Alignment; samples: TrackPoint[] };

const sceneLines = once((): SceneLine[] => {
  const bridges = mappedRailOf('RCKH').tracks.filter(({ line, level }) => line === 'KLRT:C' && level === 'bridge');
  return (Object.keys(KAOHSIUNG_LINES) as KaohsiungLine[]).map((code) => {
    const pattern = patternOf(KAOHSIUNG_LINES[code].patterns[0]);
    const line = alignLine('RCKH', pattern, { to: KAOHSIUNG_LINES[code].lastShownStation });
    // The scene shows the Red line only as far as 左營. All of that part is in a tunnel, and the ramp to the surface
    // begins beyond.
    const tunnel = code === 'O' ? HEIGHTS_M.orangeTunnel : HEIGHTS_M.tunnel;
    const heights = line.tunnel.map((isBelow) => (isBelow || code === 'R' ? tunnel : HEIGHTS_M.surface));
    const onBridge = line.centreLine.map(
      (point) =>
        code === 'C' &&
        bridges.some(({ points }) => nearestPointOnPolyline(points, point).distance < MAX_TRACK_TO_BRIDGE_M),
    );
    for (const [first, last] of findTrueRanges(onBridge)) {
      if (last - first >= MIN_VIADUCT_SAMPLES) heights.fill(HEIGHTS_M.bridge, first, last + 1);
    }
    const samples = line.centreLine.map((point, index) => toTrackPoint(point, heights[index]));
    const codes = [...line.stations.keys()];
    line.stations.set(codes[0], 0);
    if (code === 'C') samples[samples.length - 1] = samples[0];
    else line.stations.set(codes[codes.length - 1], samples.length - 1);
    return { code, system: pattern.system, line, samples };
  });
});

/**
 * The centre line of each metro and light rail line, from its first station to its last. The light rail is a circle
 * from C1 to C1.
 */
export const kaohsiungLinePaths = once(
  () =>
    Object.fromEntries(
      sceneLines().map(({ code, samples }) => [
        code,
        selectSampleIndices(samples, [], SIMPLIFY_OPTIONS).map((index) => samples[index]),
      ]),
    ) as Record<KaohsiungLine, TrackPoint[]>,
);

/**
 * The stations and tracks of Kaohsiung's metro and light rail, for the field `transit` of the city's data file. Heights
 * are metres above the local ground.
 */
export const kaohsiungTransit = once(() => {
  const stations = sceneLines().flatMap(({ code: line, system, line: { stations: stops }, samples }) =>
    [...stops]
      .filter(([id]) => toSceneStationCode(id) === id)
      .map(([id, sampleIndex]) => {
        const position = samples[id === INTERCHANGE.redCode ? findCrossingSample() : sampleIndex];
        return { id, name: shortNameOf(`${system}:${id}`), line, position, underground: position[1] < 0 };
      }),
  );
  const tracks = Object.entries(kaohsiungLinePaths()).flatMap(([line, path]) =>
    Object.values(HEIGHTS_M).flatMap((height) =>
      findTrueRanges(path.map(([, y]) => y === height)).map(([first, last]) => ({
        line,
        points: path.slice(first, last + 2), // including the first point of the next piece, so that there is no gap
        bridge: height === HEIGHTS_M.bridge,
        underground: height < 0,
      })),
    ),
  );
  return { stations, tracks: tracks.filter(({ points }) => points.length > 1) };
});

/** Index of the Red line's sample where it crosses the Orange line at their common station. */
function findCrossingSample(): number {
  const [redLine, orangeLine] = sceneLines().map(({ line }) => line);
  const orangeStation = orangeLine.centreLine[orangeLine.stations.get(INTERCHANGE.orangeCode)!];
  const metresToOrangeLine = redLine.centreLine.map((point) => {
    const isNearStation = distance(point, orangeStation) < 400;
    return isNearStation ? nearestPointOnPolyline(orangeLine.centreLine, point).distance : Infinity;
  });
  return metresToOrangeLine.indexOf(Math.min(...metresToOrangeLine));
}

/** The Red line near the airport. The points of its tracks run towards R3. */
export function kaohsiungMetroNetwork() {
  const line = alignLine('RCKH', patternOf(KAOHSIUNG_LINES.R.patterns[1]), AIRPORT_SECTION);
  line.halfTrackGaps.fill(AIRPORT_SECTION.halfTrackGapM);
  const heights = line.centreLine.map(() => HEIGHTS_M.tunnel);
  return {
    version: 2,
    meta: { airport: 'RCKH', note: '路線與車站位置依公開資料；深度、月台配置與出口位置為估計。' },
    stations: [...line.stations].reverse().map(([id, sampleIndex]) => ({
      id,
      name: shortNameOf(`KRTC:${id}`),
      line: 'R',
      position: toTrackPoint(line.centreLine[sampleIndex], heights[sampleIndex]),
      underground: true,
      platform_layout: 'side' as const,
      ...(id === 'R4' && AIRPORT_STATION),
    })),
    tracks: buildTrackPair('', line, heights),
    entrances: EXITS.map(({ id, position, terminal, destination }) => ({
      id,
      station: 'R4',
      ref: id,
      position: toTrackPoint(position, 0),
      destination,
      terminal,
      accuracy: '出口位置為目視估計',
    })),
    sources: sourceLinks(NETWORK_RECORD, CALENDAR_RECORD),
  };
}
