import { footprintsOverlap } from '../../aircraft/placement/ground-obstacles';
import { aircraftFootprintOf } from '../../aircraft/placement/model-placement';
import { flightCodeKey } from '../../flights/flight-codes';
import { flightFootprint } from '../fleet/ground-traffic';
import type { ShownAircraft } from '../fleet/shown-aircraft';
import { isOnGround, knownFlightCodes, type TrafficAircraft } from '../fleet/traffic-aircraft';
import type { ParkedAircraft } from '../stands/boarding-stands';

type OutdatedAircraftOptions = Pick<ShownAircraft, 'visibilityOf'> & {
  flights: readonly TrafficAircraft[];
  parked: readonly ParkedAircraft[];
};

/**
 * Hides aircraft on the ground whose last position is outdated.
 *
 * An aircraft without new reports fades out slowly. It is hidden at once if another aircraft is drawn in the same
 * place, or if the schedule parks its flight at a stand. Usually both are the same aircraft: its reports end at the
 * gate, and from then on it is drawn from the schedule.
 */
export function hideOutdatedAircraft({ flights, parked, visibilityOf }: OutdatedAircraftOptions): void {
  const fadingAircraft: TrafficAircraft[] = [];
  const currentAircraft: TrafficAircraft[] = [];
  for (const aircraft of flights) {
    if (!isOnGround(aircraft)) continue;
    const { visible, lost: haveReportsEnded } = visibilityOf(aircraft);
    if (!visible) continue;
    if (haveReportsEnded) fadingAircraft.push(aircraft);
    else currentAircraft.push(aircraft);
  }
  if (fadingAircraft.length === 0) return;

  const occupiedFootprints = [
    ...currentAircraft.map(flightFootprint),
    ...parked.map(({ object, model }) => aircraftFootprintOf(object, model)),
  ];
  const parkedCodes = new Set(parked.map(({ flight }) => flightCodeKey(flight.code ?? '')));
  for (const aircraft of fadingAircraft) {
    const footprint = flightFootprint(aircraft);
    const isPlaceTaken = occupiedFootprints.some((other) => footprintsOverlap(footprint, other));
    const isFlightParked = knownFlightCodes(aircraft).some((code) => parkedCodes.has(code));
    if (!isPlaceTaken && !isFlightParked) continue;
    aircraft.outdatedReportAt = aircraft.observed_at;
    aircraft.object.visible = false; // otherwise the current frame would still draw it
  }
}
