/*
 * Turns the traffic view into rows for the three tabs of the flight list. A table maps each tab to
 * a function that selects and orders the entries and returns one closure per row, so markup is
 * built when a row is drawn. Aircraft rows share one button template, while schedule rows have
 * their own because they end in a time cell. Each button carries an id in a data attribute, from
 * which the list decides what to select. No state is kept between draws.
 */
import { isNumber } from '../../aircraft/motion/motion-units';
import { AIRPORT_FACTS } from '../../airports/facts';
import { escapeHtml } from '../../core/text';
import { tailBadgeMarkup } from '../../flights/airline-brands';
import { scheduledDateIfNotExpectedThen } from '../../flights/flight-day';
import { flightLabel, routePlaceMarkup } from '../../flights/flight-identity';
import { type SchedulePayload, type ScheduleRow, UNKNOWN_AIRLINE } from '../../flights/schedule-payload';
import { drawnSpeed, type TrafficAircraft } from '../fleet/traffic-aircraft';
import type { ParkedAircraft } from '../stands/boarding-stands';
import type { TrafficView } from '../traffic-view';
import { altitudeText, clockText, NO_VALUE } from './flight-card-texts';
import { directionPrefix, serviceIdOf, statusMarkup } from './row-markup';
import {
  gateDisplay,
  routeClassLabel,
  scheduleCoverageNote,
  scheduleRowsForToday,
  scheduleTimeCell,
} from './schedule-texts';

/**
 * These names also serve as keys of `TAB_CONTENTS` and as values of `data-traffic-tab` on the tab
 * buttons, so all three have to change together.
 */
export type TrafficTab = 'positions' | 'stands' | 'schedule';
/**
 * Content of a tab. Each row is a function that returns its markup, because only few rows of a day's schedule are ever
 * drawn.
 */
type ListContent = {
  /**
   * The order is fixed when the content is created, but a closure reads its aircraft's values when
   * it is called.
   */
  rowRenderers: (() => string)[];
  /** The text that is shown if there are no rows. */
  empty: string;
};

const MOVING_KMH = 5;
/** Data attribute of the rows on the tab of ground traffic and stands, except for those of parked aircraft. */
const GROUND_AIRCRAFT_ATTRIBUTE = 'data-arrived-flight';

/**
 * The Record type makes the compiler demand an entry for each tab. The functions can be named here
 * before their definitions because function declarations are hoisted.
 */
export const TAB_CONTENTS: Record<TrafficTab, (traffic: TrafficView) => ListContent> = {
  positions: positionsContent,
  stands: standsContent,
  schedule: scheduleContent,
};

// ── Building blocks ──

type Row = {
  /** Data attribute for the row's id. Its name tells what is selected when the user taps the row. */
  attribute: string;
  /**
   * Plain text, escaped by `rowMarkup`.
   */
  id: string;
  /**
   * Markup, inserted without escaping.
   */
  badge: string;
  /** Markup. The first line names the flight. */
  lines: readonly string[];
  /**
   * Plain text, like `stateNote`. Both are escaped by `rowMarkup`.
   */
  state: string;
  stateNote?: string;
};

/**
 * `text` is escaped but `markupAfter` is not, so the second argument must already be markup.
 */
const strong = (text: string, markupAfter = '') => `<strong>${escapeHtml(text)}${markupAfter}</strong>`;
const small = (text: string) => `<small>${escapeHtml(text)}</small>`;
const aircraftBadge = (aircraft: TrafficAircraft) => tailBadgeMarkup(aircraft, { operator: true });
/**
 * `||` gives an empty airline name the same fallback as a missing one.
 */
const airlineLine = ({ airline }: { airline?: string }) => small(airline || UNKNOWN_AIRLINE);
const typeText = ({ modelType }: TrafficAircraft) => (modelType === 'Unknown' ? '機型未提供' : modelType);

/**
 * Escapes `id`, `state` and `stateNote`, but inserts `attribute`, `badge` and `lines` as they are.
 * Callers must pass lines that are already escaped. An empty or missing `stateNote` leaves no
 * element behind.
 */
const rowMarkup = ({ attribute, id, badge, lines, state, stateNote }: Row): string =>
  `<button type="button" class="flight-row" ${attribute}="${escapeHtml(id)}">${badge}<span class="flight-row-main">${lines.join('')}</span><span class="flight-state">${escapeHtml(state)}${stateNote ? small(stateNote) : ''}</span></button>`;

