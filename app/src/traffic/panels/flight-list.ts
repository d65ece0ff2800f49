/*
 * Runs the flight list panel: it remembers the open tab, draws its rows and source link, keeps the
 * status current and passes a clicked row on for selection. Draws go through `renderOpenTab`,
 * which does nothing while the panel is closed or shows the official board. Opening the panel
 * changes its `hidden` attribute, and an observer answers with a draw. The regular refresh redraws
 * the aircraft tabs when the shown aircraft or their phases have changed. Clicks are handled on
 * the container, so newly drawn rows need no listeners.
 */
import { positionSourceLine } from '../../aircraft/motion/track/position-status';
import { AIRPORT_FACTS } from '../../airports/facts';
import { escapeHtml } from '../../core/text';
import { scheduleSourceLink } from '../../flights/schedule-payload';
import { createLongList } from '../../runtime/page/long-list';
import { setText } from '../../runtime/page/page-utilities';
import './flight-list.css';
import { POSITION_SOURCES } from '../../core/sources';
import type { SelectEntity } from '../../scene/contracts/entity';
import { positionsNote, writeTrafficStatus } from '../feed/status';
import type { TrafficView } from '../traffic-view';
import { TAB_CONTENTS, type TrafficTab } from './flight-list-rows';
import type { FlightPanel } from './flight-panel';
import { scheduleStatusLine } from './schedule-texts';

type FlightList = {
  /**
   * Updates the aircraft count, the feed's status and the times. Called once a second and after every request for
   * positions.
   */
  refreshStatusAndList(): void;
  /** Draws the open tab. */
  renderOpenTab(): void;
  /** Draws the tab of ground traffic and stands, if it is open. */
  renderStands(): void;
};

type FlightListOptions = {
  traffic: TrafficView;
  /**
   * Asks for a single method, so that tests can pass a small stub in place of the panel.
   */
  panel: Pick<FlightPanel, 'selectScheduleService'>;
  selectEntity: SelectEntity;
  pollSchedule(): Promise<void>;
};

const byId = (id: string) => document.getElementById(id);

/** Creates the flight list. It has tabs for positions, for ground traffic and stands, and for the schedule. */
export function createFlightList({ traffic, panel, selectEntity, pollSchedule }: FlightListOptions): FlightList {
  const { capabilities, flights, getSchedule } = traffic;
  const listPanel = byId('flight-list');
  const content = byId('flights-content');
  const noteElement = byId('traffic-coverage');
  // Without the content element there is nothing to draw into, and `renderOpenTab` returns at
  // once.
  const drawRows = content && createLongList<() => string>(content, listPanel ?? content);
  let tab: TrafficTab = 'positions';
  // The state of the aircraft that last made the regular refresh draw. It starts as the signature
  // of an empty sky, so a refresh without aircraft draws nothing.
  let drawnAircraftSignature = '';

  /**
   * Draws the open tab. Does nothing while the list is closed or shows the official board. Opening the list draws it.
   */
  function renderOpenTab(): void {
    // This guard must stay ahead of `showSource`, which would otherwise change the source link
    // while the official board is active.
    if (!drawRows || listPanel?.matches('[hidden], .flight-board-active')) return;
    showSource();
    setText(byId('schedule-status'), scheduleStatusLine(getSchedule(), capabilities.airportName));
    const { rowRenderers, empty } = TAB_CONTENTS[tab](traffic);
    // `empty` is plain text and is escaped here. An empty string stays empty, so no paragraph is
    // made.
    const note = empty && `<p class="live-empty">${escapeHtml(empty)}</p>`;
    drawRows({ subject: tab, rows: rowRenderers, markup: (renderRow) => renderRow(), note });
  }

  // ── Status ──

  function visibleAircraftSignature(): string {
    // Joins the id and phase of each shown aircraft. Speed and altitude are not included, so a
    // change in those alone does not cause a redraw.
    let text = '';
    for (const aircraft of flights.values()) {
      if (traffic.isShown(aircraft)) text += `${aircraft.id}${traffic.statusOf(aircraft).phase}|`;
    }
    return text;
  }

  function refreshStatusAndList(): void {
    const isWrittenByObservationLayer = capabilities.receivedDisplay;
    if (isWrittenByObservationLayer) return;
    writeTrafficStatus(traffic);
    // The tab of ground traffic has a fixed note, written by `openTab`, which this must not
    // overwrite.
    if (tab !== 'stands') setText(noteElement, positionsNote(traffic));
    const dependsOnAircraft = tab !== 'schedule';
    // The status above is updated even while the list is closed, but the rows are not. Returning
    // before the signature is stored is harmless, because opening the list draws it anyway.
    if (listPanel?.hidden || !dependsOnAircraft) return;
    const newSignature = visibleAircraftSignature();
    if (newSignature === drawnAircraftSignature) return;
    drawnAircraftSignature = newSignature;
    renderOpenTab();
  }

  // ── Source ──

  function showSource(): void {
    const link = byId('traffic-source') as HTMLAnchorElement | null;
    if (!link) return;
    const { text, url } = sourceOf(tab, traffic);
    setText(link, text);
    // Compares the attribute as written, because the `href` property returns a resolved address
    // that may differ. Skipping equal values keeps repeated draws from changing the document.
    if (url && link.getAttribute('href') !== url) link.href = url;
    if (link.hidden !== !url) link.hidden = !url;
  }

  // ── Tabs and rows ──

  function openTab(next: TrafficTab): void {
    // Must be set first, since the calls below read `tab` to choose their texts and rows.
    tab = next;
    for (const button of document.querySelectorAll<HTMLElement>('[data-traffic-tab]')) {
      button.classList.toggle('active', button.dataset['trafficTab'] === tab);
    }
    if (noteElement) noteElement.hidden = tab === 'schedule';
    const status = byId('schedule-status');
    if (status) status.hidden = tab !== 'schedule';
    const hasFixedNote = tab === 'stands';
    if (hasFixedNote) setText(noteElement, standsNote(traffic));
    else refreshStatusAndList(); // writes the note, too
    // Needed even after `refreshStatusAndList`, which skips the draw if the aircraft are
    // unchanged, although the tab is a different one.
    renderOpenTab();
    // Not awaited: the rows at hand are already drawn when the request starts.
    if (tab === 'schedule') void pollSchedule();
  }

  for (const name of Object.keys(TAB_CONTENTS) as TrafficTab[]) {
    // At Taichung, which has no schedule feed, the official flight board handles this tab.
    if (name === 'schedule' && !capabilities.schedule) continue;
    document.querySelector(`[data-traffic-tab="${name}"]`)?.addEventListener('click', () => openTab(name));
  }

  content?.addEventListener('click', ({ target }) => {
    // The target may be an element inside the button. Clicks outside a row, such as on the empty
    // text, are ignored.
    const row = (target as Element).closest<HTMLElement>('.flight-row');
    if (!row) return;
    if (listPanel) listPanel.hidden = true;
    const { flight, arrivedFlight, parkedKey, schedule } = row.dataset;
    // `data-flight` and `data-arrived-flight` both hold the id of an aircraft and lead to the same
    // selection.
    const id = flight ?? arrivedFlight;
    if (id !== undefined) selectEntity('flight', id);
    else if (parkedKey !== undefined) selectEntity('parked', parkedKey);
    else if (schedule !== undefined) panel.selectScheduleService(schedule);
  });
  // Closing the list also fires this, but the guard in `renderOpenTab` then returns. Changes of
  // class are not observed.
  if (listPanel) new MutationObserver(renderOpenTab).observe(listPanel, { attributeFilter: ['hidden'] });

  return {
    refreshStatusAndList,
    renderOpenTab,
    // Parked aircraft are not part of the signature, so the regular refresh does not notice when
    // they change and this call is needed.
    renderStands() {
      if (tab === 'stands') renderOpenTab();
    },
  };
}

