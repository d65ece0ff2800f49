import { type BufferGeometry, Group, Mesh, Vector3 } from 'three';
import { loadNamedGeometriesInSlices, useBundledGeometry } from '../runtime/packages/vehicle-geometry';
import { type SlicedBuild, withoutPauses } from '../scene/blocks/geometry/sliced-build';
import { surfaceLayerHeights } from '../scene/blocks/geometry/surface-geometry';
import { updateMatricesOnlyWhenMoved } from '../scene/contracts/frozen-matrices';
import { buildAircraftLights, type LightingState } from './aircraft-lights';
import {
  type AirframeBuild,
  type AirframeParts,
  createAirframeParts,
  type MaterialRole,
  type Triple,
} from './airframe/build';
import { addBodyDetails, addWingBodyFairing, addWingStruts } from './airframe/details';
import { buildFuselage, type Fuselage, type FuselageStation, fuselageSectionsFor } from './airframe/fuselage-loft';
import { mergeEqualVertices } from './airframe/joined-corners';
import { createAirframeMaterials } from './airframe/materials';
import { meshesOf } from './airframe/merged-meshes';
import { hasCockpitSurround } from './airframe/skin-cuts';
import { addAuxiliaryFins, addTailplane, addVerticalTail } from './airframe/tail-surfaces';
import { addNavigationLight, addWing, type WingPlan, wingAt, wingPlanFor } from './airframe/wings';
import { addEngine, type EnginePosition, enginePositionsFor, propellerRimPoints } from './engines/engines';
import type { EngineFanState, PropellerState } from './engines/fans';
import { type ReverserState, reverserKindFor } from './engines/reversers';
import { clipGearBays, type GearBay } from './gear/bays';
import { buildLandingGearInSlices } from './gear/landing-gear';
import { type GearLeg, gearLayoutFor, isNoseLeg } from './gear/layout';
import type { GearState } from './gear/motion';
import { applyMilitaryLivery } from './livery/military-livery';
import { countGeometryUsers } from './placement/model-placement';
import { type AircraftFamily, aircraftFamilyOf } from './types/families';
import { aircraftPlanforms } from './types/planforms';
import { type AircraftProfile, aircraftProfiles, groundYFor, isMilitary } from './types/profiles';
import { registerVisualLod } from './visual-lod';

/**
 * The userData of a model, which tells other code how to place, move and animate the aircraft. Points are in the model
 * frame.
 */
type AircraftModelData = {
  family: AircraftFamily;
  profile: AircraftProfile;
  model: string; // the type designator as given
  gear: Group;
  gearLayout: GearLeg[];
  gearBays?: GearBay[];
  wingPlan: WingPlan;
  wingTips: [left: Triple, right: Triple];
  mainGear: Triple[];
  groundHeight: number; // y of the origin when the wheels rest on a runway
  supportPoints: readonly number[]; // the points that may touch the ground, as x, y, z, x, y, z …
  fuselageTail: FuselageStation;

  // State of the moving parts, all of it estimated. The animators write it in every frame, so it is missing before the
  // first one.
  gearState?: GearState;
  lightingState?: LightingState;
  engineFanState?: EngineFanState;
  propellerState?: PropellerState;
  reverserState?: ReverserState;
  propellerReverse?: number; // 0 forward thrust … 1 full reverse
  /** Whether a position marker is shown in place of the model. */
  modelOccluded?: boolean;
};
export type AircraftModel = Group & { userData: AircraftModelData };

const TYRE_GAP_M = 0.03; // keeps tyres clear of the paving
const MAIN_GEAR_POINT_M = 0.15; // height of the points in `mainGear` above the ground
/**
 * Side length of the squares into which a model is divided, as seen from above. Only the lowest point in each of them
 * is checked for contact with the ground.
 */
const SUPPORT_CELL_M = 0.5;
const DEFAULT_FIN_COLOR = 0x5c7897;
const SIDES = [-1, 1] as const;

/** The geometries that all aircraft of a family share. */
type AirframeShape = {
  fuselageSections: readonly FuselageStation[];
  surfaces: readonly (readonly [MaterialRole, BufferGeometry])[];
  supportPoints?: readonly number[];
};
/** The shapes that were used last. Lofting one takes as long as several frames on a phone. */
const cachedShapes = new Map<string, AirframeShape>();
const MAX_SHAPES = 16; // 1 to 2 MB each

/**
 * Returns the key of a type in `cachedShapes`. The types of a family share a shape unless their cockpit surrounds or
 * reversers differ.
 */
function shapeKeyOf(designator: string, family: AircraftFamily): string {
  return [family, reverserKindFor(designator, family), hasCockpitSurround(family, designator)].join('|');
}

/**
 * Builds the model for a type designator. An unknown one gives an A320. `inferred` marks an aircraft that is known from
 * the schedule only: it is light blue and casts no shadow. All models of a family have the same list of meshes.
 */
export const buildAircraftModel = withoutPauses(buildAircraftModelInSlices);

