import type { Object3D } from 'three';
import { createVisualLodManager } from '../../aircraft/visual-lod';
import { getDisplaySettings } from '../../runtime/settings/display-settings';
import { createDistantBlockLod } from '../blocks/buildings/distant-blocks';
import { createQualityGovernor, type QualityGovernor } from '../frame/quality-governor';
import { reportQualityStatus } from '../frame/quality-report';
import { createMeasurementKey } from '../labels/measurement-key';
import { createDistanceCulling } from '../render/distance-culling';
import { createPeripheralBuildingLod } from '../render/peripheral-buildings';
import type { SceneContext } from '../start/scene-context';
import { createTerrainHeightLookup } from './attachments';
import { disposeOnLeave } from './leaving';

/**
 * Creates the governor, which adapts the render quality to the speed of the device, and the layers that simplify or
 * hide distant objects. How far away that begins depends on the governor's present render profile.
 */
export function addDetailLevels(context: SceneContext): QualityGovernor {
  const { airportDefinition, data, model, renderer, scene, camera, controls, viewport, layers, aircraftGroup } =
    context;
  const governor = createQualityGovernor({
    renderer,
    scene,
    aircraftGroup,
    settings: getDisplaySettings(),
    viewport: () => viewport,
    measurementKey: createMeasurementKey({
      camera,
      viewport: () => viewport,
      geometries: () => renderer.info.memory.geometries,
      flights: () => layers.traffic?.flights.size ?? 0,
      parked: () => layers.traffic?.parked.size ?? 0,
    }),
    onChange: (status) => reportQualityStatus(status, { canvas: renderer.domElement }),
  });

  const getRenderProfile = () => governor.profile;
  const viewportHeight = () => viewport.height;
  const orbitCentre = controls.target;
  const { hasLargeSurroundings = false } = airportDefinition;
  /** In large surroundings, distant buildings and roadside objects are hidden while the camera is low. */
  const allowsReducedViewRange = () => hasLargeSurroundings;
  /** Runs for every object in every frame, so it must not create strings. */
  const isSelectedOrFollowed = (id: unknown): boolean =>
    typeof id === 'string' && (context.session.selection?.id === id || context.follow.target?.id === id);

  layers.culling = createDistanceCulling({
    root: scene, // not `model.root`, because railways and metros are outside it
    camera,
    focus: orbitCentre,
    profile: getRenderProfile,
    surroundings: hasLargeSurroundings,
    trimCloseContext: allowsReducedViewRange,
    terrainHeight: (x, z) => model.surroundings?.terrain?.height(x, z) ?? 0,
  });
  layers.distantObjectSimplifier = createDistantBlockLod({
    root: model.root,
    camera,
    profile: getRenderProfile,
    isFocused: isSelectedOrFollowed,
    followingAircraft: () => followTargetAircraft(context) !== null,
    viewportHeight,
    terrainHeight: createTerrainHeightLookup(model),
  });
  layers.peripheralBuildings = createPeripheralBuildingLod({
    airport: model,
    data,
    camera,
    focus: orbitCentre,
    profile: getRenderProfile,
    height: viewportHeight,
    isFocused: isSelectedOrFollowed,
  });
  disposeOnLeave(layers.peripheralBuildings);
  layers.visualLod = createVisualLodManager({
    root: scene,
    camera,
    profile: getRenderProfile,
    height: viewportHeight,
    isFocused: (object) =>
      object === followTargetAircraft(context) ||
      (object.userData['taichungSimulation'] && context.session.selection?.kind === 'taichung-simulation') ||
      ENTITY_ID_KEYS.some((key) => isSelectedOrFollowed(object.userData[key])),
  });
  disposeOnLeave(layers.visualLod);
  return governor;
}

/** Members of `userData` that can hold the id of the entity that an object belongs to. */
const ENTITY_ID_KEYS = ['flightId', 'boardingKey', 'taichungObservationId', 'featureId'];

export const followTargetAircraft = ({ follow }: SceneContext): Object3D | null => follow.target?.aircraft?.() ?? null;
