import { distance, type PlanPoint, planLine } from '../../../app/src/core/plan';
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
import { alignLine, blendValuesAround, findTrueRanges, movingAverage, offsetSamples } from './alignment';
import { addMetroPiers, pierFinderOf } from './pier-places';
import { buildTrackPair, TRACK_SIDES, toTrackPoint, trackHeights } from './tracks';

const WENHU_LINE = 'TRTC:BR-1:0:all';

const VIADUCT_HEIGHT_M = 11;
const TUNNEL_HEIGHT_M = -18;
const FUZHOU_TUNNEL_ENTRANCE: PlanPoint = [790, 6106];
// South of 福州山 (from `fromZ` on), the ground is much higher than at the airport. There the viaduct follows the ground,
// `clearanceM` above it.
const VALLEY = { fromZ: 6800, airportElevationM: 5, clearanceM: 7, smoothingM: 300 };
const PORTAL = { width: 4, height: 4.8, halfTrackGapM: 2.7, constantWithinM: 60, taperM: 100 };
const HALF_TRACK_GAPS_M = { side: 2.1, island: 5.2 };
const TRACK_GAP_AT_STATION = { constantWithinM: 50, taperM: 90 };
const ISLAND_STATIONS = ['BR13', 'BR14', 'BR24'];
const FIRST_NEIHU_STATION = 'BR15';

const EXIT_DESTINATIONS: Record<string, string> = {
  1: '第一航廈（國際線）',
  2: '第二航廈（國內線）',
  3: '敦化北路、站前廣場',
};
/**
 * Metro exits that the airport's own 3D model already contains. The metro data has them at the model's stairs, instead
 * of at their mapped positions.
 */
const MODELLED_EXITS: Record<string, typeof METRO_EXIT_3 | undefined> = { 3: METRO_EXIT_3 };

const wenhuAlignment = once(() => {
  const line = alignLine('RCSS', patternOf(WENHU_LINE), { beyondStationsM: 40 });
  for (const [code, sampleIndex] of line.stations) {
    blendValuesAround(
      line.halfTrackGaps,
      sampleIndex,
      HALF_TRACK_GAPS_M[platformLayoutOf(code)],
      TRACK_GAP_AT_STATION.constantWithinM,
      TRACK_GAP_AT_STATION.taperM,
    );
  }
  const [entranceIndex] = findTrueRanges(line.tunnel)
    .flat()
    .sort(
      (left, right) =>
        distance(line.centreLine[left], FUZHOU_TUNNEL_ENTRANCE) -
        distance(line.centreLine[right], FUZHOU_TUNNEL_ENTRANCE),
    );
  blendValuesAround(line.halfTrackGaps, entranceIndex, PORTAL.halfTrackGapM, PORTAL.constantWithinM, PORTAL.taperM);

  const groundAt = createHeightLookup('RCSS');
  const valleyViaductHeight = (point: PlanPoint) => groundAt(point) - VALLEY.airportElevationM + VALLEY.clearanceM;
  const targetHeights = line.centreLine.map((point, index) =>
    point[1] > VALLEY.fromZ && !line.tunnel[index]
      ? Math.max(valleyViaductHeight(point), VIADUCT_HEIGHT_M)
      : VIADUCT_HEIGHT_M,
  );
  const heights = trackHeights(line, {
    tunnelHeightM: TUNNEL_HEIGHT_M,
    openAirHeightM: movingAverage(targetHeights, VALLEY.smoothingM),
  });
  return { line, heights, entranceIndex };
});

/**
 * The two tracks of the Wenhu line. Trains on track "S" run towards 南港展覽館. Heights are in scene coordinates, not above
 * the local ground.
 */
export const wenhuTracks = once(() =>
  addMetroPiers(
    pierFinderOf('RCSS'),
    buildTrackPair('', wenhuAlignment().line, wenhuAlignment().heights),
    TAIPEI_PIER_SPACING_M,
  ),
);

/** The north entrance of the tunnel through 福州山. The scene's terrain has a cutting in front of it. */
export function fuzhouPortal(): { center: PlanPoint; railY: number } {
  const { line, heights, entranceIndex } = wenhuAlignment();
  return { center: roundPoint(line.centreLine[entranceIndex]), railY: round2(heights[entranceIndex]) };
}

