/*
 * Writes the Kaohsiung rows, switches and texts into the metro panel that the page already
 * contains, and connects presses on them to the callbacks in the options. The station rows, exit
 * rows and line checkboxes are built once, when the panel is bound. The clock, the train count and
 * the train list are built again on each render, from the current state of the objects passed in.
 * Station rows come first in the list and keep the order of `data.stations`, and later steps rely
 * on this to find a row by its index.
 */
import { TRANSPORT_PAGES } from '../../core/sources';
import { taipeiClockFormat } from '../../core/taipei-time';
import { ctaIcon, setText } from '../../runtime/page/page-utilities';
import { applyRailIdentity } from '../kit/cards/identity';
import { onRowPressed, stationRowMarkup } from '../kit/cards/live-card';
import {
  bindMetroPanelControls,
  type MetroPanelControls,
  onSwitchChange,
  renderTrainList,
  switchRowMarkup,
  trainRowMarkup,
} from '../kit/cards/metro-panel';
import type { MetroEntrance } from '../kit/network-data';
import { trainTitle } from './cards';
import type { Demonstration } from './demonstration';
import type { KaohsiungMetroNetwork } from './network';
import {
  INTERCHANGE,
  KAOHSIUNG_LINES,
  type KaohsiungLine,
  type KaohsiungMetroData,
  type KaohsiungStation,
  kaohsiungLineNames,
  linesOf,
} from './rail-data';
import type { KaohsiungTimetableTrains, KaohsiungTrain } from './timetable-trains';

type KaohsiungPanelOptions = MetroPanelControls & {
  data: KaohsiungMetroData;
  network: KaohsiungMetroNetwork;
  trains: ReadonlyMap<string, KaohsiungTrain>;
  timetableTrains: KaohsiungTimetableTrains | null;
  demonstration: Demonstration;
  /**
   * Seconds, not milliseconds: the render callback multiplies the value by 1000 before it formats
   * it.
   */
  now(): number;
  selectStation(id: string): void;
  selectEntrance(id: string): void;
  selectTrain(id: string): void;
  onTimetableSwitch(on: boolean): void;
  onDemonstrationSwitch(on: boolean): void;
};

/**
 * The key is the station's id and the note names the other line, so the R10 row reads "紅線／橘線轉乘"
 * and the O5 row "橘線／紅線轉乘".
 */
const TRANSFER_NOTES = { [INTERCHANGE.id]: '／橘線轉乘', [INTERCHANGE.orangeCode]: '／紅線轉乘' };

const byId = (id: string) => document.getElementById(id);
const findInPanel = (selector: string) => document.querySelector<HTMLElement>(`#metro-panel ${selector}`);

function stationRow(station: KaohsiungStation): string {
  const { id, name } = station;
  const note = kaohsiungLineNames[linesOf(station)[0]] + (TRANSFER_NOTES[id] ?? '');
  return stationRowMarkup({ attribute: 'data-khh-station', id, code: id, name, note, icon: ctaIcon('external') });
}

/**
 * The default covers an entrance without a destination, whose row would otherwise receive
 * undefined as its name.
 */
const exitRow = ({ id, destination = '' }: MetroEntrance) =>
  stationRowMarkup({ attribute: 'data-khh-exit', id, code: `出口 ${id}`, name: destination, note: '' });

function adaptPanelToKaohsiung(includesLightRail: boolean): void {
  for (const name of ['title', 'aria-label'])
    byId('metro-button')?.setAttribute(name, includesLightRail ? '高雄捷運與輕軌' : '高雄捷運');
  byId('metro-panel')?.setAttribute('aria-label', '高雄捷運車站與到站來源');
  findInPanel('.metro-filters')?.toggleAttribute('hidden', true);
  findInPanel('.metro-model-link')?.setAttribute('href', TRANSPORT_PAGES.kaohsiungMetroArrivals);
  setText(findInPanel('.metro-model-link'), '高捷官方到站查詢 ↗');
  setText(findInPanel('.metro-footnote'), '選取車站查看下一班車；標示「推估」的時間依官方時刻表計算。');
}

function addLineSwitches(list: HTMLElement, { data, network }: KaohsiungPanelOptions): void {
  const group = Object.assign(document.createElement('div'), { className: 'metro-options' });
  group.setAttribute('role', 'group');
  group.setAttribute('aria-label', '高雄軌道路線');
  group.innerHTML = KAOHSIUNG_LINES.map(
    (line) => `<label><input type="checkbox" data-khh-line="${line}" checked />${kaohsiungLineNames[line]}</label>`,
  ).join('');
  // Change events bubble, so one listener on the group serves all the checkboxes. The line is read
  // from the checkbox that changed.
  group.addEventListener('change', ({ target }) => {
    const { dataset, checked } = target as HTMLInputElement;
    network.setLineVisible(dataset['khhLine'] as KaohsiungLine, checked);
    // Station i belongs to child i of the list, and the exit rows that follow are left alone. A
    // row stays while one of its station's lines is visible: with only red switched off, R10
    // disappears but O5 remains.
    data.stations.forEach((station, i) => {
      list.children[i].toggleAttribute('hidden', !linesOf(station).some(network.lineVisible));
    });
  });
  list.before(group);
}

