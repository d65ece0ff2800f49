/*
 * Lays a slab and a green layer over the station's outline, passing the light wells as holes, and
 * stands pillars wherever a grid point falls under solid canopy. The outline and the wells are
 * both in scene coordinates, so this builder needs a plan that has not been turned. Positions are
 * made relative to the centre only when meshes are added.
 */
import { ConeGeometry, type Object3D, SphereGeometry } from 'three';
import { boundsCentre, edgesOf, type PlanPoint, type Polyline, pointInPolygonSet, range } from '../../../../core/plan';
import { stationLightWells } from '../light-wells-table';
import {
  addLandmarkBox,
  addLandmarkPrism,
  addLandmarkShape,
  addLandmarkStrut,
  extentsOf,
  type LandmarkPalette,
  type LandmarkPlan,
  relativeTo,
} from './kit';

// Metres, estimated by eye.
const CANOPY = { undersideY: 14, slabThickness: 1.5, gardenThickness: 0.32, rimY: 15.95, rimRadius: 0.23 };
/**
 * Gaps are measured from the outline's bounds. If x runs from 0 to 100, columns stand at 20 and
 * 58; the next, at 96, is beyond the limit of 90.
 */
const PILLAR_GRID = { firstX: 20, stepX: 38, firstZ: 18, stepZ: 37, farEdgeGap: 10 };
/**
 * Branches start at `fork`, 1 m below the trunk's top, so that no gap shows where they leave it.
 */
const TRUNK = { top: 10, radius: 0.65, fork: 9 };
const BRANCHES = {
  radius: 0.25,
  tips: [
    [-5, -3],
    [5, -3],
    [0, 5],
  ],
};
/**
 * Radii of a flattened sphere. Its top, at 13.65 + 0.3 = 13.95, stays just below the canopy's
 * underside at 14.
 */
const LAMP = { y: 13.65, radii: [5, 0.3, 2.5] } as const;
/**
 * Each `y` is the middle of its part. The eaves span 8 to 10 and so rest on the walls; the block
 * spans 9.5 to 14.5 and the roof 13.5 to 20.5, each overlapping the part below.
 */
const OLD_STATION = {
  wallHeight: 8,
  eaves: { size: [60, 2, 25], y: 9 },
  centralBlock: { size: [18, 5, 13], y: 12 },
  pyramidRoof: { radius: 14, height: 7, depthShare: 0.75, y: 17 },
} as const;

/**
 * Builds the planted canopy with its light wells, the branching pillars that carry it, and the old station in front.
 */
export function buildKaohsiungStation(
  group: Object3D,
  { points, center, parts: oldStationBuildings }: LandmarkPlan,
  palette: LandmarkPalette,
): void {
  const { undersideY, slabThickness, gardenThickness, rimY, rimRadius } = CANOPY;
  const gardenY = undersideY + slabThickness;
  addLandmarkPrism(group, palette.stone, points, center, slabThickness, undersideY, stationLightWells);
  addLandmarkPrism(group, palette.green, points, center, gardenThickness, gardenY, stationLightWells);
  for (const [from, to] of stationLightWells.flatMap((well) => edgesOf(relativeTo(center, well)))) {
    addLandmarkStrut(group, palette.steel, [from[0], rimY, from[1]], [to[0], rimY, to[1]], rimRadius);
  }
  for (const position of relativeTo(center, listPillarPositions(points))) addPillar(group, position, palette);
  for (const building of oldStationBuildings) addOldStation(group, relativeTo(center, building.points), palette);
}

/**
 * Lays the grid over the bounding box, then drops points outside the outline or inside a light
 * well, where a pillar would carry nothing.
 */
function listPillarPositions(canopy: Polyline): PlanPoint[] {
  const { minX, maxX, minZ, maxZ } = extentsOf(canopy);
  const { firstX, stepX, firstZ, stepZ, farEdgeGap } = PILLAR_GRID;
  return range(minX + firstX, maxX - farEdgeGap, stepX)
    .flatMap((x) => range(minZ + firstZ, maxZ - farEdgeGap, stepZ).map((z): PlanPoint => [x, z]))
    .filter(([x, z]) => pointInPolygonSet([[canopy, ...stationLightWells]], x, z));
}

function addPillar(group: Object3D, [x, z]: PlanPoint, { stone, warm }: LandmarkPalette): void {
  addLandmarkStrut(group, stone, [x, 0, z], [x, TRUNK.top, z], TRUNK.radius);
  for (const [dx, dz] of BRANCHES.tips) {
    addLandmarkStrut(group, stone, [x, TRUNK.fork, z], [x + dx, CANOPY.undersideY, z + dz], BRANCHES.radius);
  }
  addLandmarkShape(group, warm, new SphereGeometry(1, 10, 6).scale(...LAMP.radii).translate(x, LAMP.y, z));
}

/** Builds the walls, the wide eaves, and the central block with its pyramid roof. */
function addOldStation(group: Object3D, outline: Polyline, { ochre, darkGreen, stone }: LandmarkPalette): void {
  const [x, z] = boundsCentre(outline);
  const { wallHeight, eaves, centralBlock, pyramidRoof } = OLD_STATION;
  addLandmarkPrism(group, ochre, outline, [0, 0], wallHeight);
  addLandmarkBox(group, darkGreen, ...eaves.size, x, eaves.y, z);
  addLandmarkBox(group, stone, ...centralBlock.size, x, centralBlock.y, z);
  // A cone with four sides has its corners on the axes. The turn by 45° makes its sides parallel
  // to the walls and must precede the scaling, which would otherwise give a rhombus instead of a
  // rectangle.
  const pyramid = new ConeGeometry(pyramidRoof.radius, pyramidRoof.height, 4)
    .rotateY(Math.PI / 4)
    .scale(1, 1, pyramidRoof.depthShare)
    .toNonIndexed();
  // Without shared vertices each face gets its own normal, so the roof's edges stay sharp.
  pyramid.computeVertexNormals();
  addLandmarkShape(group, darkGreen, pyramid.translate(x, pyramidRoof.y, z));
}
