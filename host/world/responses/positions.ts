import type { AirportCode } from '../../../app/src/core/capabilities';
import { AIRCRAFT_DATABASE, POSITION_SOURCES } from '../../../app/src/core/sources';
import type { Flight } from '../flight';
import { airfieldOf } from '../movement/airfield';
import { overflightsAt } from '../movement/overflights';
import {
  type PositionReport,
  reportsBefore,
  type Transponder,
  transponderOf,
  transponderWithPreviousCallsign,
} from '../movement/reports';
import { AIRLINES } from '../places';
import { distanceBetween, latitudeOf, longitudeOf } from '../region';
import { MINUTE } from '../taipei';
import { flightsOfDaysAround } from '../world';
import { createBoardRow, findBoardEntries } from './board';
import { DEMONSTRATION } from './labels';
import { createTaichungRow } from './schedules';

const REPORT_HISTORY_S = 120; // a response contains the positions of the last two minutes
const CURRENT_S = 45; // if the last report of an aircraft is older than this, the response lists it as last seen
const KEPT_AFTER_LAST_REPORT_S = 170; // after this time without reports, an aircraft is left out
/**
 * An airport's page gets the aircraft within these distances of the airport. Those on the ground must be closer,
 * because otherwise they are at another airport.
 */
const RANGE_M = { air: 45_000, ground: 6000 };
const MAX_HEIGHT_M = 6500;
// If an aircraft still transmits this long after parking, its positions no longer belong to the flight.
const FLIGHT_ENDS_AFTER_PARKING_S = 40 * MINUTE;
const GROUND_Y = 5.2; // y coordinate in the scene of an aircraft that stands on the ground

const SOURCES = [
  { source: DEMONSTRATION.positions, status: 'live', collection_mode: 'demonstration' },
  { source: DEMONSTRATION.positionsBackup, status: 'live', collection_mode: 'demonstration' },
];

/** An aircraft with its latest reports, the newest first. There is at least one. */
type ReceivedAircraft = { transponder: Transponder; reports: PositionReport[] };

/**
 * Returns all aircraft whose signals are received. Some of their reports are wrong on purpose: the airport pages have
 * to detect these. The response for the map omits them.
 */
function receivedAircraftAt(now: number): ReceivedAircraft[] {
  const received: ReceivedAircraft[] = [];
  for (const transponder of [...flightTranspondersAt(now), ...overflightsAt(now)]) {
    const mayHaveReports =
      now >= transponder.transmitsFrom && now <= transponder.transmitsUntil + KEPT_AFTER_LAST_REPORT_S;
    if (!mayHaveReports) continue;
    const recentReports = reportsBefore(transponder, now, REPORT_HISTORY_S);
    const reports = recentReports.length ? recentReports : reportsBefore(transponder, now, KEPT_AFTER_LAST_REPORT_S);
    if (reports.length) received.push({ transponder, reports });
  }
  return received;
}

/**
 * Returns the transponder of each flight's aircraft. Before the departure, the aircraft may still send the call sign of
 * its previous flight.
 */
function flightTranspondersAt(now: number): Transponder[] {
  const flights = flightsOfDaysAround(now).filter(({ cancelled }) => !cancelled);
  return flights.map((flight) => {
    const { previousCallsignSpan } = flight;
    const stillHasPreviousCallsign = previousCallsignSpan && now < previousCallsignSpan.to + KEPT_AFTER_LAST_REPORT_S;
    return stillHasPreviousCallsign ? transponderWithPreviousCallsign(flight)! : transponderOf(flight);
  });
}

const rounded = (value: number, digits: number): number => Number(value.toFixed(digits));
const toLatLon = ({ point: [east, north] }: PositionReport) => ({
  latitude: rounded(latitudeOf(north), 5),
  longitude: rounded(longitudeOf(east), 5),
});

/** Returns the response to GET /api/island-flights: all aircraft in the air around Taiwan, for the map. */
export function createFlightMapResponse(now: number) {
  const aircraft = receivedAircraftAt(now)
    .map(({ transponder, reports }) => ({ transponder, reports: reports.filter(({ isWrong }) => !isWrong) }))
    .filter(({ reports: [latest] }) => latest && !latest.onGround && now - latest.at <= CURRENT_S)
    .map(describeAircraftOnMap);
  return {
    server_time: Math.floor(now),
    snapshot_at: Math.floor(now),
    status: 'live',
    source_note: DEMONSTRATION.note,
    sources: SOURCES,
    aircraft,
  };
}

