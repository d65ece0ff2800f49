import {
  boundsRing,
  distance,
  evenlySpaced,
  lerpPlanPoint,
  meanPoint,
  type PlanPoint,
  type Polyline,
} from '../../../core/plan';
import { annexEndX, type TerminalParameters } from '../terminals/appearance';

export type ForecourtLayout = ReturnType<typeof layoutForecourt>;

const CORNER_M = 1.2;
const BAND_M = 1.2;
const KERB = { maxWidthM: 0.65, share: 0.25 };
const CURVE_STEPS = 12;
// All positions below are in the coordinates of the plan drawing on which the forecourt is based. `DRAWING` holds the x
// of the annex's end and the z of the approach road in it. They are used to align the drawing with the model.
const DRAWING = { annexEndX: 180, approachRoadZ: 36 };
// biome-ignore format: round the outline
const WAITING_ISLAND: Polyline = [[179, -27], [189, -28], [191.5, -24], [191.5, 1], [189, 4], [179, 3]];
/** A corner of the carriageway as drawn, and the direction in which it moves when the carriageway is widened. */
type CarriagewayCorner = Record<'x' | 'z' | 'outwardX' | 'outwardZ', number>;
const CORNERS_BEFORE_ARCADE: readonly CarriagewayCorner[] = [
  { x: 140, z: 33, outwardX: -1, outwardZ: -1 },
  { x: 140, z: 7, outwardX: -1, outwardZ: -1 },
  { x: 157, z: 7, outwardX: 0, outwardZ: -1 },
  { x: 166, z: 4, outwardX: 0, outwardZ: -1 },
];
/** The lane below the arcade is straight between these two z. */
const UNDER_ARCADE = { startZ: -1, endZ: -25 };
const CORNERS_OF_LOOP: readonly CarriagewayCorner[] = [
  { x: 174, z: -29, outwardX: -1, outwardZ: -1 },
  { x: 185, z: -31, outwardX: 0, outwardZ: -1 },
  { x: 199, z: -30, outwardX: 0, outwardZ: -1 },
  { x: 210, z: -24, outwardX: 1, outwardZ: -1 },
  { x: 219, z: -13, outwardX: 1, outwardZ: 0 },
  { x: 223, z: 1, outwardX: 1, outwardZ: 0 },
  { x: 222, z: 14, outwardX: 1, outwardZ: 0 },
  { x: 217, z: 26, outwardX: 1, outwardZ: 1 },
];
/** The loop meets the approach road here. */
const LOOP_END_X = 209;
/** A start for each island, then two control points and an end for each curve. */
// biome-ignore format: one curve a line
const PLANTED_ISLANDS: Polyline[] = [
  [[151, 19],
    [150, 15], [155, 13.5], [160, 15],
    [166, 17], [174, 23], [179, 28],
    [171, 27], [158, 26], [153, 23],
    [151, 22], [150.5, 20.8], [151, 19]],
  [[202, -18],
    [207, -19], [213, -14], [215, -7],
    [219, 6], [213, 19], [206, 24],
    [203, 27], [199, 27], [198, 22],
    [197, 16], [201, 4], [201, -5],
    [201, -11], [200, -15], [202, -18]],
];

/**
 * Plans the bus forecourt in terminal coordinates: a lane leaves the approach road, passes below the annex and loops
 * back.
 */
