import { type PlanBounds, smoothstep } from '../../../core/plan';
import { heightOnTriangles } from '../../../scene/blocks/geometry/height-grid';
import type { PlanGrid } from '../../../scene/blocks/geometry/plan-map';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { RailPortalCutting } from '../scene-data';

/** A trench in the terrain that leads to a tunnel's mouth, with a finer grid than the terrain around it. */
export type Cutting = {
  box: PlanBounds;
  grid: PlanGrid;
  values: Float32Array;
  /** The z of the tunnel's mouth, metres. It lies on a line of the grid. */
  frontZ: number;
  holeLeft: number;
  holeRight: number;
  roofY: number;
  /** Height of the ground, or NaN outside the box. */
  height: GroundHeight;
};

const MARGIN_M = { around: 16, behind: 24 };
const TRENCH = { wallM: 3, fadeInM: 8, underRailM: 0.6 };
const MOUTH_HEIGHT_M = 6;

export function createPortalTrench(
  {
    center: [portalX, portalZ],
    halfWidth,
    approach: trenchLength,
    inside: tunnelLength,
    railY,
    step = 4,
  }: RailPortalCutting,
  terrainGrid: PlanGrid,
  ground: GroundHeight,
): Cutting {
  const snapToGrid = (round: (value: number) => number, value: number, origin: number, spacing = terrainGrid.step) =>
    origin + round((value - origin) / spacing) * spacing;
  const x0 = snapToGrid(Math.floor, portalX - halfWidth - MARGIN_M.around, terrainGrid.left);
  const x1 = snapToGrid(Math.ceil, portalX + halfWidth + MARGIN_M.around, terrainGrid.left);
  const z0 = snapToGrid(Math.floor, portalZ - trenchLength - MARGIN_M.around, terrainGrid.top);
  const z1 = snapToGrid(Math.ceil, portalZ + tunnelLength + MARGIN_M.behind, terrainGrid.top);
  const [columns, rows] = [Math.round((x1 - x0) / step) + 1, Math.round((z1 - z0) / step) + 1];
  const grid: PlanGrid = { left: x0, top: z0, step, columns, rows };
  const portalRow = Math.floor((portalZ - z0) / step);
  const frontZ = z0 + portalRow * step;
  const holeLeft = snapToGrid(Math.floor, portalX - halfWidth, x0, step);
  const holeRight = snapToGrid(Math.ceil, portalX + halfWidth, x0, step);

  function trenchHeightAt(x: number, z: number): number {
    const groundY = ground(x, z);
    const trenchFloorY = Math.min(groundY, railY - TRENCH.underRailM);
    const depthShareAcross = 1 - smoothstep(halfWidth, halfWidth + TRENCH.wallM, Math.abs(x - portalX));
    const isBeforePortal = z <= frontZ;
    const depthShareAlong = isBeforePortal ? smoothstep(-trenchLength - TRENCH.fadeInM, -trenchLength, z - portalZ) : 0;
    return groundY + (trenchFloorY - groundY) * depthShareAcross * depthShareAlong;
  }
  const trenchHeights = Float32Array.from({ length: columns * rows }, (_, sample) =>
    trenchHeightAt(x0 + (sample % columns) * step, z0 + Math.floor(sample / columns) * step),
  );

  const height: GroundHeight = (x, z) => {
    const isOverMouth = z >= frontZ && z <= frontZ + step && x >= holeLeft && x <= holeRight;
    return isOverMouth ? ground(x, z) : heightOnTriangles(trenchHeights, grid, x, z);
  };
  const roofY = railY + MOUTH_HEIGHT_M;
  return { box: [x0, x1, z0, z1], grid, values: trenchHeights, frontZ, holeLeft, holeRight, roofY, height };
}
