import type { Object3D } from 'three';
import type { Footprint } from '../../aircraft/placement/footprints';
import { aircraftFootprintOf } from '../../aircraft/placement/model-placement';
import type { DockableAircraft } from '../blocks/airfield/boarding-bridges';
import type { SceneLayers } from '../start/scene-context';

/** Returns the footprints of live and parked aircraft, so that no simulated one is put there. */
export function trafficFootprints({ traffic }: SceneLayers): Footprint[] {
  const footprints: Footprint[] = [];
  for (const { object, renderState, on_ground } of traffic?.flights.values() ?? []) {
    if (object.visible && (renderState?.ground ?? on_ground)) footprints.push(aircraftFootprintOf(object));
  }
  for (const { object, model, flight } of traffic?.parked.values() ?? []) {
    if (object.visible && flight) footprints.push(aircraftFootprintOf(object, model));
  }
  return footprints;
}

export function departureFootprints({ apronContext: simulatedApron }: SceneLayers): Footprint[] {
  const aircraft = [...(simulatedApron?.aircraft.values() ?? [])];
  return aircraft.flatMap(({ object, pose }) => (object.visible && pose ? [pose] : []));
}

export function parkingPreviewFootprints({ parkingPreview }: SceneLayers): Footprint[] {
  const isVisibleAircraft = ({ visible, userData }: Object3D) => visible && userData['model'] !== undefined;
  return (parkingPreview?.root?.children ?? []).filter(isVisibleAircraft).map((object) => aircraftFootprintOf(object));
}

/**
 * Returns all aircraft to which boarding bridges could connect: those that the schedule puts at a gate, those that
 * report their position, and those whose position on the apron is estimated. The bridges themselves find out which of
 * them stand still nearby.
 */
export function listAircraftForBridges({ traffic, apronEstimates }: SceneLayers): DockableAircraft[] {
  const atGates = [...(traffic?.parked.values() ?? [])].map(({ object, model, gate, groundPlan }): DockableAircraft => {
    // the aircraft stays in `traffic.parked` while a tug pushes it back and it begins to taxi
    const { push: pushedShare = 0, departureTaxi, tug, speed = 0 } = groundPlan ?? {};
    const isPushedBack = pushedShare > 0;
    return {
      object,
      model,
      gateId: gate?.kind === 'gate' ? gate.id : undefined,
      phase: { push: isPushedBack, departureTaxi, tug },
      ground: true,
      speed,
    };
  });
  const live = [...(traffic?.flights.values() ?? [])].map(
    ({ object, renderState, on_ground, speed_kmh }): DockableAircraft => ({
      object,
      model: object.userData['model'],
      ground: renderState?.ground ?? on_ground ?? false,
      // The drawn aircraft is 30 s behind its reports. With the higher of both speeds, the bridge retracts before the
      // drawn aircraft moves.
      speed: Math.max(renderState?.speed ?? 0, speed_kmh ?? 0),
    }),
  );
  const estimated = [...(apronEstimates?.aircraft.values() ?? [])].map(
    ({ object, model }): DockableAircraft => ({ object, model, ground: true, speed: 0 }),
  );
  return [...atGates, ...live, ...estimated];
}