/**
 * One collator serves all comparisons, since creating one for each would be slow. `compare` can be
 * taken off the object because its getter returns a bound function.
 */
const { compare } = new Intl.Collator('zh-TW');
const byLabel = (left: TrafficAircraft, right: TrafficAircraft) => compare(flightLabel(left), flightLabel(right));

// ── Positions ──

function positionsContent(traffic: TrafficView): ListContent {
  // `isShown` is passed without its object, so it must not depend on `this`. The filter returns a
  // new array, so sorting leaves the map's order alone.
  const shown = [...traffic.flights.values()].filter(traffic.isShown).sort(byLabel);
  // Splitting after the sort keeps the label order within both groups. With BR5 flying and AE3 and
  // EVA9 on the ground, the list reads AE3, EVA9, BR5. A missing `on_ground` counts as flying.
  const onGround = shown.filter(({ on_ground }) => on_ground);
  const inTheAir = shown.filter(({ on_ground }) => !on_ground);
  return {
    rowRenderers: [...onGround, ...inTheAir].map((aircraft) => () => positionRow(aircraft, traffic)),
    empty: shown.length ? '' : '目前無航機位置資料。',
  };
}

function positionRow(aircraft: TrafficAircraft, traffic: TrafficView): string {
  const { id, flight_code, callsign, registration, observed_at } = aircraft;
  // Once reports have ended, the row gives the time of the last observation in place of altitude
  // and speed, which would otherwise read as current. A row labelled with a callsign for lack of a
  // flight code gets an extra mark, so the callsign is not taken for a flight number.
  const { lost: haveReportsEnded } = traffic.visibilityOf(aircraft);
  return rowMarkup({
    attribute: 'data-flight',
    id,
    badge: aircraftBadge(aircraft),
    lines: [
      strong(flightLabel(aircraft), !flight_code && callsign ? ' <em>呼號</em>' : ''),
      airlineLine(aircraft),
      small(`${registration || '註冊編號未提供'} · ${typeText(aircraft)}`),
    ],
    state: traffic.statusOf(aircraft).phase,
    stateNote: haveReportsEnded
      ? `最後觀測 ${clockText(observed_at)}`
      : `${altitudeOrSource(aircraft, traffic)} · ${speedText(aircraft, traffic)}`,
  });
}

/**
 * Names the simulation in place of an altitude when one determines what is drawn. The first match
 * wins, so an aircraft in simulated taxiing gets that text even if `modelLanding` is still set.
 */
function altitudeOrSource(aircraft: TrafficAircraft, traffic: TrafficView): string {
  const { renderState } = aircraft;
  if (traffic.isTaxiingSimulated(aircraft)) return '模型估算';
  if (renderState?.modelLanding) return '落地模型模擬';
  if (renderState?.inferredArrival) return '到站推定';
  return altitudeText(aircraft);
}

/**
 * During simulated taxiing and inferred arrivals the speed comes from the drawn motion, otherwise
 * from the report. A modelled landing alone keeps the reported value. The result is rounded, so
 * 301.6 becomes `302 km/h`.
 */
function speedText(aircraft: TrafficAircraft, traffic: TrafficView): string {
  const isSimulated = traffic.isTaxiingSimulated(aircraft) || aircraft.renderState?.inferredArrival;
  const speed = isSimulated ? drawnSpeed(aircraft) : aircraft.speed_kmh;
  return isNumber(speed) ? `${Math.round(speed)} km/h` : '速度未提供';
}

// ── Ground and stands ──

/**
 * Why an aircraft is on the list: it was reported on the ground, a simulation moves it, or a simulation has moved it to
 * its stand.
 */
type GroundGroup = 'reported' | 'simulated' | 'arrived';

/** Returns undefined for aircraft that are not on the list. */
function groundGroupOf(aircraft: TrafficAircraft, traffic: TrafficView): GroundGroup | undefined {
  // Returns at most one group per aircraft, so none is listed twice among the three groups. The
  // simulations are tested before `on_ground`, because a simulated aircraft may also be reported
  // on the ground and then belongs under `simulated`.
  const { renderState, arrivalPlan, on_ground } = aircraft;
  const isLandingSimulated = renderState?.modelLanding;
  const isArrivalSimulated = renderState?.inferredArrival;
  if (traffic.isTaxiingSimulated(aircraft) || isLandingSimulated) return 'simulated';
  if (isArrivalSimulated) {
    // An inferred arrival is listed once its plan says it has parked, and while the simulation
    // runs. Until then it is left out, even if `on_ground` is set.
    const isParkedBySimulation = arrivalPlan?.parkedAt && traffic.isManeuverSimulationRunning(aircraft);
    return isParkedBySimulation ? 'arrived' : undefined;
  }
  return on_ground ? 'reported' : undefined;
}

