/*
 * Builds the HTML of the station and exit cards from the facts passed in, without touching the
 * page or keeping state between calls. `stationCard` puts the heading, the building description
 * and the service part together; the line decides whether that part comes from the airport line
 * feed or from the Taipei arrivals. The list of exits is shared with the metro panel, so its row
 * attribute has to suit the press handlers of both. Buttons are only named here, and the code that
 * shows the card supplies their actions.
 */
import { escapeHtml, safeLink } from '../../core/text';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { departureText, nextArrivalsMarkup } from '../kit/airport-line/report-texts';
import { railSystems, SERVICE_NAMES } from '../kit/cards/identity';
import { externalLink, stationRowMarkup } from '../kit/cards/live-card';
import { cardHeading, locateButtonsMarkup, stationTitle } from '../kit/cards/train-card';
import { formatNextTrains, listNextTrains, type TaipeiMetroArrivals } from '../kit/next-trains';
import type { AirportLineTrains } from './a1-feed';
import {
  AIRPORT_LINE,
  identityOf,
  SONGSHAN_AIRPORT,
  type TaipeiEntrance,
  type TaipeiStation,
  WENHU,
} from './rail-data';

/**
 * `soundMarkup` goes into the card as it is, so it must already be finished HTML.
 */
type StationCardFacts = {
  exits: readonly TaipeiEntrance[];
  arrivals: TaipeiMetroArrivals | undefined;
  now: number;
  airportLineTrains: AirportLineTrains;
  soundMarkup: string;
};

/**
 * Reduces each line's record to its name, so that an entry such as `{ BR: { name: 'X' } }` becomes
 * `{ BR: 'X' }`, the lookup that `formatNextTrains` receives.
 */
const LINE_NAMES = Object.fromEntries(Object.entries(railSystems.taipei.lines).map(([line, { name }]) => [line, name]));
const EXIT_NOTE =
  '出口位置參考 OSM 與北捷出入口圖；B1先經南北向連通通道，再沿橫向通道至1、2號出口；B2大廳往上接B1，3號出口在站體旁。樓層高度、入口構件與尺寸為示意。3號出口沿用既有照片重建模型。';
const SOUND_NOTE =
  '進站音樂依相鄰站間模型推估，文湖線不播放進站音樂；離站警示音於推估發車前12秒內播放；非實際車門或離站確認，使用所選錄音示意。';
const NO_A1_TRAINS = '目前沒有有效的A1附近列車區間回報；可前往桃園機場查看列車資訊。';

/**
 * Returns a link to Taoyuan's airport page. It leads through the home page, which downloads the airport's map if it is
 * missing.
 */
export const taoyuanLink = (): string =>
  `<a class="button cta-with-icon a1-airport-link" href="/?airport=RCTP&amp;metro=1">${ctaIcon('plane')}<span>前往桃園國際機場</span></a>`;

/**
 * Also names the camera's view when an exit is selected, so a change here shows in both places.
 */
export const exitTitle = ({ ref }: TaipeiEntrance): string => `BR13 出口 ${ref}`;

const heading = (text: string) => `<h3 class="metro-direction">${text}</h3>`;
const footnote = (text: string) => `<p class="metro-footnote">${text}</p>`;

export function exitCard(exit: TaipeiEntrance): string {
  // If `safeLink` rejects the address, the `&&` passes its falsy result on and no link is built.
  const link = safeLink(exit.official_source) && externalLink(exit.official_source, '官方出口資訊', 'button');
  return `${cardHeading('Taipei Metro', exitTitle(exit), '松山機場站')}<p>${escapeHtml(exit.destination)}</p>
  <p class="metro-quality">官方出口編號與B1動線 · 尺寸示意</p>${footnote(EXIT_NOTE)}${locateButtonsMarkup('wenhu-focus', '移至出口', link)}`;
}

/**
 * With no exits the result is an empty string, heading included, so callers can append it without
 * a check.
 */