function describeAircraftOnMap({ transponder, reports }: ReceivedAircraft) {
  const { flight } = transponder;
  const airborneReports = reports.filter(({ onGround }) => !onGround);
  const [latest] = airborneReports;
  const directionOf = ({ course, heading }: PositionReport) => course ?? heading;
  const latestWithDirection = airborneReports.find((report) => directionOf(report) !== undefined);
  return {
    id: transponder.address,
    callsign: transponder.callsign,
    ...toLatLon(latest),
    heading: latestWithDirection && directionOf(latestWithDirection),
    altitude_m: Math.round(latest.height),
    speed_kmh: latest.speedKmh === undefined ? null : Math.round(latest.speedKmh),
    observed_at: latest.at,
    source: latest.source,
    model: transponder.type,
    ...(flight && { flight_code: flight.service.code }),
    samples: airborneReports.toReversed().map((report) => ({
      ...toLatLon(report),
      heading: directionOf(report),
      observed_at: report.at,
      source: report.source,
    })),
  };
}

/** Returns the response to GET /api/flights for an airport. Taichung has a response of its own. */
export function createSceneResponse(icao: AirportCode, now: number) {
  const aircraft = aircraftNearAirport(icao, now);
  const isCurrent = ({ reports: [latest] }: ReceivedAircraft) => now - latest.at <= CURRENT_S;
  const current = aircraft.filter(isCurrent);
  const lost = aircraft.filter((received) => !isCurrent(received));
  return {
    server_time: new Date(Math.floor(now) * 1000).toISOString(),
    airport: icao,
    snapshot_at: Math.floor(now),
    status: current.length ? 'live' : 'empty',
    fallback_active: false,
    sources: SOURCES,
    note: DEMONSTRATION.note,
    aircraft: current.map((received) => describeAircraftInScene(icao, received, now)),
    last_seen: lost.map((received) => ({
      ...describeAircraftInScene(icao, received, now),
      position_kind: 'last_observed',
    })),
  };
}

function aircraftNearAirport(icao: AirportCode, now: number): ReceivedAircraft[] {
  const { origin } = airfieldOf(icao);
  return receivedAircraftAt(now).filter(({ reports }) => {
    const latestCorrectReport = reports.find(({ isWrong }) => !isWrong);
    const { point, onGround, height } = latestCorrectReport ?? reports[0];
    const rangeM = onGround ? RANGE_M.ground : RANGE_M.air;
    return distanceBetween(point, origin) < rangeM && height < MAX_HEIGHT_M;
  });
}

function scenePosition(icao: AirportCode, report: PositionReport): [number, number, number] {
  const { toScene, elevation } = airfieldOf(icao);
  const [x, z] = toScene(report.point);
  const y = report.onGround ? GROUND_Y : GROUND_Y + Math.max(0, report.height - elevation);
  return [rounded(x, 2), rounded(y, 2), rounded(z, 2)];
}

function describeMotion(report: PositionReport) {
  return {
    observed_at: report.at,
    on_ground: report.onGround,
    heading: report.heading ?? null,
    track: report.course ?? null,
    speed_kmh: report.speedKmh === undefined ? null : rounded(report.speedKmh, 1),
    vertical_rate: report.verticalRate ?? null,
    ...(report.roll !== undefined && { roll: report.roll }),
    source: report.source,
  };
}

function describeAircraftInScene(icao: AirportCode, { transponder, reports }: ReceivedAircraft, now: number) {
  const [latest, ...earlier] = reports;
  const [latestEast, latestNorth] = latest.point;
  const hasMoved = earlier.some(({ point: [east, north] }) => east !== latestEast || north !== latestNorth);
  return {
    ...describeIdentity(transponder, now),
    position: scenePosition(icao, latest),
    ...describeMotion(latest),
    altitude_m: rounded(latest.height, 1),
    samples: hasMoved
      ? earlier.toReversed().map((report) => ({ position: scenePosition(icao, report), ...describeMotion(report) }))
      : [],
    schedule_candidates: scheduleRowsOf(icao, transponder, now),
  };
}

