/*
 * Builds the houses and street lamps around the airport from a record and attaches them to the
 * model. Buildings come first, then the lamps; the lighting of both is added to the model's
 * lights, and the result is stored in `model.surroundings`, where a later call finds it. The work
 * is a generator that can pause, and a version without pauses is derived from it.
 */
import {
  buildContextBuildingSteps,
  type ContextBuildingGroup,
} from '../../../scene/blocks/buildings/context-buildings';
import { type SlicedBuild, withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import {
  addRegionalRoadLightsInSlices,
  convertLegacyStreetLights,
} from '../../../scene/blocks/lights/regional-road-lights';
import type { RoadLampNetwork } from '../../../scene/blocks/lights/road-lamps';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { SceneModel } from '../../../scene/contracts/scene-model';
import type { KaohsiungSurroundingsData } from './record';
import { kaohsiungSurroundingsData } from './surroundings-table';

export type KaohsiungSurroundings = {
  root: RoadLampNetwork['root'];
  context: ContextBuildingGroup;
  roadLights: RoadLampNetwork;
  /**
   * The same object as `roadLights.glow`, just as `root` is that of `roadLights`.
   */
  glow: RoadLampNetwork['glow'];
  buildingCount: number;
  lampCount: number;
  source: KaohsiungSurroundingsData['meta'];
};

export const kaohsiungSurroundingSources = kaohsiungSurroundingsData.sources;
/**
 * Tells users that building heights are unverified, with 9 m where none is known, and that lamp
 * positions, heights and lighting times are estimates. The 9 m is plain text and doesn't follow
 * the code.
 */
export const kaohsiungSurroundingNote =
  '周邊白模沿用 OSM 輪廓；高度標記未核實，缺高度時以 9m 示意。道路路燈位置、高度與照明時序為估計，不代表現場燈具或開關狀態。';

/**
 * Adds the mapped houses and the street lamps next to the airport. Their data is part of the app, while that of the
 * city is loaded from files. If the model already has these surroundings, they are returned unchanged.
 */
export const attachKaohsiungSurroundings = withoutPauses(attachKaohsiungSurroundingsInSlices);

/**
 * A function declaration is hoisted, which lets the constant above use it. Nothing runs until the
 * first step is taken, so the error below is thrown then and not by the call.
 */
export function* attachKaohsiungSurroundingsInSlices(
  model: SceneModel,
  airport: AirportSceneData,
  { data = kaohsiungSurroundingsData }: { data?: KaohsiungSurroundingsData } = {},
): SlicedBuild<KaohsiungSurroundings> {
  // Comes before the check for existing surroundings, so a wrong airport fails even if the model
  // already has some.
  if (airport.meta.icao !== 'RCKH' || data.meta.airport !== 'RCKH') throw new Error('KHH context scope required');
  if (model.surroundings) return model.surroundings as KaohsiungSurroundings;

  const context = yield* buildContextBuildingSteps(model.groups.buildings, data.buildings, { sparseLighting: true });
  context.name = 'KHH mapped surrounding white buildings';
  context.userData.contextOnly = true;
  const roadLights = yield* addRegionalRoadLightsInSlices(model, airport, data, () => 0, {
    name: 'KHH immediate mapped road layout',
    sites: convertLegacyStreetLights(data.lamps),
  });

  model.lights.add(context.lighting);
  model.lights.add(roadLights.lighting);

  // The counts are those of the record's entries, not of meshes.
  const surroundings: KaohsiungSurroundings = {
    root: roadLights.root,
    context,
    roadLights,
    glow: roadLights.glow,
    buildingCount: data.buildings.length,
    lampCount: data.lamps.length,
    source: data.meta,
  };
  // Set last, so that the check at the start only ever returns complete surroundings.
  model.surroundings = surroundings;
  return surroundings;
}
