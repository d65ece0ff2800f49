/*
 * Assembles the airport's scene step by step around one `site` object, which holds the groups,
 * materials and lists that the steps fill. Detailed terminals come first, then ground and
 * features, then bridges, and last the surroundings with the parts that need their terrain. The
 * generator yields between steps so that its caller can pause there. The result combines `site`
 * with the optional parts and adds the functions for scenario, update and disposal.
 */
import { Group } from 'three';
import type { PlanPoint } from '../../core/plan';
import { buildPerimeterWall } from '../../scene/blocks/airfield/perimeter-wall';
import { createGroundLook } from '../../scene/blocks/geometry/ground-look';
import { addGroup } from '../../scene/blocks/geometry/scene-objects';
import { type SlicedBuild, withoutPauses } from '../../scene/blocks/geometry/sliced-build';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import { createSceneLights } from '../../scene/contracts/scene-lights';
import type { SceneModel } from '../../scene/contracts/scene-model';
import { type AirfieldVisual, buildTaichungAirfieldVisual } from './airfield/airfield-visual';
import { placeTaichungTower, type TaichungTower } from './airfield/control-tower';
import { addAprons, addControlPoints, addPreviewGround, addRunway, addStandMarkers } from './airfield/ground';
import { taichungPerimeterPlan } from './airfield/perimeter-plan';
import { buildTaichungBridges, type TaichungBridgeSet } from './bridges/bridge-set';
import { createDisposer } from './inventory';
import { addSelectable, createTaichungMaterials, GRASS, type TaichungSite, tagFeature } from './site';
import type { TaichungSurroundingsData } from './surroundings/data';
import { buildTaichungSurroundingsInSlices, type TaichungSurroundings } from './surroundings/surroundings';
import type { TerminalAppearance } from './terminals/appearance';
import { buildTerminalMassing } from './terminals/massing';
import { type PlacedTerminalStudy, placeTerminalAppearanceInSlices } from './terminals/terminal-pair';

export type TaichungSceneData = AirportSceneData & {
  taxiway_control_points?: { center: PlanPoint }[];
  terminal_appearance?: TerminalAppearance;
};
export type TaichungOptions = { surroundings?: TaichungSurroundingsData };

/**
 * `terminalAppearance` and `passengerBridges` exist only if the data describes the terminals. The other optional parts
 * exist only if the surroundings file is loaded.
 */
export type TaichungModel = SceneModel & {
  terminalAppearance?: PlacedTerminalStudy;
  passengerBridges?: TaichungBridgeSet;
  surroundings?: TaichungSurroundings;
  airfieldVisual?: AirfieldVisual;
  controlTower?: TaichungTower;
  update(dt: number): void;
  dispose(): void;
};

const RUNWAY_AXIS = [1, 0] as const;

/**
 * Runs the same steps in one go. The generator function is hoisted, so it can be used above its
 * declaration.
 */
export const buildTaichung = withoutPauses(buildTaichungInSlices);

/**
 * Builds Taichung airport, and its surroundings if their data has been loaded. Throws errors whose messages are shown
 * to the user.
 */
