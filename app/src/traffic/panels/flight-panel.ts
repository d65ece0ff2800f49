import { AIRPORT_FACTS } from '../../airports/facts';
import { flightLabel } from '../../flights/flight-identity';
import type { ScheduleRow } from '../../flights/schedule-payload';
import { parkedDepartureRows } from '../../ground/services/turnaround';
import { setText } from '../../runtime/page/page-utilities';
import type { SceneEntity, SelectEntity } from '../../scene/contracts/entity';
import { freshBoardingNotices } from '../boarding/notices';
import { isClockOnlySchedule } from '../feed/scene-schedule';
import { followPosition } from '../tour/follow-candidates';
import type { TrafficView } from '../traffic-view';
import { flightCardMarkup, writeFlightCard } from './flight-card';
import { journeyButtonMarkup, serviceIdOf } from './row-markup';
import { scheduleCardMarkup } from './schedule-card';
import { feedStatusLine } from './schedule-texts';

export type FlightPanel = {
  /** Returns a visible aircraft by its id, or a flight of the schedule by the id "SCHEDULE-…". */
  findEntity(id: string): SceneEntity | undefined;
  /** Selects the aircraft of a flight in the schedule. If no aircraft is drawn, selects the flight itself. */
  selectScheduleService(serviceId: string): void;
  /** Selects what belongs to a boarding notice: an aircraft, a flight in the schedule, or a gate. */
  selectBoarding(departureKey: string, row?: ScheduleRow): void;
};

type FlightPanelOptions = {
  traffic: TrafficView;
  selectEntity: SelectEntity;
  onGate(gate: string): void;
};

const CAMERA_M = 500;
const CARD = { className: 'flight-detail' };

/** Lets the user select flights: aircraft in the scene, and flights that are only in the schedule. */
export function createFlightPanel({ traffic, selectEntity, onGate }: FlightPanelOptions): FlightPanel {
  const { flights, parking, data, now, getSchedule, isShown } = traffic;

  function findFlight(id: string): SceneEntity | undefined {
    const foundAircraft = flights.get(id);
    if (!foundAircraft || !isShown(foundAircraft)) return undefined;
    // After the aircraft was removed, its name is still needed for a message.
    const currentAircraft = () => flights.get(id) ?? foundAircraft;
    const markup = flightCardMarkup(id, traffic.capabilities.ground);
    return {
      kind: 'flight',
      id,
      viewDistanceM: CAMERA_M,
      followName: () => flightLabel(currentAircraft()),
      position: () => followPosition(traffic, id),
      isGone: () => !flights.has(id),
      aircraft: () => flights.get(id)?.object ?? null,
      card: () =>
        flights.has(id)
          ? { ...CARD, markup, refresh: (card) => writeFlightCard(card, currentAircraft(), traffic) }
          : null,
      onSelectionChange: (isSelected) => currentAircraft().label.classList.toggle('selected', isSelected),
    };
  }

  // ── Flights in the schedule ──

  const entityIdOf = (serviceId: string) => `SCHEDULE-${serviceId}`;
  const scheduleRowOf = (id: string): ScheduleRow | undefined =>
    getSchedule()?.services?.find((row) => entityIdOf(serviceIdOf(row)) === id);

  /**
   * Returns a flight that is only in the schedule. Its card is updated with the schedule, where gate and time may
   * change. If the schedule no longer contains the flight, the last card stays.
   */
  function findScheduledFlight(id: string): SceneEntity | undefined {
    const first = scheduleRowOf(id);
    if (!first) return undefined;
    let markup = '';
    return {
      kind: 'flight',
      id,
      viewDistanceM: CAMERA_M,
      followName: () => first.code ?? '航班',
      position: () => null,
      isGone: () => false,
      card() {
        const schedule = getSchedule();
        const row = scheduleRowOf(id);
        if (row) markup = scheduleCardMarkup(row, schedule, data.meta.icao) + journeyButtonMarkup(row, schedule);
        return {
          ...CARD,
          markup,
          refresh(card) {
            if (!isClockOnlySchedule(schedule)) return;
            const statusElement = card.querySelector('#schedule-detail-status');
            setText(statusElement, row ? feedStatusLine(row, schedule) : '這筆航班已更新，請從班表重新選取。');
          },
        };
      },
    };
  }

  function selectScheduleService(serviceId: string): void {
    const scheduledFlightId = entityIdOf(serviceId);
    const isInSchedule = scheduleRowOf(scheduledFlightId) !== undefined;
    if (!isInSchedule) return;
    const isRowOfFlight = (row: ScheduleRow | undefined) => row !== undefined && serviceIdOf(row) === serviceId;
    const reportedAircraft = [...flights.values()].filter(
      (aircraft) =>
        (isRowOfFlight(aircraft.matchedService) || aircraft.matchedRows?.some(isRowOfFlight)) && isShown(aircraft),
    );
    const [parkedKey] = [...parking.parked].find(([, { flight }]) => isRowOfFlight(flight)) ?? [];
    if (reportedAircraft.length === 1) selectEntity('flight', reportedAircraft[0].id);
    else if (parkedKey !== undefined) selectEntity('parked', parkedKey);
    else selectEntity('flight', scheduledFlightId);
  }

  // ── Boarding ──

  function selectBoarding(departureKey: string, row?: ScheduleRow): void {
    const { flightId: reportedAircraftId, gate } = parking.states.get(departureKey) ?? {};
    if (reportedAircraftId) selectEntity('flight', reportedAircraftId);
    else if (parking.parked.has(departureKey)) selectEntity('parked', departureKey);
    else selectGateOrScheduledFlight(departureKey, gate, row);
  }

  /** Selects the gate of a departure for which no aircraft is drawn, or its flight in the schedule. */
  function selectGateOrScheduledFlight(
    departureKey: string,
    gate: string | undefined,
    row: ScheduleRow | undefined,
  ): void {
    const notice = findNotice(departureKey);
    // If the gate does not identify the stand, the card of the boarding flight says more about where the aircraft is.
    const gateIdentifiesStand = !AIRPORT_FACTS[data.meta.icao].traffic.standNumbersDifferFromGates;
    const prefersGate = gateIdentifiesStand || notice === undefined;
    if (gate && prefersGate) {
      onGate(gate);
      return;
    }
    const flight = notice ?? findParkedDeparture(departureKey) ?? row;
    if (flight) selectScheduleService(serviceIdOf(flight));
  }

  const findNotice = (departureKey: string) =>
    freshBoardingNotices(getSchedule(), now()).boards.find((notice) => notice.key === departureKey);
  const findParkedDeparture = (departureKey: string) =>
    parkedDepartureRows(getSchedule(), now()).find((departure) => departure.key === departureKey);

  return { findEntity: (id) => findFlight(id) ?? findScheduledFlight(id), selectScheduleService, selectBoarding };
}
