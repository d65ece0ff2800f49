/*
 * Fills the people mover's panel with rows for stops and trains, and passes presses on to the
 * callbacks it is given. The returned function rewrites the status, the preview button and the
 * train rows from the latest estimates. Elements are looked up by id, and the lookups tolerate a
 * page that lacks them.
 */
import { setText } from '../../runtime/page/page-utilities';
import { togglePanel } from '../../runtime/page/panel-registry';
import { onRowPressed, stationRowMarkup } from '../kit/cards/live-card';
import { lineName } from './cards';
import type { ApmEstimate } from './movement';
import { type ApmRoute, type ApmStop, apmRoutes } from './routes';

type ApmPanelOptions = {
  onOpen(): void;
  onOverview(): void;
  onPreview(): void;
  setVisible(on: boolean): void;
  selectStation(id: string): void;
  selectTrain(id: string): void;
};
type ApmPanelRow = { route: ApmRoute; title: string; estimate: ApmEstimate };

const STATUS = {
  preview: '日間運行預覽 · 60 秒後返回當地時段',
  'on-demand': '00:00–05:00 月台呼叫服務 · 列車泊靠示意',
  estimated: '05:00–24:00 · 位置依 4 分鐘班距推估',
} satisfies Record<ApmEstimate['mode'], string>;

const byId = (id: string) => document.getElementById(id);

/**
 * The code shown is the id without its prefix, so "APM-A" becomes "A".
 */
const stopRow = ({ id, name, where }: ApmStop) =>
  stationRowMarkup({ attribute: 'data-apm-station', id, code: id.replace('APM-', ''), name, note: where });

/**
 * The ids ending in "-title" and "-state" are how the returned function finds these texts again,
 * so both places must change together.
 */
const trainRow = (route: ApmRoute) =>
  `<button type="button" class="metro-train-row" data-apm-train="${route.id}"><span class="metro-kind commuter">${lineName(route)}</span>
  <span><span id="${route.id}-title">${route.name}</span><small id="${route.id}-state">位置推估</small></span></button>`;

/** Connects the controls of the people mover's panel. Returns a function that updates its texts. */
export function bindApmPanel({
  onOpen,
  onOverview,
  onPreview,
  setVisible,
  selectStation,
  selectTrain,
}: ApmPanelOptions) {
  const layerSwitch = byId('apm-visible') as HTMLInputElement | null;
  byId('apm-button')?.addEventListener('click', () => {
    // The callback runs only when the press opened the panel, not when it closed it.
    const isOpen = togglePanel('apm-panel');
    if (isOpen) onOpen();
  });
  byId('close-apm')?.addEventListener('click', () => byId('apm-panel')?.toggleAttribute('hidden', true));
  byId('apm-overview')?.addEventListener('click', onOverview);
  byId('apm-preview')?.addEventListener('click', onPreview);
  layerSwitch?.addEventListener('change', () => setVisible(layerSwitch.checked));

  byId('apm-stations')?.insertAdjacentHTML('beforeend', apmRoutes.flatMap(({ stops }) => stops.map(stopRow)).join(''));
  byId('apm-trains')?.insertAdjacentHTML('beforeend', apmRoutes.map(trainRow).join(''));
  onRowPressed(byId('apm-stations'), 'data-apm-station', selectStation);
  onRowPressed(byId('apm-trains'), 'data-apm-train', (id) => {
    // Clicks the switch, so that the layer panel stores the choice, too.
    if (layerSwitch?.checked === false) layerSwitch.click();
    // Comes after the switch: its click runs the change listener at once, and a train cannot be
    // found while the layer is hidden.
    selectTrain(id);
  });

  return (rows: readonly ApmPanelRow[]): void => {
    // The first row speaks for all, because the mode depends on the time and the preview but not
    // on a route's offset. The list must not be empty.
    const { mode } = rows[0].estimate;
    const preview = byId('apm-preview');
    setText(byId('apm-status'), STATUS[mode]);
    setText(preview, mode === 'preview' ? '結束日間預覽' : '預覽日間運行 · 60 秒');
    preview?.setAttribute('aria-pressed', String(mode === 'preview'));
    for (const { route, title, estimate } of rows) {
      setText(byId(`${route.id}-title`), title);
      setText(byId(`${route.id}-state`), estimate.state);
    }
  };
}
