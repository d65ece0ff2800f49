import { type Group, IcosahedronGeometry, InstancedMesh, Matrix4, MeshStandardMaterial, type Object3D } from 'three';
import {
  distanceToSegment,
  edgesOf,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
  seriesBelow,
} from '../../../core/plan';
import type { GroundLook } from '../../../scene/blocks/geometry/ground-look';
import type { CityLightingState } from '../../../scene/blocks/lights/city-lighting';
import { addGroup, addSurface } from '../build-tools';
import type { CityPark, SongshanData } from '../scene-data';
import type { BasinHeight } from './basin-terrain';
import { drapePolygons } from './civic-squares';
import { createPlanIndex } from './plan-index';
import { buildRiversidePaths } from './riverside-paths';

const LAWN_LIFT_M = 0.025;
/** Trees grow in the heart of the city only. */
const TREE_WINDOW = { minX: -5000, maxX: 3800, minZ: 300, maxZ: 5700 };
const TREES = { spacingM: 38, insetM: 18, scatterM: 8, crownY: 4, restsAt: 0.9, fromWallsM: 3, most: 1801 };
const HOUSE_REACH_M = 100; // from the middle of a house to its walls

export type CityParks = { root: Group; lighting(state: Pick<CityLightingState, 'street'>): void };

/** No tree grows in a landmark or a house, nor into its walls. */
export function buildCityParksAndPaths(
  terrain: Object3D,
  data: Pick<SongshanData, 'city_parks' | 'waterfront_paths' | 'waterSurface'>,
  height: BasinHeight,
  dress: GroundLook['dress'] = (material) => material,
  landmarks: readonly Polyline[] = [],
  houses: readonly House[] = [],
): CityParks {
  const { city_parks: parks = [], waterfront_paths: paths = [], waterSurface: water = [] } = data;
  const root = addGroup(terrain, 'Mapped city parks and Dadaocheng paths');
  if (parks.length > 0) {
    const lawn = dress(new MeshStandardMaterial({ color: 0x58724c, roughness: 1 }), 'park');
    const outlines = parks.map(({ points }) => [points]);
    addSurface(root, drapePolygons(outlines, LAWN_LIFT_M, height), lawn, 'City park lawns');
  }
  const planted = parks
    .flatMap(planTrees)
    .filter(({ place }) => !landmarks.some((ring) => pointInPolygon(ring, ...place)));
  addTrees(root, besideHouses(planted, houses).slice(0, TREES.most), height);
  return { root, lighting: buildRiversidePaths(root, paths, water, height) };
}

type House = { center: PlanPoint; points: Polyline };
type Tree = { place: PlanPoint; size: number };

function planTrees({ points }: CityPark): Tree[] {
  const lattice = (axis: 0 | 1, least: number, most: number) => {
    const values = points.map((point) => point[axis]);
    return seriesBelow(
      Math.max(least, Math.min(...values)) + TREES.insetM,
      Math.min(most, Math.max(...values)),
      TREES.spacingM,
    );
  };
  const rows = lattice(1, TREE_WINDOW.minZ, TREE_WINDOW.maxZ);
  return lattice(0, TREE_WINDOW.minX, TREE_WINDOW.maxX).flatMap((a) =>
    rows.flatMap((b): Tree[] => {
      const x = a + Math.sin(0.071 * a + 0.043 * b) * TREES.scatterM;
      const z = b + Math.cos(0.031 * a - 0.061 * b) * TREES.scatterM;
      return pointInPolygon(points, x, z) ? [{ place: [x, z], size: 3.5 + Math.sin(a + b) }] : [];
    }),
  );
}

function besideHouses(trees: readonly Tree[], houses: readonly House[]): Tree[] {
  const index = createPlanIndex<Tree>(HOUSE_REACH_M, HOUSE_REACH_M);
  for (const tree of trees) index.add(tree, tree.place);
  const taken = new Set<Tree>();
  for (const { center, points } of houses) {
    for (const tree of index.at(...center)) if (!taken.has(tree) && isAt(points, tree.place)) taken.add(tree);
  }
  return trees.filter((tree) => !taken.has(tree));
}

const isAt = (outline: Polyline, [x, z]: PlanPoint): boolean =>
  pointInPolygon(outline, x, z) ||
  edgesOf(outline).some(([from, to]) => distanceToSegment(from, to, x, z) < TREES.fromWallsM);

function addTrees(root: Object3D, trees: readonly Tree[], height: BasinHeight): void {
  if (trees.length === 0) return;
  const leaves = new MeshStandardMaterial({ color: 0x3d5d3b, roughness: 1 });
  const crowns = new InstancedMesh(new IcosahedronGeometry(1, 0), leaves, trees.length);
  crowns.name = 'City park trees';
  const matrix = new Matrix4();
  trees.forEach(({ place: [x, z], size }, i) => {
    const middle = Math.min(TREES.crownY, TREES.restsAt * size); // a crown has no trunk: a small one rests on the grass
    crowns.setMatrixAt(i, matrix.makeScale(size, 1.1 * size, size).setPosition(x, height(x, z) + middle, z));
  });
  root.add(crowns);
}
