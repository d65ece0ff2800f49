import type { AirportCode } from '../../../app/src/core/capabilities';
import { AIRCRAFT_DATABASE, POSITION_SOURCES } from '../../../app/src/core/sources';
import type { Flight } from '../flight';
import { airfieldOf } from '../movement/airfield';
import { overflightsAt } from '../movement/overflights';
import {
  idleTransponderOf,
  type PositionReport,
  reportsBefore,
  type Transponder,
  transponderOf,
} from '../movement/reports';
import { AIRLINES } from '../places';
import { distanceBetween, latitudeOf, longitudeOf } from '../region';
import { MINUTE } from '../taipei';
import { flightsAround } from '../world';
import { boardEntries, rowAt } from './board';
import { DEMONSTRATION } from './labels';
import { createTaichungRow } from './schedules';

const REPORT_HISTORY_S = 120; // a response contains the positions of the last two minutes
const CURRENT_S = 45; // if the last report of an aircraft is older than this, the response lists it as last seen
const LOST_S = 170; // after this time without reports, an aircraft is left out
const SCENE_RANGE_M = 45_000;
const SCENE_CEILING_M = 6500;
const GROUND_RANGE_M = 6000; // aircraft on the ground are only received up to this distance, so not at other airports
// If an aircraft still transmits this long after parking, its positions no longer belong to the flight.
const CREW_LEAVES_S = 40 * MINUTE;
const GROUND_Y = 5.2; // height of an aircraft's reference point on the ground, in scene coordinates

const SOURCES = [
  { source: DEMONSTRATION.positions, status: 'live', collection_mode: 'demonstration' },
  { source: DEMONSTRATION.positionsBackup, status: 'live', collection_mode: 'demonstration' },
];

type ReceivedAircraft = { transponder: Transponder; reports: PositionReport[] };

/**
 * Returns all aircraft that are received, with their latest reports. Some of the reports are wrong on purpose. The
 * response for the map leaves them out, but the pages of the airports have to detect them.
 */
function receivedAircraftAt(now: number): ReceivedAircraft[] {
  const received: ReceivedAircraft[] = [];
  const add = (transponder: Transponder) => {
    if (now < transponder.from || now > transponder.to + LOST_S) return;
    const recent = reportsBefore(transponder, now, REPORT_HISTORY_S);
    const reports = recent.length ? recent : reportsBefore(transponder, now, LOST_S);
    if (reports.length) received.push({ transponder, reports });
  };
  for (const flight of flightsAround(now)) {
    if (flight.cancelled) continue;
    const isIdle = flight.idleSpan && now < flight.idleSpan.to + LOST_S;
    add(isIdle ? idleTransponderOf(flight)! : transponderOf(flight));
  }
  for (const transponder of overflightsAt(now)) add(transponder);
  return received;
}

const rounded = (value: number, digits: number): number => Number(value.toFixed(digits));
const toLatLon = ({ point: [east, north] }: PositionReport) => ({
  latitude: rounded(latitudeOf(north), 5),
  longitude: rounded(longitudeOf(east), 5),
});

/** Returns the response to GET /api/island-flights: all aircraft around Taiwan, for the map. */
export function createIslandResponse(now: number) {
  const aircraft = receivedAircraftAt(now).flatMap(({ transponder, reports: received }) => {
    const airborneReports = received.filter(({ isWrong, onGround }) => !isWrong && !onGround);
    const [latest] = airborneReports;
    if (!latest || latest !== received.find(({ isWrong }) => !isWrong) || now - latest.at > CURRENT_S) return [];
    const heading = (report: PositionReport) => report.track ?? report.heading;
    const { flight } = transponder;
    return [
      {
        id: transponder.address,
        callsign: transponder.callsign,
        ...toLatLon(latest),
        // the last heading that was reported in the air
        heading: airborneReports.map(heading).find((course) => course !== undefined),
        altitude_m: Math.round(latest.height),
        speed_kmh: latest.speedKmh === undefined ? null : Math.round(latest.speedKmh),
        observed_at: latest.at,
        source: latest.source,
        model: transponder.type,
        ...(flight && { flight_code: flight.service.code }),
        samples: airborneReports.reverse().map((report) => ({
          ...toLatLon(report),
          heading: heading(report),
          observed_at: report.at,
          source: report.source,
        })),
      },
    ];
  });
  return {
    server_time: Math.floor(now),
    snapshot_at: Math.floor(now),
    status: 'live',
    source_note: DEMONSTRATION.note,
    sources: SOURCES,
    aircraft,
  };
}

/** Returns the response to GET /api/flights for an airport. Taichung has a response of its own. */
export function createSceneResponse(icao: AirportCode, now: number) {
  const near = aircraftNearAirport(icao, now);
  const current = near.filter(({ reports }) => now - reports[0].at <= CURRENT_S);
  const lost = near.filter(({ reports }) => now - reports[0].at > CURRENT_S);
  return {
    server_time: new Date(Math.floor(now) * 1000).toISOString(),
    airport: icao,
    snapshot_at: Math.floor(now),
    status: current.length ? 'live' : 'empty',
    fallback_active: false,
    sources: SOURCES,
    note: DEMONSTRATION.note,
    aircraft: current.map((received) => describeAircraft(icao, received, now)),
    last_seen: lost.map((received) => ({ ...describeAircraft(icao, received, now), position_kind: 'last_observed' })),
  };
}

