import { AIRPORT_FACTS } from '../../airports/facts';
import type { AirportCode } from '../../core/capabilities';
import { escapeHtml } from '../../core/text';
import { iconButton, panelHeading } from '../../runtime/page/markup';
import { morphHTML } from '../../runtime/page/morph-html';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { togglePanel } from '../../runtime/page/panel-registry';
import { onRowPressed, stationRowMarkup } from '../kit/cards/live-card';
import { busArrivalsMarkup } from './arrivals';
import type { BusNetwork } from './network';
import type { BusStopFeature } from './stops';
import { addBusButton } from './tool-button';

type BusPanelOptions = {
  airport: AirportCode;
  tools: HTMLElement | null;
  network: BusNetwork;
  stops: readonly BusStopFeature[];
  onSelect?(stopId: string): void;
  onRefresh?(): Promise<void>;
};

function stopRow({ id, ref, name, stop }: BusStopFeature): string {
  const note = [stop.floor, stop.location].filter(Boolean).join(' · ');
  return stationRowMarkup({ attribute: 'data-bus-stop', id, code: ref, name, note, icon: ctaIcon('external') });
}

/** Creates the panel with the stops and arrivals, and its button in the toolbar. */
export function bindBusPanel({
  airport,
  tools,
  network,
  stops,
  onSelect = () => {},
  onRefresh,
}: BusPanelOptions): { button: HTMLElement; panel: HTMLElement } | undefined {
  if (AIRPORT_FACTS[airport].hasBusGuide) return undefined;
  const button = addBusButton(tools, '公車資訊', 'bus-panel');
  const panel = document.createElement('section');
  Object.assign(panel, { id: 'bus-panel', className: 'tool-panel metro-panel glass', hidden: true });
  panel.setAttribute('aria-label', '機場公車資訊');
  panel.innerHTML = `${panelHeading('公車資訊', 'close-bus', iconButton('bus-refresh', '更新公車資訊', 'refresh'))}
    <p class="metro-footnote">選擇乘車處可查看路線並定位候車區。</p>
    <div class="metro-stations row-list">${stops.map(stopRow).join('') || '<p class="metro-empty">目前沒有可用的候車站點資料。</p>'}</div>
    <h3 class="metro-direction">公路客運到站資訊</h3>
    <div data-bus-realtime aria-live="polite">${busArrivalsMarkup(network)}</div>
    <p class="metro-footnote">交通部 TDX 公路客運資料；到站估計會隨來源回報更新。地圖動畫位置為估算，非連續 GPS 追蹤。${escapeHtml(network.notice)}</p>`;
  document.getElementById('metro-panel')?.after(panel);

  const renderArrivals = () => morphHTML(panel.querySelector('[data-bus-realtime]')!, busArrivalsMarkup(network));
  button.addEventListener('click', () => {
    const isOpen = togglePanel('bus-panel');
    if (isOpen) renderArrivals();
  });
  panel.querySelector('#close-bus')!.addEventListener('click', () => {
    panel.hidden = true;
    button.focus();
  });
  onRowPressed(panel, 'data-bus-stop', onSelect);

  const refresh = panel.querySelector<HTMLButtonElement>('#bus-refresh')!;
  refresh.addEventListener('click', async () => {
    refresh.disabled = true;
    refresh.setAttribute('aria-busy', 'true');
    try {
      await onRefresh?.();
      renderArrivals();
    } catch (cause) {
      console.warn('The buses cannot be refreshed', cause);
    } finally {
      refresh.disabled = false;
      refresh.removeAttribute('aria-busy');
    }
  });
  return { button, panel };
}
