import { type BufferGeometry, DoubleSide, type Group, type Mesh, MeshStandardMaterial, type Object3D } from 'three';
import type { PlanBounds, Polyline } from '../../../core/plan';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { withProgress } from '../../../scene/blocks/geometry/sliced-build';
import { placeRoadLamps, placeRoadLampsInSlices, type RoadLampSite } from '../../../scene/blocks/lights/road-lamps';
import { buildMappedRoadsInSlices, type MappedRoadSettings } from '../../../scene/blocks/roads/mapped-roads';
import type { RoadLine } from '../../../scene/blocks/roads/road-index';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { DistanceFlags } from '../../../scene/contracts/drawing';
import type { SceneProgress } from '../../../scene/contracts/load-status';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { facts } from '../facts';
import type { AddGroundDetail } from './land';

export type SurroundingRoadOptions = {
  /** The mapped roads with their corrections applied. */
  roads: readonly RoadSegment[];
  /** `source_way` of the bridges that have railings. */
  railings: readonly number[];
  heightAt: GroundHeight;
  /** The area in which street lamps are placed. Without it, there are none. */
  lampBounds?: PlanBounds;
  areasWithoutLamps: readonly Polyline[];
  houses: readonly Polyline[];
  /** The group under which the road surfaces are registered. Coaches look up the road's height there. */
  drivingGroup: Object3D;
  /** Adds the scene's ground shader to the pavement. */
  addGroundDetail: AddGroundDetail;
};

const LOOK: MappedRoadSettings = {
  tileM: 1200,
  maxSegmentM: 12,
  ramp: facts.roads,
  dashes: { minRoadWidthM: 10, minSegmentM: 6, startM: 0 },
  hasSolidBridges: false,
  piers: { name: 'Surrounding road bridge piers · estimated', color: 0xa9b1b0, widthM: 1.4, firstM: 24, everyM: 48 },
};
const ROADS_PER_SLICE = 64;
const MARKINGS_VISIBLE_M = 1500;
const LAMP_PROGRESS: SceneProgress = { phase: 'roads', message: '整理道路模型' };

/** Builds the roads on the terrain, tile by tile. Returns the positions of their lamps. */
export function* buildSurroundingRoadsInSlices(
  group: Group,
  { lampBounds, areasWithoutLamps, houses, addGroundDetail, ...roads }: SurroundingRoadOptions,
): Generator<SceneProgress, RoadLampSite[], void> {
  const pavement = addGroundDetail(
    // also visible from below, under bridges
    new MeshStandardMaterial({ color: 0x535e63, roughness: 1, side: DoubleSide }),
    'paving',
  );
  const markings = new MeshStandardMaterial({ color: 0xd9d9cf, roughness: 1 });
  const lines = yield* buildMappedRoadsInSlices(group, {
    ...roads,
    settings: LOOK,
    pave(surfaces, paint, tile) {
      addMergedRoadMesh(group, paint, markings, `Surrounding road markings ${tile}`, MARKINGS_VISIBLE_M);
      return addMergedRoadMesh(group, surfaces, pavement, `Surrounding road tile ${tile}`);
    },
  });
  const plannedLamps = lampBounds ? yield* planLampsInSlices(lines, lampBounds, areasWithoutLamps) : [];
  const obstacles = { roads: roads.drivingGroup, houses };
  return yield* withProgress(placeRoadLampsInSlices(plannedLamps, obstacles), LAMP_PROGRESS);
}

/** Plans lamps along all roads. Some of them may still stand too close to houses or other roads. */
function* planLampsInSlices(
  lines: readonly RoadLine[],
  bounds: PlanBounds,
  areasWithoutLamps: readonly Polyline[],
): Generator<SceneProgress, RoadLampSite[], void> {
  const lamps: RoadLampSite[] = [];
  const takenPlaces = new Set<string>();
  for (const [i, { road, points, heights }] of lines.entries()) {
    lamps.push(...placeRoadLamps(road, points, heights, bounds, takenPlaces, { exclude: areasWithoutLamps }));
    if (i % ROADS_PER_SLICE === 0) yield LAMP_PROGRESS;
  }
  return lamps;
}

function addMergedRoadMesh(
  group: Group,
  parts: BufferGeometry[],
  material: MeshStandardMaterial,
  name: string,
  maxCameraDistance?: number,
): Mesh | undefined {
  if (parts.length === 0) return undefined;
  const mesh = addSurface(group, name, mergeAndDispose(parts), material);
  const flags = mesh.userData as DistanceFlags;
  flags.closeContextRoad = true;
  if (maxCameraDistance !== undefined) flags.maxCameraDistance = maxCameraDistance;
  return mesh;
}
