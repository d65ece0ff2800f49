import { distance, type PlanPoint } from '../../../app/src/core/plan';
import type { MetroStation, StationStructure, TrackPoint } from '../../../app/src/transit/kit/network-data';
import { TAIPEI_PIER_SPACING_M } from '../../../app/src/transit/taipei-metro/wenhu-line';
import { METRO_EXIT_3 } from '../../airports/songshan/metro-exit';
import { projectorOf } from '../../frames';
import { sourceLinks } from '../../lib/credits';
import { once } from '../../lib/once';
import { round2, roundPoint } from '../../lib/plan';
import { createHeightLookup } from '../../lib/terrain';
import { CALENDAR_RECORD } from '../calendar';
import { codeOf, NETWORK_RECORD, patternOf, railNetwork, shortNameOf } from '../network';
import { SONGSHAN_STATION_MAP } from '../operator-pages';
import { alignLine, holdNear, offsetSamples, runsOf, smooth } from './alignment';
import { pierPlanOf, placeMetroPiers } from './pier-places';
import { heightsOf, layTrackPair, spacePoint } from './tracks';

const WENHU_LINE = 'TRTC:BR-1:0:all';

const VIADUCT_M = 11;
const TUNNEL_M = -18;
const FUZHOU_MOUTH: PlanPoint = [790, 6106];
// South of 福州山 the valley floor lies well above the airport, and the viaduct with it.
const VALLEY = { fromZ: 6800, airportElevationM: 5, clearanceM: 7, smoothingM: 300 };
const PORTAL = { width: 4, height: 4.8, halfGapM: 2.7, holdM: 60, fadeM: 100 };
const HALF_GAPS_M = { side: 2.1, island: 5.2 };
const SPREAD = { holdM: 50, fadeM: 90 };
const ISLAND_STATIONS = ['BR13', 'BR14', 'BR24'];
const NEIHU_SECTION_FROM = 'BR15';

const EXIT_DESTINATIONS: Record<string, string> = {
  1: '第一航廈（國際線）',
  2: '第二航廈（國內線）',
  3: '敦化北路、站前廣場',
};
/** What the airport's scene models itself stands where it has the stairs. */
const BUILT_EXITS: Record<string, typeof METRO_EXIT_3 | undefined> = { 3: METRO_EXIT_3 };

const wenhu = once(() => {
  const line = alignLine('RCSS', patternOf(WENHU_LINE), { overrunM: 40 });
  for (const [code, at] of line.stations) {
    holdNear(line.halfGaps, at, HALF_GAPS_M[layoutOf(code)], SPREAD.holdM, SPREAD.fadeM);
  }
  const [mouth] = runsOf(line.tunnel)
    .flat()
    .sort((left, right) => distance(line.middle[left], FUZHOU_MOUTH) - distance(line.middle[right], FUZHOU_MOUTH));
  holdNear(line.halfGaps, mouth, PORTAL.halfGapM, PORTAL.holdM, PORTAL.fadeM);

  const groundAt = createHeightLookup('RCSS');
  const overValley = (point: PlanPoint) => groundAt(point) - VALLEY.airportElevationM + VALLEY.clearanceM;
  const wanted = line.middle.map((point, index) =>
    point[1] > VALLEY.fromZ && !line.tunnel[index] ? Math.max(overValley(point), VIADUCT_M) : VIADUCT_M,
  );
  const heights = heightsOf(line, { tunnelM: TUNNEL_M, openM: smooth(wanted, VALLEY.smoothingM) });
  return { line, heights, mouth };
});

/** The Wenhu line's tracks, S towards 南港展覽館. Heights are the scene's own, not above the ground. */
export const wenhuTracks = once(() =>
  placeMetroPiers(pierPlanOf('RCSS'), layTrackPair('', wenhu().line, wenhu().heights), TAIPEI_PIER_SPACING_M),
);

/** The north mouth of the tunnel through 福州山, for which the terrain needs a cutting. */
export function fuzhouPortal(): { center: PlanPoint; railY: number } {
  const { line, heights, mouth } = wenhu();
  return { center: roundPoint(line.middle[mouth]), railY: round2(heights[mouth]) };
}

/** What makes a station of Taipei a place to change lines. */
export function transferOf(code: string): { transfer?: true; transfer_codes?: string[] } {
  const codes = railNetwork()
    .transfers.filter(({ from, to }) => from === `TRTC:${code}` && to.startsWith('TRTC:') && to !== from)
    .map(({ to }) => codeOf(to));
  return codes.length ? { transfer: true, transfer_codes: codes } : {};
}

export function songshanMetroNetwork() {
  const { line, heights } = wenhu();
  const stations = [...line.stations].map(
    ([id, at]): MetroStation => ({
      id,
      name: shortNameOf(`TRTC:${id}`),
      line: 'BR',
      position: spacePoint(line.middle[at], heights[at]),
      underground: line.tunnel[at],
      platform_layout: layoutOf(id),
      track_half_width: 1.4,
      side_platform_width: 3.6,
      ...transferOf(id),
      ...(!line.tunnel[at] && { structure: structureOf(id, heights[at]) }),
    }),
  );
  return {
    version: 2,
    meta: { airport: 'RCSS', note: '路線、車站與出口位置依公開資料；軌道高程、月台配置與站體為估計。' },
    stations,
    tracks: wenhuTracks(),
    entrances: exitsOfAirportStation(),
    portals: portals(),
    sources: sourceLinks(NETWORK_RECORD, CALENDAR_RECORD),
  };
}

const layoutOf = (code: string) => (ISLAND_STATIONS.includes(code) ? 'island' : 'side');

/** By rule: the older section has its concourses beside the platforms, the newer one at the street. */
function structureOf(code: string, heightM: number): StationStructure {
  const length = 65;
  if (code === 'BR16') return { length, roof: 'xihu', concourse_offset: 6.5 };
  if (code < NEIHU_SECTION_FROM) return { length, roof: 'split-flat', concourse_offset: 0, overpass_offset: 6.2 };
  return { length, roof: 'vault', concourse_offset: -round2(heightM), overpass_offset: 7.2 };
}

function exitsOfAirportStation() {
  const project = projectorOf('RCSS');
  return railNetwork()
    .exits.filter(({ station }) => station === 'TRTC:BR13')
    .map(({ ref, position }) => ({
      id: `BR13-${ref}`,
      station: 'BR13',
      ref,
      position: spacePoint(BUILT_EXITS[ref]?.stairs ?? project(position), 0),
      destination: EXIT_DESTINATIONS[ref],
      existing_feature: BUILT_EXITS[ref]?.feature,
      official_source: SONGSHAN_STATION_MAP,
      accuracy: '位置依臺北捷運出入口座標；通往處與構件為估計',
    }));
}

function portals(): { track: string; position: TrackPoint; outward: PlanPoint; width: number; height: number }[] {
  const { line, heights, mouth } = wenhu();
  const [inner, outer] = line.tunnel[mouth + 1] ? [mouth + 1, mouth - 1] : [mouth - 1, mouth + 1];
  const length = distance(line.middle[inner], line.middle[outer]);
  const outward = roundPoint(line.middle[outer].map((value, axis) => (value - line.middle[inner][axis]) / length));
  return Object.entries({ S: 1, N: -1 }).map(([track, side]) => ({
    track,
    position: spacePoint(
      offsetSamples(
        line.middle,
        line.halfGaps.map((gap) => gap * side),
      )[mouth],
      heights[mouth],
    ),
    outward,
    width: PORTAL.width,
    height: PORTAL.height,
  }));
}
