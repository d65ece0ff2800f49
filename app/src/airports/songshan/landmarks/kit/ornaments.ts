import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import type { Surface } from './palette';
import { indices, squareRing } from './rings';
import { AS_BODY, type LandmarkShapeBuilder, type Row, raiseRow } from './shape-builder';

/** Adds the fascia (the board along a roof's edge) and the soffit (the surface that closes the roof from below). */
export function addEaves(
  builder: LandmarkShapeBuilder,
  edge: Row,
  drop: number,
  fascia: Surface,
  soffit: Surface,
): void {
  const lowered = raiseRow(edge, -drop);
  builder.loft(fascia, [lowered, edge]);
  builder.cap(soffit, lowered.toReversed());
}

/**
 * Adds a curved roof with its ridge along x and upturned corners. `ridge` is the ridge's length as a share of the
 * width.
 */
export function addHipRoof(
  builder: LandmarkShapeBuilder,
  material: Surface,
  width: number,
  depth: number,
  y: number,
  height: number,
  options: { ridge?: number; x?: number; z?: number; trim?: Surface } = {},
): void {
  const { ridge = 0.48, x = 0, z = 0, trim = material } = options;
  /** Returns a point of the roof. All arguments are shares of the roof's size. */
  const pointOnRoof = (acrossShare: number, heightShare: number, depthShare: number): Point => [
    x + acrossShare * width,
    y + heightShare * height,
    z + depthShare * depth,
  ];
  const createRoofRow = (widthShare: number, heightShare: number, depthShare: number) =>
    squareRing(8).map(([xShare, zShare]) => {
      const cornerRise = 0.13 * Math.abs(xShare) ** 5 * Math.abs(zShare);
      return pointOnRoof((xShare * widthShare) / 2, heightShare + cornerRise, (zShare * depthShare) / 2);
    });
  const rows = [
    createRoofRow(1, 0, 1),
    createRoofRow(0.92, 0.18, 0.83),
    createRoofRow(0.76, 0.55, 0.44),
    createRoofRow(ridge, 1, 0.025),
  ];
  builder.loft(material, rows);
  builder.cap(material, rows[3]);
  addEaves(builder, rows[0], 0.22, trim, material);
  builder.block(trim, width * ridge, 0.12 * height, Math.max(0.17, 0.027 * depth), x, y + height, z);

  const hornThickness = Math.max(0.12, 0.085 * height);
  const ribThickness = Math.max(0.1, 0.06 * height);
  for (const end of BOTH_SIDES) {
    const ridgeEnd = pointOnRoof((end * ridge) / 2, 1, 0);
    const hornTip = pointOnRoof(end * (ridge / 2 + 0.05), 1.14, 0);
    builder.bar(trim, ridgeEnd, hornTip, hornThickness);
    for (const side of BOTH_SIDES) {
      const corner = pointOnRoof(end / 2, 0.13, side / 2);
      builder.bar(trim, corner, pointOnRoof(end * 0.46, 0.31, side * 0.415), ribThickness);
    }
  }
}

type Colonnade = {
  width: number;
  height: number;
  z: number;
  y: number;
  depth: number;
  count: number;
  x?: number;
  material?: Surface;
};

/** Adds a row of columns between a base and a beam. `z` is its front. */
export function addColonnade(
  builder: LandmarkShapeBuilder,
  { width, height, z, y, depth, count, x = 0, material = 'red' }: Colonnade,
): void {
  builder.block('darkStone', width, 0.35, depth, x, y, z - depth / 2);
  for (const k of indices(count)) {
    const columnX = x + 0.89 * width * (k / (count - 1) - 0.5);
    builder.cylinder('stone', 0.075 * height, 0.09 * height, columnX, y + 0.35, z - 0.25, AS_BODY);
    builder.cylinder(material, 0.047 * height, 0.99 * height, columnX, y + 0.35, z - 0.25, AS_BODY);
  }
  builder.block(material, width, 0.13 * height, depth, x, y + height, z - depth / 2);
}

/** Adds a flight of steps. Its top is at `z`, and it descends towards +z. */
export function addStepFlight(
  builder: LandmarkShapeBuilder,
  width: number,
  run: number,
  height: number,
  steps: number,
  z: number,
  x = 0,
): void {
  for (const k of indices(steps)) {
    const stepDepth = run * (1 - k / steps);
    builder.block('stone', width, height / steps, stepDepth, x, (k * height) / steps, z + stepDepth / 2);
  }
}
