/*
 * Produces the metro network of Taoyuan's scene from the Airport MRT's mapped line and a table of
 * estimated station layouts. The alignment comes first. The future station is then added to it,
 * and the track gaps are widened in place for each layout, before tracks and sidings are derived
 * from these gaps. Everything is addressed by sample index on the shared centre line, so gaps,
 * heights and stations must keep the same indexing.
 */
import { nearestPointOnPolyline, type PlanPoint } from '../../../app/src/core/plan';
import type { MetroSiding, MetroStation, PlatformLayoutKind } from '../../../app/src/transit/kit/network-data';
import { sourceLinks } from '../../lib/credits';
import { CALENDAR_RECORD } from '../calendar';
import { NETWORK_RECORD, patternOf, shortNameOf } from '../network';
import { type Alignment, alignLine, blendValuesAround, offsetSamples, SAMPLE_M } from './alignment';
import { buildTrackPair, TRACK_SIDES, toTrackPoint, trackHeights } from './tracks';

export const AIRPORT_MRT_LINE = 'TYMC:A-1:0:SP1';

/**
 * Apart from `layout`, the fields of a plan are copied unchanged into the finished station, so
 * their names must be those of `MetroStation`.
 */
type StationPlan = Pick<MetroStation, 'structure' | 'platform_numbers'> & { layout: PlatformLayoutKind };

/**
 * Ramps rise or fall 4 cm per metre from a tunnel entrance. Before smoothing, the track thus needs
 * 275 m to reach 11 m and 400 m to reach −16 m.
 */
const LEVELS = { tunnelHeightM: -16, openAirHeightM: 11 };
/**
 * Has to be a multiple of `SAMPLE_M`. A fractional sample index would match no kept point in
 * `buildTrack`, and the visible range would become NaN.
 */
const SHOWN_BEYOND_M = 1200;
const TERMINAL_3: PlanPoint = [-727, 42];
const FUTURE_STATION = { id: 'A14', name: '機場第三航廈' };

// For each platform layout, the distance from the centre line to each main track. The tracks keep this distance up to
// `constantWithinM` before and after the station.
const TRACK_GAP_AT_STATION: Record<PlatformLayoutKind, { halfTrackGapM: number; constantWithinM: number }> = {
  side: { halfTrackGapM: 2.2, constantWithinM: 80 },
  island: { halfTrackGapM: 5.9, constantWithinM: 80 },
  'twin-island': { halfTrackGapM: 2.2, constantWithinM: 220 },
  mixed: { halfTrackGapM: 7.6, constantWithinM: 200 },
};
const TRACK_GAP_TAPER_M = 160;
/**
 * The siding is back at the main track's offset 65 + 130 = 195 m from the station. That is within
 * the 220 m for which a twin-island station keeps its main tracks at 2.2 m, so both ends meet the
 * main track.
 */
const SIDING = { offsetM: 11.5, constantWithinM: 65, taperM: 130 };

const ELEVATED = { length: 104, concourse_offset: -6, concourse_floor: '2F', platform_floor: '3F' };
/**
 * Offsets count from the platforms, so the negative track height puts the concourse at street
 * level.
 */
const OVER_THE_STREET = {
  length: 104,
  concourse_offset: -LEVELS.openAirHeightM,
  concourse_floor: '1F',
  platform_floor: '2F',
};

/** The scene's stations. Layouts, roofs and floors are estimates from general knowledge of the line. */
const STATIONS: Record<string, StationPlan> = {
  A10: { layout: 'side', structure: { ...OVER_THE_STREET, roof: 'vault' } },
  A11: { layout: 'twin-island', platform_numbers: [2, 3], structure: { ...ELEVATED, roof: 'vault' } },
  A12: { layout: 'island' },
  A13: { layout: 'side' },
  A14: { layout: 'mixed' },
  A14a: { layout: 'side' },
  A15: { layout: 'side', structure: { ...OVER_THE_STREET, facade: 'dayuan', roof: 'offset-wings' } },
  A16: { layout: 'side', structure: { ...OVER_THE_STREET, facade: 'hengshan', roof: 'offset-wings' } },
  A17: { layout: 'side', structure: { ...OVER_THE_STREET, facade: 'linghang', roof: 'flat-louvres' } },
  A18: {
    layout: 'side',
    structure: { ...ELEVATED, length: 118, facade: 'taoyuan', roof: 'split-flat', connection: 'THSR-B1' },
  },
  A19: { layout: 'side', structure: { ...ELEVATED, facade: 'sports-park', roof: 'flat-screens' } },
};

