/*
 * Turns the network's bus stops into scene features and gives each feature an object to show and
 * select. `busStopFeatures` settles position, name and heights first, and `addBusWaitingAreas`
 * then takes its result. Both treat the stop with the Terminal 1 layout separately: it gets a
 * fixed anchor and, if the model has one, the existing platform instead of a shelter. The
 * feature's id links the two, as the key in `model.features` and as `featureId` on the object.
 */
import { Group, MeshStandardMaterial, type Object3D } from 'three';
import type { SceneGeoFrame } from '../../core/geo-frame';
import type { PlanPoint } from '../../core/plan';
import { geoToSceneOrNull } from '../../runtime/location/tracker';
import { createMergedShapes } from '../../scene/blocks/geometry/merged-shapes';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import type { SceneModel } from '../../scene/contracts/scene-model';
import { mergeStaticMeshes } from '../kit/network/still-batches';
import type { BusNetwork, BusStop } from './network';
import { T1_BUS_ANCHOR, T1_BUS_LAYOUT } from './t1-bus-place';

export type BusStopFeature = SceneFeature & { name: string; ref: string; stop: BusStop; model_y?: number };

const PAVEMENT_THICKNESS_M = 0.45;

function findStopPosition(
  { layout, coordinate, model_position: [x, , z] }: BusStop,
  frame: SceneGeoFrame,
): PlanPoint | null {
  if (layout === T1_BUS_LAYOUT) return [T1_BUS_ANCHOR.x, T1_BUS_ANCHOR.z];
  // The sum is finite only if both coordinates are, so one check covers a missing or invalid x or
  // z.
  return geoToSceneOrNull(coordinate, frame) ?? (Number.isFinite(x + z) ? [x, z] : null);
}

/** Returns the bus stops as features of the scene. Stops without a position are left out. */
export function busStopFeatures({ stops }: Pick<BusNetwork, 'stops'>, frame: SceneGeoFrame): BusStopFeature[] {
  return stops.flatMap((stop, index): BusStopFeature[] => {
    const center = findStopPosition(stop, frame);
    if (!center) return [];
    const { id, accuracy, position_quality, routes, focus_distance } = stop;
    const name = stop.name.replace('客運候車區', '巴士乘車處').replace('客運／公車候車區', '巴士乘車處') || id;
    const isInTerminal1 = stop.layout === T1_BUS_LAYOUT;
    // The number comes from the index in the full list, so a stop that is left out leaves a gap:
    // without the second stop, the third is still BUS3.
    const refAndHeights = isInTerminal1
      ? { ref: 'B1', model_y: T1_BUS_ANCHOR.y, label_height: 7.5, focus_height: -1 }
      : { ref: `BUS${index + 1}`, label_height: 10, focus_height: 0 };
    // Spreading `false` adds nothing, so `focus_distance` is absent unless it is positive.
    const stopFields = { id, name, accuracy, position_quality, routes, ...(focus_distance > 0 && { focus_distance }) };
    return [{ ...stopFields, ...refAndHeights, kind: 'bus', center, height: 3, status: 'existing', stop }];
  });
}

/**
 * Builds a shelter at each stop. The stop in the basement of Terminal 1 uses the platform that is already built there.
 * Returns their group, which the bus switch shows and hides.
 */
export function addBusWaitingAreas(model: SceneModel, stops: readonly BusStopFeature[]): Group {
  const shelters = new Group();
  const group = new Group().add(shelters);
  group.name = 'Bus waiting areas';
  model.root.add(group);
  model.groups.bus = group;
  const paint = createShelterPaint();
  // Picks the first height function that exists, not the first that returns a height. If it gives
  // none at a stop, the ground counts as 0 there, and the others are not tried.
  const groundAt =
    model.roadSurface?.near ??
    model.city?.terrain?.height ??
    model.surroundings?.terrain?.height ??
    model.terrainHeight;

  for (const { id, name, center, stop } of stops) {
    const platform = stop.layout === T1_BUS_LAYOUT ? model.t1BusStation?.station : undefined;
    const object = platform ?? buildShelter(paint);
    // Adding the platform moves it out of its former parent, so the bus switch controls it too. It
    // goes into `group` rather than `shelters`, which keeps it out of the merge below.
    if (platform) group.add(platform);
    else {
      const groundY = groundAt?.(...center) ?? 0;
      object.name = name;
      // The shelter's origin is the top of the pavement, 0.45 m above the ground.
      object.position.set(center[0], groundY + PAVEMENT_THICKNESS_M, center[1]);
      shelters.add(object);
    }
    object.userData['featureId'] = id;
    model.features.set(id, object);
    model.selectables.push(object);
  }
  // Runs after the loop, once each shelter has its final position.
  mergeStaticMeshes(shelters);
  return group;
}

const createShelterPaint = () => ({
  structure: new MeshStandardMaterial({ color: 0x697d88, roughness: 0.8 }),
  roof: new MeshStandardMaterial({ color: 0x668b86, roughness: 0.85 }),
  sign: new MeshStandardMaterial({ color: 0x15796d, roughness: 0.9 }),
});

function buildShelter({ structure, roof, sign }: ReturnType<typeof createShelterPaint>): Object3D {
  const shelter = new Group();
  const shapes = createMergedShapes(shelter);
  /** Adds a post that extends below the pavement, so that it reaches the ground on a slope. */
  const addPost = (width: number, topY: number, x: number, z: number) =>
    shapes.box(width, topY + PAVEMENT_THICKNESS_M, width, x, (topY - PAVEMENT_THICKNESS_M) / 2, z, structure);
  const roofY = 2.8;
  const benchZ = 0.7;
  const signX = 3.6;
  shapes.box(7, 0.2, 3, 0, roofY, 0, roof);
  shapes.box(5, 0.22, 0.6, 0, 0.6, benchZ, structure);
  shapes.box(0.8, 1.2, 0.16, signX, 2.3, 0, sign);
  addPost(0.1, 1.7, signX, 0);
  for (const side of [-1, 1]) {
    // For a roof post, `addPost` gives a height of 2.8 + 0.45 = 3.25 m and a centre at 1.175 m. It
    // therefore spans from -0.45 m, the ground level at the stop, up to the roof's centre at 2.8
    // m.
    addPost(0.18, roofY, side * 2.8, 0);
    addPost(0.14, 0.5, side * 2.1, benchZ);
  }
  for (const mesh of shapes.finish()) mesh.castShadow = false;
  return shelter;
}
