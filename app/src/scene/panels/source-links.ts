/*
 * Collects the links to a scene's sources and renders them as HTML. Lists that come with the
 * scene's data are joined with the fixed lists below, which are added according to the parts that
 * the scene has. The merged list is then filtered by flight provider, and the markup step turns
 * what is left into one string of anchors.
 */
import type { SourceLink } from '../../core/capabilities';
import { EXTERNAL_PAGES, OFFICIAL_PAGES, REFERENCE_PAGES } from '../../core/sources';
import { escapeHtml, safeExternalOrAppLink } from '../../core/text';
import { mergeSourceLinks } from '../contracts/providers';
import type { SceneInputs, TaoyuanSurroundingsInputs } from '../start/scene-inputs';

const PEOPLE_MOVER: SourceLink[] = [
  {
    title: '桃園國際機場 · 航廈電車 APM',
    url: OFFICIAL_PAGES.RCTP,
  },
  {
    title: '航廈電車車內廣播 · eSpeak NG 合成語音',
    url: REFERENCE_PAGES.speechSynthesiser,
    date: '自行合成，非現場錄音；依模型行程播放',
  },
];
const TAICHUNG_MODEL: SourceLink[] = [
  {
    title: '進場燈與 PAPI 一般型式 · FAA AIM（台中實際燈位未校準）',
    url: REFERENCE_PAGES.airportLighting,
    date: '僅用於示意型式',
  },
  {
    title: '臺中市府2017年專案報告 · 塔台管轄歷史說明',
    url: REFERENCE_PAGES.taichungCity,
    date: '2017-05-05；歷史資料，非當期運作或定位認證',
  },
];
const SOLAR_POSITION: SourceLink = { title: '太陽方位計算 · NOAA', url: REFERENCE_PAGES.solarEquations };
const TAIPEI_BUILDINGS: SourceLink[] = [
  {
    title: '臺北南山廣場 · 三菱地所設計',
    url: REFERENCE_PAGES.nanshanPlaza,
    date: '輪廓與立面為估計',
  },
  {
    title: '台北雙星 · 臺北市政府工程進度',
    url: REFERENCE_PAGES.taipeiTwinTowers,
    date: '2026-05-15 進度快照；施工高度為模型估計，非即時進度',
  },
];
const SONGSHAN_STATION: SourceLink = { title: '松山機場站B1連通層與各樓層資訊圖', url: REFERENCE_PAGES.taipeiMetro };
const COMMON_SOURCES: SourceLink[] = [
  { title: '交通部 TDX · 航班與公路客運資料', url: EXTERNAL_PAGES.transportExchange },
  { title: 'App 資料來源與說明', url: '/#more/sources', date: '機尾圖樣為本 App 自行繪製的示意；商標屬航空公司' },
];
/**
 * `line` is the key under which the timetable file keeps a line's schedule, and the order here is
 * the order of the links.
 */
const KAOHSIUNG_TIMETABLES = [
  { line: 'R', title: '高捷紅橘線各站時刻表（列車位置為推估）' },
  { line: 'C', title: '高雄輕軌時刻表（列車位置為推估）' },
];
/**
 * Official flight boards of Kaohsiung's airport. They are left out if the flights come from TDX, the transport data
 * exchange of Taiwan's Ministry of Transportation and Communications.
 */
const FLIGHT_BOARDS: readonly string[] = [EXTERNAL_PAGES.kaohsiungFlights, EXTERNAL_PAGES.kaohsiungOpenData];

/**
 * Returns the links to a scene's sources without duplicates: first the sources listed in the airport's data, then those
 * of models and services.
 */
export function sceneSourceLinks(
  inputs: SceneInputs,
  surroundings: TaoyuanSurroundingsInputs | undefined,
  flightProvider: string | undefined,
): SourceLink[] {
  const { capabilities, data, metroData, busNetwork, songshan, kaohsiung, taichung } = inputs;
  // The order of the arguments is the order of the links. For an address that occurs twice the
  // first title stays, so the airport's own data comes before the fixed lists.
  const links = mergeSourceLinks(data, metroData, capabilities, [
    ...(capabilities.apm ? PEOPLE_MOVER : []),
    ...(busNetwork.sources ?? []),
    ...(taichung?.surroundings ? [...(taichung.surroundings.sources ?? []), ...TAICHUNG_MODEL] : []),
    SOLAR_POSITION,
    ...(songshan ? TAIPEI_BUILDINGS : []),
    ...(songshan?.rail ? [...songshan.rail.sources, SONGSHAN_STATION] : []),
    ...(surroundings?.data.sources ?? []),
    ...(kaohsiung ? kaohsiungSources(kaohsiung) : []),
    ...COMMON_SOURCES,
  ]);
  if (flightProvider !== 'tdx') return links;
  // Filters after merging, so a board is dropped whichever list it came from. Either its id or its
  // address is enough: an entry with the id `airport-fids` goes even if its address is not one of
  // the boards.
  return links.filter(({ id, url }) => id !== 'airport-fids' && !FLIGHT_BOARDS.includes(url));
}

function kaohsiungSources(kaohsiung: NonNullable<SceneInputs['kaohsiung']>): SourceLink[] {
  const { files, kaohsiungSurroundingSources, kaohsiungLandmarkSources } = kaohsiung;
  // Without the files there is no city, elevation or timetable to credit, and the landmark sources
  // are left out as well.
  if (!files) return kaohsiungSurroundingSources;
  const { city, elevation, timetable } = files;
  return [
    ...kaohsiungSurroundingSources,
    ...city.sources,
    ...kaohsiungLandmarkSources,
    { title: elevation.credit, url: elevation.source, date: elevation.sampled_at },
    ...timetableSources(timetable),
  ];
}

/**
 * The timetable arrives untyped, so each level is treated as optional. A missing timetable gives
 * no links, and one that has a weekday source only for `R` gives a single link.
 */
function timetableSources(timetable: unknown): SourceLink[] {
  type Timetable = { schedules?: Record<string, { weekday?: { source?: string; updated?: string } }> };
  const { schedules } = (timetable ?? {}) as Timetable;
  return KAOHSIUNG_TIMETABLES.flatMap(({ line, title }) => {
    const { source, updated } = schedules?.[line]?.weekday ?? {};
    return source ? [{ title, url: source, date: updated }] : [];
  });
}

/** Renders the links. Leaves out those with unsafe addresses. */
export const sourceLinksMarkup = (links: readonly SourceLink[]): string => links.map(sourceLinkMarkup).join('');

function sourceLinkMarkup({ title, url, date, license }: SourceLink): string {
  const address = safeExternalOrAppLink(url);
  // A refused address gives an empty string, which disappears when the links are joined.
  if (!address) return '';
  // The app's own pages, such as `/#more/sources`, open in the same tab. Other addresses get a new
  // tab that has no access to this page.
  const newTabAttributes = address.startsWith('/') ? '' : ' target="_blank" rel="noopener noreferrer"';
  // The separator belongs to the license, so it appears only with one: `2021` and `ODbL` become
  // `2021 · ODbL`.
  const details = `${escapeHtml(date)}${license ? ` · ${escapeHtml(license)}` : ''}`;
  return `<a class="source-link" href="${escapeHtml(address)}"${newTabAttributes}>${escapeHtml(title)} ↗<small>${details}</small></a>`;
}