/**
 * Excludes the future station, whose name and position come from the constants above and not from
 * the records.
 */
export const TAOYUAN_SCENE_STATIONS = Object.keys(STATIONS).filter((code) => code !== FUTURE_STATION.id);

/** The whole Airport MRT. Heights are metres above the local ground. */
export function taoyuanMetroNetwork() {
  const line = alignLine('RCTP', patternOf(AIRPORT_MRT_LINE), { beyondStationsM: 100 });
  // Must come before the loop below, which looks up every station of the table. Without this
  // entry, A14's index would be NaN.
  line.stations.set(FUTURE_STATION.id, nearestPointOnPolyline(line.centreLine, TERMINAL_3).segment);
  const sampleIndexOf = (code: string) => Number(line.stations.get(code));
  for (const [code, { layout }] of Object.entries(STATIONS)) {
    // Changes `halfTrackGaps` in place. Both the main tracks and the sidings start from these
    // values, so this has to be done before either is built.
    blendValuesAround(
      line.halfTrackGaps,
      sampleIndexOf(code),
      TRACK_GAP_AT_STATION[layout].halfTrackGapM,
      TRACK_GAP_AT_STATION[layout].constantWithinM,
      TRACK_GAP_TAPER_M,
    );
  }
  const heights = trackHeights(line, LEVELS);
  const extraSamples = SHOWN_BEYOND_M / SAMPLE_M;
  // The tracks cover the whole line, but are drawn from 1200 m before A10 to 1200 m after A19.
  // Both limits must be existing samples.
  const tracks = buildTrackPair('', line, heights, [
    sampleIndexOf('A10') - extraSamples,
    sampleIndexOf('A19') + extraSamples,
  ]).map((track) => {
    // Stops outside the table become `references`. They keep their distances along the same track,
    // but get no station in the scene.
    const stops = Object.entries(track.stations);
    return {
      ...track,
      stations: Object.fromEntries(stops.filter(([code]) => code in STATIONS)),
      references: Object.fromEntries(stops.filter(([code]) => !(code in STATIONS))),
    };
  });
  const stations = Object.entries(STATIONS).map(([id, { layout, ...plan }]): MetroStation => {
    const sampleIndex = sampleIndexOf(id);
    const operational = id !== FUTURE_STATION.id;
    return {
      id,
      name: operational ? shortNameOf(`TYMC:${id}`) : FUTURE_STATION.name,
      line: 'A',
      position: toTrackPoint(line.centreLine[sampleIndex], heights[sampleIndex]),
      underground: line.tunnel[sampleIndex],
      operational,
      platform_layout: layout,
      ...plan,
      ...(layout === 'twin-island' && { auxiliary_tracks: buildSidings(id, line, heights) }),
    };
  });
  return {
    version: 2,
    meta: { airport: 'RCTP', note: '路線與車站位置依公開資料；軌道高程、月台配置、側線與站體為估計。' },
    stations,
    tracks,
    sources: sourceLinks(NETWORK_RECORD, CALENDAR_RECORD),
  };
}

/**
 * Sidings that branch off the main tracks before a station and join them again behind it. The map lacks them, so their
 * shape is estimated.
 */
function buildSidings(stationCode: string, line: Alignment, heights: readonly number[]): MetroSiding[] {
  const sampleIndex = line.stations.get(stationCode)!;
  const halfLengthSamples = (SIDING.constantWithinM + SIDING.taperM) / SAMPLE_M;
  // A copy, because blending changes the array it is given and the original holds the gaps of the
  // main tracks.
  const offsets = [...line.halfTrackGaps];
  blendValuesAround(offsets, sampleIndex, SIDING.offsetM, SIDING.constantWithinM, SIDING.taperM);
  return Object.entries(TRACK_SIDES).map(([track, side]) => {
    const sideOffsets = offsets.map((offset) => offset * side);
    // Offsets the whole line before cutting out the siding, so that `index` still fits `heights`.
    const points = offsetSamples(line.centreLine, sideOffsets).map((point, index) =>
      toTrackPoint(point, heights[index]),
    );
    // The end of a slice is exclusive. The added 1 keeps the last sample, so the siding reaches
    // equally far on both sides of the station.
    return {
      id: `${stationCode}-${track}`,
      points: points.slice(sampleIndex - halfLengthSamples, sampleIndex + halfLengthSamples + 1),
    };
  });
}
