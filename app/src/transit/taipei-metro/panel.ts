/*
 * Renders the Taipei metro panel in two parts. The station and exit lists are written once when
 * the panel is bound, while the status texts and train rows are rebuilt on each render from the
 * latest feeds. Rows carry their ids in data attributes, and handlers bound to the two list
 * elements pass those ids to the select callbacks in the options. The demonstration switch writes
 * `isDemonstrating` on the shared `cityTrains` object, and the next render reads it from there.
 */
import { EXTERNAL_PAGES, TRANSPORT_PAGES } from '../../core/sources';
import { escapeHtml, safeLink } from '../../core/text';
import { setText } from '../../runtime/page/page-utilities';
import { applyRailIdentity, SERVICE_NAMES } from '../kit/cards/identity';
import { externalLink, onRowPressed, stationRowMarkup } from '../kit/cards/live-card';
import {
  bindMetroPanelControls,
  type MetroPanelControls,
  onSwitchChange,
  renderTrainList,
  switchRowMarkup,
  trainRowMarkup,
} from '../kit/cards/metro-panel';
import type { TaipeiArrivalEstimate } from '../kit/next-trains';
import type { AirportLineTrains } from './a1-feed';
import { allEstimates } from './arrivals';
import { type CityTrains, estimatedTrainId } from './city-trains';
import type { TaipeiFeeds } from './feeds';
import { exitsBlockMarkup } from './place-cards';
import {
  AIRPORT_LINE,
  identityOf,
  SONGSHAN_AIRPORT,
  systemOf,
  type TaipeiEntrance,
  type TaipeiStation,
  WENHU,
} from './rail-data';
import { clockTextWithSeconds } from './train-cards';
import type { AirportLineTrain } from './train-entries';

type TaipeiPanelOptions = MetroPanelControls & {
  stations: readonly TaipeiStation[];
  exits: readonly TaipeiEntrance[];
  feeds: TaipeiFeeds;
  airportLineTrains: AirportLineTrains;
  cityTrains: CityTrains;
  selectStation(id: string): void;
  selectEntrance(id: string): void;
  selectTrain(id: string): void;
};

const FRESH_S = 90;
const DEFAULT_LINKS = { source: EXTERNAL_PAGES.openData, timing: TRANSPORT_PAGES.taipeiMetroTimes };
const NO_ESTIMATES = '<p class="metro-empty">目前沒有可用的到站位置推估，不代表沒有列車。</p>';
const BASIS = '北捷以資料更新時間為起點，只推估到下一站；非精確進站時刻，無確認車號或跨站身分。';

const byId = (id: string) => document.getElementById(id);
/**
 * Airport line, estimated and demonstration trains share one attribute, so a single press handler
 * can pass any of their ids to `selectTrain`.
 */
const rowMarkup = (id: string, title: string, note: string) =>
  trainRowMarkup({ attribute: 'data-wenhu-train', id, title, note });

const stationRow = ({ id, name, line, underground }: TaipeiStation) =>
  stationRowMarkup({
    attribute: 'data-metro-station',
    id,
    code: id,
    name,
    note: `${underground ? '地下' : '高架'} · ${identityOf(line).title}`,
  });

const airportLineRow = ({ id, report: { vehicle_type, destination_name, segment } }: AirportLineTrain) =>
  rowMarkup(
    id,
    `${identityOf(AIRPORT_LINE).title} · ${SERVICE_NAMES[vehicle_type]}`,
    `往${destination_name} · ${segment.join(' → ')} · 位置推估`,
  );

function estimatedTrainRow(estimate: TaipeiArrivalEstimate): string {
  const { line, destination, station_name, next_station_name, observed_at } = estimate;
  return rowMarkup(
    estimatedTrainId(estimate),
    identityOf(line, destination).title,
    `${station_name} → ${next_station_name} · 位置推估 · ${clockTextWithSeconds(observed_at)} 到站觀測`,
  );
}

/**
 * The age test is negated instead of written as `>=`, so that a missing or NaN time also counts as
 * no valid record. An age of 89 s passes and 90 s does not.
 */
function statusText({ arrivals, now }: TaipeiFeeds): string {
  if (!arrivals) return '正在取得官方到站資料';
  if (!(now() - arrivals.observed_at < FRESH_S)) return '到站資料暫無有效紀錄';
  return `官方到站紀錄 · 位置推估${arrivals.status === 'delayed' ? ' · 更新暫中斷' : ''}`;
}

/**
 * `isDemonstrating` is destructured on each call, not once at binding; otherwise the switch would
 * have no effect on later renders.
 */
