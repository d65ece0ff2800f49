import type { OperationsSimulation } from '../../traffic/panels/operations-bar';
import { createTrafficLayer } from '../../traffic/traffic-layer';
import { createBoardingBridges } from '../blocks/airfield/boarding-bridges';
import { mergeFixedBridges } from '../blocks/airfield/joined-bridges';
import { showToast } from '../panels/toast';
import type { SceneContext } from '../start/scene-context';
import { listAircraftForBridges } from './ground-footprints';
import type { SimulatedKaohsiungTraffic } from './kaohsiung-preview';
import { disposeOnLeave } from './leaving';
import { combineOperationsSnapshots, selectOperationsItem } from './taichung-operations';

/** Adds bridges that move to parked aircraft, unless the airport's builder has added its own. */
export function addBoardingBridges({ data, model, layers }: SceneContext): void {
  const { passengerBridges: bridgesFromBuilder, groups } = model;
  const bridges =
    bridgesFromBuilder ??
    createBoardingBridges({ data, group: groups.gates, getAircraft: () => listAircraftForBridges(layers) });
  mergeFixedBridges(model);
  layers.boardingBridges = bridges;
  disposeOnLeave({ dispose: () => bridges.dispose?.() });
}

/** Adds the live and the parked aircraft, and on Kaohsiung's preview page simulated ones. */
export function addAircraft(context: SceneContext, kaohsiungTraffic?: SimulatedKaohsiungTraffic): void {
  const { data, camera, layers, entitySources, aircraftGroup: group } = context;
  // The simulated traffic that the operations bar lists at Kaohsiung and Taichung. Null at other airports, where the
  // bar lists the live traffic.
  const operationsSimulation = kaohsiungTraffic?.operationsSimulation ?? createTaichungOperationsSource(context);
  layers.traffic = createTrafficLayer({
    data,
    group,
    nightLights: context.nightLights,
    camera,
    moveCamera: context.motion.moveCamera,
    selectEntity: context.entitySelection.selectEntity,
    ...lightingOptions(context),
    wind: () => layers.environment?.wind(),
    standLayout: context.kaohsiung?.standLayout,
    // keeps taxiing aircraft moving after their position reports have ended
    groundContinuation: kaohsiungTraffic?.groundContinuation,
    operationsSimulation,
    onGate: (gate) => selectGate(context, gate),
  });
  entitySources.unshift(...layers.traffic.entitySources);
  kaohsiungTraffic?.addSimulatedApron();
}

/** Options with which a layer finds out whether it is night, and whether the user wants lights. */
export const lightingOptions = ({ layers }: SceneContext) => ({
  isNight: () => layers.environment?.isNight() ?? false,
  isLightingEnabled: () => layers.environment?.isLightingEnabled() ?? true,
});

/** Returns the functions from which Taichung's operations bar gets its flights, or null at all other airports. */
function createTaichungOperationsSource({
  taichung,
  layers,
  entitySelection,
}: SceneContext): OperationsSimulation | null {
  if (!taichung) return null;
  return {
    snapshot: () => combineOperationsSnapshots(layers),
    select: (key) => selectOperationsItem(entitySelection.selectEntity, key),
  };
}

function selectGate({ featureIndex, selection }: SceneContext, gate: string): void {
  const id = gate.startsWith('STAND-') ? gate : `GATE-${gate.trim().toUpperCase()}`;
  if (featureIndex.has(id)) selection.selectFeature(id);
  else showToast('此登機門尚未有可定位的模型');
}
