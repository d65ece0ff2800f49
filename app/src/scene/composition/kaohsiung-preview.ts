import { createKaohsiungApronContext } from '../../ground/kaohsiung/context/apron-context';
import { createGroundContinuation } from '../../ground/kaohsiung/hand-over/ground-continuation';
import { isKaohsiungObservedGroundEnabled } from '../../ground/kaohsiung/hand-over/observed-ground';
import { createKaohsiungParkingPreview } from '../../ground/kaohsiung/parking-preview';
import { createKaohsiungArrivalRoutes } from '../../ground/kaohsiung/routes/arrival-routes';
import { createKaohsiungDepartureRoutes } from '../../ground/kaohsiung/routes/departure-routes';
import { createScheduleApronEstimates } from '../../traffic/stands/schedule-apron-estimates';
import type { SceneContext } from '../start/scene-context';
import { lightingOptions } from './aircraft-layers';
import { contextFootprints, previewFootprints, trafficFootprints } from './ground-footprints';
import { disposeOnLeave } from './leaving';

export type KaohsiungPreview = ReturnType<typeof addKaohsiungPreview>;

/**
 * Adds simulated traffic to the apron of Kaohsiung's preview page. The public page has ground services instead and
 * never loads this module.
 */
export function addKaohsiungPreview(context: SceneContext) {
  const { capabilities, data, model, camera, layers, entitySources, kaohsiung, aircraftGroup: group } = context;
  const { moveCamera } = context.motion;
  const { selectEntity } = context.entitySelection;
  const { preview } = capabilities;
  const layout = kaohsiung?.standLayout ?? null;
  const arrivalRoutes =
    layout && isKaohsiungObservedGroundEnabled(data, preview)
      ? createKaohsiungArrivalRoutes({ data, layout, model })
      : null;
  const departureRoutes =
    arrivalRoutes && layout && createKaohsiungDepartureRoutes({ data, layout, approaches: arrivalRoutes });
  const routeOptions = { data, layout, approaches: arrivalRoutes, departures: departureRoutes };
  const getSchedule = () => layers.traffic?.getSchedule();

  layers.parkingPreview = createKaohsiungParkingPreview({
    ...routeOptions,
    group,
    camera,
    moveCamera,
    container: document.getElementById('environment-panel'),
    getOccupied: () => [...trafficFootprints(layers), ...contextFootprints(layers)],
  });

  /** Adds aircraft for the next departures, and one whose turnaround repeats endlessly. Needs the traffic layer. */
  function addApronContext(): void {
    const apron = createKaohsiungApronContext({
      ...routeOptions,
      groundCycle: kaohsiung?.files?.groundCycle,
      group,
      camera,
      selectEntity,
      ...lightingOptions(context),
      container: document.getElementById('flight-list'),
      getSchedule,
      getObserved: () => [...(layers.traffic?.flights.values() ?? [])],
      getOccupied: () => [...trafficFootprints(layers), ...previewFootprints(layers)],
    });
    layers.apronContext = apron;
    entitySources.unshift(...apron.entitySources);
    disposeOnLeave({ dispose: apron.destroy });
  }

  /** Adds parked aircraft at the stands that the schedule suggests. */
  function addApronEstimates(): void {
    const estimates = createScheduleApronEstimates({
      data,
      group,
      camera,
      layout,
      getSchedule,
      getObserved: () => [
        ...(layers.traffic?.flights.values() ?? []),
        ...[...(layers.apronContext?.aircraft.values() ?? [])].filter(({ row }) => row),
      ],
      getOccupied: () => [...trafficFootprints(layers), ...contextFootprints(layers), ...previewFootprints(layers)],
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
          snapshot: () => layers.apronContext?.operationsSnapshot?.(),
          select: (key: string) => selectEntity('context-aircraft', key),
        },
    addApronContext,
    addApronEstimates,
  };
}
