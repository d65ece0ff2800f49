/*
 * Lays lawns over the mapped parks, plants trees in them and adds the riverside paths. Trees start
 * from a regular grid in each park and are shifted by sine waves instead of random numbers, so the
 * same data gives the same trees. A place is kept if it lies in the park and clear of landmarks
 * and houses. Planning runs in slices and finishes before the crowns are added as instances. The
 * returned lighting control comes from the riverside paths.
 */
import { type Group, IcosahedronGeometry, Matrix4, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import {
  boundsOf,
  distanceToSegment,
  edgesOf,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
  range,
} from '../../../core/plan';
import type { GroundLook } from '../../../scene/blocks/geometry/ground-look';
import { addGroup, addSurface } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { addTiledInstances } from '../../../scene/blocks/geometry/tiled-instances';
import type { CityLightingState } from '../../../scene/blocks/lights/city-lighting';
import type { CityPark, SongshanData } from '../scene-data';
import type { TerrainHeight } from './basin-terrain';
import { drapePolygons } from './civic-squares';
import { buildRiversidePaths } from './riverside-paths';
import { createSpatialIndex } from './spatial-index';

const LAWN_LIFT_M = 0.025;
/** Trees are planted only in this part of the city centre. */
const TREE_WINDOW = { minX: -5000, maxX: 3800, minZ: 300, maxZ: 5700 };
/**
 * `max` limits the trees of all parks together, so parks early in the list are served first.
 */
const TREES = {
  spacingM: 38,
  insetM: 18,
  scatterM: 8,
  maxCrownCentreM: 4,
  crownCentrePerSize: 0.9,
  wallClearanceM: 3,
  max: 1801,
};
const HOUSE_CELL_M = 50;
const HOUSES_PER_SLICE = 500;

export type CityParks = { root: Group; lighting(state: Pick<CityLightingState, 'street'>): void };

/** Builds the parks and the riverside paths. Trees keep clear of landmarks and of the walls of houses. */
export function* buildCityParksAndPathsInSlices(
  terrain: Object3D,
  data: Pick<SongshanData, 'city_parks' | 'waterfront_paths' | 'waterSurface'>,
  heightAt: TerrainHeight,
  addGroundDetail: GroundLook['addGroundDetail'] = (material) => material,
  landmarks: readonly Polyline[] = [],
  houses: readonly Polyline[] = [],
): SlicedBuild<CityParks> {
  const { city_parks: parks = [], waterfront_paths: paths = [], waterSurface: water = [] } = data;
  const root = addGroup(terrain, 'Mapped city parks and Dadaocheng paths');
  // Without parks there are no lawns or trees, but the paths are still built.
  if (parks.length > 0) {
    const lawn = addGroundDetail(new MeshStandardMaterial({ color: 0x58724c, roughness: 1 }), 'park');
    const outlines = parks.map(({ points }) => [points]);
    addSurface(root, 'City park lawns', drapePolygons(outlines, LAWN_LIFT_M, heightAt), lawn);
    yield;
  }
  addTrees(root, yield* planTreesInSlices(parks, landmarks, houses), heightAt);
  yield;
  return { root, lighting: buildRiversidePaths(root, paths, water, heightAt) };
}

type Tree = { place: PlanPoint; size: number };

function* planTreesInSlices(
  parks: readonly CityPark[],
  landmarks: readonly Polyline[],
  houses: readonly Polyline[],
): SlicedBuild<Tree[]> {
  // Houses are indexed by their bounding boxes, which narrows the search to a few candidates.
  // isInOrNearHouse then measures against the real walls.
  const walls = createSpatialIndex<Polyline>(HOUSE_CELL_M, TREES.wallClearanceM);
  for (const [i, outline] of houses.entries()) {
    // Pauses before the first house and after each 500: 1200 houses give three pauses.
    if (i % HOUSES_PER_SLICE === 0) yield;
    const [minX, maxX, minZ, maxZ] = boundsOf(outline);
    walls.add({ item: outline, from: [minX, minZ], to: [maxX, maxZ] });
  }
  const trees: Tree[] = [];
  for (const { points } of parks) {
    const [minX, maxX, minZ, maxZ] = boundsOf(points);
    const rows = gridPositions(Math.max(TREE_WINDOW.minZ, minZ), Math.min(TREE_WINDOW.maxZ, maxZ));
    for (const gridX of gridPositions(Math.max(TREE_WINDOW.minX, minX), Math.min(TREE_WINDOW.maxX, maxX))) {
      yield;
      for (const gridZ of rows) {
        // The shift is at most 8 m on each axis, so grid neighbours 38 m apart stay at least 22 m
        // apart. It can carry a tree across the park's edge, so the tests below use the shifted
        // place.
        const x = gridX + Math.sin(0.071 * gridX + 0.043 * gridZ) * TREES.scatterM;
        const z = gridZ + Math.cos(0.031 * gridX - 0.061 * gridZ) * TREES.scatterM;
        if (!pointInPolygon(points, x, z) || landmarks.some((ring) => pointInPolygon(ring, x, z))) continue;
        if (walls.at(x, z).some((outline) => isInOrNearHouse(outline, x, z))) continue;
        // Sizes range from 2.5 to 4.5.
        trees.push({ place: [x, z], size: 3.5 + Math.sin(gridX + gridZ) });
        if (trees.length === TREES.max) return trees;
      }
    }
  }
  return trees;
}

/**
 * The inset applies at the lower end: from 0 to 100 the positions are 18, 56 and 94.
 */
const gridPositions = (min: number, max: number) => range(min + TREES.insetM, max, TREES.spacingM);

/**
 * The first test is needed because the middle of a large house can be more than 3 m from its
 * walls.
 */
const isInOrNearHouse = (outline: Polyline, x: number, z: number): boolean =>
  pointInPolygon(outline, x, z) ||
  edgesOf(outline).some(([from, to]) => distanceToSegment(from, to, x, z) < TREES.wallClearanceM);

function addTrees(root: Object3D, trees: readonly Tree[], heightAt: TerrainHeight): void {
  const crown = new Mesh(new IcosahedronGeometry(1, 0), new MeshStandardMaterial({ color: 0x3d5d3b, roughness: 1 }));
  crown.name = 'City park trees';
  const places = trees.map(({ place: [x, z], size }) => {
    // the trees have no trunks, so their crowns stand on the grass
    const crownCentreAboveGround = Math.min(TREES.maxCrownCentreM, TREES.crownCentrePerSize * size);
    // The crown's half height of 1.1 * size exceeds the height of its centre, so its underside
    // dips into the ground. Size 2.5 puts the centre at 2.25 with a half height of 2.75. Above a
    // size of about 4.44 the centre stays at 4.
    return new Matrix4().makeScale(size, 1.1 * size, size).setPosition(x, heightAt(x, z) + crownCentreAboveGround, z);
  });
  addTiledInstances(root, crown, places);
}