function standsContent(traffic: TrafficView): ListContent {
  const shown = [...traffic.flights.values()].filter(traffic.isShown).sort(byLabel);
  // Filters the sorted list anew for each group, which keeps the label order within the group.
  const shownInGroup = (group: GroundGroup) => shown.filter((aircraft) => groundGroupOf(aircraft, traffic) === group);
  const { standNumbersDifferFromGates } = AIRPORT_FACTS[traffic.data.meta.icao].traffic;
  // Parked aircraft come last and from a different source, `traffic.parking`, not from `flights`.
  // Each of its entries is a pair of key and aircraft, which is spread into the first two
  // parameters.
  const rowRenderers = [
    ...shownInGroup('reported').map((aircraft) => () => reportedAircraftRow(aircraft, traffic)),
    ...shownInGroup('simulated').map((aircraft) => () => simulatedAircraftRow(aircraft, traffic)),
    ...shownInGroup('arrived').map((aircraft) => () => arrivedAircraftRow(aircraft)),
    ...[...traffic.parking.parked].map((entry) => () => parkedAircraftRow(...entry, standNumbersDifferFromGates)),
  ];
  const emptyText = traffic.capabilities.ground ? '目前沒有地面觀測或可用停靠推定' : '目前沒有可用的地面位置觀測';
  // The text depends on the finished rows, so a single parked aircraft is enough to suppress it.
  return { rowRenderers, empty: rowRenderers.length ? '' : `${emptyText}；接收器不一定涵蓋所有停機坪航機。` };
}

/**
 * A missing or empty place is dropped together with its separator: the label reads `AE3`, not `AE3
 * · `.
 */
const groundRow = (aircraft: TrafficAircraft, place: string | undefined, state: string, stateNote: string): string =>
  rowMarkup({
    attribute: GROUND_AIRCRAFT_ATTRIBUTE,
    id: aircraft.id,
    badge: aircraftBadge(aircraft),
    lines: [
      strong([flightLabel(aircraft), place].filter(Boolean).join(' · ')),
      airlineLine(aircraft),
      small(typeText(aircraft)),
    ],
    state,
    stateNote,
  });

function reportedAircraftRow(aircraft: TrafficAircraft, traffic: TrafficView): string {
  const { schedule_gate, observed_at, speed_kmh } = aircraft;
  const { lost: haveReportsEnded } = traffic.visibilityOf(aircraft);
  if (haveReportsEnded) {
    return groundRow(aircraft, schedule_gate, '最後地面位置', `${clockText(observed_at)} 觀測；非即時`);
  }
  // A missing speed counts as 0 and exactly 5 km/h as not moving. The slow case covers standing
  // and creeping aircraft alike, so its text says that parking is not confirmed.
  const isMoving = (speed_kmh ?? 0) > MOVING_KMH;
  return groundRow(aircraft, schedule_gate, '地面已觀測', isMoving ? '滑行或地面移動' : '低速／靜止；停靠未確認');
}

/**
 * Shows no gate, because the second line states that the actual stand is not confirmed.
 */
const simulatedAircraftRow = (aircraft: TrafficAircraft, traffic: TrafficView): string =>
  rowMarkup({
    attribute: GROUND_AIRCRAFT_ATTRIBUTE,
    id: aircraft.id,
    badge: aircraftBadge(aircraft),
    lines: [strong(flightLabel(aircraft)), small('模型估算 · 實際機位未確認')],
    state: traffic.statusOf(aircraft).phase,
  });

function arrivedAircraftRow(aircraft: TrafficAircraft): string {
  // The assertion relies on `groundGroupOf`, which returns `arrived` only if
  // `arrivalPlan.parkedAt` is set. Do not call this for aircraft of other groups.
  const { standEstimated, standRef, gate } = aircraft.arrivalPlan!;
  const place = standEstimated ? `停機位 ${standRef}（推定）` : (gate ?? undefined);
  return groundRow(aircraft, place, '到站停靠推定', '缺少地面位置確認');
}

