import { memoize } from '../../../data/lib/once';
import type { DayKind } from '../../../data/rail/calendar';
import type { RailSystem } from '../../../data/rail/network';
import { dayKindOf, serviceDaysBetween, tripsOfKind } from '../../../data/rail/timetable/timetable';
import type { Trip } from '../../../data/rail/timetable/trip';
import { midnightOf } from '../../world/taipei';
import type { BusTrip } from './bus-trips';

type RideMode = 'bus' | 'metro' | 'light_rail' | 'rail' | 'hsr';

/** A stop of a train or bus. Times are in seconds after midnight. */
export type Call = { station: string; arrival: number; departure: number };

/** A single train or bus on one day, with all stops that it serves. */
export type Vehicle = { calls: readonly Call[] } & ({ train: Trip; bus?: never } | { bus: BusTrip; train?: never });

/**
 * Trains or buses that serve the same stops, ordered by time. `family` names the line and the kind of train, such as
 * express. Services of one family can differ in their stops, for example if some trains end earlier.
 */
export type Service = { family: string; mode: RideMode; vehicles: Vehicle[] };

/** For each stop: the services that call there, and the index `at` of the stop in their calls. */
type ServicesByStop = ReadonlyMap<string, { service: Service; at: number }[]>;

export type ServiceDay = { midnight: number; servicesByStop: ServicesByStop };

const RAIL_MODES: Partial<Record<RailSystem, RideMode>> = { KLRT: 'light_rail', THSR: 'hsr', TRA: 'rail' };

export function groupServicesByStop(
  vehicles: readonly Vehicle[],
  describe: (vehicle: Vehicle) => Omit<Service, 'vehicles'>,
): ServicesByStop {
  const services = new Map<string, Service>();
  for (const vehicle of vehicles.toSorted((left, right) => left.calls[0].departure - right.calls[0].departure)) {
    const { family, mode } = describe(vehicle);
    const key = `${family} ${vehicle.calls.map(({ station }) => station)}`;
    if (!services.has(key)) services.set(key, { family, mode, vehicles: [] });
    services.get(key)?.vehicles.push(vehicle);
  }
  const servicesByStop = new Map<string, { service: Service; at: number }[]>();
  for (const service of services.values()) {
    for (const [at, { station }] of service.vehicles[0].calls.slice(0, -1).entries()) {
      if (!servicesByStop.has(station)) servicesByStop.set(station, []);
      servicesByStop.get(station)?.push({ service, at });
    }
  }
  return servicesByStop;
}

const railServicesByStop = memoize((system: RailSystem) =>
  memoize((day: DayKind) =>
    groupServicesByStop(
      tripsOfKind(system, day).map((train) => ({ train, calls: train.stops })),
      ({ train }) => ({ family: `${system} ${train?.line} ${train?.service}`, mode: RAIL_MODES[system] ?? 'metro' }),
    ),
  ),
);

/** Returns the trains of some railway operators that may run between two times, grouped by day. */
export function railServiceDays(systems: readonly RailSystem[], from: number, to: number): ServiceDay[] {
  return serviceDaysBetween(from, to).flatMap((date) =>
    systems.map((system) => ({
      midnight: midnightOf(date),
      servicesByStop: railServicesByStop(system)(dayKindOf(system, date)),
    })),
  );
}