/**
 * Returns the fields that mark a station where passengers can change to another line of the Taipei Metro. Other
 * stations have none.
 */
export function transferOf(code: string): { transfer?: true; transfer_codes?: string[] } {
  const codes = railNetwork()
    .transfers.filter(({ from, to }) => from === `TRTC:${code}` && to.startsWith('TRTC:') && to !== from)
    .map(({ to }) => codeOf(to));
  return codes.length ? { transfer: true, transfer_codes: codes } : {};
}

export function songshanMetroNetwork() {
  const { line, heights } = wenhuAlignment();
  const stations = [...line.stations].map(
    ([id, sampleIndex]): MetroStation => ({
      id,
      name: shortNameOf(`TRTC:${id}`),
      line: 'BR',
      position: toTrackPoint(line.centreLine[sampleIndex], heights[sampleIndex]),
      underground: line.tunnel[sampleIndex],
      platform_layout: platformLayoutOf(id),
      track_half_width: 1.4,
      side_platform_width: 3.6,
      ...transferOf(id),
      ...(!line.tunnel[sampleIndex] && { structure: structureOf(id, heights[sampleIndex]) }),
    }),
  );
  return {
    version: 2,
    meta: { airport: 'RCSS', note: '路線、車站與出口位置依公開資料；軌道高程、月台配置與站體為估計。' },
    stations,
    tracks: wenhuTracks(),
    entrances: exitsOfAirportStation(),
    portals: buildTunnelPortals(),
    sources: sourceLinks(NETWORK_RECORD, CALENDAR_RECORD),
  };
}

const platformLayoutOf = (code: string) => (ISLAND_STATIONS.includes(code) ? 'island' : 'side');

/**
 * Returns the estimated building of an elevated station. Its concourse is level with the platforms on the older section
 * of the line, and at street level on the newer one. Only BR16 has it above the platforms.
 */
function structureOf(code: string, platformHeightM: number): StationStructure {
  const length = 65;
  if (code === 'BR16') return { length, roof: 'xihu', concourse_offset: 6.5 };
  if (code < FIRST_NEIHU_STATION) return { length, roof: 'split-flat', concourse_offset: 0, overpass_offset: 6.2 };
  return { length, roof: 'vault', concourse_offset: -round2(platformHeightM), overpass_offset: 7.2 };
}

function exitsOfAirportStation() {
  const project = projectorOf('RCSS');
  return railNetwork()
    .exits.filter(({ station }) => station === 'TRTC:BR13')
    .map(({ ref, position }) => ({
      id: `BR13-${ref}`,
      station: 'BR13',
      ref,
      position: toTrackPoint(MODELLED_EXITS[ref]?.stairs ?? project(position), 0),
      destination: EXIT_DESTINATIONS[ref],
      existing_feature: MODELLED_EXITS[ref]?.feature,
      official_source: SONGSHAN_STATION_MAP,
      accuracy: '位置依臺北捷運出入口座標；通往處與構件為估計',
    }));
}

/** The entrances of the tunnel through 福州山, one for each track. */
function buildTunnelPortals(): {
  track: string;
  position: TrackPoint;
  outward: PlanPoint;
  width: number;
  height: number;
}[] {
  const { line, heights, entranceIndex } = wenhuAlignment();
  const [before, after] = [line.centreLine[entranceIndex - 1], line.centreLine[entranceIndex + 1]];
  const outwardLine = line.tunnel[entranceIndex + 1] ? planLine(after, before) : planLine(before, after);
  const outward = roundPoint([outwardLine.ux, outwardLine.uz]);
  return Object.entries(TRACK_SIDES).map(([track, side]) => {
    const trackOffsets = line.halfTrackGaps.map((halfGap) => halfGap * side);
    const position = toTrackPoint(offsetSamples(line.centreLine, trackOffsets)[entranceIndex], heights[entranceIndex]);
    return { track, position, outward, width: PORTAL.width, height: PORTAL.height };
  });
}
