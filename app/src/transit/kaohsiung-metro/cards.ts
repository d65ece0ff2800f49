/*
 * Builds the markup of the detail cards for an exit, a station and a train, plus the fixed card
 * for an estimated trip that is no longer available. Each card is a string computed from its
 * arguments, and nothing is stored between calls. A station card asks the timetable for arrivals
 * and narrows them to one line. A train card takes its text from the train's state and branches on
 * whether the train is a demonstration or follows the timetable.
 */
import { TRANSPORT_PAGES } from '../../core/sources';
import { escapeHtml, safeLink } from '../../core/text';
import { clockText } from '../kit/airport-line/report-texts';
import { railIdentity } from '../kit/cards/identity';
import { externalLink } from '../kit/cards/live-card';
import { cardHeading, locateButtonsMarkup, metroDetailMarkup, stationTitle } from '../kit/cards/train-card';
import type { MetroEntrance } from '../kit/network-data';
import { formatNextTrains } from '../kit/next-trains';
import { INTERCHANGE, type KaohsiungLine, type KaohsiungStation, kaohsiungLineNames, linesOf } from './rail-data';
import { type KaohsiungTimetable, nextKaohsiungArrivals } from './timetable';
import type { KaohsiungTrain } from './timetable-trains';

type StationNames = Readonly<Record<string, string>>;

const EYEBROW = 'Kaohsiung Metro';
const TERMINAL_TAGS: Record<string, string> = { DOM: '國內線', INT: '國際線' };

export const ENDED_CARD = `<p class="eyebrow">${EYEBROW}</p><h2 class="detail-heading">時刻表推估已結束</h2><p>此推估行程已離開顯示範圍，或列車推估已關閉。</p>`;

export const trainTitle = ({ report, destination }: KaohsiungTrain): string =>
  railIdentity('kaohsiung', report.line, destination).title;
export const exitTitle = ({ id }: MetroEntrance): string => `R4 出口 ${id}`;

const stationActions = (text: string) =>
  locateButtonsMarkup(
    'khh-metro-focus',
    text,
    externalLink(TRANSPORT_PAGES.kaohsiungMetroArrivals, '官方到站查詢', 'button'),
  );

/**
 * An exit with no terminal, or with one that is not in `TERMINAL_TAGS`, gets the tag 車站出口. DOM
 * gives 國內線.
 */
export const exitCard = (exit: MetroEntrance): string =>
  `${cardHeading(EYEBROW, exitTitle(exit), TERMINAL_TAGS[exit.terminal ?? ''] ?? '車站出口')}<p>${escapeHtml(exit.destination)}</p>${stationActions('移至出口')}`;

/**
 * The caller puts 高雄 in front of the result. Light rail returns early because its name takes no 捷運
 * prefix. Only the main code of the interchange names both lines.
 */
function lineText(stationId: string, line: KaohsiungLine): string {
  if (line === 'C') return kaohsiungLineNames.C;
  return `捷運${stationId === INTERCHANGE.id ? '紅線／橘線轉乘' : kaohsiungLineNames[line]}`;
}

export function stationCard(
  station: KaohsiungStation,
  timetable: KaohsiungTimetable | null,
  now: number,
  names: StationNames,
): string {
  const { id, name, underground } = station;
  const [line] = linesOf(station);
  const metroStationKind = underground ? '地下車站' : '地面車站';
  // Each code of the interchange lists just its own trains: R10 those of the red line, O5 those of
  // the orange line.
  const rows = nextKaohsiungArrivals(timetable, id, now, names).filter((row) => row.line === line);
  return `${cardHeading(EYEBROW, stationTitle(name), line === 'C' ? '輕軌車站' : metroStationKind)}
  <p class="metro-quality">高雄${lineText(id, line)}</p>
  ${formatNextTrains(rows, now, kaohsiungLineNames)}${stationActions('移至車站')}`;
}

export function trainCard(train: KaohsiungTrain, names: StationNames): string {
  const { destination } = train;
  const { line } = train.report;
  const common = {
    system: 'kaohsiung',
    line,
    destination,
    formation: line === 'C' ? '5 節 · 輕軌車型' : '3 節 · 捷運車型',
    direction: `往${destination}`,
    followId: 'khh-follow-train',
    focusId: 'khh-train-focus',
  } as const;
  // A demonstration's state can be null, so this branch reads it with a fallback. Past it, the
  // type is narrowed to a timetable train, whose state is read directly.
  if (train.kind === 'demonstration') {
    return metroDetailMarkup({
      ...common,
      status: train.state?.phase ?? '展示未啟動',
      next: destination,
      quality: '模型展示 · 非實際班次',
      segment: `高雄國際機場 → ${destination}`,
      footnote: '展示列車的車體與路徑為模型示意。',
    });
  }
  const { phase, previous, next, estimatedArrivalAt, serviceDay, source } = train.state;
  // `||` also replaces an empty name with the station code.
  const nameOf = (id: string) => names[id] || id;
  // An empty clock text stays empty below, so that （推估） never stands without a time.
  const arrival = clockText(estimatedArrivalAt, '');
  return metroDetailMarkup({
    ...common,
    status: phase,
    next: nameOf(next),
    arrival: arrival && `${arrival}（推估）`,
    quality: '官方時刻表 · 位置推估',
    segment: `${nameOf(previous)} → ${nameOf(next)}`,
    footnote: `依官方時刻表推估 · ${serviceDay}`,
    extra: safeLink(source) && `<p>${externalLink(source, '官方時刻表')}</p>`,
  });
}
