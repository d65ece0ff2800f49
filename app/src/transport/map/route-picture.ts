import { escapeHtml } from '../../core/text';
import { isValidCoordinate } from '../../flights/geo-helpers';
import type { JourneyMapView } from '../../journeys/routes/journey-cards';
import { fitMercatorViewport, type RouteStop, verifiedRailSections } from '../../journeys/routes/sections';
import type { TransitCatalog, TransitItinerary } from '../../journeys/transit/responses';
import { airportStationForTerminal } from '../../journeys/transit/stations';
import type { Availability, RouteMapPreview, RouteMapState, TransportMapUpdate } from './map-types';

export const DRAWING = { width: 400, height: 260 };
const LABEL = { maxLength: 9, minX: 70, maxX: 330, offsetY: 13, minY: 17 };

export const NO_AIRPORT_TEXT = '帶入航班或選擇機場，開始規劃交通。';
export const NOT_LIVE_TEXT = '路線與車站位置不代表列車即時位置。';
const AGE_NOTES: Record<Availability, string> = { available: '', offline: ' · 離線路線參考', stale: ' · 資料待更新' };

export type RoutePicture = {
  /** What the street map shows. */
  mapContent: TransportMapUpdate;
  /**
   * A simple drawing of the map's content as SVG, which is shown while there is no street map. Empty if there is
   * nothing to draw.
   */
  fallbackDrawing: string;
  /** Tells the user what the map shows, such as a rail route or the stations of an airport. */
  caption: string;
  /** Tells the user where the data comes from. */
  source: string;
  /** Why the map shows no route. Empty if it shows one. */
  note: string;
};

/**
 * Returns a key for the content of the map. The map must be redrawn when the key changes. Stations, plans and trips are
 * only replaced as a whole, so a few of their values identify them.
 */
export function contentKeyOf({
  airport,
  terminal,
  catalog,
  loading,
  error,
  plans,
  selected = 0,
  mixed: mixedTrip,
}: RouteMapState): string {
  const catalogKey = [catalog?.data.snapshot_id, catalog?.data.stations.length];
  const plansKey = [plans?.availability, plans?.data.snapshot_id, plans?.data.itineraries[selected]?.id];
  const { sections: mixedSections, target: walkTarget } = mixedTrip ?? {};
  const mixedTripKey = [mixedSections?.[0]?.id, walkTarget?.latitude, walkTarget?.longitude];
  return JSON.stringify([airport, terminal, catalogKey, loading, error, plansKey, selected, mixedTripKey]);
}

const createMixedTripPreview = ({ sections }: JourneyMapView): RouteMapPreview => ({
  sections: sections.filter(({ points }) => points.length >= 2),
  stops: sections.flatMap(({ stops }) => stops),
  source: '交通部 TDX MaaS · 僅顯示方案地點，未提供交通路線形狀',
});

/** Tells the user why the map shows neither a route nor stations. */
function describeEmptyMap(
  { airport, supportsJourneys, loading }: RouteMapState,
  { hasStationList, hasChosenRoute }: { hasStationList: boolean; hasChosenRoute: boolean },
): string {
  if (!airport) return NO_AIRPORT_TEXT;
  if (hasStationList && hasChosenRoute) return '此方案尚無可用的官方路線座標，請依文字路線與站內指標。';
  if (hasStationList) return '選擇起訖站並規劃行程後，在此顯示官方路線。';
  if (supportsJourneys) return '選定出發地並規劃後，在此顯示方案地點。';
  if (loading) return '正在準備路線地圖；可先選擇交通方式。';
  return '目前沒有可用的官方路線座標，請查看下方交通指南。';
}

/**
 * What the map shows: a route, or the stations of the airport. In the SVG that replaces the street map, only the stops
 * in `labelledStopIds` have labels.
 */
type ShownContent = Omit<TransportMapUpdate, 'airport'> &
  Pick<RoutePicture, 'caption' | 'source'> & { labelledStopIds: readonly (string | undefined)[] };