/**
 * Returns the flight to which an aircraft's positions belong. After the landing, this is still the completed flight for
 * some time.
 */
function currentFlightOf({ flight, hasPreviousCallsign }: Transponder, now: number): Flight | undefined {
  if (hasPreviousCallsign || !flight) return undefined;
  const flightEndsAt = flight.end + FLIGHT_ENDS_AFTER_PARKING_S;
  return now < flightEndsAt ? flight : undefined;
}

function describeIdentity(transponder: Transponder, now: number) {
  const { address, registration, type, flight } = transponder;
  const operator = flight && AIRLINES.get(flight.service.airline)!;
  return {
    id: address,
    callsign: transponder.callsign,
    ...(registration && { registration }),
    model: type,
    source_model: type,
    model_source: AIRCRAFT_DATABASE.source,
    ...(operator && {
      flight_code: currentFlightOf(transponder, now)?.service.code ?? '',
      airline: operator.name,
      operator_iata: operator.iata,
    }),
  };
}

function scheduleRowsOf(icao: AirportCode, transponder: Transponder, now: number) {
  const flight = currentFlightOf(transponder, now);
  if (!flight) return [];
  return findBoardEntries(icao, flight.service, flight).map((entry) => createBoardRow(entry, now));
}

const TAICHUNG_AREA = { south: 24.05, north: 24.5, west: 120.35, east: 120.85 };
const MAX_TAICHUNG_ROWS = 64;

/**
 * Returns the response to GET /api/flights for Taichung. Its page accepts only a format of its own. `leavesOutAircraft`
 * is used to test how the page works without received aircraft.
 */
export function createTaichungResponse(now: number, leavesOutAircraft = false) {
  const aircraft = leavesOutAircraft ? [] : aircraftNearAirport('RCMQ', now);
  const rows = aircraft
    .filter(({ reports: [latest] }) => now - latest.at < CURRENT_S && isInTaichungArea(latest))
    .slice(0, MAX_TAICHUNG_ROWS)
    .map((received) => describeTaichungAircraft(received, now));
  return {
    server_time: Math.floor(now),
    snapshot_at: Math.floor(now),
    airport: 'RCMQ',
    observed_only: true,
    height_illustration: true,
    status: rows.length ? 'live' : 'empty',
    sample_kind: 'shared-observation',
    // the page accepts only this name, so `note` has to say that the data is simulated
    source: { name: POSITION_SOURCES.aggregator.name, note: DEMONSTRATION.note },
    sources: SOURCES,
    rows,
  };
}

function isInTaichungArea(report: PositionReport): boolean {
  const { latitude, longitude } = toLatLon(report);
  const { south, north, west, east } = TAICHUNG_AREA;
  return latitude > south && latitude < north && longitude > west && longitude < east;
}

function describeTaichungAircraft({ transponder, reports }: ReceivedAircraft, now: number) {
  const [latest, ...earlier] = reports;
  const position = scenePosition('RCMQ', latest);
  const [x, , z] = position;
  const [boardRow] = scheduleRowsOf('RCMQ', transponder, now);
  return {
    ...describeIdentity(transponder, now),
    ...toLatLon(latest),
    horizontal_position: [x, z],
    candidate_position: position,
    ...describeMotion(latest),
    source: POSITION_SOURCES.aggregator.name,
    height_illustration: true,
    height_verified: false,
    reported_altitude_reference: '氣壓高度 AMSL',
    reported_altitude_m: rounded(latest.height, 1),
    nominal_origin_m: airfieldOf('RCMQ').elevation,
    unplaced_reason: null,
    samples: earlier.toReversed().map((report) => ({
      position: scenePosition('RCMQ', report),
      ...describeMotion(report),
      source: POSITION_SOURCES.aggregator.name,
    })),
    ...(boardRow && {
      identity_status: 'official_board_match',
      board_match: {
        ...createTaichungRow(boardRow),
        operator_iata: boardRow.operator_iata,
        airline_display: boardRow.airline,
      },
    }),
  };
}