function aircraftNearAirport(icao: AirportCode, now: number): ReceivedAircraft[] {
  const { origin } = airfieldOf(icao);
  return receivedAircraftAt(now).filter(({ reports }) => {
    const { point, onGround, height } = reports.find(({ isWrong }) => !isWrong) ?? reports[0];
    return distanceBetween(point, origin) < (onGround ? GROUND_RANGE_M : SCENE_RANGE_M) && height < SCENE_CEILING_M;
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
    track: report.track ?? null,
    speed_kmh: report.speedKmh === undefined ? null : rounded(report.speedKmh, 1),
    vertical_rate: report.verticalRate ?? null,
    ...(report.roll !== undefined && { roll: report.roll }),
    source: report.source,
  };
}

/** Whether all earlier positions are the same as the current one, and therefore need not be sent. */
const hasNotMoved = ({ point: [east, north] }: PositionReport, earlier: readonly PositionReport[]): boolean =>
  earlier.every(({ point }) => point[0] === east && point[1] === north);

function describeAircraft(icao: AirportCode, { transponder, reports }: ReceivedAircraft, now: number) {
  const [latest, ...earlier] = reports;
  return {
    ...describeIdentity(transponder, now),
    position: scenePosition(icao, latest),
    ...describeMotion(latest),
    altitude_m: rounded(latest.height, 1),
    samples: hasNotMoved(latest, earlier)
      ? []
      : earlier.reverse().map((report) => ({ position: scenePosition(icao, report), ...describeMotion(report) })),
    schedule_candidates: scheduleRowsOf(icao, transponder, now),
  };
}

/**
 * Returns the flight to which an aircraft's positions belong. After the landing, this is still the completed flight for
 * some time.
 */
function currentFlightOf({ flight, isIdle }: Transponder, now: number): Flight | undefined {
  if (isIdle || !flight) return undefined;
  const crewLeavesAt = flight.end + CREW_LEAVES_S;
  return now < crewLeavesAt ? flight : undefined;
}

function describeIdentity(transponder: Transponder, now: number) {
  const { address, registration, type, flight } = transponder;
  const currentFlight = currentFlightOf(transponder, now);
  return {
    id: address,
    callsign: transponder.callsign,
    ...(registration && { registration }),
    model: type,
    source_model: type,
    model_source: AIRCRAFT_DATABASE.source,
    ...(flight && {
      flight_code: currentFlight?.service.code ?? '',
      airline: AIRLINES.get(flight.service.airline)!.name,
      operator_iata: flight.service.airline,
    }),
  };
}

function scheduleRowsOf(icao: AirportCode, transponder: Transponder, now: number) {
  const flight = currentFlightOf(transponder, now);
  if (!flight) return [];
  return boardEntries(icao, flight.service, flight).map((entry) => rowAt(entry, now));
}

const TAICHUNG = { south: 24.05, north: 24.5, west: 120.35, east: 120.85, rows: 64 };

/** Returns the response to GET /api/flights for Taichung. Its page shows only aircraft that are received. */
export function createTaichungResponse(now: number, hasNoReports = false) {
  const { elevation } = airfieldOf('RCMQ');
  const rows = (hasNoReports ? [] : aircraftNearAirport('RCMQ', now))
    .filter(({ reports: [latest] }) => {
      const { latitude, longitude } = toLatLon(latest);
      return (
        now - latest.at < CURRENT_S &&
        latitude > TAICHUNG.south &&
        latitude < TAICHUNG.north &&
        longitude > TAICHUNG.west &&
        longitude < TAICHUNG.east
      );
    })
    .slice(0, TAICHUNG.rows)
    .map(({ transponder, reports: [latest, ...earlier] }) => {
      const position = scenePosition('RCMQ', latest);
      const [match] = scheduleRowsOf('RCMQ', transponder, now);
      return {
        ...describeIdentity(transponder, now),
        ...toLatLon(latest),
        horizontal_position: [position[0], position[2]],
        candidate_position: position,
        ...describeMotion(latest),
        source: POSITION_SOURCES.aggregator.name,
        height_illustration: true,
        height_verified: false,
        reported_altitude_reference: '氣壓高度 AMSL',
        reported_altitude_m: rounded(latest.height, 1),
        nominal_origin_m: elevation,
        unplaced_reason: null,
        samples: earlier.reverse().map((report) => ({
          position: scenePosition('RCMQ', report),
          ...describeMotion(report),
          source: POSITION_SOURCES.aggregator.name,
        })),
        ...(match && {
          identity_status: 'official_board_match',
          board_match: {
            ...createTaichungRow(match),
            operator_iata: match.operator_iata,
            airline_display: match.airline,
          },
        }),
      };
    });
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
