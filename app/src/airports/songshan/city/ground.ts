import type { Material } from 'three';
import { createGroundLook, type GroundLook } from '../../../scene/blocks/geometry/ground-look';
import {
  drawSurroundingsTextureInSlices,
  drawWearTextureInSlices,
} from '../../../scene/blocks/geometry/ground-pictures';
import { splitIntoTiles } from '../../../scene/blocks/geometry/mesh-tiles';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { addOuterGround, buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { SongshanMaterials } from '../palette';
import type { SongshanData } from '../scene-data';
import type { SongshanSite } from '../site';
import type { TerrainHeightField } from './basin-terrain';
import { buildCivicSquares } from './civic-squares';
import { taipeiEastRiverReach } from './tables';

// The mapped rivers lie in gaps of the ground. The eastern reach lies beyond the map, where the ground has no gap.
const LAYER_Y = { ground: -0.04, river: -0.12, reach: 0.07, bank: -0.02 };
const BANK_M = 3;

/**
 * Creates the ground's look: the grain and wear of its surfaces and the glow of the city at night. It also prevents
 * flat layers from showing through each other at a distance.
 */
export function* createGroundLookInSlices(data: SongshanData, mats: SongshanMaterials): SlicedBuild<GroundLook> {
  const look = createGroundLook({ countryside: mats.grass.color.getHex(), axis: [1, 0] });
  look.addGroundDetail(mats.grass, 'basin');
  look.addGroundDetail(mats.river, 'water');
  look.addGroundDetail(mats.paint, 'paint');
  for (const material of [mats.taxi, mats.asphalt]) look.addGroundDetail(material, 'paving');
  const wear = yield* drawWearTextureInSlices(
    data,
    data.stands.map(({ points }) => points),
  );
  if (wear) look.setWearTexture(wear);
  yield;
  look.setSurroundingsTexture(
    yield* drawSurroundingsTextureInSlices(data, {
      bounds: data.meta.bounds,
      water: [data.waterSurface ?? []],
      lamps: [],
    }),
  );
  return look;
}

/** Builds the hills, the civic squares, the level ground out to the horizon, and the rivers with their banks. */
export function* buildGroundInSlices(site: SongshanSite, hills: TerrainHeightField): SlicedBuild<void> {
  const { data, groups, mats, heightAt, surfaceBatches, groundLook } = site;
  const { terrain } = groups;
  const { terrainSurface = [], waterSurface = [] } = data;
  const hillMesh = yield* hills.add(terrain, mats.grass);
  if (hillMesh) {
    groundLook.addGroundDetail(hillMesh.material as Material, 'basin');
    splitIntoTiles(hillMesh);
  }
  yield;
  buildCivicSquares(terrain, heightAt);
  addSurface(terrain, 'Mapped ground of Taipei', buildPolygonGeometry(terrainSurface, LAYER_Y.ground), mats.grass);
  addOuterGround(terrain, mats.grass, data.meta.bounds, LAYER_Y.ground);
  yield;
  addSurface(
    terrain,
    'Keelung river east of the map',
    buildPolygonGeometry(taipeiEastRiverReach, LAYER_Y.reach),
    mats.river,
  );
  addSurface(
    terrain,
    'Mapped Keelung and Tamsui river surfaces',
    buildPolygonGeometry(waterSurface, LAYER_Y.river),
    mats.river,
  );
  for (const ring of [...waterSurface, ...taipeiEastRiverReach].flat()) {
    surfaceBatches.ribbon(terrain, mats.concrete, ring, BANK_M, LAYER_Y.bank);
  }
}
