/*
 * Plants cone-shaped trees over the first forest area of the land cover. The generator collects
 * grid points that lie in a polygon and off the level core, and yields after each column so that
 * the caller can spread the work. The lamp placer then decides which points have room, and the
 * result becomes one matrix per tree, drawn as instances of a single cone. Tree height depends on
 * x and z alone, so placement and drawing get it from the same function without storing it.
 */
import { ConeGeometry, Matrix4, Mesh, type Object3D } from 'three';
import { boundsOf, type PlanPoint, pointInPolygonSet } from '../../../core/plan';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { addTiledInstances } from '../../../scene/blocks/geometry/tiled-instances';
import { type LampSurroundings, placeLampsInSlices } from '../../../scene/blocks/lights/lamp-places';
import { createPlainMaterial } from '../site';
import type { LandcoverArea } from './data';
import { depthInside, type TaichungTerrain } from './terrain';

const TREES = { spacingM: 55, max: 4000, minHeightM: 7, spreadM: 5, radiusShare: 0.38, sides: 6 };

/**
 * Plants trees in a regular grid over the first land cover area of the kind "forest", but not on the airport's level
 * ground, on roads or at houses. Returns their number.
 */
export function* plantWoodlandInSlices(
  group: Object3D,
  landcover: readonly LandcoverArea[],
  { core, height: groundAt }: Pick<TaichungTerrain, 'core' | 'height'>,
  obstacles: LampSurroundings,
): SlicedBuild<number> {
  const { spacingM, max } = TREES;
  const lattice: PlanPoint[] = [];
  for (const rings of landcover.find(({ kind }) => kind === 'forest')?.polygons ?? []) {
    const [minX, maxX, minZ, maxZ] = boundsOf(rings[0]);
    const woodland = [rings];
    // Starts at a multiple of the spacing, not at the polygon's edge, so neighbouring polygons
    // share one lattice: for minX = 100 the first x is 110. The length check in both loops caps
    // the total over all polygons.
    for (let x = Math.ceil(minX / spacingM) * spacingM; x < maxX && lattice.length < max; x += spacingM) {
      for (let z = Math.ceil(minZ / spacingM) * spacingM; z < maxZ && lattice.length < max; z += spacingM) {
        if (depthInside(core, x, z) < 0 && pointInPolygonSet(woodland, x, z)) lattice.push([x, z]);
      }
      yield;
    }
  }
  // Trees are placed like lamps, because they need the same room.
  const treesToPlace = lattice.map(([x, z]) => ({
    candidates: [[x, z]] as PlanPoint[],
    y: groundAt(x, z),
    height: treeHeight(x, z),
  }));
  const placements = yield* placeLampsInSlices(treesToPlace, obstacles);
  const matrices = placements
    .filter((stand) => stand !== undefined)
    .map(({ foot: [x, z], y }) => {
      const height = treeHeight(x, z);
      const radius = TREES.radiusShare * height;
      // A cone is centred on its origin, so it is raised by half its height to stand on y. A 10 m
      // tree gets a radius of 3.8 m and its centre at y + 5.
      return new Matrix4().makeScale(radius, height, radius).setPosition(x, y + height / 2, z);
    });
  const tree = new Mesh(new ConeGeometry(1, 1, TREES.sides), createPlainMaterial(0x506d47, 1));
  tree.name = 'Estimated trees within mapped woodland';
  addTiledInstances(group, tree, matrices);
  return matrices.length;
}

/**
 * Gives 7 to 12 m, and the same height on every run, because it uses no random numbers.
 */
const treeHeight = (x: number, z: number): number =>
  TREES.minHeightM + TREES.spreadM * Math.abs(Math.sin(1.71 * x + 0.83 * z));