/**
 * The first capability that applies decides the text, so an airport with parked aircraft gets the
 * first note even if it also simulates taxiing or landing.
 */
function standsNote({ capabilities, hasTaxiSimulation }: TrafficView): string {
  const { ground: drawsParkedAircraft, landingSimulation, observedOnly } = capabilities;
  if (drawsParkedAircraft) {
    return 'ADS-B 地面觀測與登機／到站停靠推定分別標示。地面航機可能仍在滑行；推定位置未經接收器確認。';
  }
  if (hasTaxiSimulation) return 'ADS-B 觀測與地面模型估算分列，實際機位未確認。';
  if (landingSimulation) return '地面觀測與落地模型模擬分列；模型路徑不是實際位置，未推定實際停靠。';
  if (observedOnly) return 'ADS-B 真實地面觀測；沒有座標就不顯示，不推定停靠。';
  return 'ADS-B 地面位置觀測；地面動畫尚未接入，未推定停機位。';
}

type SourceLink = { text: string; url: string };

/** Returns the name and address of the source from which a tab's rows come. */
function sourceOf(tab: TrafficTab, traffic: TrafficView): SourceLink {
  // Each schedule link needs the matching capability. Otherwise the tab names the source of the
  // positions.
  const { capabilities } = traffic;
  if (tab === 'schedule' && capabilities.schedule) return linkToScheduleSource('班表', traffic);
  if (tab === 'stands' && capabilities.ground) return linkToScheduleSource('停靠推定依據', traffic);
  return linkToPositionSource(traffic);
}

function linkToScheduleSource(use: string, { capabilities, getSchedule }: TrafficView): SourceLink {
  const { label, url } = scheduleSourceLink(getSchedule(), { label: `${capabilities.airportName}官方班表` });
  return { text: `${use}：${label} ↗`, url };
}

function linkToPositionSource({ capabilities, data, getSnapshot }: TrafficView): SourceLink {
  const snapshot = getSnapshot();
  const { linksToPositionSource } = AIRPORT_FACTS[data.meta.icao].traffic;
  // The snapshot's own address is used if the airport's facts allow it or the airport shows
  // observations alone. Otherwise, or if that address is missing or empty, the link leads to the
  // aggregator. The text describes the snapshot in either case.
  const canLinkToSource = linksToPositionSource || capabilities.observedOnly;
  const sourceUrl = canLinkToSource ? snapshot?.source_url : undefined;
  return { text: positionSourceLine(snapshot), url: sourceUrl || POSITION_SOURCES.aggregator.url };
}