export function* buildTaichungInSlices(
  data: TaichungSceneData,
  { surroundings: surroundingsData }: TaichungOptions = {},
): SlicedBuild<TaichungModel> {
  // As this is a generator, the error is thrown when the first step is requested, not when the
  // function is called.
  if (data.meta.icao !== 'RCMQ') throw new Error('臺中建模器無法處理此機場');
  const site = createSite();
  yield;
  const { terminal_appearance: appearance } = data;
  // This has to precede `addFeature`, which draws a simple massing for a terminal unless
  // `site.terminalAppearance` is set.
  if (appearance) {
    site.terminalAppearance = yield* placeTerminalAppearanceInSlices(appearance);
    site.groups.buildings.add(site.terminalAppearance.root);
    site.groups.roads.add(site.terminalAppearance.roads);
    yield;
  }
  addPreviewGround(site, data.meta.bounds);
  addAprons(site, data.aprons);
  addStandMarkers(site, data.features);
  const terminals = data.features.filter(({ kind }) => kind === 'terminal');
  for (const feature of data.features) addFeature(site, feature, terminals);
  const passengerBridges = appearance && buildTaichungBridges(site, appearance);
  addControlPoints(site, data.taxiway_control_points ?? []);
  yield;

  // `yield*` passes on the pauses of the inner generator and evaluates to its result. Without
  // surroundings data the value stays undefined, and spreading it below adds nothing.
  const surroundingsParts =
    surroundingsData && (yield* buildAirfieldAndSurroundingsInSlices(site, data, surroundingsData));
  return {
    ...site,
    ...surroundingsParts,
    passengerBridges,
    planned: [],
    dispose: createDisposer(site.root, Object.values(site.materials)),
    // The one accepted name must stay in step with `scenarios` in the airport's capabilities.
    scenario(name) {
      if (name !== 'current') throw new Error('臺中僅有現況底圖');
    },
    // Updates only the airfield visual, and does nothing without surroundings. The bridges have an
    // `update` of their own.
    update: (dt) => surroundingsParts?.airfieldVisual.update(dt),
  };
}

function createSite(): TaichungSite {
  const root = new Group();
  root.name = 'Taichung · private source ground';
  // The same object goes into the materials and into the site, so that both describe the ground in
  // the same way.
  const groundLook = createGroundLook({ countryside: GRASS, axis: RUNWAY_AXIS });
  return {
    root,
    groups: {
      terrain: addGroup(root, 'terrain'),
      airfield: addGroup(root, 'airfield'),
      roads: addGroup(root, 'roads'),
      buildings: addGroup(root, 'buildings'),
      gates: addGroup(root, 'gates'),
    },
    features: new Map(),
    selectables: [],
    materials: createTaichungMaterials(groundLook),
    groundLook,
    ...createSceneLights(),
  };
}

function addFeature(site: TaichungSite, feature: SceneFeature, terminals: readonly SceneFeature[]): void {
  const { id, kind, center } = feature;
  // The detailed terminals are already in the scene, so the feature is only made selectable. Each
  // terminal in the data needs a counterpart with the same id in the appearance; otherwise the
  // build stops with an error.
  if (kind === 'terminal' && site.terminalAppearance) {
    const terminal = site.terminalAppearance.features.get(id);
    if (!terminal) throw new Error('缺少航廈外觀');
    addSelectable(site, id, terminal);
    return;
  }
  const group = new Group();
  group.name = feature.name ?? '';
  if (kind !== 'runway' && kind !== 'terminal') {
    // Nothing is drawn for other features, such as stands. An empty group marks their position.
    group.position.set(center[0], 0, center[1]);
    // These markers are entered in `site.features` directly and do not go through `addSelectable`.
    tagFeature(group, id);
    site.groups.gates.add(group);
    site.features.set(id, group);
    return;
  }
  if (kind === 'runway') {
    addRunway(group, feature, site.materials.asphalt);
    site.groups.airfield.add(group);
  } else {
    // Reached only if the data has no terminal appearance.
    buildTerminalMassing(group, feature, terminals, site.materials);
    site.groups.buildings.add(group);
  }
  tagFeature(group, id);
  addSelectable(site, id, group);
}

/** Builds the surroundings, and those parts of the airfield that stand on their terrain. */
function* buildAirfieldAndSurroundingsInSlices(
  site: TaichungSite,
  data: AirportSceneData,
  surroundingsData: TaichungSurroundingsData,
) {
  // Comes first, because the airfield visual and the tower take the surroundings as input and the
  // wall needs their terrain height.
  const surroundings = yield* buildTaichungSurroundingsInSlices(site, data, surroundingsData);
  const { terrainHeight } = surroundings;
  yield;
  const airfieldVisual = buildTaichungAirfieldVisual(site, data, surroundings);
  yield;
  const controlTower = placeTaichungTower(site, data, surroundings);
  yield;
  const perimeterWall = buildPerimeterWall(site, taichungPerimeterPlan, terrainHeight);
  // The caller spreads this object into the model, so these keys become properties of the model.
  return { surroundings, airfieldVisual, controlTower, perimeterWall, terrainHeight };
}