function parkedAircraftRow(key: string, parked: ParkedAircraft, standNumbersDifferFromGates = false): string {
  const { flight, gate: stand, model, equipmentLabel, groundPlan } = parked;
  // `stand` is the object for the parking position, while `flight.gate` is the gate text of the
  // flight. Where the two numberings differ, showing the gate as a stand would mislead, so the
  // stand's own reference is used, or `NO_VALUE` without one.
  const place = standNumbersDifferFromGates ? `停機位 ${stand.ref ?? NO_VALUE}` : flight.gate;
  return rowMarkup({
    attribute: 'data-parked-key',
    id: key,
    badge: tailBadgeMarkup(flight),
    lines: [
      strong([flight.code, place].filter(Boolean).join(' · ')),
      airlineLine(flight),
      small(equipmentLabel || model || '機型未提供'),
    ],
    state: groundPlan?.phase ?? '停靠推定',
    stateNote: standNumbersDifferFromGates ? '依航線與機型示意' : '依登機門示意',
  });
}

// ── Schedule ──

function scheduleContent({ data, capabilities, getSchedule, now }: TrafficView): ListContent {
  const schedule = getSchedule();
  const note = scheduleCoverageNote(schedule);
  const { standNumbersDifferFromGates } = AIRPORT_FACTS[data.meta.icao].traffic;
  const rows = scheduleRowsForToday(schedule, now()).map(
    (row) => () => scheduleRow(row, schedule, standNumbersDifferFromGates),
  );
  // The coverage note is drawn as the first row and must be markup. `empty` is judged by the
  // flights alone, so the note and the empty text can appear together. Before a schedule has
  // arrived there is no message, and the loading text is shown.
  return {
    rowRenderers: note ? [() => note, ...rows] : rows,
    empty: rows.length ? '' : schedule?.message || `讀取${capabilities.airportName}官方航班資料…`,
  };
}

/**
 * Does not use `rowMarkup`, because the status sits inside the main column and a time cell follows
 * it. The class `flight-row` and the `data-schedule` attribute must stay, since the list's click
 * handler looks for them.
 */
function scheduleRow(
  row: ScheduleRow,
  schedule: SchedulePayload | undefined,
  standNumbersDifferFromGates = false,
): string {
  // The aliases may contain the flight's own code. With code CI100 and aliases CI100 and JL9, just
  // JL9 is shown.
  const codeshareCodes = (row.aliases ?? []).filter((alias) => alias !== row.code);
  const dateIfOtherDay = scheduledDateIfNotExpectedThen(row);
  const details = [
    routeClassLabel(row),
    row.kind === 'departure' ? '出境' : '入境',
    row.terminal || '航廈未提供',
    gateText(row, standNumbersDifferFromGates),
    row.check_in_counter && `報到櫃檯 ${row.check_in_counter}`,
  ];
  // Parts that do not apply are empty or undefined, and `join('')` turns both into nothing.
  const lines = [
    strong(row.code ?? ''),
    routePlaceMarkup(row, { prefix: directionPrefix(row) }),
    airlineLine(row),
    codeshareCodes.length ? small(`聯營航班 ${codeshareCodes.join(' · ')}`) : '',
    dateIfOtherDay && small(`服務日期 ${dateIfOtherDay}`),
    small(details.filter(Boolean).join(' · ')),
  ];
  return `<button type="button" class="flight-row" data-schedule="${escapeHtml(serviceIdOf(row))}">${tailBadgeMarkup(row)}<span class="flight-row-main">${lines.join('')}${statusMarkup(row, schedule)}</span>${scheduleTimeCell(row, schedule)}</button>`;
}

function gateText(row: ScheduleRow, standNumbersDifferFromGates: boolean): string {
  if (standNumbersDifferFromGates) return gateDisplay(row).compact;
  const { boarding_location_type: type, lounge, gate } = row;
  // Such a name already ends with the word for lounge, so it goes out without the prefix. A lounge
  // called `A` would instead become `候機室 A`.
  if (type === 'lounge' && lounge?.endsWith('候機室')) return lounge;
  return `${type === 'lounge' ? '候機室' : '登機門'} ${lounge || gate || NO_VALUE}`;
}
