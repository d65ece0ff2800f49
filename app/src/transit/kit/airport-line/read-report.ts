import { asRecord, type Fields, text } from '../../../core/readers';
import { itemsOf, rowsOf, textOf, timeOf } from '../feed-fields';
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
    status: textOf(status),
    message: textOf(message),
    trains: rowsOf(trains).flatMap(readTrain),
    arrivals: convertPerStation(arrivals, (rows) => rowsOf(rows).map(readArrival)),
    station_names: convertPerStation(station_names, textOf),
    observed_at: timeOf(observed_at),
    fetched_at: timeOf(fetched_at),
    server_time: timeOf(server_time),
    source: textOf(source),
  };
}

function readTrain(row: Fields): MetroTrainReport[] {
  const { id, direction, vehicle_type } = row;
  if (!textOf(id) || (direction !== 'S' && direction !== 'N') || !text(vehicle_type)) return [];
  if (vehicle_type !== 'commuter' && vehicle_type !== 'express') throw new Error('Unknown train model');
  const [from, to] = itemsOf(row['segment']);
  const train: MetroTrainReport = {
    id: textOf(id),
    vehicle_type,
    service_type: readServiceType(row['service_type']),
    direction,
    sequence: textOf(row['sequence']),
    trip_id: textOf(row['trip_id'] ?? row['trip']),
    vehicle_no: textOf(row['vehicle_no']),
    destination_name: textOf(row['destination_name']),
    observed_at: timeOf(row['observed_at']),
    segment: [textOf(from), textOf(to)],
    timeline: rowsOf(row['timeline']).map(({ station, arrival, departure }) => ({
      station: textOf(station),
      arrival: timeOf(arrival),
      departure: timeOf(departure),
    })),
    origin: textOf(row['origin']),
    origin_departure: timeOf(row['origin_departure']),
    position_basis: textOf(row['position_basis']),
    valid_until: timeOf(row['valid_until']),
    timetable_fetched_at: timeOf(row['timetable_fetched_at']),
  };
  return [train];
}

const readArrival = (row: Fields): AirportLineArrival => ({
  direction: textOf(row['direction']),
  arrival: timeOf(row['arrival']),
  departure: timeOf(row['departure']),
  service_type: readServiceType(row['service_type']),
  destination: textOf(row['destination']),
  platform: textOf(row['platform']),
  time_basis: textOf(row['time_basis']),
  trip_id: textOf(row['trip_id']),
  vehicle_no: textOf(row['vehicle_no']),
});
