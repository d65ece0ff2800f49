/*
 * Fills Kaohsiung's apron with simulated aircraft from three sources: a parking preview, simulated
 * departures and estimates from the schedule. The preview is created at once, while the other two
 * wait until the caller runs the returned functions. The sources share one set of routes and keep
 * out of each other's way through callbacks that list the occupied places. These callbacks read
 * `layers` when they are called, so a layer that does not exist yet simply contributes nothing.
 */
import { createKaohsiungApronContext } from '../../ground/kaohsiung/context/apron-context';
import { createGroundContinuation } from '../../ground/kaohsiung/hand-over/ground-continuation';
import { isKaohsiungObservedGroundEnabled } from '../../ground/kaohsiung/hand-over/observed-ground';
import { createKaohsiungParkingPreview } from '../../ground/kaohsiung/parking-preview';
import { createKaohsiungArrivalRoutes } from '../../ground/kaohsiung/routes/arrival-routes';
import { createKaohsiungDepartureRoutes } from '../../ground/kaohsiung/routes/departure-routes';
import { createScheduleApronEstimates } from '../../traffic/stands/schedule-apron-estimates';
import type { SceneContext } from '../start/scene-context';
import { lightingOptions } from './aircraft-layers';
import { departureFootprints, parkingPreviewFootprints, trafficFootprints } from './ground-footprints';
import { disposeOnLeave } from './leaving';

export type SimulatedKaohsiungTraffic = ReturnType<typeof addSimulatedKaohsiungTraffic>;

/**
 * Adds simulated traffic to the apron of Kaohsiung's preview page. The public page shows real flights instead, with the
 * vehicles that serve them, and never loads this module.
 */
export function addSimulatedKaohsiungTraffic(context: SceneContext) {
  const { capabilities, data, model, camera, layers, entitySources, kaohsiung, aircraftGroup: group } = context;
  const { moveCamera } = context.motion;
  const { selectEntity } = context.entitySelection;
  const { preview } = capabilities;
  const layout = kaohsiung?.standLayout ?? null;
  // Without a stand layout, or with observed ground traffic disabled, there are no arrival routes.
  // The departure routes build on them and are then null as well.
  const arrivalRoutes =
    layout && isKaohsiungObservedGroundEnabled(data, preview)
      ? createKaohsiungArrivalRoutes({ data, layout, model })
      : null;
  const departureRoutes =
    arrivalRoutes && layout && createKaohsiungDepartureRoutes({ data, layout, approaches: arrivalRoutes });
  const routeOptions = { data, layout, approaches: arrivalRoutes, departures: departureRoutes };
  const getSchedule = () => layers.traffic?.getSchedule();
  const getObservedAircraft = () => [...(layers.traffic?.flights.values() ?? [])];
  // Keeps only aircraft that have a `row`, so one without a departure is not passed on to the
  // estimates.
  const getSimulatedDepartures = () =>
    [...(layers.apronContext?.aircraft.values() ?? [])].filter(({ row: departure }) => departure);

  layers.parkingPreview = createKaohsiungParkingPreview({
    ...routeOptions,
    group,
    camera,
    moveCamera,
    container: document.getElementById('environment-panel'),
    // Each source lists the footprints of the others but not its own, as its own aircraft would
    // otherwise block their own places. A new source has to be added to the lists of the others.
    getOccupied: () => [...trafficFootprints(layers), ...departureFootprints(layers)],
  });

  /**
   * Adds the apron's simulated traffic: aircraft for the next departures, and one that repeats the same turnaround
   * endlessly. Needs the traffic layer.
   */
  function addSimulatedApron(): void {
    const simulatedApron = createKaohsiungApronContext({
      ...routeOptions,
      groundCycle: kaohsiung?.files?.groundCycle, // the recorded turnaround that one aircraft repeats
      group,
      camera,
      selectEntity,
      ...lightingOptions(context),
      container: document.getElementById('flight-list'),
      getSchedule,
      getObserved: getObservedAircraft,
      getOccupied: () => [...trafficFootprints(layers), ...parkingPreviewFootprints(layers)],
    });
    layers.apronContext = simulatedApron;
    // The array is changed in place because the entity selection holds a reference to the same
    // one; a new array would not reach it. The new sources come before those already there.
    entitySources.unshift(...simulatedApron.entitySources);
    disposeOnLeave({ dispose: simulatedApron.destroy });
  }

  /** Adds parked aircraft at the stands that the schedule suggests. */
  function addEstimatedParkedAircraft(): void {
    const estimates = createScheduleApronEstimates({
      data,
      group,
      camera,
      layout,
      getSchedule,
      // Simulated departures count as observed here, so the estimates take them into account like
      // real flights.
      getObserved: () => [...getObservedAircraft(), ...getSimulatedDepartures()],
      getOccupied: () => [
        ...trafficFootprints(layers),
        ...departureFootprints(layers),
        ...parkingPreviewFootprints(layers),
      ],
      selectEntity,
    });
    layers.apronEstimates = estimates;
    entitySources.unshift(...estimates.entitySources);
    disposeOnLeave(estimates);
  }

  return {
    groundContinuation: createGroundContinuation({ ...routeOptions, preview }),
    operationsSimulation: data.capabilities.observed_only
      ? null
      : {
          // Looks up the layer on each call, so the result is undefined until `addSimulatedApron`
          // has run.
          snapshot: () => layers.apronContext?.operationsSnapshot?.(),
          select: (key: string) => selectEntity('context-aircraft', key),
        },
    addSimulatedApron,
    addEstimatedParkedAircraft,
  };
}