export function layoutForecourt(parameters: TerminalParameters) {
  const {
    forecourt_lane_width_m: laneWidth,
    forecourt_loop_radius_m: radius,
    forecourt_straight_half_m: straightHalf,
  } = parameters;
  const annexEnd = annexEndX(parameters);
  const underArcadeLaneX = annexEnd - parameters.annex_arcade_depth_m / 2;
  const centerX = underArcadeLaneX + radius;
  const approachRoadZ = straightHalf + radius + 2;
  const [approachRoadStartX, approachRoadEndX] = [annexEnd - 44, centerX + radius + laneWidth + 8];
  const xFromDrawing = (drawingX: number) => annexEnd - DRAWING.annexEndX + drawingX;
  const zFromDrawing = (drawingZ: number) => approachRoadZ - DRAWING.approachRoadZ + drawingZ;
  const fromDrawing = ([x, z]: PlanPoint): PlanPoint => [xFromDrawing(x), zFromDrawing(z)];
  /** Returns the outline of the carriageway, widened by `margin` metres except at the end of the approach road. */
  function outlineCarriageway(margin: number): PlanPoint[] {
    const cornerWithMargin = ({ x, z, outwardX, outwardZ }: CarriagewayCorner): PlanPoint => [
      xFromDrawing(x) + outwardX * margin,
      zFromDrawing(z) + outwardZ * margin,
    ];
    const innerZ = approachRoadZ - laneWidth / 2 - margin;
    const outerZ = approachRoadZ + laneWidth / 2 + margin;
    const arcadeX = underArcadeLaneX - laneWidth / 2 - margin;
    const outline: PlanPoint[] = [
      [approachRoadStartX - margin, innerZ],
      ...CORNERS_BEFORE_ARCADE.map(cornerWithMargin),
      [arcadeX, zFromDrawing(UNDER_ARCADE.startZ)],
      [arcadeX, zFromDrawing(UNDER_ARCADE.endZ)],
      ...CORNERS_OF_LOOP.map(cornerWithMargin),
      [xFromDrawing(LOOP_END_X), innerZ],
      [approachRoadEndX, innerZ],
      [approachRoadEndX, outerZ],
      [approachRoadStartX - margin, outerZ],
    ];
    return roundPolygonCorners(outline, CORNER_M);
  }
  const outer = outlineCarriageway(0);
  const waiting = roundPolygonCorners(WAITING_ISLAND.map(fromDrawing), CORNER_M);
  const islands = PLANTED_ISLANDS.map((controls) => traceCurves(controls.map(fromDrawing)));
  const planted = islands.map((island) => {
    const middle = meanPoint(island);
    return island.map((point) =>
      moveTowards(point, middle, Math.min(KERB.share * distance(point, middle), KERB.maxWidthM)),
    );
  });
  const strip = boundsRing([
    parameters.length_m / 2,
    xFromDrawing(139),
    zFromDrawing(0),
    approachRoadZ - laneWidth / 2 - 1.3,
  ]);
  return {
    georeferenced: false,
    operationalNetwork: false,
    layout: 'photo-relative-asymmetric-forecourt',
    centerX,
    underArcadeLaneX,
    feederZ: approachRoadZ,
    feederStartX: approachRoadStartX,
    feederEndX: approachRoadEndX,
    plantingStartX: annexEnd + parameters.canopy_depth_m + 2,
    radius,
    straightHalf,
    laneWidth,
    outer,
    paving: [
      [outlineCarriageway(BAND_M), outer],
      [waiting],
      ...islands.map((island, i) => [island, planted[i]]),
      [strip],
    ],
    holes: [waiting, ...islands],
    islands,
    planted,
    waiting,
    busBayCount: parameters.canopy_count,
    fromDrawing,
  };
}

/**
 * Returns a closed outline with rounded corners. Each corner is cut back by `radius`, or by less where an edge is
 * short.
 */
function roundPolygonCorners(ring: Polyline, radius = 1): PlanPoint[] {
  const points = ring.flatMap((corner, i) => {
    const [before, after] = [ring.at(i - 1)!, ring[(i + 1) % ring.length]];
    const cut = Math.min(radius, 0.22 * distance(corner, before), 0.22 * distance(corner, after));
    return evenlySpaced(0, 1, 4).map((t) =>
      bezierPoint([moveTowards(corner, before, cut), corner, moveTowards(corner, after, cut)], t),
    );
  });
  return [...points, points[0]].filter((point, i, all) => i === 0 || distance(point, all[i - 1]) >= 1e-7);
}

/**
 * Returns points along a chain of Bézier curves. They are given by a start, and three further points for each curve.
 */
function traceCurves(controls: Polyline): PlanPoint[] {
  const points = [controls[0]];
  for (let first = 0; first + 3 < controls.length; first += 3) {
    const curve = controls.slice(first, first + 4);
    for (const share of evenlySpaced(0, 1, CURVE_STEPS).slice(1)) points.push(bezierPoint(curve, share));
  }
  return points;
}

/** Returns a point of a Bézier curve with any number of control points. `share` is 0 at its start and 1 at its end. */
const bezierPoint = (controls: Polyline, share: number): PlanPoint => {
  if (controls.length === 1) return controls[0];
  const [start, end] = [bezierPoint(controls.slice(0, -1), share), bezierPoint(controls.slice(1), share)];
  return lerpPlanPoint(start, end, share);
};

export const moveTowards = (from: PlanPoint, to: PlanPoint, metres: number): PlanPoint =>
  lerpPlanPoint(from, to, metres / (distance(from, to) || 1));
