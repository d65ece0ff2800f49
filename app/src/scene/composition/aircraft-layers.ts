import type { KaohsiungStandLayout } from '../../ground/kaohsiung/layout/stand-layout';
import type { OperationsSimulation } from '../../traffic/panels/operations-bar';
import { createTrafficLayer } from '../../traffic/traffic-layer';
import { createBoardingBridges } from '../blocks/airfield/boarding-bridges';
import { joinFixedBridges } from '../blocks/airfield/joined-bridges';
import { showToast } from '../panels/toast';
import type { SceneContext } from '../start/scene-context';
import { contextFootprints, dockableAircraft, previewFootprints, trafficFootprints } from './ground-footprints';
import { releaseOnLeave } from './leaving';
import { combineOperationsSnapshots, selectOperationsItem } from './taichung-operations';

export function addBoardingBridges({ data, model, layers }: SceneContext): void {
  const bridges =
    model.passengerBridges ??
    createBoardingBridges({ data, group: model.groups.gates, getAircraft: () => dockableAircraft(layers) });
  joinFixedBridges(model);
  layers.boardingBridges = bridges;
  releaseOnLeave({ dispose: () => bridges.dispose?.() });
}

/** Live and parked aircraft; at Kaohsiung also those that the models add between observations. */
export function addAircraft(context: SceneContext, layout: KaohsiungStandLayout | null): void {
  const { capabilities, data, model, camera, layers, things, aircraftGroup: group, kaohsiung } = context;
  const { moveCamera } = context.motion;
  const { choose } = context.chosen;
  const apron = kaohsiung?.apron;
  const observedGround = layout && apron?.isKaohsiungObservedGroundEnabled(data, capabilities.preview);
  const approaches =
    apron && layout && observedGround ? apron.createKaohsiungArrivalRoutes({ data, layout, model }) : null;
  const departures =
    apron && approaches && layout ? apron.createKaohsiungDepartureRoutes({ data, layout, approaches }) : null;

  layers.parkingPreview = apron?.createKaohsiungParkingPreview({
    data,
    layout,
    approaches,
    departures,
    group,
    camera,
    moveCamera,
    container: document.getElementById('environment-panel'),
    getOccupied: () => [...trafficFootprints(layers), ...contextFootprints(layers)],
  });
  layers.traffic = createTrafficLayer({
    data,
    group,
    nightLights: context.nightLights,
    camera,
    moveCamera,
    choose,
    ...lighting(context),
    standLayout: layout,
    groundContinuation: apron?.createGroundContinuation({
      data,
      preview: capabilities.preview,
      layout,
      approaches,
      departures,
    }),
    operationsSimulation: operationsSimulation(context),
    onGate: (gate) => selectGate(context, gate),
  });
  things.unshift(...layers.traffic.things);

  layers.apronContext = apron?.createKaohsiungApronContext({
    data,
    layout,
    approaches,
    departures,
    groundCycle: kaohsiung?.files?.groundCycle,
    group,
    camera,
    choose,
    ...lighting(context),
    container: document.getElementById('flight-list'),
    getSchedule: () => layers.traffic?.getSchedule(),
    getObserved: () => [...(layers.traffic?.flights.values() ?? [])],
    getOccupied: () => [...trafficFootprints(layers), ...previewFootprints(layers)],
  });
  things.unshift(...(layers.apronContext?.things ?? []));
  if (apron) releaseOnLeave({ dispose: () => layers.apronContext?.destroy() });
}

/** Kaohsiung without its ground services: aircraft at the stands that the timetable suggests. */
export function addApronEstimates(context: SceneContext, layout: KaohsiungStandLayout | null): void {
  const { airport, capabilities, data, camera, layers, things, chosen, aircraftGroup: group } = context;
  if (airport !== 'RCKH' || capabilities.ready.includes('ground')) return;
  layers.apronEstimates = context.kaohsiung?.apron.createScheduleApronEstimates({
    data,
    group,
    camera,
    layout,
    getSchedule: () => layers.traffic?.getSchedule(),
    getObserved: () => [
      ...(layers.traffic?.flights.values() ?? []),
      ...[...(layers.apronContext?.aircraft.values() ?? [])].filter(({ row }) => row),
    ],
    getOccupied: () => [...trafficFootprints(layers), ...contextFootprints(layers), ...previewFootprints(layers)],
    choose: chosen.choose,
  });
  things.unshift(...(layers.apronEstimates?.things ?? []));
  releaseOnLeave({ dispose: () => layers.apronEstimates?.dispose() });
}

/** The environment's switches, for layers that light up at night. */
export const lighting = ({ layers }: SceneContext) => ({
  isNight: () => layers.environment?.isNight() ?? false,
  isLightingEnabled: () => layers.environment?.isLightingEnabled() ?? true,
});

/** Where the airport's activity is simulated, the bar of operations shows it. */
function operationsSimulation(context: SceneContext): OperationsSimulation | null {
  const { airport, data, capabilities, layers } = context;
  if (airport === 'RCMQ') {
    return {
      snapshot: () => combineOperationsSnapshots(layers),
      select: (key) => selectOperationsItem(context.chosen.choose, key),
    };
  }
  if (airport !== 'RCKH' || data.capabilities.observed_only || capabilities.ready.includes('ground')) return null;
  return {
    snapshot: () => layers.apronContext?.operationsSnapshot?.(),
    select: (key) => context.chosen.choose('context-aircraft', key),
  };
}

function selectGate({ featureIndex, selection }: SceneContext, gate: string): void {
  const id = gate.startsWith('STAND-') ? gate : `GATE-${gate.trim().toUpperCase()}`;
  if (featureIndex.has(id)) selection.selectFeature(id);
  else showToast('此登機門尚未有可定位的模型');
}