/** Like `buildAircraftModel`, but yields, because the first model of a family takes as long as several frames. */
export function* buildAircraftModelInSlices(
  designator = 'Unknown',
  finColor = DEFAULT_FIN_COLOR,
  { inferred: isKnownFromScheduleOnly = false }: { inferred?: boolean } = {},
): SlicedBuild<AircraftModel> {
  const family = aircraftFamilyOf(designator);
  const profile = aircraftProfiles[family];
  const model = new Group() as AircraftModel;
  model.name = profile.name;
  const shapeKey = shapeKeyOf(designator, family);
  const cachedShape = cachedShapes.get(shapeKey) ?? (yield* loadStoredShape(designator, family));
  const parts = createAirframeParts();
  let fuselageSections = cachedShape?.fuselageSections;
  if (!fuselageSections) {
    const fuselage = buildFuselage(profile, family, { model: designator });
    addFuselageParts(parts, fuselage);
    fuselageSections = fuselage.stations;
  }
  const build: AirframeBuild = {
    model,
    designator,
    family,
    profile,
    planform: aircraftPlanforms[family],
    wingPlan: wingPlanFor(profile, family),
    fuselageSections,
    materials: createAirframeMaterials({ profile, finColor, isKnownFromScheduleOnly }),
    parts: cachedShape ? { add() {} } : parts,
    castsShadow: !isKnownFromScheduleOnly,
  };

  const engines = SIDES.flatMap((side) => enginePositionsFor(build, side));
  yield* addAirframe(build, engines);
  yield;
  const gearLayout = yield* addGear(build);
  yield;
  const surfaces = cachedShape?.surfaces ?? cutBays(build, parts.merge());
  const skinMeshes = addSurfaceMeshes(build, surfaces);
  if (isMilitary(profile)) paintMilitary(build);
  Object.assign(model.userData, { wingPlan: build.wingPlan, gearLayout, fuselageTail: fuselageSections[0] });
  addLights(build);
  yield;
  const supportPoints = cachedShape?.supportPoints ?? (yield* findPointsThatMayTouchGround(build, engines));
  setModelData(build, gearLayout, supportPoints);

  if (hasStoredGeometry(designator, family)) useBundledGeometry(model, `aircraft:${family}`);
  // The next models of this type reuse these geometries. They are read from the meshes, because `useBundledGeometry`
  // may have replaced the computed ones. Military aircraft keep the computed ones, because each model paints its
  // camouflage on them.
  const reusableSurfaces = isMilitary(profile)
    ? surfaces
    : skinMeshes.map((mesh, i) => [surfaces[i][0], mesh.geometry] as const);
  cacheShape(shapeKey, { fuselageSections, surfaces: reusableSurfaces, supportPoints });
  countGeometryUsers(model);
  updateMatricesOnlyWhenMoved(model);
  return registerVisualLod(model, {
    kind: 'aircraft',
    // The key needs no airline, because the livery is only on the fin, which is never simplified.
    key: [shapeKey, isKnownFromScheduleOnly].join('|'),
    extent: Math.max(profile.length, profile.span),
  });
}

/**
 * Returns whether the vehicle package, a file of precomputed geometries, has the right ones for this type. It has one
 * set for each family. That set does not fit the 737-200, whose reversers have doors, while those of other 737s have
 * sliding sleeves.
 */
function hasStoredGeometry(designator: string, family: AircraftFamily): boolean {
  return family !== '737' || reverserKindFor(designator, family) !== 'target';
}

/**
 * Returns the fuselage skin from the vehicle package, a file of precomputed geometries, so that a phone need not
 * compute it. Returns undefined for military transports: their camouflage is painted on later, but the skins in the
 * package are already painted.
 */
function* loadStoredShape(designator: string, family: AircraftFamily): SlicedBuild<AirframeShape | undefined> {
  const profile = aircraftProfiles[family];
  if (isMilitary(profile) || !hasStoredGeometry(designator, family)) return undefined;
  const surfaces = (yield* loadNamedGeometriesInSlices(`aircraft:${family}`)) as [MaterialRole, BufferGeometry][];
  return surfaces.length ? { fuselageSections: fuselageSectionsFor(profile, family), surfaces } : undefined;
}

function cacheShape(key: string, shape: AirframeShape): void {
  cachedShapes.delete(key);
  cachedShapes.set(key, shape); // now the last entry; the first one has been unused for longest
  if (cachedShapes.size > MAX_SHAPES) cachedShapes.delete(cachedShapes.keys().next().value!);
}

function addFuselageParts(parts: AirframeParts, fuselage: Fuselage): void {
  const surfaces = [
    ['body', fuselage.body],
    ['cockpitGlass', fuselage.glass],
    ['cockpitMask', fuselage.mask],
    ['cabinWindows', fuselage.cabinGlass],
    ['radome', fuselage.radome],
    ['doorSeams', fuselage.doorSeam],
  ] as const;
  for (const [role, geometry] of surfaces) if (geometry) parts.add(role, () => geometry);
}

/** Adds wings, tail, engines and everything fixed to them. */
function* addAirframe(build: AirframeBuild, engines: readonly EnginePosition[]): SlicedBuild<void> {
  if (!build.profile.turboprop) addWingBodyFairing(build);
  for (const side of SIDES) {
    addWing(build, side);
    addTailplane(build, side);
    addNavigationLight(build, side);
  }
  addVerticalTail(build);
  for (const engine of engines) {
    yield;
    addEngine(build, engine);
  }
  addWingStruts(build);
  addAuxiliaryFins(build);
  addBodyDetails(build);
}

