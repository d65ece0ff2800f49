import { type PlanBounds, smoothstep } from '../../../core/plan';
import { heightOnTriangles } from '../../../scene/blocks/geometry/height-grid';
import type { PlanGrid } from '../../../scene/blocks/geometry/plan-map';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { RailPortalCutting } from '../scene-data';

/** A trench in the terrain that leads to a tunnel's mouth, with a finer grid than the terrain around it. */
export type Cutting = {
  box: PlanBounds;
  grid: PlanGrid;
  heights: Float32Array;
  /** The z of the tunnel's mouth, metres. It lies on a line of the grid. */
  mouthZ: number;
  mouthLeft: number;
  mouthRight: number;
  mouthTopY: number;
  /** Height of the ground within `box`. NaN outside it. */
  height: GroundHeight;
};

const MARGIN_M = { around: 16, behind: 24 };
const TRENCH = { wallM: 3, fadeInM: 8, underRailM: 0.6 };
const MOUTH_HEIGHT_M = 6;

export function createPortalCutting(portal: RailPortalCutting, terrainGrid: PlanGrid, ground: GroundHeight): Cutting {
  const { center, halfWidth, railY, step = 4 } = portal;
  const [portalX, portalZ] = center;
  const box = boundsOfCutting(portal, terrainGrid);
  const [minX, maxX, minZ, maxZ] = box;
  const columns = Math.round((maxX - minX) / step) + 1;
  const rows = Math.round((maxZ - minZ) / step) + 1;
  const grid: PlanGrid = { left: minX, top: minZ, step, columns, rows };
  const mouthZ = snapDown(portalZ, minZ, step);
  const mouthLeft = snapDown(portalX - halfWidth, minX, step);
  const mouthRight = snapUp(portalX + halfWidth, minX, step);

  const heights = Float32Array.from({ length: columns * rows }, (_, sample) => {
    const x = minX + (sample % columns) * step;
    const z = minZ + Math.floor(sample / columns) * step;
    const isBehindMouth = z > mouthZ;
    return isBehindMouth ? ground(x, z) : trenchHeightAt(portal, ground(x, z), x, z);
  });

  const height: GroundHeight = (x, z) => {
    // Here the grid would slope from the trench up to the hill. In fact a vertical headwall stands above the mouth.
    const isOverMouth = z >= mouthZ && z <= mouthZ + step && x >= mouthLeft && x <= mouthRight;
    return isOverMouth ? ground(x, z) : heightOnTriangles(heights, grid, x, z);
  };
  return { box, grid, heights, mouthZ, mouthLeft, mouthRight, mouthTopY: railY + MOUTH_HEIGHT_M, height };
}

// Return the next line of a grid below or above a value. One of the grid's lines lies at `origin`.
const snapDown = (value: number, origin: number, step: number): number =>
  origin + Math.floor((value - origin) / step) * step;
const snapUp = (value: number, origin: number, step: number): number =>
  origin + Math.ceil((value - origin) / step) * step;

/** Returns the bounds of the trench and the tunnel's mouth with a margin. They lie on lines of the terrain's grid. */
function boundsOfCutting(
  { center: [portalX, portalZ], halfWidth, approach: trenchLength, inside: tunnelLength }: RailPortalCutting,
  { left, top, step }: PlanGrid,
): PlanBounds {
  return [
    snapDown(portalX - halfWidth - MARGIN_M.around, left, step),
    snapUp(portalX + halfWidth + MARGIN_M.around, left, step),
    snapDown(portalZ - trenchLength - MARGIN_M.around, top, step),
    snapUp(portalZ + tunnelLength + MARGIN_M.behind, top, step),
  ];
}

/** Returns the height of the trench's floor or walls, and `groundY` beside the trench. */
function trenchHeightAt(
  { center: [portalX, portalZ], halfWidth, approach: trenchLength, railY }: RailPortalCutting,
  groundY: number,
  x: number,
  z: number,
): number {
  const floorY = Math.min(groundY, railY - TRENCH.underRailM);
  const depthShareAcross = 1 - smoothstep(halfWidth, halfWidth + TRENCH.wallM, Math.abs(x - portalX));
  const depthShareAlong = smoothstep(-trenchLength - TRENCH.fadeInM, -trenchLength, z - portalZ);
  return groundY + (floorY - groundY) * depthShareAcross * depthShareAlong;
}
