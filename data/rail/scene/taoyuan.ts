import { nearestPointOnPolyline, type PlanPoint } from '../../../app/src/core/plan';
import type { MetroSiding, MetroStation, PlatformLayoutKind } from '../../../app/src/transit/kit/network-data';
import { sourceLinks } from '../../lib/credits';
import { CALENDAR_RECORD } from '../calendar';
import { NETWORK_RECORD, patternOf, shortNameOf } from '../network';
import { type Alignment, alignLine, holdNear, offsetSamples, SAMPLE_M } from './alignment';
import { heightsOf, layTrackPair, spacePoint } from './tracks';

export const AIRPORT_MRT_LINE = 'TYMC:A-1:0:SP1';

type StationPlan = Pick<MetroStation, 'structure' | 'platform_numbers'> & { layout: PlatformLayoutKind };

const LEVELS = { tunnelM: -16, openM: 11 };
const SHOWN_BEYOND_M = 1200;
const TERMINAL_3: PlanPoint = [-727, 42];
const FUTURE_STATION = { id: 'A14', name: '機場第三航廈' };

// From the middle of the line to its running tracks, and how far to each side of the station that holds.
const SPREAD: Record<PlatformLayoutKind, { halfGapM: number; holdM: number }> = {
  side: { halfGapM: 2.2, holdM: 80 },
  island: { halfGapM: 5.9, holdM: 80 },
  'twin-island': { halfGapM: 2.2, holdM: 220 },
  mixed: { halfGapM: 7.6, holdM: 200 },
};
const SPREAD_FADE_M = 160;
const SIDING = { offsetM: 11.5, holdM: 65, fadeM: 130 };

const ELEVATED = { length: 104, concourse_offset: -6, concourse_floor: '2F', platform_floor: '3F' };
const OVER_THE_STREET = { length: 104, concourse_offset: -LEVELS.openM, concourse_floor: '1F', platform_floor: '2F' };

/** The stations of the scene. Layouts, roofs and floors are by general knowledge of the line, not measured. */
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

export const TAOYUAN_SCENE_STATIONS = Object.keys(STATIONS).filter((code) => code !== FUTURE_STATION.id);

/** The Airport MRT from end to end; heights are above the local ground. */
export function taoyuanMetroNetwork() {
  const line = alignLine('RCTP', patternOf(AIRPORT_MRT_LINE), { overrunM: 100 });
  line.stations.set(FUTURE_STATION.id, nearestPointOnPolyline(line.middle, TERMINAL_3).segment);
  const sampleOf = (code: string) => Number(line.stations.get(code));
  for (const [code, { layout }] of Object.entries(STATIONS)) {
    holdNear(line.halfGaps, sampleOf(code), SPREAD[layout].halfGapM, SPREAD[layout].holdM, SPREAD_FADE_M);
  }
  const heights = heightsOf(line, LEVELS);
  const beyond = SHOWN_BEYOND_M / SAMPLE_M;
  const tracks = layTrackPair('', line, heights, [sampleOf('A10') - beyond, sampleOf('A19') + beyond]).map((track) => {
    const stops = Object.entries(track.stations);
    return {
      ...track,
      stations: Object.fromEntries(stops.filter(([code]) => code in STATIONS)),
      references: Object.fromEntries(stops.filter(([code]) => !(code in STATIONS))),
    };
  });
  const stations = Object.entries(STATIONS).map(([id, { layout, ...plan }]): MetroStation => {
    const at = sampleOf(id);
    const operational = id !== FUTURE_STATION.id;
    return {
      id,
      name: operational ? shortNameOf(`TYMC:${id}`) : FUTURE_STATION.name,
      line: 'A',
      position: spacePoint(line.middle[at], heights[at]),
      underground: line.tunnel[at],
      operational,
      platform_layout: layout,
      ...plan,
      ...(layout === 'twin-island' && { auxiliary_tracks: sidingsAt(id, line, heights) }),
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

/** The map lacks them: they leave the running tracks and join them again by rule. */
function sidingsAt(code: string, line: Alignment, heights: readonly number[]): MetroSiding[] {
  const at = Number(line.stations.get(code));
  const reach = (SIDING.holdM + SIDING.fadeM) / SAMPLE_M;
  const offsets = [...line.halfGaps];
  holdNear(offsets, at, SIDING.offsetM, SIDING.holdM, SIDING.fadeM);
  return Object.entries({ S: 1, N: -1 }).map(([direction, side]) => ({
    id: `${code}-${direction}`,
    points: offsetSamples(
      line.middle,
      offsets.map((offset) => offset * side),
    )
      .map((point, index) => spacePoint(point, heights[index]))
      .slice(at - reach, at + reach + 1),
  }));
}
