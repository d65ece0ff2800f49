import { footprintsOverlap } from '../../aircraft/placement/ground-obstacles';
import { aircraftFootprintOf } from '../../aircraft/placement/model-placement';
import { flightCodeKey } from '../../flights/flight-codes';
import { flightFootprint } from '../fleet/ground-traffic';
import type { ShownAircraft } from '../fleet/shown-aircraft';
import { isOnGround, reportedCodes, type TrafficAircraft } from '../fleet/traffic-aircraft';
import type { ParkedAircraft } from '../stands/boarding-stands';

/**
 * A last position on the ground takes long to fade and keeps nobody away. Once another aircraft is drawn there, or the
 * schedule puts its flight at a stand, it is shown no longer. Mostly both are one aircraft: it falls silent at its gate,
 * and the schedule takes over.
 */
export function dropOutdatedPositions(
  flights: readonly TrafficAircraft[],
  parked: readonly ParkedAircraft[],
  { visibilityOf }: Pick<ShownAircraft, 'visibilityOf'>,
): void {
  const onGround = flights.filter((aircraft) => isOnGround(aircraft) && visibilityOf(aircraft).visible);
  const lost = onGround.filter(({ visibility }) => visibility.lost);
  if (lost.length === 0) return;
  const taken = [
    ...onGround.filter(({ visibility }) => !visibility.lost).map(flightFootprint),
    ...parked.map(({ object, model }) => aircraftFootprintOf(object, model)),
  ];
  const standing = new Set(parked.map(({ flight }) => flightCodeKey(flight.code ?? '')));
  for (const aircraft of lost) {
    const footprint = flightFootprint(aircraft);
    const isOutdated =
      taken.some((other) => footprintsOverlap(footprint, other)) ||
      reportedCodes(aircraft).some((code) => standing.has(code));
    if (!isOutdated) continue;
    aircraft.outdatedStamp = aircraft.observed_at;
    aircraft.object.visible = false; // also in the frame that is under way
  }
}
