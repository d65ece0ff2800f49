import { escapeHtml } from '../../core/text';
import { isValidCoordinate } from '../../flights/geo-helpers';
import type { JourneyMapView } from '../../journeys/routes/journey-cards';
import { fitMercatorViewport, type RouteStop, verifiedRailSections } from '../../journeys/routes/sections';
import { airportStationForTerminal } from '../../journeys/transit/stations';
import type { Availability, RouteMapPreview, RouteMapState, TransportMapUpdate } from './map-types';

export const DRAWING = { width: 400, height: 260 };
const LABEL = { maxLength: 9, minX: 70, maxX: 330, offsetY: 13, minY: 17 };

export const NO_AIRPORT_TEXT = '帶入航班或選擇機場，開始規劃交通。';
export const NOT_LIVE_TEXT = '路線與車站位置不代表列車即時位置。';
const AGE_NOTES: Record<Availability, string> = { available: '', offline: ' · 離線路線參考', stale: ' · 資料待更新' };

/**
 * What the map shows. The street map draws `update`. Without the street map, the SVG `drawing` is shown. `note` tells
 * why the map shows no route.
 */
export type RoutePicture = { update: TransportMapUpdate; drawing: string; kind: string; source: string; note: string };

/** Returns a key for the content of the map. The map is redrawn when the key changes. */
export function updateKeyOf({
  airport,
  terminal,
  catalog,
  loading,
  error,
  plans,
  selected = 0,
  mixed: mixedJourney,
}: RouteMapState): string {
  const catalogKey = [catalog?.data.snapshot_id, catalog?.data.stations.length];
  const plansKey = [plans?.availability, plans?.data.snapshot_id, plans?.data.itineraries[selected]?.id];
  const { sections: journeySections, target: journeyTarget } = mixedJourney ?? {};
  const journeyKey = [journeySections?.[0]?.id, journeyTarget?.latitude, journeyTarget?.longitude];
  return JSON.stringify([airport, terminal, catalogKey, loading, error, plansKey, selected, journeyKey]);
}

const createJourneyPreview = ({ sections }: JourneyMapView): RouteMapPreview => ({
  sections: sections.filter(({ points }) => points.length >= 2),
  stops: sections.flatMap(({ stops }) => stops),
  source: '交通部 TDX MaaS · 僅顯示方案地點，未提供交通路線形狀',
});

function describeEmptyMap(
  { airport, supportsJourneys, loading }: RouteMapState,
  hasCatalog: boolean,
  hasItinerary: boolean,
): string {
  if (!airport) return NO_AIRPORT_TEXT;
  if (hasCatalog)
    return hasItinerary
      ? '此方案尚無可用的官方路線座標，請依文字路線與站內指標。'
      : '選擇起訖站並規劃行程後，在此顯示官方路線。';
  if (supportsJourneys) return '選定出發地並規劃後，在此顯示方案地點。';
  return loading ? '正在準備路線地圖；可先選擇交通方式。' : '目前沒有可用的官方路線座標，請查看下方交通指南。';
}

/** Returns what the map should show. `cardPreview` is a bus or road route, which replaces the planned route. */
export function createRoutePicture(state: RouteMapState, cardPreview: RouteMapPreview | null): RoutePicture {
  const { airport, terminal = '', selected = 0, mixed: mixedJourney } = state;
  const preview = cardPreview ?? (mixedJourney && createJourneyPreview(mixedJourney));
  const catalog = state.catalog?.data.airport === airport ? state.catalog.data : undefined;
  const plans = state.plans?.data.airport === airport ? state.plans : undefined;
  const itinerary = plans?.data.itineraries[selected];
  const sections = preview?.sections ?? verifiedRailSections(itinerary);

  const terminalStation = airportStationForTerminal(airport, terminal);
  const airportIds = (catalog?.airport_stations ?? [])
    .map(({ id }) => id)
    .filter((id) => !terminalStation || id === terminalStation);
  const findAirportStops = () =>
    (catalog?.stations ?? []).filter((one) => airportIds.includes(one.id) && isValidCoordinate(one)) as RouteStop[];
  const shownStops =
    preview?.stops ?? (sections.length ? sections.flatMap((section) => section.stops) : findAirportStops());
  const update = { airport, sections, stops: [...new Map(shownStops.map((stop) => [stop.id, stop])).values()] };

  const planEnds = itinerary
    ? [itinerary.legs[0]!.boarding_station, itinerary.legs.at(-1)!.alighting_station]
    : airportIds;
  const drawing = routeDrawingMarkup(update, preview ? [shownStops[0]?.id, shownStops.at(-1)?.id] : planEnds);
  if (!drawing)
    return {
      update,
      drawing,
      kind: '交通路線參考',
      source: NOT_LIVE_TEXT,
      note: describeEmptyMap(state, Boolean(catalog), Boolean(itinerary)),
    };
  if (preview)
    return { update, drawing, kind: cardPreview ? '道路路線預覽' : '混乘方案地點', source: preview.source, note: '' };
  if (!sections.length)
    return { update, drawing, kind: '機場車站位置', source: 'TDX 車站位置 · 規劃後顯示可用路線', note: '' };
  const source = `TDX Metro Shape／車站資料 · 非列車定位或步行導航${AGE_NOTES[plans!.availability]}`;
  return { update, drawing, kind: '所選路線 · 官方座標', source, note: '' };
}

function routeDrawingMarkup({ sections, stops }: TransportMapUpdate, ends: readonly (string | undefined)[]): string {
  const viewport = fitMercatorViewport(
    [...sections.flatMap(({ points }) => points), ...stops],
    DRAWING.width,
    DRAWING.height,
  );
  if (!viewport) return '';
  const lines = sections.map(({ points }) => {
    const path = points.map((point) =>
      viewport
        .point(point)
        .map((value) => value.toFixed(2))
        .join(' '),
    );
    return `<path class="app-transport-map-line" d="M${path.join('L')}"/>`;
  });
  const marks = stops.map((stop) => {
    const [x, y] = viewport.point(stop);
    const name = [...String(stop.name || stop.id)];
    const isEnd = ends.includes(stop.id);
    const circle = `<circle ${isEnd ? 'class="is-endpoint" r="5"' : 'r="2.6"'} cx="${x.toFixed(2)}" cy="${y.toFixed(2)}"><title>${escapeHtml(name.join(''))}</title></circle>`;
    if (!isEnd) return circle;
    const label = name.length <= LABEL.maxLength ? name : [...name.slice(0, LABEL.maxLength - 1), '…'];
    const labelX = Math.min(Math.max(x, LABEL.minX), LABEL.maxX);
    const labelY = Math.max(y - LABEL.offsetY, LABEL.minY);
    return `${circle}<text x="${labelX.toFixed(2)}" y="${labelY.toFixed(2)}" text-anchor="middle">${escapeHtml(label.join(''))}</text>`;
  });
  const name = sections.length ? '所選方案的官方路線與起訖車站' : '所選機場的官方車站位置';
  return `<svg viewBox="0 0 ${DRAWING.width} ${DRAWING.height}" role="img" aria-label="${name}"><g>${lines.join('')}${marks.join('')}</g></svg>`;
}