export function exitsBlockMarkup(exits: readonly TaipeiEntrance[]): string {
  const rows = exits.map(({ id, ref, destination = '' }) =>
    stationRowMarkup({ attribute: 'data-wenhu-exit', id, code: `${ref}號出口`, name: destination, note: '' }),
  );
  return rows.length > 0 ? `${heading('車站出入口')}<div class="row-list">${rows.join('')}</div>` : '';
}

/** Returns the departures of the airport line at A1, and the trains near it, as HTML. */
function a1BlockMarkup(station: string, { feed, shouldListTrain, now }: AirportLineTrains): string {
  // A train has to pass both tests: its current segment touches this station, and
  // `shouldListTrain` accepts it. Before the feed arrives the list is empty and the notice appears
  // instead.
  const rows = (feed?.trains ?? [])
    .filter((train) => train.segment.includes(station) && shouldListTrain(train))
    .map((train) =>
      stationRowMarkup({
        attribute: 'data-a1-report',
        id: train.id,
        code: SERVICE_NAMES[train.service_type],
        name: `往${train.destination_name}`,
        note: departureText(train, now(), feed?.station_names),
      }),
    );
  // Until a feed exists, an empty one takes its place, so the arrivals block can be rendered from
  // the start.
  return `${heading('下一班車 · 機場捷運')}${nextArrivalsMarkup(feed ?? { arrivals: {}, station_names: {} }, station, null, now())}
  ${heading('列車資訊')}${rows.length > 0 ? `<div class="row-list">${rows.join('')}</div>` : `<p class="metro-empty">${NO_A1_TRAINS}</p>`}`;
}

/** Describes where a concourse lies. `abovePlatformM` is its height above the platforms. */
function concoursePlace(abovePlatformM: number): string {
  // The sign decides: -4 gives the ground level text, 4 the text for a hall above the platforms,
  // and exactly 0 falls through to the last line.
  if (abovePlatformM < 0) return '位於地面層，月台上方另設跨軌天橋';
  if (abovePlatformM > 0) return '位於月台上方';
  return '與月台同層，上方另設跨軌天橋';
}

/**
 * The platform layout is stated for the Wenhu line only; other lines get a text that calls
 * platform and building schematic. Any layout other than `island`, a missing one included, reads
 * as side platforms.
 */
function buildingText({ line = WENHU, platform_layout, structure }: TaipeiStation): string {
  const layout = platform_layout === 'island' ? '島式月台' : '側式月台';
  // Without `structure` the hall is not mentioned at all. With a structure but no offset, the
  // height counts as 0, which means level with the platforms.
  const concourse = structure ? ` · 大廳${concoursePlace(structure.concourse_offset ?? 0)}` : '';
  return `${line === WENHU ? layout : '月台與站體為示意'}${concourse}。站體外觀、構件尺寸與高程為重建估計。`;
}

export function stationCard(
  station: TaipeiStation,
  { exits, arrivals, now, airportLineTrains, soundMarkup }: StationCardFacts,
): string {
  // `line` may be undefined here. It then differs from the airport line and takes the Taipei
  // branch below, while `identityOf` turns it into the Wenhu line.
  const { id, name, line, underground, transfer } = station;
  const { english, title } = identityOf(line);
  // The exits are those of the airport's metro station, so other stations must not list them.
  const exitsMarkup = id === SONGSHAN_AIRPORT ? exitsBlockMarkup(exits) : '';
  const service =
    line === AIRPORT_LINE
      ? a1BlockMarkup(id, airportLineTrains) + soundMarkup
      : formatNextTrains(listNextTrains(arrivals, station, now), now, LINE_NAMES) +
        exitsMarkup +
        soundMarkup +
        footnote(SOUND_NOTE);
  return `${cardHeading(english, stationTitle(name), underground ? '地下車站' : '高架車站')}
  <p class="metro-quality">${title}${transfer ? ' · 轉乘站' : ''}</p>${footnote(buildingText(station))}
  ${service}${locateButtonsMarkup('wenhu-focus', '移至車站', line === AIRPORT_LINE ? taoyuanLink() : '')}`;
}