const contentOfPreview = ({ sections, stops, source }: RouteMapPreview, caption: string): ShownContent => ({
  sections,
  stops,
  labelledStopIds: [stops[0]?.id, stops.at(-1)?.id],
  caption,
  source,
});

/** Returns the stations of the airport. If the chosen terminal has a station of its own, returns only that one. */
function findAirportStops({ airport, airport_stations, stations }: TransitCatalog, terminal: string): RouteStop[] {
  const terminalStationId = airportStationForTerminal(airport, terminal);
  const shownStationIds = airport_stations
    .map(({ id }) => id)
    .filter((id) => !terminalStationId || id === terminalStationId);
  return stations.filter(
    (station) => shownStationIds.includes(station.id) && isValidCoordinate(station),
  ) as RouteStop[];
}

/** Returns the chosen rail route. If it can't be drawn, returns the stations of the airport. */
function contentOfRailTrip(
  itinerary: TransitItinerary | undefined,
  availability: Availability,
  airportStops: readonly RouteStop[],
): ShownContent {
  const sections = verifiedRailSections(itinerary);
  const tripEndIds = itinerary && [itinerary.legs[0]!.boarding_station, itinerary.legs.at(-1)!.alighting_station];
  if (tripEndIds && sections.length > 0)
    return {
      sections,
      stops: sections.flatMap(({ stops }) => stops),
      labelledStopIds: tripEndIds,
      caption: '所選路線 · 官方座標',
      source: `TDX Metro Shape／車站資料 · 非列車定位或步行導航${AGE_NOTES[availability]}`,
    };
  return {
    sections: [],
    stops: airportStops,
    labelledStopIds: tripEndIds ?? airportStops.map(({ id }) => id),
    caption: '機場車站位置',
    source: 'TDX 車站位置 · 規劃後顯示可用路線',
  };
}

/** Returns what the map should show. `routeOfCard` is a bus or road route, which replaces the planned route. */
export function createRoutePicture(state: RouteMapState, routeOfCard: RouteMapPreview | null): RoutePicture {
  const { airport, terminal = '', selected = 0, mixed: mixedTrip } = state;
  const catalog = state.catalog?.data.airport === airport ? state.catalog.data : undefined;
  const railPlans = state.plans?.data.airport === airport ? state.plans : undefined;
  const railTrip = railPlans?.data.itineraries[selected];

  function chooseContent(): ShownContent {
    if (routeOfCard) return contentOfPreview(routeOfCard, '道路路線預覽');
    if (mixedTrip) return contentOfPreview(createMixedTripPreview(mixedTrip), '混乘方案地點');
    const airportStops = catalog ? findAirportStops(catalog, terminal) : [];
    return contentOfRailTrip(railTrip, railPlans?.availability ?? 'available', airportStops);
  }

  const { sections, stops, labelledStopIds, caption, source } = chooseContent();
  const uniqueStops = [...new Map(stops.map((stop) => [stop.id, stop])).values()];
  const mapContent = { airport, sections, stops: uniqueStops };
  const fallbackDrawing = routeDrawingMarkup(mapContent, labelledStopIds);
  const isMapEmpty = fallbackDrawing === '';
  if (!isMapEmpty) return { mapContent, fallbackDrawing, caption, source, note: '' };
  const note = describeEmptyMap(state, {
    hasStationList: catalog !== undefined,
    hasChosenRoute: railTrip !== undefined,
  });
  return { mapContent, fallbackDrawing, caption: '交通路線參考', source: NOT_LIVE_TEXT, note };
}

/** Returns an SVG with the sections and stops. Empty if there are none, or if a coordinate is invalid. */
function routeDrawingMarkup(
  { sections, stops }: TransportMapUpdate,
  labelledStopIds: ShownContent['labelledStopIds'],
): string {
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
    const isEnd = labelledStopIds.includes(stop.id);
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
