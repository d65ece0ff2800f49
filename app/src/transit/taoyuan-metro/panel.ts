import { escapeHtml } from '../../core/text';
import { morphHTML } from '../../runtime/page/morph-html';
import { setText } from '../../runtime/page/page-utilities';
import { isTimetableBased } from '../kit/airport-line/report';
import { serviceTag } from '../kit/airport-line/report-texts';
import { applyRailIdentity } from '../kit/cards/identity';
import { onRowPressed, stationRowMarkup } from '../kit/cards/live-card';
import { bindMetroPanelControls, type MetroPanelControls } from '../kit/cards/metro-panel';
import type { MetroStation } from '../kit/network-data';
import { layoutName, timeText, trainTitle } from './cards';
import type { MetroFeed } from './feed';
import type { AirportMrtTrain, TrainFilter } from './trains';

type MetroPanelOptions = MetroPanelControls & {
  stations: readonly MetroStation[];
  feed: MetroFeed;
  trains: ReadonlyMap<string, AirportMrtTrain>;
  onFilter(filter: TrainFilter): void;
  selectStation(id: string): void;
  selectTrain(id: string): void;
};

const byId = (id: string) => document.getElementById(id);

function stationRow(station: MetroStation): string {
  const { id, name, operational, underground } = station;
  const note = `${operational === false ? '尚未開放 · ' : ''}${underground ? '地下' : '高架'} · ${layoutName(station)}`;
  return stationRowMarkup({ attribute: 'data-metro-station', id, code: id, name, note });
}

function trainRow(train: AirportMrtTrain): string {
  const { report, estimate } = train;
  const run = isTimetableBased(report) ? `班次 ${report.trip_id}` : report.vehicle_no;
  return `<button type="button" class="metro-train-row" data-metro-train="${escapeHtml(report.id)}">${serviceTag(report.service_type)}
  <span>${escapeHtml(trainTitle(train))}<small>${escapeHtml(run || '—')} · ${estimate?.state ?? '位置估算'}</small></span></button>`;
}

function updatedText({ report: { status, observed_at, fetched_at }, now }: MetroFeed): string {
  if (!Number.isFinite(observed_at)) return '每 20 秒更新';
  const source =
    status === 'timetable_estimated' ? `時刻擷取 ${timeText(fetched_at)}` : `來源 ${timeText(observed_at)}`;
  return `${source} · ${Math.max(0, Math.round(now() - observed_at))} 秒前`;
}

/** Fills the metro panel for the Airport MRT. Returns a function that renders it again if it is open. */
export function bindMetroPanel({
  stations,
  feed,
  trains,
  onFilter,
  selectStation,
  selectTrain,
  ...controls
}: MetroPanelOptions): () => void {
  const stationList = byId('metro-stations');
  const trainList = byId('metro-trains');
  if (stationList) applyRailIdentity(stationList, 'taoyuan', 'A').innerHTML = stations.map(stationRow).join('');
  onRowPressed(stationList, 'data-metro-station', selectStation);
  onRowPressed(trainList, 'data-metro-train', selectTrain);
  onRowPressed(byId('metro-panel'), 'data-metro-filter', (filter) => {
    for (const button of document.querySelectorAll<HTMLElement>('[data-metro-filter]')) {
      button.classList.toggle('active', button.dataset['metroFilter'] === filter);
    }
    onFilter(filter as TrainFilter);
  });

  return bindMetroPanelControls(controls, () => {
    const shown = [...trains.values()].filter(({ visible }) => visible);
    const none = feed.report.status === 'live_estimated' ? '目前沒有符合篩選的列車進入場景' : '等待有效列車動態';
    setText(byId('metro-status'), feed.statusText());
    setText(byId('metro-updated'), updatedText(feed));
    setText(byId('metro-train-count'), `${shown.length} 列在場景範圍內`);
    if (trainList) morphHTML(trainList, shown.map(trainRow).join('') || `<p class="metro-empty">${none}</p>`);
  });
}