function refreshTaipeiMetroPanel({
  stations,
  feeds,
  airportLineTrains,
  cityTrains: { isDemonstrating, demonstrations, canDraw },
}: TaipeiPanelOptions): void {
  const { arrivals } = feeds;
  const { active } = airportLineTrains;
  // Both the count and the rows use this filtered list, so the number shown agrees with the rows
  // below it.
  const estimates = allEstimates(arrivals).filter((estimate) => canDraw(estimate, feeds.now()));
  // Without a finite fetch time the whole phrase is dropped, separator included, and the text
  // starts with the scene name.
  const fetched =
    arrivals && Number.isFinite(arrivals.fetched_at) ? `擷取 ${clockTextWithSeconds(arrivals.fetched_at)} · ` : '';
  const source = externalLink(safeLink(arrivals?.source_url) || DEFAULT_LINKS.source, '到站來源');
  const timing = externalLink(safeLink(arrivals?.timing_source) || DEFAULT_LINKS.timing, '站間時分');
  const models = isDemonstrating
    ? demonstrations.map(({ id, report }) => rowMarkup(id, report.vehicle_no, '4 節膠輪車 · 模型展示，非實際班次'))
    : [];
  setText(byId('metro-status'), statusText(feeds));
  setText(byId('metro-updated'), `${fetched}臺北場景 · ${stations.length} 站`);
  // Demonstrations stay out of the first number: 3 estimates and 2 active airport trains give 5,
  // whether the switch is on or off.
  setText(
    byId('metro-train-count'),
    `${estimates.length + active.length} 列位置推估${isDemonstrating ? ' · 2 列展示' : ''}`,
  );
  // An empty join is falsy, so the notice replaces the estimate rows only; airport line rows can
  // still stand above it. The timing note comes from the feed and is escaped because this string
  // becomes HTML.
  renderTrainList(
    byId('metro-trains'),
    `<div class="a1-position-estimates row-list">${active.map(airportLineRow).join('')}</div>
    <div class="wenhu-position-estimates row-list">${estimates.map(estimatedTrainRow).join('') || NO_ESTIMATES}</div>
    <p class="metro-empty">${BASIS}${escapeHtml(arrivals?.timing_note)} ${source} ${timing}</p>
    ${switchRowMarkup('wenhu-animation', '額外模型展示動畫', isDemonstrating)}${models.join('')}`,
  );
}

/** Fills the metro panel for Taipei. Returns a function that renders it again if it is open. */
export function bindTaipeiPanel(options: TaipeiPanelOptions): () => void {
  const { exits, cityTrains } = options;
  // The comparator subtracts `one` from `other`: if `one` is the airport station, it returns 0 - 1
  // = -1 and that station moves to the front. Other pairs give 0 and keep their order, since the
  // sort is stable. `toSorted` leaves the caller's array as it was.
  const airportStationPriority = ({ id }: TaipeiStation) => Number(id === SONGSHAN_AIRPORT);
  // the airport's own station first
  const stations = options.stations.toSorted(
    (one, other) => airportStationPriority(other) - airportStationPriority(one),
  );
  const stationList = byId('metro-stations');
  const trainList = byId('metro-trains');
  document.querySelector('#metro-panel .metro-model-link')?.setAttribute('href', '/metro-models?model=wenhu');
  setText(document.querySelector('#metro-panel .metro-footnote'), '每 30 秒更新；列車位置依到站資訊或時刻表推估。');
  if (stationList) {
    stationList.innerHTML = stations.map(stationRow).join('') + exitsBlockMarkup(exits);
    // Child i is the row of station i only because the rows come before the exits block and follow
    // the sorted array. Anything inserted ahead of them would shift the colours to the wrong rows.
    for (const [i, { line = WENHU }] of stations.entries())
      applyRailIdentity(stationList.children[i] as HTMLElement, systemOf(line), line);
  }
  const render = bindMetroPanelControls(options, () => refreshTaipeiMetroPanel(options));
  onRowPressed(stationList, 'data-metro-station', options.selectStation);
  onRowPressed(stationList, 'data-wenhu-exit', options.selectEntrance);
  onRowPressed(trainList, 'data-wenhu-train', options.selectTrain);
  // The handlers are attached to the list element once, while its rows are replaced on each
  // render.
  onSwitchChange(trainList, {
    'wenhu-animation'(on) {
      // The flag must be set before `render`, which reads it to choose the rows and the state of
      // the switch.
      cityTrains.isDemonstrating = on;
      render();
    },
  });
  return render;
}
