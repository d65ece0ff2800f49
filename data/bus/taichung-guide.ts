import { sourcesOf } from '../lib/records';
import { BUS_RECORD, type BusLine, linesServingAirport } from './lines';
import { oldestDate } from './packaged-network';
import { airportStopsOf } from './stops';

type Bay = { label: string; stopId: string };

// The three platforms of the bus station and the stop at the road, with their stop ids in the app's transport guide.
const BAYS: readonly [Bay, Bay, Bay, Bay] = [
  { label: '1', stopId: '1117' },
  { label: '2', stopId: '1120' },
  { label: '3', stopId: '1134' },
  { label: '7', stopId: '67' },
];
const [CITY_PLATFORM, COAST_PLATFORM, INLAND_PLATFORM, ROAD_STOP] = BAYS;

const KNOWN_PLATFORMS: Record<string, Bay> = { 555: CITY_PLATFORM, '91延': INLAND_PLATFORM };
// Only two routes have a known platform. The others are estimates: routes to the city share the platform of 555, those
// inland the one of 91延, and those to the coast use the platform in between.
const TO_THE_CITY = /高鐵|臺中公園|圖書館|龍潭里|捷運/;
const INLAND = /豐原|慈濟|大雅/;

/** Destinations by group, each with the text with which the names of its bus stops begin. */
const DESTINATIONS: Record<string, Record<string, string>> = {
  高鐵與捷運: { 高鐵臺中站: '高鐵臺中站', 捷運文華高中站: '捷運文華高中站', 捷運文心中清站: '捷運文心中清站' },
  臺鐵車站: {
    臺中車站: '臺中車站',
    潭子車站: '潭子車站',
    沙鹿車站: '沙鹿車站',
    大甲車站: '大甲車站',
    大肚車站: '大肚車站',
  },
  臺中市區: { 市政府: '市政府', 秋紅谷: '秋紅谷', 臺中公園: '臺中公園', 水湳轉運中心: '水湳轉運中心' },
  海線: { 清水: '清水', 梧棲觀光漁港: '梧棲觀光漁港', 臺中港: '臺中港郵局', 苑裡: '國立苑裡高中' },
  豐原與大雅: { 豐原轉運中心: '豐原轉運中心', 大雅: '大雅', 中興嶺: '中興嶺' },
  學校與醫院: { 靜宜大學: '靜宜大學', 東海大學: '榮總/東海大學', 臺中榮總: '臺中榮總', 慈濟醫院: '慈濟醫院' },
};

/** The stops of a line after the first one at the airport. */
const stopsAhead = ({ stops }: BusLine) => stops.slice(stops.findIndex(({ atAirport }) => atAirport) + 1);

function platformOf({ name, destination }: BusLine): Bay {
  if (name in KNOWN_PLATFORMS) return KNOWN_PLATFORMS[name];
  if (TO_THE_CITY.test(destination)) return CITY_PLATFORM;
  return INLAND.test(destination) ? INLAND_PLATFORM : COAST_PLATFORM;
}

/** The guide to Taichung's airport buses: the platform of each route, and the routes to each destination. */
export function taichungGuide() {
  const lines = linesServingAirport('RCMQ').filter((line) => stopsAhead(line).length);
  const date = oldestDate(lines);
  const stops = airportStopsOf('RCMQ').map(({ id, name, position: [longitude, latitude], calls }) => {
    const isRoad = id.endsWith('ROAD');
    return {
      id,
      name,
      coordinate: { latitude, longitude },
      note: isRoad ? '以客運站北側的下一站標示，站位編號為估計。' : '三個月台共用一個公開座標。',
      services: calls
        .filter(({ line }) => lines.includes(line))
        .map(({ line }) => ({
          stop_id: (isRoad ? ROAD_STOP : platformOf(line)).stopId,
          route: line.name,
          destination: line.destination,
        })),
    };
  });
  const services = stops.flatMap((stop) => stop.services);
  const platforms = BAYS.map(({ label, stopId }) => {
    const routes = services.filter(({ stop_id }) => stop_id === stopId).map(({ route }) => route);
    return [label, [...new Set(routes)].join('、')];
  });
  const destinations = Object.entries(DESTINATIONS).map(([title, places]) => ({
    title,
    rows: Object.entries(places).flatMap(([place, stopName]) => listLinesTo(place, stopName, lines)),
  }));
  return {
    airport: 'RCMQ',
    display_only: true,
    eta_enabled: false,
    stops,
    groups: [{ title: '月台', rows: platforms }, ...destinations],
    source: { page_updated: '未核對', retrieved_at: date },
    stop_source: { url: sourcesOf(BUS_RECORD)[0].url, retrieved_at: date },
    realtime: {
      message: `僅 ${Object.keys(KNOWN_PLATFORMS).join(' 與 ')} 的月台有資料，其他路線的月台為估計，請以現場站牌為準。`,
    },
  };
}

/**
 * Returns a table row for each line that goes to a place: the place, the line's name, and its destination with the
 * number of stops to the place.
 */
function listLinesTo(place: string, stopName: string, lines: readonly BusLine[]): string[][] {
  return lines.flatMap((line) => {
    const index = stopsAhead(line).findIndex(({ name }) => name.startsWith(stopName));
    return index < 0 ? [] : [[place, line.name, `往 ${line.destination} · 第 ${index + 1} 站`]];
  });
}
