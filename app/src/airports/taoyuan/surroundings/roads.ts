import { type BufferGeometry, DoubleSide, type Group, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import type { PlanBounds, Polyline } from '../../../core/plan';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { withProgress } from '../../../scene/blocks/geometry/sliced-build';
import { placeRoadLamps, placeRoadLampsInSlices, type RoadLampSite } from '../../../scene/blocks/lights/road-lamps';
import { buildMappedRoadsInSlices, type MappedRoadLook } from '../../../scene/blocks/roads/mapped-roads';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { DistanceFlags } from '../../../scene/contracts/drawing';
import type { SceneProgress } from '../../../scene/contracts/load-status';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { facts } from '../facts';
import type { AddGroundDetail } from './land';

export type SurroundingRoadOptions = {
  /** The roads with the patch already applied. */
  roads: readonly RoadSegment[];
  /** `source_way` of the bridges with railings. */
  railings: readonly number[];
  heightAt: GroundHeight;
  /** Where street lamps stand; none without it. */
  lampBounds?: PlanBounds;
  /** Ground without street lamps of this kind. */
  unlit: readonly Polyline[];
  houses: readonly Polyline[];
  /** Remembers where coaches can drive. */
  drivingGroup: Object3D;
  /** Gives the pavement the look of the scene's ground. */
  addGroundDetail: AddGroundDetail;
};

const LOOK: MappedRoadLook = {
  tileM: 1200,
  maxSegmentM: 12,
  ramp: facts.roads,
  dashes: { minRoadWidthM: 10, minSegmentM: 6, startM: 0 },
  isSolid: false,
  piers: { name: 'Surrounding road bridge piers · estimated', color: 0xa9b1b0, widthM: 1.4, firstM: 24, everyM: 48 },
};
const ROADS_PER_STEP = 64;
const MARKINGS_SEEN_M = 1500;
const LAMPS_BEGUN: SceneProgress = { phase: 'roads', message: '整理道路模型' };

/** Lays the roads over the terrain, tile by tile, and returns the places of their lamps. */
export function* buildSurroundingRoadsInSlices(
  group: Group,
  { lampBounds, unlit, houses, addGroundDetail, ...roads }: SurroundingRoadOptions,
): Generator<SceneProgress, RoadLampSite[], void> {
  const pavement = addGroundDetail(
    new MeshStandardMaterial({ color: 0x535e63, roughness: 1, side: DoubleSide }), // seen under bridges
    'paving',
  );
  const markings = new MeshStandardMaterial({ color: 0xd9d9cf, roughness: 1 });
  const lines = yield* buildMappedRoadsInSlices(group, {
    ...roads,
    look: LOOK,
    pave(surfaces, paint, tile) {
      addMerged(group, paint, markings, `Surrounding road markings ${tile}`, MARKINGS_SEEN_M);
      return addMerged(group, surfaces, pavement, `Surrounding road tile ${tile}`);
    },
  });
  const lamps: RoadLampSite[] = [];
  const taken = new Set<string>();
  for (const [i, { road, points, heights }] of lampBounds ? lines.entries() : []) {
    lamps.push(...placeRoadLamps(road, points, heights, lampBounds!, taken, { exclude: unlit }));
    if (i % ROADS_PER_STEP === 0) yield LAMPS_BEGUN;
  }
  return yield* withProgress(placeRoadLampsInSlices(lamps, { roads: roads.drivingGroup, houses }), LAMPS_BEGUN);
}

function addMerged(
  group: Group,
  parts: BufferGeometry[],
  material: MeshStandardMaterial,
  name: string,
  maxCameraDistance?: number,
): Mesh | undefined {
  if (parts.length === 0) return undefined;
  const mesh = new Mesh(mergeAndDispose(parts), material);
  mesh.name = name;
  mesh.receiveShadow = true;
  Object.assign(mesh.userData, {
    closeContextRoad: true,
    ...(maxCameraDistance && { maxCameraDistance }),
  } satisfies DistanceFlags);
  group.add(mesh);
  return mesh;
}
