import { type BufferAttribute, Group, type Material, Mesh, Vector3 } from 'three';
import { useBundledGeometry } from '../runtime/vehicle-geometry';
import { surfaceLayerHeights } from '../scene/blocks/surface-geometry';
import { buildAircraftLights } from './aircraft-lights';
import { type AirframeBuild, createAirframeParts, type Triple } from './airframe-build';
import { addBodyDetails, addWingBodyFairing, addWingStruts } from './airframe-details';
import { createAirframeMaterials } from './airframe-materials';
import { addEngine, enginePositionsFor } from './engines';
import { type AircraftFamily, aircraftFamilyOf } from './families';
import { buildFuselage, type Fuselage, type FuselageStation } from './fuselage-loft';
import { type GearLeg, gearLayoutFor } from './gear-layout';
import { buildLandingGear, clipGearBays, type GearBay } from './landing-gear';
import { applyMilitaryLivery } from './military-livery';
import { aircraftPlanforms } from './planforms';
import { type AircraftProfile, aircraftProfiles } from './profiles';
import { addAuxiliaryFins, addTailplane, addVerticalTail } from './tail-surfaces';
import { registerVisualLod } from './visual-lod';
import { addWing, addWingTipMarker, type WingPlan, wingAt, wingPlanFor } from './wings';

/** What the animators, the placement and the ground movement read. Points are in the model frame. */
export type AircraftModelData = {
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
  supportPoints: number[]; // the lowest points of the shape, as x, y, z, x, y, z …
  fuselageTail: FuselageStation;
};
export type AircraftModel = Group & { userData: AircraftModelData };

const ABOVE_RUNWAY_M = 0.03; // keeps tyres clear of the paving
const DEFAULT_FIN_COLOR = 0x5c7897;
const ATR_BAY_CEILING_M = -0.36; // below the floor of the cabin
const SIDES = [-1, 1] as const;

/**
 * Builds the model of any type designator; an unknown one gives an A320 shape. `inferred` marks an aircraft that was
 * placed from the schedule: light blue, and without a shadow. The same family always gives the same list of meshes.
 */
export function buildAircraftModel(
  designator = 'Unknown',
  finColor = DEFAULT_FIN_COLOR,
  { inferred = false }: { inferred?: boolean } = {},
): AircraftModel {
  const family = aircraftFamilyOf(designator);
  const profile = aircraftProfiles[family];
  const model = new Group() as AircraftModel;
  model.name = profile.name;
  const fuselage = buildFuselage(profile, family, { model: designator });
  const build: AirframeBuild = {
    model,
    designator,
    family,
    profile,
    planform: aircraftPlanforms[family],
    wingPlan: wingPlanFor(profile, family),
    stations: fuselage.stations,
    materials: createAirframeMaterials({ profile, finColor, inferred }),
    parts: createAirframeParts(),
    inferred,
  };

  addSkin(build, fuselage);
  const propellerRims = addAirframe(build);
  const gearLayout = addGear(build);
  addMergedMeshes(build);
  if (profile.cargo) {
    const { body, secondary, tailLeft, tailRight, tailEdge } = build.materials;
    const painted = new Set([body, secondary, tailLeft, tailRight, tailEdge]);
    applyMilitaryLivery(model, painted, profile, { rings: build.stations });
  }
  addLights(build, gearLayout);
  describeShape(build, gearLayout, propellerRims);

  useBundledGeometry(model, `aircraft:${family}`);
  return registerVisualLod(model, {
    kind: 'aircraft',
    key: [designator, finColor, inferred].join('|'),
    extent: Math.max(profile.length, profile.span),
  });
}

function addSkin({ materials, parts }: AirframeBuild, fuselage: Fuselage): void {
  const surfaces = [
    [materials.body, fuselage.body],
    [materials.cockpitGlass, fuselage.glass],
    [materials.cockpitMask, fuselage.mask],
    [materials.cabinWindows, fuselage.cabinGlass],
    [materials.radome, fuselage.radome],
    [materials.doorSeams, fuselage.doorSeam],
  ] as const;
  for (const [material, geometry] of surfaces) if (geometry) parts.add(material, geometry);
}

