import { BufferGeometry, Color, Float32BufferAttribute } from 'three';
import {
  distance,
  edgesOf,
  meanPoint,
  offsetPoint,
  type PlanPoint,
  type Polyline,
  planLine,
  pointInPolygon,
  rangeInclusive,
  signedArea,
  withoutClosingPoint,
} from '../../../core/plan';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { annexEndX, canopyCentreZs } from '../terminals/appearance';
import type { TerminalBuild } from '../terminals/terminal-build';
import { FORECOURT_MARKINGS, FORECOURT_Y, isOnCarriageway, markAsGround } from './layout';
import { type ForecourtLayout, moveTowards } from './outlines';

const WHITE = new Color(0xe5e1ce);
const YELLOW = new Color(0xd8b843);
const LINE_M = 0.12;
const KERB_LINE = { islandDistanceM: 0.25, width: 0.15 };
// Positions in the coordinates of the drawing on which the forecourt is based.
const BAY = { from: 192, to: 199, halfWidth: 1.6 };
const HATCHING = { from: 157, to: 184, tipZ: 28, baseZ: 33, spacingM: 2, slantM: 1.2, width: 0.16 };
const ZEBRA = { fromZ: 6, toZ: 9, beforeEndM: [9, 2], spacingM: 1.3, width: 0.5 };

/**
 * Paints kerb lines, bus bays, hatching and a zebra crossing, but only where they lie on the carriageway and not below
 * a deck.
 */
export function paintForecourtMarkings(
  { root, parameters, materials }: TerminalBuild,
  forecourt: ForecourtLayout,
  decks: readonly Polyline[],
): void {
  const isUnderDeck = ([x, z]: PlanPoint) => decks.some((outline) => pointInPolygon(outline, x, z));
  const paint = createGroundPaint((point) => isOnCarriageway(forecourt, point) && !isUnderDeck(point));
  for (const island of forecourt.islands) paintKerbLine(paint, island);
  for (const z of canopyCentreZs(parameters)) paintBusBay(paint, forecourt, z);
  paintHatching(paint, forecourt);
  paintZebraCrossing(paint, forecourt, annexEndX(parameters));
  markAsGround(addSurface(root, FORECOURT_MARKINGS, paint.finish(), materials.forecourtPaint));
}

type GroundPaint = ReturnType<typeof createGroundPaint>;

/**
 * Collects painted areas into one geometry. It leaves out triangles that `canPaint` forbids at a corner or in the
 * middle.
 */
function createGroundPaint(canPaint: (point: PlanPoint) => boolean) {
  const [positions, colors, index]: number[][] = [[], [], []];
  const vertexIndices = new Map<string, number>();

  function addTriangle(triangle: Polyline, color: Color): void {
    if (![...triangle, meanPoint(triangle)].every(canPaint)) return;
    for (const [x, z] of signedArea(triangle) > 0 ? triangle.toReversed() : triangle) {
      const key = `${x},${z},${color.getHex()}`;
      if (!vertexIndices.has(key)) {
        vertexIndices.set(key, vertexIndices.size);
        positions.push(x, FORECOURT_Y.paint, z);
        colors.push(color.r, color.g, color.b);
      }
      index.push(vertexIndices.get(key)!);
    }
  }

  /** Paints a four-sided piece of a marking. Each pair holds the points on its right and left edge at one end. */
  function addBand([fromRight, fromLeft]: Polyline, [toRight, toLeft]: Polyline, color: Color): void {
    addTriangle([fromRight, toRight, toLeft], color);
    addTriangle([fromRight, toLeft, fromLeft], color);
  }

  function addLine(from: PlanPoint, to: PlanPoint, color: Color, width = LINE_M): void {
    if (distance(from, to) >= 1e-5)
      addBand(pointsOnLineEdges(from, from, to, width), pointsOnLineEdges(to, from, to, width), color);
  }

  function finish(): BufferGeometry {
    const geometry = new BufferGeometry();
    geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
    geometry.setAttribute('color', new Float32BufferAttribute(colors, 3));
    geometry.setIndex(index).computeVertexNormals();
    return geometry;
  }
  return { addBand, addLine, finish };
}

/** Paints a line around an island, just outside its kerb. */
function paintKerbLine({ addBand }: GroundPaint, island: Polyline): void {
  const corners = withoutClosingPoint(island);
  const middle = meanPoint(corners);
  const kerbLine = corners.map((corner) => moveTowards(corner, middle, -KERB_LINE.islandDistanceM));
  const edgePointsAtCorners = kerbLine.map((corner, i) =>
    pointsOnLineEdges(corner, kerbLine.at(i - 1)!, kerbLine[(i + 1) % kerbLine.length], KERB_LINE.width),
  );
  for (const [from, to] of edgesOf(edgePointsAtCorners)) addBand(from, to, YELLOW);
}

/** Paints three sides of a bay. The side at its start stays open for the buses. */
function paintBusBay({ addLine }: GroundPaint, { fromDrawing }: ForecourtLayout, z: number): void {
  const [[openX], [closedX]] = [fromDrawing([BAY.from, 0]), fromDrawing([BAY.to, 0])];
  const [left, right] = [z - BAY.halfWidth, z + BAY.halfWidth];
  addLine([openX, left], [closedX, left], WHITE);
  addLine([closedX, left], [closedX, right], WHITE);
  addLine([closedX, right], [openX, right], WHITE);
}

function paintHatching({ addLine }: GroundPaint, { fromDrawing }: ForecourtLayout): void {
  const { from, to, tipZ, baseZ, spacingM, slantM, width } = HATCHING;
  const triangle: Polyline = [
    [from, tipZ],
    [to, baseZ],
    [from, baseZ],
  ];
  for (const side of edgesOf(triangle.map(fromDrawing))) addLine(...side, YELLOW);
  for (const x of rangeInclusive(from, to - spacingM, spacingM)) {
    const z = tipZ + ((x - from) / (to - from)) * (baseZ - tipZ);
    addLine(fromDrawing([x, z]), fromDrawing([x + slantM, baseZ]), YELLOW, width);
  }
}

function paintZebraCrossing({ addLine }: GroundPaint, { fromDrawing }: ForecourtLayout, annexEndX: number): void {
  const [[, nearZ], [, farZ]] = [fromDrawing([0, ZEBRA.fromZ]), fromDrawing([0, ZEBRA.toZ])];
  const [firstX, lastX] = ZEBRA.beforeEndM.map((metres) => annexEndX - metres);
  for (const x of rangeInclusive(firstX, lastX, ZEBRA.spacingM)) addLine([x, nearZ], [x, farZ], WHITE, ZEBRA.width);
}

/**
 * Returns the points on the two edges of a painted line that lie beside `point`, the right one first. The line runs
 * from `from` towards `to`.
 */
function pointsOnLineEdges(point: PlanPoint, from: PlanPoint, to: PlanPoint, width: number): Polyline {
  const { ux, uz } = planLine(from, to);
  return [width / 2, -width / 2].map((right) => offsetPoint(point, [ux, uz], 0, right));
}
