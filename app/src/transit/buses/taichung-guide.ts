/*
 * Runs the bus panel of Taichung airport, from its toolbar button to the requests for its content.
 * The guide is loaded when the panel is first opened, and live arrivals are then requested
 * separately and put into a placeholder of the finished markup. `state` prevents repeated loading,
 * and `bay` remembers the chosen bay even while there is no content to show it in. A press on a
 * stop and a call of `open` both choose the bay, but only the press reports the stop through
 * `onFocus`.
 */
import type { GeoPoint } from '../../core/geo-frame';
import { iconButton } from '../../runtime/page/markup';
import { togglePanel } from '../../runtime/page/panel-registry';
import { addStyleSheet } from '../../runtime/page/style-sheet';
import { appFetch } from '../../runtime/requests/app-fetch';
import { onRowPressed } from '../kit/cards/live-card';
import { busArrivalsMarkup } from './arrivals';
import { readBusNetwork } from './network';
import { guideMarkup, ROADSIDE_BAY } from './taichung-guide-markup';
import { addBusButton } from './tool-button';

/** The part of the guide's file that gives the positions of the stops. `guideMarkup` reads the rest. */
export type TransportGuideData = {
  stops: {
    id: string;
    name: string;
    note: string;
    coordinate: GeoPoint;
    services?: { route: string; destination: string }[];
  }[];
  stop_source: { url: string };
};
export type TransportGuide = { panel: HTMLElement; button: HTMLElement; open(stopId: string): void };

type TransportGuideOptions = {
  tools: HTMLElement | null;
  /** The parsed guide file. If missing, the file is requested when the panel is first opened. */
  data?: unknown;
  onFocus(id: string): void;
  fetcher?: typeof fetch;
};

const TITLE = '公車搭乘資訊';
const GUIDE_FILE = '/static/airports/RCMQ/transport-guide.json?v=2.11.86';
const STYLE_SHEET = '/static/airports/RCMQ/transport-guide.css?v=2.11.149';

/**
 * Stops other than the roadside one open at the first platform.
 */
const bayOfStop = (stopId: string) => (stopId.endsWith('ROAD') ? ROADSIDE_BAY : 0);

/**
 * Fills the panel that other airports use for their metro. Taichung has none, so the panel shows which bus stops at
 * which bay.
 */
export function bindTransportGuide({
  tools,
  data,
  onFocus,
  fetcher = appFetch,
}: TransportGuideOptions): TransportGuide {
  const button = addBusButton(tools, TITLE, 'metro-panel');
  // The page must already contain this panel, or binding fails in the next line.
  const panel = document.getElementById('metro-panel')!;
  panel.setAttribute('aria-label', TITLE);
  panel.classList.add('taichung-transport');
  panel.innerHTML = `<header class="panel-heading"><h2>${TITLE}</h2>${iconButton('close-metro', '關閉公車資訊', 'close')}</header>
    <div class="transport-content" aria-live="polite"></div>`;
  const content = panel.querySelector('.transport-content')!;
  addStyleSheet(document, STYLE_SHEET);
  // "empty" also stands for a failed attempt, so that opening the panel again retries.
  let state: 'empty' | 'loading' | 'shown' = 'empty';
  let bay = 0;

  // Before the guide is shown there are no tabs or pages to change. The choice is still stored,
  // and `loadGuide` applies it afterwards.
  function selectBay(chosen: number): void {
    bay = chosen;
    for (const tab of content.querySelectorAll<HTMLElement>('[data-guide-bay]')) {
      const isSelected = tab.dataset['guideBay'] === String(bay);
      tab.classList.toggle('active', isSelected);
      tab.setAttribute('aria-pressed', String(isSelected));
    }
    for (const page of content.querySelectorAll<HTMLElement>('[data-guide-platform]')) {
      page.hidden = page.dataset['guidePlatform'] !== String(bay);
    }
  }

  async function fetchJson(url: string, cache: RequestCache): Promise<unknown> {
    const response = await fetcher(url, { cache });
    // `fetch` doesn't reject on an HTTP error status, so this turns one into a failure for the
    // caller's `catch`.
    if (!response.ok) throw new Error(`${url} answered ${response.status}`);
    return response.json();
  }

  async function showArrivals(): Promise<void> {
    const markup = busArrivalsMarkup(readBusNetwork(await fetchJson('/api/bus?airport=RCMQ', 'no-store')));
    const section = content.querySelector('[data-bus-realtime]');
    if (section) section.innerHTML = markup;
  }

  async function loadGuide(): Promise<void> {
    // Calls during or after a successful load do nothing, so quick repeated opening sends one
    // request.
    if (state !== 'empty') return;
    state = 'loading';
    content.textContent = '讀取乘車資訊…';
    try {
      content.innerHTML = guideMarkup(data ?? (await fetchJson(GUIDE_FILE, 'no-cache')));
      state = 'shown';
      // New markup starts at bay 0, so a bay chosen while loading has to be applied again.
      selectBay(bay);
      // Not awaited, and with its own `catch`: if the arrivals fail, the guide stays on screen
      // instead of giving way to the error message.
      showArrivals().catch((cause) => console.warn('No arrivals for the guide', cause));
    } catch (cause) {
      console.warn('No bus guide', cause);
      content.textContent = '乘車資訊暫時無法讀取，請稍後再試。';
      state = 'empty';
    }
  }

  button.addEventListener('click', () => {
    const isOpen = togglePanel('metro-panel');
    if (isOpen) void loadGuide();
  });
  panel.querySelector('#close-metro')!.addEventListener('click', () => panel.toggleAttribute('hidden', true));
  // The rows don't exist yet, so presses are handled on their container, which stays when its
  // content is replaced.
  onRowPressed(content, 'data-guide-bay', (chosen) => selectBay(Number(chosen)));
  onRowPressed(content, 'data-guide-stop', (id) => {
    selectBay(bayOfStop(id));
    onFocus(id);
  });

  function open(stopId: string): void {
    // Toggling an open panel would close it, hence the check.
    if (panel.hidden) togglePanel('metro-panel');
    selectBay(bayOfStop(stopId));
    loadGuide();
  }
  return { panel, button, open };
}