/** Wings, tail, engines and everything fixed to them; returns the rims of the propeller discs. */
function addAirframe(build: AirframeBuild): Triple[] {
  if (!build.profile.turboprop) addWingBodyFairing(build);
  const engines = SIDES.flatMap((side) => {
    addWing(build, side);
    addTailplane(build, side);
    const positions = enginePositionsFor(build, side);
    addWingTipMarker(build, side);
    return positions;
  });
  addVerticalTail(build);
  const propellerRims = engines.flatMap((engine) => addEngine(build, engine));
  addWingStruts(build);
  addAuxiliaryFins(build);
  addBodyDetails(build);
  return propellerRims;
}

function addGear({ model, profile, family, wingPlan, materials, stations }: AirframeBuild): GearLeg[] {
  const legs = gearLayoutFor(profile, family);
  const { metal, rubber, secondary } = materials;
  const wingLookup = (z: number) => wingAt(wingPlan, z);
  const look = { metal, rubber, door: secondary };
  model.userData.gear = buildLandingGear(model, profile, family, legs, wingLookup, look, { rings: stations });
  return legs;
}

/** One mesh for each material, with the gear bays cut out. */
function addMergedMeshes({ model, family, materials, parts, inferred }: AirframeBuild): void {
  const bays: GearBay[] = model.userData.gearBays ?? [];
  const shallowBays = bays.map((bay) =>
    bay.id === 'gear-0' ? bay : { ...bay, ceiling: Math.min(bay.ceiling, ATR_BAY_CEILING_M) },
  );
  for (const [material, geometry] of parts.merge()) {
    const cut = family === 'ATR72' && material === materials.body ? shallowBays : bays;
    const mesh = new Mesh(clipGearBays(geometry, cut), material);
    mesh.castShadow = !inferred;
    model.add(mesh);
  }
}

function addLights({ model, profile, family, wingPlan, materials, stations }: AirframeBuild, legs: GearLeg[]): void {
  Object.assign(model.userData, { wingPlan, gearLayout: legs, fuselageTail: stations[0] });
  const glowingCabin = !profile.cargo && (!profile.freighter || profile.hump);
  buildAircraftLights(model, profile, family, materials.cockpitGlass, glowingCabin ? materials.cabinWindows : null);
}

function describeShape(build: AirframeBuild, legs: readonly GearLeg[], propellerRims: readonly Triple[]): void {
  const { model, designator, family, profile, wingPlan } = build;
  const [tipX, tipY, tipZ] = wingPlan.tip;
  Object.assign(model.userData, {
    family,
    profile,
    model: designator,
    wingTips: [
      [tipX, tipY, -tipZ],
      [tipX, tipY, tipZ],
    ],
    mainGear: legs.filter((leg) => leg.z !== 0 || leg.center).map((leg) => [leg.x, 0.15 - profile.cg, leg.z]),
    groundHeight: profile.cg + surfaceLayerHeights.runway + ABOVE_RUNWAY_M,
    supportPoints: [...lowestPoints(model), ...propellerRims.flat()],
  } satisfies Partial<AircraftModelData>);
}

/** The lowest vertex of each cell of a half-metre grid, as x, y, z, x, y, z … */
function lowestPoints(model: Group): number[] {
  const points: number[] = [];
  const offsets = new Map<number, number>(); // where the point of a cell stands in the list
  const vertex = new Vector3();
  model.updateMatrixWorld(true);
  model.traverse((object) => {
    if (!(object instanceof Mesh)) return;
    const position = (object as Mesh<Mesh['geometry'], Material>).geometry.getAttribute('position') as BufferAttribute;
    for (let i = 0; i < position.count; i++) {
      vertex.fromBufferAttribute(position, i).applyMatrix4(object.matrixWorld);
      const cell = Math.round(vertex.x * 2) * 4096 + Math.round(vertex.z * 2);
      const offset = offsets.get(cell);
      if (offset === undefined) {
        offsets.set(cell, points.length);
        points.push(vertex.x, vertex.y, vertex.z);
      } else if (vertex.y < points[offset + 1]) {
        points[offset] = vertex.x;
        points[offset + 1] = vertex.y;
        points[offset + 2] = vertex.z;
      }
    }
  });
  return points;
}