function* addGear({
  model,
  profile,
  family,
  wingPlan,
  materials,
  fuselageSections,
}: AirframeBuild): SlicedBuild<GearLeg[]> {
  const legs = gearLayoutFor(profile, family);
  const { metal, rubber, secondary } = materials;
  const wingLookup = (z: number) => wingAt(wingPlan, z);
  const gearMaterials = { metal, rubber, door: secondary };
  model.userData.gear = yield* buildLandingGearInSlices(model, profile, family, legs, wingLookup, gearMaterials, {
    rings: fuselageSections,
  });
  return legs;
}

/** Cuts the gear bays out of the surfaces and stores each vertex once. */
function cutBays({ model }: AirframeBuild, surfaces: [MaterialRole, BufferGeometry][]) {
  const bays: GearBay[] = model.userData.gearBays ?? [];
  return surfaces.map(([role, geometry]): [MaterialRole, BufferGeometry] => [
    role,
    mergeEqualVertices(clipGearBays(geometry, bays)),
  ]);
}

function addSurfaceMeshes(
  { model, materials, castsShadow }: AirframeBuild,
  surfaces: AirframeShape['surfaces'],
): Mesh[] {
  const meshes = surfaces.map(([role, geometry]) => {
    const mesh = new Mesh(geometry, materials[role]);
    mesh.castShadow = castsShadow;
    mesh.userData['surface'] = role;
    return mesh;
  });
  if (meshes.length) model.add(...meshes);
  return meshes;
}

function paintMilitary({ model, profile, materials, fuselageSections }: AirframeBuild): void {
  const { body, secondary, tailLeft, tailRight, tailEdge } = materials;
  const painted = new Set([body, secondary, tailLeft, tailRight, tailEdge]);
  applyMilitaryLivery(model, painted, profile, { rings: fuselageSections });
}

function addLights(build: AirframeBuild): void {
  const { model, profile, family, materials, fuselageSections } = build;
  const { freighter: isFreighter, hump: hasUpperDeck } = profile;
  const hasCabinLight = !isMilitary(profile) && (!isFreighter || hasUpperDeck);
  const cabinMaterial = hasCabinLight ? materials.cabinWindows : null;
  buildAircraftLights(model, profile, family, materials.cockpitGlass, cabinMaterial, { rings: fuselageSections });
}

function setModelData(build: AirframeBuild, legs: readonly GearLeg[], supportPoints: readonly number[]): void {
  const { model, designator, family, profile, wingPlan } = build;
  const [tipX, tipY, tipZ] = wingPlan.tip;
  const mainLegs = legs.filter((leg) => !isNoseLeg(leg));
  const groundY = groundYFor(profile);
  const originHeightAboveGround = -groundY + surfaceLayerHeights.runway + TYRE_GAP_M;
  Object.assign(model.userData, {
    family,
    profile,
    model: designator,
    wingTips: [
      [tipX, tipY, -tipZ],
      [tipX, tipY, tipZ],
    ],
    mainGear: mainLegs.map(({ x, z }) => [x, groundY + MAIN_GEAR_POINT_M, z]),
    groundHeight: originHeightAboveGround,
    supportPoints,
  } satisfies Partial<AircraftModelData>);
}

/**
 * Returns the points that may touch the ground when the aircraft is tilted, as x, y, z, x, y, z … These are its lowest
 * points and the rims of its propeller discs.
 */
function* findPointsThatMayTouchGround(
  { model, profile }: AirframeBuild,
  engines: readonly EnginePosition[],
): SlicedBuild<number[]> {
  const lowestPoints = yield* findLowestPointPerCell(model);
  const rimPoints = profile.turboprop ? engines.flatMap((engine) => propellerRimPoints(profile, engine)) : [];
  return [...lowestPoints, ...rimPoints].flat();
}

/** Divides the model into squares, as seen from above, and returns the lowest vertex in each of them. */
function* findLowestPointPerCell(model: Group): SlicedBuild<Triple[]> {
  const lowestPoints = new Map<number, Triple>();
  const vertex = new Vector3();
  model.updateMatrixWorld(true);
  for (const { geometry, matrixWorld } of meshesOf(model)) {
    yield;
    const { position } = geometry.attributes;
    for (let i = 0; i < position.count; i++) {
      vertex.fromBufferAttribute(position, i).applyMatrix4(matrixWorld);
      const cell = planCellKey(vertex);
      const lowest = lowestPoints.get(cell);
      if (!lowest || vertex.y < lowest[1]) lowestPoints.set(cell, [vertex.x, vertex.y, vertex.z]);
    }
  }
  return [...lowestPoints.values()];
}

function planCellKey({ x, z }: Vector3): number {
  const cellsPerRow = 4096; // more than any model needs
  return Math.round(x / SUPPORT_CELL_M) * cellsPerRow + Math.round(z / SUPPORT_CELL_M);
}
