import type { PlanPoint } from '../../../core/plan';
import { type FrameRectangle, sceneToFrame } from './detail-frame';
import type { FacadeDimensions, TerminalDetail } from './records';

export type HallDetail = TerminalDetail & { rear_roof_v?: number; skylight_front_v?: number };
export type HallDimensions = { detail: HallDetail; revision?: FacadeDimensions };

export const ROUNDED_FRONT = 'flat-roof-rounded-nose';

/** Widths of the upper hall and of the lower roofs beside it, as shares of the upper hall's depth. */
const WIDTH_SHARES = { upperHall: 3 / 4, shoulder: 2 / 3 }; // estimated from photographs
const SKYLIGHTS = { middleShares: [0.3, 0.7], widthM: 3, fromEndM: 2 };

/** Returns the z at which the hall's roof ends towards the runway. */
export function rearRoofV(detail: HallDetail): number {
  const { upper_v_min: upperHallRear, rear_roof_v: connectorEdge, hall_split_v: lowerHallRear } = detail;
  return Math.min(upperHallRear, connectorEdge ?? lowerHallRear);
}

/**
 * Returns the dimensions with which the hall is drawn. For a hall with a rounded front, only proportions are known,
 * from photographs, so the widths are computed from the depth.
 */
export function resolveHallDimensions(
  mappedDetail: TerminalDetail,
  facade: FacadeDimensions | undefined,
  connectorEdge: number | undefined,
): HallDimensions {
  const detail = { ...mappedDetail, rear_roof_v: connectorEdge };
  if (facade?.upper_profile !== ROUNDED_FRONT) return { detail, revision: facade };
  const upperHallDepth = facade.upper_front_v - rearRoofV(detail);
  const upperHallWidth = WIDTH_SHARES.upperHall * upperHallDepth;
  const shoulderWidth = WIDTH_SHARES.shoulder * upperHallDepth;
  const middle = (detail.upper_u_min + detail.upper_u_max) / 2;
  const upperHall = { upper_u_min: middle - upperHallWidth / 2, upper_u_max: middle + upperHallWidth / 2 };
  const shoulders = facade.regions.map((shoulder) => {
    const u_min = shoulder.side === 'left' ? upperHall.upper_u_min - shoulderWidth : upperHall.upper_u_max;
    return { ...shoulder, u_min, u_max: u_min + shoulderWidth };
  });
  return {
    detail: { ...detail, ...upperHall },
    revision: { ...facade, ...upperHall, regions: shoulders },
  };
}

/** Returns the two long skylights in the hall's roof. */
export function hallSkylightRects(detail: HallDetail): FrameRectangle[] {
  const { middleShares, widthM, fromEndM } = SKYLIGHTS;
  const { upper_u_min: west, upper_u_max: east } = detail;
  const roofRear = rearRoofV(detail);
  const roofFront = detail.skylight_front_v ?? detail.upper_v_min; // the rear of the upper hall as it is mapped
  return middleShares.map((share) => {
    const middle = west + (east - west) * share;
    return {
      u_min: middle - widthM / 2,
      u_max: middle + widthM / 2,
      v_min: roofRear + fromEndM,
      v_max: roofFront - fromEndM,
    };
  });
}

/**
 * Returns both ends of the hall's front in the terminal's coordinates, moved by `southM` metres along the scene's +z.
 */
export function frontageEnds({ frame, frontage }: TerminalDetail, southM = 0): PlanPoint[] {
  return frontage.map(([x, z]) => sceneToFrame(frame, [x, z + southM]));
}
