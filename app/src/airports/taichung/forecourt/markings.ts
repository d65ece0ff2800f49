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
  segmentsOf,
  signedArea,
} from '../../../core/plan';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { annexEnd, canopyLines } from '../terminals/appearance';
import type { TerminalBuild } from '../terminals/terminal-build';
import { FORECOURT_MARKINGS, FORECOURT_Y, isOnCarriageway, markAsGround } from './layout';
import { type ForecourtLayout, moveTowards } from './outlines';

const WHITE = new Color(0xe5e1ce);
const YELLOW = new Color(0xd8b843);
const LINE_M = 0.12;
const KERB_LINE = { islandDistanceM: 0.25, width: 0.15 };
// In the forecourt's reference coordinates.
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
  const { fromReference } = forecourt;
  const isUnderDeck = ([x, z]: PlanPoint) => decks.some((outline) => pointInPolygon(outline, x, z));
  const canPaint = (point: PlanPoint) => isOnCarriageway(forecourt, point) && !isUnderDeck(point);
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
  function addBand([a, d]: Polyline, [b, c]: Polyline, color: Color): void {
    addTriangle([a, b, c], color);
    addTriangle([a, c, d], color);
  }
  function addLine(from: PlanPoint, to: PlanPoint, color: Color, width = LINE_M): void {
    if (distance(from, to) >= 1e-5) addBand(lineEdges(from, from, to, width), lineEdges(to, from, to, width), color);
  }

  for (const island of forecourt.islands) {
    const middle = meanPoint(island.slice(0, -1));
    const ring = island.slice(0, -1).map((point) => moveTowards(point, middle, -KERB_LINE.islandDistanceM));
    const pairs = ring.map((point, i) =>
      lineEdges(point, ring.at(i - 1)!, ring[(i + 1) % ring.length], KERB_LINE.width),
    );
    for (const [from, to] of edgesOf(pairs)) addBand(from, to, YELLOW);
  }

  const [[openX], [closedX]] = [fromReference([BAY.from, 0]), fromReference([BAY.to, 0])];
  for (const z of canopyLines(parameters)) {
    const [left, right] = [z - BAY.halfWidth, z + BAY.halfWidth];
    for (const line of segmentsOf<PlanPoint>([
      [openX, left],
      [closedX, left],
      [closedX, right],
      [openX, right],
    ]))
      addLine(...line, WHITE);
  }

  const { from, to, tipZ, baseZ, spacingM, slantM, width } = HATCHING;
  const outline: Polyline = [
    [from, tipZ],
    [to, baseZ],
    [from, baseZ],
  ];
  for (const line of edgesOf(outline.map(fromReference))) addLine(...line, YELLOW);
  for (const x of rangeInclusive(from, to - spacingM, spacingM)) {
    const z = tipZ + ((x - from) / (to - from)) * (baseZ - tipZ);
    addLine(fromReference([x, z]), fromReference([x + slantM, baseZ]), YELLOW, width);
  }

  const [[, nearZ], [, farZ]] = [fromReference([0, ZEBRA.fromZ]), fromReference([0, ZEBRA.toZ])];
  const [first, last] = ZEBRA.beforeEndM.map((metres) => annexEnd(parameters) - metres);
  for (const x of rangeInclusive(first, last, ZEBRA.spacingM)) addLine([x, nearZ], [x, farZ], WHITE, ZEBRA.width);

  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setAttribute('color', new Float32BufferAttribute(colors, 3));
  geometry.setIndex(index).computeVertexNormals();
  markAsGround(addSurface(root, FORECOURT_MARKINGS, geometry, materials.forecourtPaint));
}

/** Returns both edges of a painted line at a point. The line runs in the direction from `from` to `to`. */
function lineEdges(point: PlanPoint, from: PlanPoint, to: PlanPoint, width: number): Polyline {
  const { ux, uz } = planLine(from, to);
  return [width / 2, -width / 2].map((right) => offsetPoint(point, [ux, uz], 0, right));
}
