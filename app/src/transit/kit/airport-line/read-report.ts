import { asRecord, type Fields, text } from '../../../core/readers';
import { itemsOrEmpty, rowsOrEmpty, textOrEmpty, timeOrNaN } from '../feed-fields';
import type { AirportLineArrival, AirportMrtType, MetroReport, MetroTrainReport } from './report';

const readServiceType = (value: unknown): AirportMrtType => (value === 'express' ? 'express' : 'commuter');

/** Reads a response of /api/metro. Skips trains without id, direction or vehicle type; throws if a type is unknown. */
export function readMetroReport(payload: unknown): MetroReport {
  const { status, message, trains, arrivals, station_names, observed_at, fetched_at, server_time, source } =
    asRecord(payload);
  if (!Array.isArray(trains)) throw new Error('The report has no list of trains');
  const convertPerStation = <Value>(table: unknown, read: (value: unknown) => Value) =>
    Object.fromEntries(Object.entries(asRecord(table)).map(([station, value]) => [station, read(value)]));
  return {
    status: textOrEmpty(status),
    message: textOrEmpty(message),
    trains: rowsOrEmpty(trains).flatMap(readTrain),
    arrivals: convertPerStation(arrivals, (rows) => rowsOrEmpty(rows).map(readArrival)),
    station_names: convertPerStation(station_names, textOrEmpty),
    observed_at: timeOrNaN(observed_at),
    fetched_at: timeOrNaN(fetched_at),
    server_time: timeOrNaN(server_time),
    source: textOrEmpty(source),
  };
}

function readTrain(row: Fields): MetroTrainReport[] {
  const { id, direction, vehicle_type } = row;
  if (!textOrEmpty(id) || (direction !== 'S' && direction !== 'N') || !text(vehicle_type)) return [];
  if (vehicle_type !== 'commuter' && vehicle_type !== 'express') throw new Error('Unknown train model');
  const [from, to] = itemsOrEmpty(row['segment']);
  const train: MetroTrainReport = {
    id: textOrEmpty(id),
    vehicle_type,
    service_type: readServiceType(row['service_type']),
    direction,
    sequence: textOrEmpty(row['sequence']),
    trip_id: textOrEmpty(row['trip_id'] ?? row['trip']),
    vehicle_no: textOrEmpty(row['vehicle_no']),
    destination_name: textOrEmpty(row['destination_name']),
    observed_at: timeOrNaN(row['observed_at']),
    segment: [textOrEmpty(from), textOrEmpty(to)],
    timeline: rowsOrEmpty(row['timeline']).map(({ station, arrival, departure }) => ({
      station: textOrEmpty(station),
      arrival: timeOrNaN(arrival),
      departure: timeOrNaN(departure),
    })),
    origin: textOrEmpty(row['origin']),
    origin_departure: timeOrNaN(row['origin_departure']),
    position_basis: textOrEmpty(row['position_basis']),
    valid_until: timeOrNaN(row['valid_until']),
    timetable_fetched_at: timeOrNaN(row['timetable_fetched_at']),
  };
  return [train];
}

const readArrival = (row: Fields): AirportLineArrival => ({
  direction: textOrEmpty(row['direction']),
  arrival: timeOrNaN(row['arrival']),
  departure: timeOrNaN(row['departure']),
  service_type: readServiceType(row['service_type']),
  destination: textOrEmpty(row['destination']),
  platform: textOrEmpty(row['platform']),
  time_basis: textOrEmpty(row['time_basis']),
  trip_id: textOrEmpty(row['trip_id']),
  vehicle_no: textOrEmpty(row['vehicle_no']),
});
