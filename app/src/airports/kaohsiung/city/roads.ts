import { type BufferGeometry, DoubleSide, type Group, type Material, type Object3D } from 'three';
import type { PlanPoint } from '../../../core/plan';
import { type ContextFeature, getPavementWidth } from '../../../scene/blocks/buildings/context-landmarks';
import type { GroundLook } from '../../../scene/blocks/geometry/ground-look';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { addGroup, addSurface } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { buildMappedRoadsInSlices, type MappedRoadSettings } from '../../../scene/blocks/roads/mapped-roads';
import { applyRoadPatch, type RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { DistanceFlags } from '../../../scene/contracts/drawing';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { facts } from '../facts';
import { createPlainMaterial } from '../materials';
import { kaohsiungCityFeatures } from './features-table';
import { kaohsiungRoadPatch } from './road-patch-table';

const LOOK: MappedRoadSettings = {
  tileM: 1500,
  maxSegmentM: 20,
  ramp: facts.roads,
  dashes: { minRoadWidthM: 10, minSegmentM: 8, startM: 3 },
  hasSolidBridges: true,
  piers: { name: 'Regional road bridge piers · estimated', color: 0xa9b1b0, widthM: 1.5, firstM: 18, everyM: 45 },
};
const COLORS = { asphalt: 0x535e63, markings: 0xd9d9cf };
const MARKINGS_VISIBLE_WITHIN_M = 900; // farther away, a dash is thinner than a pixel

/**
 * Returns all roads of the city: `mappedRoads`, those in `kaohsiungCityFeatures`, and the bridges that
 * `kaohsiungRoadPatch` adds because the map lacks them.
 */
export function listCityRoads(mappedRoads: readonly RoadSegment[]): RoadSegment[] {
  const patchedWays = new Set(kaohsiungRoadPatch.add.map(({ source_way }) => source_way));
  const featureRoads = kaohsiungCityFeatures
    .filter(({ kind }) => kind === 'road')
    .map(convertFeatureToRoad)
    .filter(({ source_way }) => !patchedWays.has(source_way));
  return applyRoadPatch([...mappedRoads, ...featureRoads], kaohsiungRoadPatch);
}

/** Converts a road of the feature table. Its ID is "w" with the number of its OSM way. */
function convertFeatureToRoad(feature: ContextFeature): RoadSegment {
  const { id = '', name, points } = feature;
  const osmWayNumber = Number(id.replace('w', ''));
  return {
    id,
    name,
    width: getPavementWidth(feature),
    source_way: osmWayNumber,
    points: points as PlanPoint[],
    kind: 'unclassified',
    bridge: false,
    tunnel: false,
  };
}

/** Drapes the roads over the terrain, with ramps up to their bridges. Vehicles can drive on all of them. */
export function* buildCityRoadsInSlices(
  parent: Object3D,
  roads: readonly RoadSegment[],
  heightAt: GroundHeight,
  roadsBelow: readonly RoadSegment[] = [],
  groundLook?: GroundLook,
): SlicedBuild<Group> {
  const group = addGroup(parent, 'Kaohsiung regional roads and junctions', { cityContext: true });
  const [asphalt, paint] = [createPlainMaterial(COLORS.asphalt, 1), createPlainMaterial(COLORS.markings, 1)];
  groundLook?.addGroundDetail(asphalt, 'paving');
  groundLook?.addGroundDetail(paint, 'paint');
  asphalt.side = DoubleSide; // ramps have no slab below them, so their surface is also seen from below
  yield* buildMappedRoadsInSlices(group, {
    roads,
    railings: kaohsiungRoadPatch.railings,
    roadsBelow,
    heightAt,
    drivingGroup: parent,
    settings: LOOK,
    pave(surfaces, dashes, tile) {
      const markings = addMergedCityMesh(group, dashes, paint, `City dashed road markings ${tile}`);
      if (markings)
        Object.assign(markings.userData, { maxCameraDistance: MARKINGS_VISIBLE_WITHIN_M } satisfies DistanceFlags);
      return addMergedCityMesh(group, surfaces, asphalt, `City road tile ${tile}`);
    },
  });
  return group;
}

const addMergedCityMesh = (group: Object3D, parts: BufferGeometry[], material: Material, name: string) =>
  parts.length > 0 ? addSurface(group, name, mergeAndDispose(parts), material) : undefined;
