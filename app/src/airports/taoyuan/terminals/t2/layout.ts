import { MathUtils } from 'three';
import { p4AnnexLayout } from '../terminal-frames';

// Terminal 2 in its own coordinates, metres. The building stands between car park 4, towards −x, and car park 3,
// towards +x. In names of the model they are P4 and P3. z runs along the building, which has an extension wing at each
// end, and y points up. Reconstructed from three-view drawings.

/** The sign of a direction: along x towards one of the car parks, or along z towards one of the wings. */
export type Side = -1 | 1;
export const TOWARDS_CAR_PARK_4: Side = -1;
export const TOWARDS_CAR_PARK_3: Side = 1;

export const t2Layout = Object.freeze({
  roofHeight: 34,
  shoulderHeight: 25.8,
  slopeDegrees: 45,
  upperRoof: [92, 120],
  centralRooflight: [0, 0],
  shoulderWindowCount: { p4: 9, p3: 1 },
  /** Outline as [x, z]. */
  originalRoof: [
    [-62, -111],
    [62, -111],
    [62, -85],
    [72, -85],
    [72, 85],
    [62, 85],
    [62, 111],
    [-62, 111],
    [-62, 85],
    [-78.5, 85],
    [-78.5, -85],
    [-62, -85],
  ],
  /** [z, y] of the lower edge of the sloping glass façade towards car park 4. */
  toothProfile: [
    [-85, 13],
    [-77, 13],
    [-70, 7.3],
    [-62, 7.3],
    [-55, 13],
    [-51, 13],
    [-44, 7.3],
    [-36, 7.3],
    [-29, 13],
    [-29, 13.5],
    [29, 13.5],
    [29, 13],
    [36, 7.3],
    [44, 7.3],
    [51, 13],
    [55, 13],
    [62, 7.3],
    [70, 7.3],
    [77, 13],
    [85, 13],
  ],
  shoulderWindowSize: [12.5, 12.8],
  shoulderWindowX: 65.85, // halfway between the upper glass (53.2) and the roof's edge (78.5)
  lowerFaceTopX: 78.5,
  p4: p4AnnexLayout,
} as const);

/** The sloping glass façade begins at this height at the roof's edge, and descends from there at 45 degrees. */
export const SLOPE_TOP_Y = 25.3;
/** Returns a sloping façade's distance from the terminal's axis at the height `y`. It is largest at the foot. */
export function slopingFacadeX(side: Side, y: number): number {
  const roofEdgeX = side === TOWARDS_CAR_PARK_4 ? t2Layout.lowerFaceTopX : CAR_PARK_3_ROOF_EDGE_X;
  const outwardAt45Degrees = SLOPE_TOP_Y - y;
  return roofEdgeX + outwardAt45Degrees;
}
const CAR_PARK_3_ROOF_EDGE_X = 72;

/**
 * Converts a height on the sloping façade towards car park 4 to the corresponding one on the façade of `side`. The
 * façade towards car park 3 is shorter, and so is the zigzag of its lower edge.
 */
export function facadeHeightOnSide(side: Side, heightAtCarPark4: number): number {
  if (side === TOWARDS_CAR_PARK_4) return heightAtCarPark4;
  const depthBelowTop = SLOPE_TOP_Y - heightAtCarPark4;
  return SLOPE_TOP_Y - depthBelowTop * CAR_PARK_3_FACADE_SCALE;
}
const CAR_PARK_3_FACADE_SCALE = 10 / 18;

/**
 * Heights of the extension wings' long façades: their feet on both sides, the foot of the lift shaft, and their top.
 * They lean inward, by `leanAtTop` metres at the top.
 */
export const wingFacade = {
  footAtCarPark4: 13.45,
  footAtCarPark3: 18.1,
  shaftFoot: 8.85,
  top: 24.9,
  leanAtTop: 1.904,
} as const;
/** Distances along z from a wing's centre to the foot and the top of its outer end face. */
export const WING_END = { foot: 23, top: 27.096 };

/** Returns how far a wing's long side leans inward at a height. */
export function leanAt(y: number, foot: number): number {
  return wingFacade.leanAtTop * MathUtils.clamp((y - foot) / (wingFacade.top - foot), 0, 1);
}

/** Returns how far a wing's outer end is from the wing's centre at the height `y`. This end leans outward. */
export function wingOuterEndAt(y: number): number {
  const t = (y - wingFacade.footAtCarPark4) / (wingFacade.top - wingFacade.footAtCarPark4);
  return MathUtils.lerp(WING_END.foot, WING_END.top, MathUtils.clamp(t, 0, 1));
}

/**
 * Returns the position of a wing's inner end, which faces the terminal's middle, at the height `y`. It is measured from
 * the wing's centre, and negative because it lies inward.
 */
export const wingInnerEndAt = (y: number): number => wingOuterEndAt(y) - 2 * WING_END.top;