/**
 * The fold has to be inserted before the list is moved into it. In the opposite order, the fold
 * would have to be placed inside itself, which the DOM rejects.
 */
function collapseStationList(list: HTMLElement, stationCount: number): void {
  const fold = Object.assign(document.createElement('details'), {
    id: 'khh-station-list',
    className: 'metro-station-fold',
  });
  fold.innerHTML = `<summary>車站與出口 · ${stationCount} 站</summary>`;
  list.before(fold);
  fold.append(list);
}

/**
 * Timetable trains take precedence even when their count is 0, because the object is tested and
 * not the number. Otherwise the unfinished models are counted: three models, one of them finished,
 * give 2.
 */
function trainCountText({ timetableTrains, demonstration }: KaohsiungPanelOptions): string {
  if (timetableTrains) return `${timetableTrains.count} 個時刻推估 · 非實際列車數`;
  if (!demonstration.isOn) return '尚無列車定位';
  return `${demonstration.trains.filter(({ state }) => !state?.finished).length} 個展示模型 · 非實際列車數`;
}

function trainListMarkup({ trains, timetableTrains, demonstration, network }: KaohsiungPanelOptions): string {
  const rowMarkup = (train: KaohsiungTrain, note: string, disabled = false) =>
    trainRowMarkup({ attribute: 'data-khh-train', id: train.id, title: trainTitle(train), note, disabled });
  // The map also holds the demonstration's trains, so they are filtered out by `kind`. Hidden
  // trains give an empty string and therefore no row.
  const estimated = [...trains.values()].map((train) =>
    train.kind === 'timetable' && train.visible
      ? rowMarkup(train, `${train.state.phase} · 下一站 ${train.state.next}`)
      : '',
  );
  // A finished model keeps its row but can't be pressed. The same holds for all models while the
  // network is hidden.
  const models = demonstration.trains.map((train) =>
    rowMarkup(train, `模型展示 · ${train.state?.phase}`, train.state?.finished || !network.visible),
  );
  return [
    timetableTrains ? switchRowMarkup('khh-timetable-enabled', '顯示時刻表推估列車', timetableTrains.enabled) : '',
    ...estimated,
    switchRowMarkup('khh-metro-demo', '模型展示', demonstration.isOn),
    ...(demonstration.isOn ? models : []),
  ].join('');
}

/** Fills the metro panel for Kaohsiung. Returns a function that renders it again if it is open. */
export function bindKaohsiungPanel(options: KaohsiungPanelOptions): () => void {
  const { data, timetableTrains } = options;
  const stationList = byId('metro-stations');
  const trainList = byId('metro-trains');
  adaptPanelToKaohsiung(data.regional !== undefined);
  if (stationList) {
    stationList.innerHTML = [...data.stations.map(stationRow), ...(data.entrances ?? []).map(exitRow)].join('');
    for (const [i, station] of data.stations.entries())
      applyRailIdentity(stationList.children[i] as HTMLElement, 'kaohsiung', linesOf(station)[0]);
    // The checkboxes go in before the list is folded. Both steps insert directly before the list,
    // so this order leaves the checkboxes above the fold, where they can be used while it is
    // closed.
    if (data.regional) addLineSwitches(stationList, options);
    if (timetableTrains) {
      collapseStationList(stationList, data.stations.length);
      setText(findInPanel('.metro-list-heading strong'), '時刻表推估列車');
    }
  }
  onRowPressed(stationList, 'data-khh-station', options.selectStation);
  onRowPressed(stationList, 'data-khh-exit', options.selectEntrance);
  onRowPressed(trainList, 'data-khh-train', options.selectTrain);
  // These keys must match the ids that `trainListMarkup` gives its switches.
  onSwitchChange(trainList, {
    'khh-timetable-enabled': options.onTimetableSwitch,
    'khh-metro-demo': options.onDemonstrationSwitch,
  });

  return bindMetroPanelControls(options, () => {
    setText(byId('metro-status'), '高雄捷運與輕軌');
    setText(byId('metro-updated'), taipeiClockFormat.format(options.now() * 1000));
    setText(byId('metro-train-count'), trainCountText(options));
    renderTrainList(trainList, trainListMarkup(options));
  });
}
