import { MathUtils } from 'three';
import { p4AnnexLayout } from '../terminal-frames';

// Terminal 2 in its own coordinates, metres: x runs from the P4 side (negative) to the P3 side, z along the building to
// the two extension wings, and y up. Reconstructed from three-view drawings.

/** A direction along x, towards P4 or P3, or along z, towards one of the two wings. */
export type Side = -1 | 1;
export const TOWARDS_P4: Side = -1;
export const TOWARDS_P3: Side = 1;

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
  /** [z, y] of the lower edge of the sloping glass façade on the P4 side. */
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
/** Returns the distance of a sloping façade from the terminal's axis. Both façades lean outward towards their foot. */
export function slopingFacadeX(side: Side, y: number): number {
  const roofEdgeX = side === TOWARDS_P4 ? t2Layout.lowerFaceTopX : P3_ROOF_EDGE_X;
  const depthBelowTop = SLOPE_TOP_Y - y;
  return roofEdgeX + depthBelowTop; // 45 degrees
}
const P3_ROOF_EDGE_X = 72;

/**
 * Converts a height on the sloping façade towards P4 to the corresponding one on the façade of this side. The façade
 * towards P3 is shorter, and so are the teeth of its lower edge.
 */
export function scaleFacadeHeight(side: Side, heightOnP4: number): number {
  if (side === TOWARDS_P4) return heightOnP4;
  const depthBelowTop = SLOPE_TOP_Y - heightOnP4;
  return SLOPE_TOP_Y - depthBelowTop * P3_FACADE_SCALE;
}
const P3_FACADE_SCALE = 10 / 18;

/**
 * Heights of the extension wings' long façades: their feet on both sides, the foot of the lift shaft, and their top.
 * They lean inward, by `leanAtTop` metres at the top.
 */
export const wingFacade = { footP4: 13.45, footP3: 18.1, shaftFoot: 8.85, top: 24.9, leanAtTop: 1.904 } as const;
/** Distances along z from a wing's centre to the foot and the top of its outer end face. */
export const WING_END = { foot: 23, top: 27.096 };

/** Returns how far a wing's long side leans inward at a height. */
export function leanAt(y: number, foot: number): number {
  return wingFacade.leanAtTop * MathUtils.clamp((y - foot) / (wingFacade.top - foot), 0, 1);
}

/** Returns the distance along z from a wing's centre to its outer end face, which leans outward. */
export function endFaceDistance(y: number): number {
  const t = (y - wingFacade.footP4) / (wingFacade.top - wingFacade.footP4);
  return MathUtils.lerp(WING_END.foot, WING_END.top, MathUtils.clamp(t, 0, 1));
}

/** Returns the distance along z from a wing's centre to its inner end face, as a negative number. */
export const innerEndFaceDistance = (y: number): number => endFaceDistance(y) - 2 * WING_END.top;
