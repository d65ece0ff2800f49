import { memoize } from '../../../data/lib/once';
import type { DayKind } from '../../../data/rail/calendar';
import type { RailSystem } from '../../../data/rail/network';
import { dayKindOf, serviceDaysRunningBetween, tripsOnDayKind } from '../../../data/rail/timetable/timetable';
import type { Trip } from '../../../data/rail/timetable/trip';
import { midnightOf } from '../../world/taipei';
import type { BusTrip } from './bus-trips';

type RideMode = 'bus' | 'metro' | 'light_rail' | 'rail' | 'hsr';

/** A stop of a train or bus on its way. Times are in seconds after midnight. */
export type VehicleStop = { station: string; arrival: number; departure: number };

/** A single train or bus on one day, with all stops that it serves. */
export type Vehicle = {
  mode: RideMode;
  /** Names the line and the kind of train, such as express. */
  lineKey: string;
  stops: readonly VehicleStop[];
} & ({ train: Trip; bus?: never } | { bus: BusTrip; train?: never });

/**
 * Vehicles that passengers can board at the same stop, ordered by time. They all belong to one line and have the same
 * stops. `stopIndex` is the index of the boarding stop in their `stops`.
 */
type VehicleGroup = { vehicles: readonly Vehicle[]; stopIndex: number };

/** For each stop: the vehicles that passengers can board there. */
type VehiclesByStop = ReadonlyMap<string, readonly VehicleGroup[]>;

/** The vehicles of one day. `midnight` is when the day begins, in Unix seconds. */
export type ServiceDay = { midnight: number; vehiclesByStop: VehiclesByStop };

const RAIL_MODES: Partial<Record<RailSystem, RideMode>> = { KLRT: 'light_rail', THSR: 'hsr', TRA: 'rail' };

/** Groups vehicles of the same line that serve the same stops. Each group is ordered by time. */
function groupByLineAndStops(vehicles: readonly Vehicle[]): Vehicle[][] {
  const groups = new Map<string, Vehicle[]>();
  const earliestFirst = vehicles.toSorted((left, right) => left.stops[0].departure - right.stops[0].departure);
  for (const vehicle of earliestFirst) {
    const stops = vehicle.stops.map(({ station }) => station).join();
    const key = `${vehicle.lineKey} ${stops}`;
    const group = groups.get(key) ?? [];
    group.push(vehicle);
    groups.set(key, group);
  }
  return [...groups.values()];
}

export function groupVehiclesByStop(allVehicles: readonly Vehicle[]): VehiclesByStop {
  const vehiclesByStop = new Map<string, VehicleGroup[]>();
  for (const vehicles of groupByLineAndStops(allVehicles)) {
    const boardingStops = vehicles[0].stops.slice(0, -1); // passengers cannot board at the last stop
    for (const [stopIndex, { station }] of boardingStops.entries()) {
      const groupsAtStation = vehiclesByStop.get(station) ?? [];
      groupsAtStation.push({ vehicles, stopIndex });
      vehiclesByStop.set(station, groupsAtStation);
    }
  }
  return vehiclesByStop;
}

const railVehiclesByStop = memoize((system: RailSystem) =>
  memoize((day: DayKind) =>
    groupVehiclesByStop(
      tripsOnDayKind(system, day).map((train) => ({
        mode: RAIL_MODES[system] ?? 'metro',
        lineKey: `${system} ${train.line} ${train.service}`,
        stops: train.stops,
        train,
      })),
    ),
  ),
);

/** Returns the trains of the given operators that may run between two times, grouped by day. */
export function railServiceDays(systems: readonly RailSystem[], startTime: number, endTime: number): ServiceDay[] {
  return serviceDaysRunningBetween(startTime, endTime).flatMap((date) =>
    systems.map((system) => ({
      midnight: midnightOf(date),
      vehiclesByStop: railVehiclesByStop(system)(dayKindOf(system, date)),
    })),
  );
}
