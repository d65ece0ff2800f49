import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import { parkedDepartureRows } from '../../ground/services/turnaround';
import { morphHTML } from '../../runtime/page/morph-html';
import { setText } from '../../runtime/page/page-utilities';
import { showDetail } from '../../runtime/page/panel-registry';
import { fillDetail } from '../../scene/selection/detail-card';
import { freshBoardingNotices } from '../boarding/notices';
import { isClockOnlySchedule } from '../feed/scene-schedule';
import type { TrafficAircraft } from '../fleet/traffic-aircraft';
import { followPosition } from '../tour/follow-candidates';
import type { TrafficView } from '../traffic-view';
import { flightCardMarkup, writeFlightCard } from './flight-card';
import { journeyButton, serviceIdOf } from './row-markup';
import { scheduleCardMarkup } from './schedule-card';
import { feedStatusLine } from './schedule-texts';

export type FlightSelectOptions = { focus?: boolean; showDetails?: boolean };

export type FlightPanel = {
  select(id: string, options?: FlightSelectOptions): void;
  selectScheduleService(serviceId: string): void;
  /** What a boarding notice or a boarding stand points to. */
  selectBoarding(key: string, row?: ScheduleRow): void;
  /** The aircraft, the schedule service and the parked aircraft. */
  clearSelection(): void;
  /** The aircraft and the schedule service only: the parked aircraft is about to be selected. */
  clearFlight(): void;
  readonly selectedAircraft: string | null;
  /** Brings an open card up to date; once a second and with every new schedule. */
  refresh(): void;
};

type FlightPanelOptions = {
  traffic: TrafficView;
  onSelect(id: string, options?: { trackable?: boolean }): void;
  onClose(): void;
  onFollow(id: string): void;
  onGate(gate: string): void;
  moveCamera(point: readonly [number, number, number], distance?: number): void;
};

const CAMERA_M = 500;

/** The card of the selected flight: an aircraft, or a service that only the schedule knows. */
export function createFlightPanel({
  traffic,
  onSelect,
  onClose,
  onFollow,
  onGate,
  moveCamera,
}: FlightPanelOptions): FlightPanel {
  const { flights, parking, capabilities, data, now, getSchedule, isShown } = traffic;
  const card = document.getElementById('detail');
  let selectedAircraft: string | null = null;
  let selectedService: string | null = null;
  let writtenService = '';

  function clearFlight(): void {
    selectedAircraft = null;
    selectedService = null;
  }

  function clearSelection(): void {
    clearFlight();
    parking.clearSelection();
  }

  function openCard(markup: string, buttons: Readonly<Record<string, () => void>> = {}): void {
    showDetail();
    fillDetail(markup, { 'close-detail': onClose, ...buttons });
    card?.classList.add('flight-detail');
  }

  // ── Aircraft ──

  const focus = ({ object }: TrafficAircraft) => moveCamera(object.position.toArray(), CAMERA_M);

  function select(id: string, { focus: moves = true, showDetails = true }: FlightSelectOptions = {}): void {
    const aircraft = flights.get(id);
    if (!aircraft || !isShown(aircraft)) return;
    clearSelection();
    onSelect(id, { trackable: followPosition(traffic, id) !== null });
    selectedAircraft = id;
    if (!showDetails) return;
    openCard(flightCardMarkup(id, capabilities.ground), {
      'follow-flight': () => onFollow(id),
      'focus-flight': () => focus(aircraft),
    });
    refresh();
    if (moves) focus(aircraft);
  }

  // ── Services of the schedule ──

  const serviceOf = (id: string | null, schedule: SchedulePayload | undefined): ScheduleRow | undefined =>
    schedule?.services?.find((row) => serviceIdOf(row) === id);

  function selectScheduleService(serviceId: string): void {
    const row = serviceOf(serviceId, getSchedule());
    if (!row) return;
    const isThis = (other: ScheduleRow | undefined) => other !== undefined && serviceIdOf(other) === serviceId;
    const flying = [...flights.values()].filter(
      (aircraft) => (isThis(aircraft.matchedService) || aircraft.matchedRows?.some(isThis)) && isShown(aircraft),
    );
    if (flying.length === 1) {
      select(flying[0].id);
      return;
    }
    for (const [key, { flight }] of parking.parked) {
      if (!isThis(flight)) continue;
      parking.select(key);
      return;
    }
    showService(row);
  }

  function showService(row: ScheduleRow): void {
    clearSelection();
    const id = serviceIdOf(row);
    onSelect(`SCHEDULE-${id}`);
    selectedService = id;
    writtenService = scheduleCardMarkup(row, getSchedule(), data.meta.icao);
    openCard(writtenService + journeyButton(row, getSchedule()));
    refresh();
  }

  /** A new schedule may have another gate or time; a service that it no longer holds keeps its last card. */
  function refreshService(id: string): void {
    const schedule = getSchedule();
    const row = serviceOf(id, schedule);
    const markup = row && scheduleCardMarkup(row, schedule, data.meta.icao);
    if (card && markup && markup !== writtenService) {
      writtenService = markup;
      morphHTML(card, markup + journeyButton(row, schedule));
    }
    if (!isClockOnlySchedule(schedule)) return;
    const status = card?.querySelector('#schedule-detail-status');
    setText(status, row ? feedStatusLine(row, schedule) : '這筆航班已更新，請從班表重新選取。');
  }

  // ── Boarding ──

  function selectBoarding(key: string, row?: ScheduleRow): void {
    const state = parking.states.get(key);
    const { boards } = freshBoardingNotices(getSchedule(), now());
    const notice = boards.find((board) => board.key === key);
    const isParked = parking.parked.has(key);
    const standsNowhere = data.meta.icao === 'RCSS' && !state?.flightId && !isParked;
    if (notice && (!capabilities.ground || standsNowhere)) selectScheduleService(serviceIdOf(notice));
    else if (state?.flightId) select(state.flightId);
    else if (isParked) parking.select(key);
    else if (state?.gate) onGate(state.gate);
    else {
      const found = notice ?? parkedDepartureRows(getSchedule(), now()).find((entry) => entry.key === key) ?? row;
      if (found) selectScheduleService(serviceIdOf(found));
    }
  }

  function refresh(): void {
    if (selectedService !== null) refreshService(selectedService);
    const aircraft = selectedAircraft === null ? undefined : flights.get(selectedAircraft);
    if (aircraft && card?.querySelector('#selected-phase')) writeFlightCard(card, aircraft, traffic);
  }

  return {
    select,
    selectScheduleService,
    selectBoarding,
    clearSelection,
    clearFlight,
    get selectedAircraft() {
      return selectedAircraft;
    },
    refresh,
  };
}
